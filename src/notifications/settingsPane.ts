import { shell } from "electron";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("notifications/settingsPane");

const NOTIFICATION_SETTINGS_URLS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "x-apple.systempreferences:com.apple.Notifications-Settings.extension",
  win32: "ms-settings:notifications",
};

export function hasNotificationSettingsPane(): boolean {
  return NOTIFICATION_SETTINGS_URLS[process.platform] !== undefined;
}

/** Resolves to false if the OS has no such page or failed to open it. */
export async function openNotificationSettings(): Promise<boolean> {
  const url = NOTIFICATION_SETTINGS_URLS[process.platform];
  if (!url) return false;
  try {
    // Bypasses our `openExternal`, which blocks "ms-settings:" so that pages cannot open system settings.
    await shell.openExternal(url);
    return true;
  } catch (error) {
    logger.warn("Failed to open the notification settings", error);
    return false;
  }
}
