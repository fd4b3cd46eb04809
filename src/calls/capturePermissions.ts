import { shell, systemPreferences } from "electron";
import { supportsScreenlessSystemAudioCapture } from "../platform/meetingSupport.shared.ts";

/* OS-level capture permissions and the system settings pages where the user changes them. */

export type CaptureSource = "microphone" | "camera" | "system";

export const MAC_PRIVACY_SETTINGS_URL =
  "x-apple.systempreferences:com.apple.settings.PrivacySecurity.extension?";

const WINDOWS_SETTINGS_URLS: Readonly<Record<CaptureSource, string>> = {
  microphone: "ms-settings:privacy-microphone",
  camera: "ms-settings:privacy-webcam",
  system: "ms-settings:sound",
};

/** Always "granted" on Linux, which has no such permission, and no `getMediaAccessStatus`. */
export function getDeviceAccessStatus(device: "microphone" | "camera") {
  const hasSetting = process.platform === "darwin" || process.platform === "win32";
  return hasSetting ? systemPreferences.getMediaAccessStatus(device) : "granted";
}

function getMacPrivacyPane(source: CaptureSource): string {
  if (source === "microphone") return "Privacy_Microphone";
  if (source === "camera") return "Privacy_Camera";
  const hasOwnPane = supportsScreenlessSystemAudioCapture("darwin", process.getSystemVersion());
  return hasOwnPane ? "Privacy_AudioCapture" : "Privacy_ScreenCapture";
}

export function getCapturePermissionSettingsUrl(source: CaptureSource): string | undefined {
  if (process.platform === "darwin") return MAC_PRIVACY_SETTINGS_URL + getMacPrivacyPane(source);
  return process.platform === "win32" ? WINDOWS_SETTINGS_URLS[source] : undefined;
}

/** Resolves to false if the OS has no settings page for the source. */
export async function openCapturePermissionSettings(source: CaptureSource): Promise<boolean> {
  const url = getCapturePermissionSettingsUrl(source);
  if (!url) return false;
  // Bypasses our `openExternal`, which blocks these schemes so that pages cannot open system settings.
  await shell.openExternal(url);
  return true;
}
