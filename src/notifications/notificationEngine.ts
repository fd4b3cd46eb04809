import { join } from "node:path";
import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { setChatUrlNavigationHandler } from "../serverView/routing/chatNavigation.ts";
import { createDirectEvents } from "./directEvents.ts";
import { createNotificationAdmission } from "./notificationAdmission.ts";
import { type NotificationRegistry, notificationRegistry } from "./notificationRegistry.ts";
import type { NotificationSource } from "./notificationSource.ts";
import { createBlockedNotice } from "./presentation/blockedNotice.ts";
import { createClickRouting } from "./presentation/clickRouting.ts";
import { createIconResolver } from "./presentation/notificationIcons.ts";
import { NotificationPresenter } from "./presentation/notificationPresenter.ts";
import { ShownNotifications } from "./presentation/shownNotifications.ts";
import { ToastIconStore } from "./presentation/toastIcons.ts";
import { type WorkspaceFocus, workspaceFocus } from "./presentation/workspaceFocus.ts";

const logger = createLogger("notifications");
const TOAST_ICON_FOLDER = "Notification Icons";

interface NotificationEngineOptions {
  readonly registry: NotificationRegistry;
  readonly focus: WorkspaceFocus;
}

/** Shows notifications for hosted pages and notifiers, and follows each one until it closes. */
export function createNotificationEngine({ registry, focus }: NotificationEngineOptions) {
  const events = createDirectEvents(registry);
  const { emitDirectNotificationEvent } = events;
  const clicks = createClickRouting({ registry, focus, emitDirectNotificationEvent });
  const shown = new ShownNotifications(registry);
  const toastIcons = new ToastIconStore(() => join(app.getPath("userData"), TOAST_ICON_FOLDER));
  const presenter = new NotificationPresenter({
    registry,
    shown,
    emitDirectNotificationEvent,
    handleClick: clicks.handleNotificationClick,
    resolveIcon: createIconResolver(),
    toastIcons,
    noticeBlockedNotifications: createBlockedNotice(),
  });
  const admission = createNotificationAdmission({
    registry,
    shown,
    presenter,
    toastIcons,
    emitDirectNotificationEvent,
  });

  return {
    /**
     * Shows a notification for a hosted page or a notifier. `request` is validated as `NotificationOptions`.
     * Resolves to the notification's id without waiting until it is shown, or to undefined if it was dropped.
     */
    async handleCreateEvent(request: unknown, source: NotificationSource): Promise<string | undefined> {
      return admission.admitNotification(request, source);
    },
    /** Closes a notification once the user had time to read it. Also cancels one that is not yet shown. */
    closeNotificationWithMinimumLifetime(id: string): void {
      shown.closeNotificationWithMinimumLifetime(id);
    },
    clearToastIcons: () => toastIcons.clearToastIcons(),
    prepareNotificationsForShutdown(): void {
      const live = registry.shutDown();
      if (!live) return;
      setChatUrlNavigationHandler(undefined);
      events.cancelOpenExchanges();
      clicks.cancelPendingClicks();
      admission.forgetRecentRequests();
      shown.forgetSounds();
      // Toasts stay in the Windows action centre, where a click starts Zorbel again.
      if (process.platform === "win32") return;
      for (const notification of live) {
        try {
          notification.close();
        } catch (error) {
          logger.error("Failed to close notification during shutdown", error);
        }
      }
    },
  };
}

export const {
  handleCreateEvent,
  closeNotificationWithMinimumLifetime,
  clearToastIcons,
  prepareNotificationsForShutdown,
} = createNotificationEngine({ registry: notificationRegistry, focus: workspaceFocus });
