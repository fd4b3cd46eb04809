import type { Notification } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { getSourceTabId, isPageSource, type NotificationSource } from "./notificationSource.ts";
import type { WindowsToastContent } from "./presentation/windowsToastXml.ts";

/** One admitted notification. A new record for the same id means that the earlier request was superseded. */
export interface NotificationState {
  source?: NotificationSource;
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
  serverReference?: string;
  onClose?: () => void;
  closeTimeout?: NodeJS.Timeout;
  reshowTimeout?: NodeJS.Timeout;
  /** Set while a re-show is waiting: whether it makes a sound. */
  reshowAlerts?: boolean;
  /** The earlier notification with this id, while its replacement is being created. */
  replacing?: Notification;
}

/** Ranks sources by how much they know about where a click should lead. */
function scoreSource(source: NotificationSource | undefined): number {
  if (!source) return 0;
  if (!isPageSource(source)) return 1;
  return getSourceTabId(source) === undefined ? 2 : 3;
}

/** The notifications of this process, from their admission until they are closed. */
export class NotificationRegistry {
  /** The native notifications by id. Keeps them alive: a garbage-collected one emits no events. */
  readonly notifications = new Map<string, Notification>();
  readonly notificationStates = new Map<string, NotificationState>();
  readonly #mutationTails = new Map<string, Promise<unknown>>();
  #isShutDown = false;

  /** True during any shutdown. Nothing is shown, closed or focused then. */
  isNotificationUnavailable(): boolean {
    return this.#isShutDown || isTerminalActionActive();
  }

  getNotificationState(id: string): NotificationState {
    let state = this.notificationStates.get(id);
    if (!state) {
      state = {};
      this.notificationStates.set(id, state);
    }
    return state;
  }

  discardNotificationState(id: string): void {
    const state = this.notificationStates.get(id);
    clearTimeout(state?.closeTimeout);
    clearTimeout(state?.reshowTimeout);
    this.notificationStates.delete(id);
    this.notifications.delete(id);
  }

  /** Returns the source in force, which is an earlier one if that knows more. */
  rememberNotificationSource(id: string, source?: NotificationSource): NotificationSource | undefined {
    const state = this.getNotificationState(id);
    if (source && scoreSource(source) >= scoreSource(state.source)) state.source = source;
    return state.source;
  }

  /** Runs the operations of one id in order. A failed operation does not stop the next. */
  runNotificationMutation<Result>(id: string, operation: () => Promise<Result>): Promise<Result> {
    const result = (this.#mutationTails.get(id) ?? Promise.resolve()).then(operation);
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (this.#mutationTails.get(id) === tail) this.#mutationTails.delete(id);
      });
    this.#mutationTails.set(id, tail);
    return result;
  }

  /** Returns the native notifications that were live. Returns undefined if it was shut down before. */
  shutDown(): Notification[] | undefined {
    if (this.#isShutDown) return undefined;
    this.#isShutDown = true;
    const live = [...this.notifications.values()];
    for (const id of [...this.notificationStates.keys()]) this.discardNotificationState(id);
    this.notifications.clear();
    this.#mutationTails.clear();
    return live;
  }
}

export const notificationRegistry = new NotificationRegistry();
