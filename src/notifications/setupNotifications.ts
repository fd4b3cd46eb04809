import { Notification } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { setChatUrlNavigationHandler } from "../serverView/routing/chatNavigation.ts";
import {
  APP_TERMINAL_DRAIN_STARTED,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_LOGOUT,
  PALVIX_LOGOUT_ALL,
} from "../store/actions.shared.ts";
import { listen } from "../store/store.shared.ts";
import {
  handleMacNotificationClick,
  handleToastActivation,
  RestoredMacNotifications,
} from "./earlierNotifications.ts";
import { registerNotificationChannels } from "./notificationChannels.ts";
import { clearToastIcons, prepareNotificationsForShutdown } from "./notificationEngine.ts";
import { followOsToastPermission } from "./osToastPermission.ts";
import { focusWorkspaceChat } from "./presentation/workspaceFocus.ts";

const logger = createLogger("notifications");

const SIGN_OUT_ACTIONS: readonly string[] = [PALVIX_LOGOUT, PALVIX_LOGOUT_ALL, PALVIX_ACCOUNT_DISCONNECTED];

function handleWindowsToasts(): void {
  try {
    // Electron only receives activations once notifications have been used, and this call is enough.
    Notification.isSupported();
    Notification.handleActivation(handleToastActivation);
  } catch (error) {
    logger.warn("Could not register the toast activation handler", error);
  }
}

/**
 * Starts everything that shows or routes a notification. All of it stops when the quit drain begins.
 * `launchNotificationId` is the id of the macOS notification whose click started the app.
 */
export function setupNotifications(launchNotificationId?: string): void {
  logger.debug("Registering native notification handlers");
  const earlierNotifications = new RestoredMacNotifications();
  setChatUrlNavigationHandler(focusWorkspaceChat);
  listen(APP_TERMINAL_DRAIN_STARTED, () => {
    prepareNotificationsForShutdown();
    earlierNotifications.forget();
  });
  if (process.platform === "win32") {
    followOsToastPermission();
    listen(
      ({ type }) => SIGN_OUT_ACTIONS.includes(type),
      () => void clearToastIcons(),
    );
    handleWindowsToasts();
  }
  if (process.platform === "darwin") {
    handleMacNotificationClick(launchNotificationId);
    earlierNotifications
      .restoreMacNotifications()
      .catch((error) => logger.warn("Could not reattach earlier notifications", error));
  }
  registerNotificationChannels();
}
