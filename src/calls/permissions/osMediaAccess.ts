import { type BrowserWindow, systemPreferences } from "electron";
import { isRecent } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { askForMediaPermissionSettings } from "../../rootWindow/messageBoxes.ts";
import type { UserMediaType } from "../../workspaceContents/mediaOwnership.ts";
import { getDeviceAccessStatus, openCapturePermissionSettings } from "../capturePermissions.ts";

/* macOS and Windows decide for themselves whether the app may use the microphone and the camera. */

const logger = createLogger("ui/mediaPermissions");

const MEDIA_PERMISSION_SETTINGS_COOLDOWN_MS = 15_000;

type Device = "microphone" | "camera";
type MediaTypes = readonly UserMediaType[];

/** When each device's settings dialog last closed, or "open" while it is shown. */
const settingsDialogs = new Map<Device, number | "open">();

/** The microphone comes first, which is the order of the prompts. */
function getNeededDevices(types: MediaTypes): Device[] {
  const devices: Device[] = types.includes("audio") ? ["microphone"] : [];
  return types.includes("video") ? [...devices, "camera"] : devices;
}

function isDeniedMediaStatus(status: string): boolean {
  return status === "denied" || status === "restricted";
}

export function hasNoExplicitMediaDenial(types: MediaTypes): boolean {
  return !getNeededDevices(types).map(getDeviceAccessStatus).some(isDeniedMediaStatus);
}

/** True on macOS if the user has granted all of these types in the OS's prompt or settings. */
export function hasRequiredPersistedMediaAccess(types: MediaTypes): boolean {
  return (
    process.platform === "darwin" &&
    getNeededDevices(types).every((device) => getDeviceAccessStatus(device) === "granted")
  );
}

export function hasRequiredDarwinMediaAccessWithoutDenial(types: MediaTypes): boolean {
  return process.platform === "darwin" && hasNoExplicitMediaDenial(types);
}

export function hasRequiredWindowsMediaAccess(types: MediaTypes): boolean {
  return process.platform === "win32" && hasNoExplicitMediaDenial(types);
}

function willMacPrompt(device: Device): boolean {
  return process.platform === "darwin" && getDeviceAccessStatus(device) === "not-determined";
}

export function getMediaAccessNeverAsked(): Record<Device, boolean> {
  return { camera: willMacPrompt("camera"), microphone: willMacPrompt("microphone") };
}

/**
 * Resolves to true if the OS allows all of these types, raising its prompt where it has yet to ask. With
 * `showsRecovery`, the user is offered the settings page of each device that the OS denies.
 */
export async function handleMediaPermissionRequest(
  types: MediaTypes,
  parent: BrowserWindow | undefined,
  { showsRecovery = true } = {},
): Promise<boolean> {
  const devices = getNeededDevices(types);
  let isAllowed = true;
  for (const device of devices) {
    const isDeviceAllowed = willMacPrompt(device)
      ? await systemPreferences.askForMediaAccess(device)
      : !isDeniedMediaStatus(getDeviceAccessStatus(device));
    isAllowed &&= isDeviceAllowed;
  }
  if (showsRecovery) {
    for (const device of devices) await offerSettingsIfDenied(device, parent);
  }
  return isAllowed;
}

export async function ensureMicrophoneCaptureAccess(
  parent: BrowserWindow | undefined,
  { showsRecovery = true } = {},
): Promise<boolean> {
  try {
    return await handleMediaPermissionRequest(["audio"], parent, { showsRecovery });
  } catch (error) {
    logger.warn("Failed to request microphone access:", error);
    return false;
  }
}

async function offerSettingsIfDenied(device: Device, parent: BrowserWindow | undefined): Promise<void> {
  const status = getDeviceAccessStatus(device);
  const closedAt = settingsDialogs.get(device) ?? Number.NEGATIVE_INFINITY;
  if (!isDeniedMediaStatus(status) || closedAt === "open") return;
  if (isRecent(closedAt, MEDIA_PERMISSION_SETTINGS_COOLDOWN_MS)) return;
  settingsDialogs.set(device, "open");
  try {
    const wantsSettings = await askForMediaPermissionSettings(device, parent, status === "restricted");
    if (wantsSettings) await openCapturePermissionSettings(device);
  } catch (error) {
    logger.warn("Failed to open media permission settings dialog:", error);
  } finally {
    settingsDialogs.set(device, Date.now());
  }
}
