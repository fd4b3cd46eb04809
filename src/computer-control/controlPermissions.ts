import { type BrowserWindow, systemPreferences } from "electron";
import { MAC_PRIVACY_SETTINGS_URL } from "../calls/capturePermissions.ts";
import {
  getAppDisplayName,
  showPermissionRecoveryDialog,
} from "../calls/permissions/permissionRecoveryDialog.ts";
import {
  ensureScreenCaptureAccess,
  getScreenRecordingStatus,
} from "../calls/permissions/screenCaptureAccess.ts";
import { t } from "../i18n/translate.shared.ts";
import { usesDeviceControlPrivacyName } from "../platform/computerControlSupport.shared.ts";

/* Only macOS has permissions for computer control. */

export function getAccessibilityStatus(): boolean {
  return process.platform !== "darwin" || systemPreferences.isTrustedAccessibilityClient(false);
}

/** Returns an error message for the agent if a permission is missing. */
export function getPermissionFailure(): string | undefined {
  if (!getAccessibilityStatus()) {
    return "Zorbel needs the Accessibility permission (Device Control and Data Access on macOS 27) to control this Mac.";
  }
  return getScreenRecordingStatus()
    ? undefined
    : "Zorbel needs the Screen Recording permission to see this Mac’s screen.";
}

export function describeMissingPermissions(): string {
  const isRenamed = usesDeviceControlPrivacyName(process.getSystemVersion());
  const inputList = t(isRenamed ? "computerControl.deviceControl" : "computerControl.accessibility");
  return t("computerControl.accessError.permissions", { inputList });
}

/** Resolves to true if both are granted. Does not ask for Screen Recording once Accessibility is refused. */
export async function requestComputerControlPermissions(parent: BrowserWindow): Promise<boolean> {
  return (await ensureAccessibilityAccess(parent)) && ensureScreenCaptureAccess(parent);
}

async function ensureAccessibilityAccess(parent: BrowserWindow): Promise<boolean> {
  if (getAccessibilityStatus()) return true;
  // Shows the OS's own prompt, and adds the app to the list in System Settings.
  systemPreferences.isTrustedAccessibilityClient(true);
  const appName = getAppDisplayName();
  const detail = usesDeviceControlPrivacyName(process.getSystemVersion()) ? "detailDeviceControl" : "detail";
  await showPermissionRecoveryDialog({
    parent,
    title: t("dialog.accessibilityPermission.title"),
    message: t("dialog.accessibilityPermission.message", { appName }),
    detail: t(`dialog.accessibilityPermission.${detail}`, { appName }),
    settingsUrl: `${MAC_PRIVACY_SETTINGS_URL}Privacy_Accessibility`,
    appName,
    onRetry: getAccessibilityStatus,
  });
  return getAccessibilityStatus();
}
