/*
 * Gives the page its notification class and tells it whether notifications are permitted. The
 * first value comes from a launch argument when the class is installed. On Windows, messages from
 * the main process and one request at the start then pass later values to the same setter, which
 * hands them to a function on the page's window.
 */
import { contextBridge } from "electron";
import { parseDesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import { OS_NOTIFICATION_PERMISSION_CHANNEL } from "../../ipc/schemas.shared.ts";
import { invokeValidated } from "../../ipc/workspaceCalls.bridge.ts";
import { logger } from "./bridgeLog.bridge.ts";
import { installNotificationPolyfill, type NotificationPermissionState } from "./notificationClass.bridge.ts";

const MAX_ACTIONS = process.platform === "linux" ? 0 : 4;

function setPermission(permission: NotificationPermissionState): void {
  try {
    // The function runs in the page's own world and cannot see this scope, so the value has to
    // travel through `args`.
    contextBridge.executeInMainWorld({
      func: (value: NotificationPermissionState) =>
        (
          window as unknown as {
            __zorbelSetOsNotificationPermission(value: NotificationPermissionState): void;
          }
        ).__zorbelSetOsNotificationPermission(value),
      args: [permission],
    });
  } catch (error) {
    logger.warn("[Zorbel] Failed to update notification permission", error);
  }
}

/** The permission only informs the page. The main process decides what is shown. */
export function installNotifications(): void {
  const isBlocked = process.argv.includes("--zorbel-os-notifications-blocked");
  contextBridge.executeInMainWorld({
    func: installNotificationPolyfill,
    args: [isBlocked ? "denied" : "granted", MAX_ACTIONS],
  });
}

/** Only Windows tells whether it shows Zorbel's notifications. */
export function followOsNotificationPermission(): void {
  if (process.platform !== "win32") return;
  // Subscribing before the request means that a change during the request is not missed.
  subscribeToMain(OS_NOTIFICATION_PERMISSION_CHANNEL, (...args) => {
    const lookup = parseDesktopIpcArgs(OS_NOTIFICATION_PERMISSION_CHANNEL, args);
    if (lookup.success) setPermission(lookup.data[0]);
  });
  invokeValidated("notifications/get-os-permission").then(setPermission, (error) =>
    logger.warn("[Zorbel] Could not read the notification permission", error),
  );
}
