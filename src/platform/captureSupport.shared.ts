/* What each OS version can do in a screen capture. The arguments are those of `process` and Electron. */

const MACOS_SYSTEM_AUDIO_MIN_VERSION = 13;
const MACOS_PILL_EXCLUSION_MIN_VERSION = 27;
const WINDOWS_CAPTURE_EXCLUSION_MIN_BUILD = 19_041;

function parseVersionField(systemVersion: string, index: number): number {
  const field = Number.parseInt(systemVersion.split(".")[index] ?? "", 10);
  return Number.isNaN(field) ? 0 : field;
}

/**
 * True if captures go through the desktop portal, which shows the system's own picker. WebRTC decides by the
 * session alone, also while `--ozone-platform=x11` gives the application X11 windows.
 */
export function usesWaylandScreenCapture(
  platform: string,
  { XDG_SESSION_TYPE, WAYLAND_DISPLAY }: Readonly<Record<string, string | undefined>>,
): boolean {
  if (platform !== "linux" || WAYLAND_DISPLAY === undefined) return false;
  return XDG_SESSION_TYPE?.startsWith("wayland") === true;
}

/** True if the sound that the computer plays can be captured together with a screen or window. */
export function supportsScreenShareSystemAudio(platform: string, systemVersion: string): boolean {
  if (platform !== "darwin") return platform === "win32";
  return parseVersionField(systemVersion, 0) >= MACOS_SYSTEM_AUDIO_MIN_VERSION;
}

/** True if the OS can keep a window out of screen captures. */
export function supportsCaptureExclusion(platform: string, systemVersion: string): boolean {
  return platform === "win32" && parseVersionField(systemVersion, 2) >= WINDOWS_CAPTURE_EXCLUSION_MIN_BUILD;
}

export function supportsPillCaptureExclusion(platform: string, systemVersion: string): boolean {
  if (platform !== "darwin") return supportsCaptureExclusion(platform, systemVersion);
  return parseVersionField(systemVersion, 0) >= MACOS_PILL_EXCLUSION_MIN_VERSION;
}

/** Wayland does not let an application position its windows. */
export function supportsNativeClipCameraOverlay(
  platform: string,
  systemVersion: string,
  isOnWayland: boolean,
): boolean {
  return platform === "win32" ? supportsCaptureExclusion(platform, systemVersion) : !isOnWayland;
}
