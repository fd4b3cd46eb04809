import type { Notification } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { isPageSource, type NotificationSource } from "./notificationSource.ts";
import type { WindowsToastContent } from "./presentation/windowsToastXml.ts";

/** One admitted notification. A new record for the same id means that the earlier request was superseded. */
export interface NotificationState {
  source: NotificationSource;
  /** The native notification, once it is created. Kept here because a garbage-collected one emits no events. */
  notification?: Notification;
  /** When the native notification was created, and when the OS last reported it as shown. */
  createdAt?: number;
  shownAt?: number;
  /** When `show()` was last called again for a changed notification, until the 'close' that this causes. */
  reshownAt?: number;
  /** Set from `show()` until the OS reports the notification as shown. */
  pendingShow?: boolean;
  /** Set when the user clicks it, presses a button or replies. The OS then removes it from the screen. */
  isAnswered?: boolean;
  subtitle?: string;
  body?: string;
  /** Digest of the requested icon. An icon cannot be changed, so another one needs another notification. */
  iconKey?: string;
  windowsToast?: WindowsToastContent;
  targetUrl?: string;
  /** True if `targetUrl` only counts once the page is gone, which otherwise opens the target itself. */
  isReturnRoute?: boolean;
  serverReference?: string;
  onClose?: () => void;
  closeTimeout?: NodeJS.Timeout;
  reshowTimeout?: NodeJS.Timeout;
  /** Set while a re-show is waiting: whether it makes a sound. */
  reshowAlerts?: boolean;
  /** The earlier notification with this id, while its replacement is being created. */
  replacing?: Notification;
}

/** The notifications of this process, from their admission until they are closed. */
export class NotificationRegistry {
  readonly notificationStates = new Map<string, NotificationState>();
  readonly #notificationMutationTails = new Map<string, Promise<unknown>>();
  #isShutDown = false;

  /** True during any shutdown. Nothing is shown, closed or focused then. */
  isNotificationUnavailable(): boolean {
    return this.#isShutDown || isTerminalActionActive();
  }

  discardNotificationState(id: string): void {
    const state = this.notificationStates.get(id);
    clearTimeout(state?.closeTimeout);
    clearTimeout(state?.reshowTimeout);
    this.notificationStates.delete(id);
  }

  /**
   * Returns the notification's record, which is created if needed. A page stays the source if a notifier repeats
   * its notification, because only a page has a tab that a click can show.
   */
  rememberNotificationSource(id: string, source: NotificationSource): NotificationState {
    const state = this.notificationStates.get(id) ?? { source };
    if (isPageSource(source) || !isPageSource(state.source)) state.source = source;
    this.notificationStates.set(id, state);
    return state;
  }

  /** Runs the operations of one id in order. A failed operation does not stop the next. */
  runNotificationMutation<Result>(id: string, operation: () => Promise<Result>): Promise<Result> {
    const result = (this.#notificationMutationTails.get(id) ?? Promise.resolve()).then(operation);
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (this.#notificationMutationTails.get(id) === tail) this.#notificationMutationTails.delete(id);
      });
    this.#notificationMutationTails.set(id, tail);
    return result;
  }

  /** Returns the native notifications that were live. Returns undefined if it was shut down before. */
  shutDown(): Notification[] | undefined {
    if (this.#isShutDown) return undefined;
    this.#isShutDown = true;
    const live = [...this.notificationStates.values()].flatMap(({ notification }) => notification ?? []);
    for (const id of [...this.notificationStates.keys()]) this.discardNotificationState(id);
    this.#notificationMutationTails.clear();
    return live;
  }
}

export const notificationRegistry = new NotificationRegistry();
