import type { Notification } from "electron";
import { setWithLimit } from "../../lang/setWithLimit.shared.ts";
import { isRecent } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { NotificationRegistry, NotificationState } from "../notificationRegistry.ts";
import { buildWindowsToastXml } from "./windowsToastXml.ts";

const logger = createLogger("notifications");

const NOTIFICATION_SOUND_SPACING_MS = 3000;
const MAX_SOUND_KEYS = 256;
const ROUTED_NOTIFICATION_MINIMUM_LIFETIME_MS = 5000;
const DEFAULT_NOTIFICATION_MINIMUM_LIFETIME_MS = 2000;
const NOTIFICATION_UPDATE_RESHOW_DEBOUNCE_MS = 1500;
/** How long the OS may take to report the dismissal that a second `show()` causes. */
const RESHOW_DISMISSAL_MS = 1000;

/** Returns how long until the notification has been shown for `duration`. 0 if it was never shown. */
function getTimeLeft(shownAt = 0, duration: number): number {
  return isRecent(shownAt, duration) ? shownAt + duration - Date.now() : 0;
}

/** Shows native notifications, shows changed ones again, and closes them. */
export class ShownNotifications {
  readonly #registry: NotificationRegistry;
  readonly #lastNotificationSoundAt = new Map<string, number>();

  constructor(registry: NotificationRegistry) {
    this.#registry = registry;
  }

  /** Returns false if the workspace's last sound was too recent. */
  claimNotificationSound(workspace: string): boolean {
    if (isRecent(this.#lastNotificationSoundAt.get(workspace) ?? 0, NOTIFICATION_SOUND_SPACING_MS))
      return false;
    setWithLimit(this.#lastNotificationSoundAt, workspace, Date.now(), MAX_SOUND_KEYS);
    return true;
  }

  /** A quiet notification makes no sound now, but may when it is shown again. */
  presentNotification(
    notification: Notification,
    { windowsToast: toast }: NotificationState,
    isQuiet: boolean,
  ): void {
    if (!isQuiet || notification.silent) {
      notification.show();
      return;
    }
    notification.silent = true;
    if (toast) notification.toastXml = buildWindowsToastXml({ ...toast, silent: true });
    try {
      notification.show();
    } finally {
      notification.silent = false;
      if (toast) notification.toastXml = buildWindowsToastXml(toast);
    }
  }

  /** Called when the OS reports the notification as shown. */
  handleShown(id: string, state: NotificationState): void {
    state.pendingShow = false;
    state.shownAt = Date.now();
    state.isAnswered = false;
    this.#scheduleReshow(id, state);
  }

  /** Shows a changed notification again, but not right after it was last shown. */
  requestReshow(id: string, state: NotificationState, alerts: boolean): void {
    state.reshowAlerts = alerts || (state.reshowAlerts ?? false);
    this.#scheduleReshow(id, state);
  }

  #scheduleReshow(id: string, state: NotificationState): void {
    if (state.reshowAlerts === undefined || state.reshowTimeout || state.pendingShow) return;
    const delay = getTimeLeft(state.shownAt, NOTIFICATION_UPDATE_RESHOW_DEBOUNCE_MS);
    if (delay === 0) {
      this.#reshow(id, state);
      return;
    }
    state.reshowTimeout = setTimeout(() => {
      state.reshowTimeout = undefined;
      this.#reshow(id, state);
    }, delay);
  }

  #reshow(id: string, state: NotificationState): void {
    const alerts = state.reshowAlerts;
    state.reshowAlerts = undefined;
    const { notification } = state;
    if (this.#registry.isNotificationUnavailable() || !notification) return;
    this.cancelPendingClose(state);
    state.reshownAt = Date.now();
    try {
      this.presentNotification(notification, state, !alerts);
    } catch (error) {
      this.#registry.discardNotificationState(id);
      logger.error("Failed to re-show an updated notification", error);
    }
  }

  /**
   * Called for each 'close' event. True if it comes from `show()`, which first dismisses what it showed before,
   * and not from the user.
   */
  takeReshowDismissal(state: NotificationState): boolean {
    const { reshownAt = 0 } = state;
    state.reshownAt = undefined;
    return isRecent(reshownAt, RESHOW_DISMISSAL_MS);
  }

  cancelPendingClose(state: NotificationState): void {
    clearTimeout(state.closeTimeout);
    state.closeTimeout = undefined;
  }

  cancelPendingReshow(state: NotificationState): void {
    clearTimeout(state.reshowTimeout);
    state.reshowTimeout = undefined;
    state.reshowAlerts = undefined;
  }

  /** The notification ends even if the OS fails to close it. */
  closeNativeNotification(id: string, failureMessage = "Failed to close notification"): void {
    try {
      this.#registry.notificationStates.get(id)?.notification?.close();
    } catch (error) {
      logger.error(failureMessage, error);
    }
    // Undefined if 'close' was emitted meanwhile.
    this.#registry.notificationStates.get(id)?.onClose?.();
  }

  closeNotificationWithMinimumLifetime(id: string): void {
    const state = this.#registry.notificationStates.get(id);
    if (!state?.notification) {
      this.#registry.discardNotificationState(id);
      return;
    }
    this.cancelPendingClose(state);
    // Showing an earlier update again would undo the close.
    this.cancelPendingReshow(state);
    const lifetime = state.targetUrl
      ? ROUTED_NOTIFICATION_MINIMUM_LIFETIME_MS
      : DEFAULT_NOTIFICATION_MINIMUM_LIFETIME_MS;
    const remaining = getTimeLeft(state.shownAt, lifetime);
    if (remaining === 0) this.closeNativeNotification(id);
    else state.closeTimeout = setTimeout(() => this.closeNativeNotification(id), remaining);
  }

  forgetSounds(): void {
    this.#lastNotificationSoundAt.clear();
  }
}
