/*
 * Implements Electron's `Notification` without a real display. `show()` takes a snapshot, adds it
 * to the visible ones and to the history, and emits 'show'. `notificationControls` plays the
 * person: a response finds the notification by the snapshot's id, removes it from the visible ones
 * and emits the event on it; clicks, actions and replies then go to the activation handler as well
 * on Windows. The switches for support and failure belong to the module and so apply to every
 * notification.
 */
import { randomUUID } from "node:crypto";
import type {
  ActivationArguments,
  NativeImage,
  NotificationAction,
  NotificationConstructorOptions,
} from "electron";
import { createEvent, emitSafely, emitVetoable } from "./shellEvents.ts";
import { emitterWith, unbuilt } from "./unbuilt.ts";

type CloseReason = "userCanceled" | "applicationHidden" | "timedOut";

/** A snapshot of what one `show()` call displayed. */
export interface ShownNotification {
  /**
   * Stands for one showing: the same `Notification` gets a new id each time it is shown.
   */
  readonly id: number;
  readonly title: string;
  readonly subtitle: string;
  readonly body: string;
  readonly silent: boolean;
  readonly hasIcon: boolean;
  readonly actions: readonly string[];
  readonly replyPlaceholder: string | undefined;
  readonly urgency: string;
  readonly timeoutType: string;
  readonly toastXml: string;
}

let lastId = 0;
/**
 * Holds at most one entry for each notification, because `show()` removes its previous one.
 */
const visible = new Map<number, { readonly notification: Notification; readonly shown: ShownNotification }>();
const history: ShownNotification[] = [];

let supported = true;
/**
 * Undefined means no failure; any text, even an empty one, makes `show()` fail.
 */
let failure: string | undefined;
let activationHandler: ((details: ActivationArguments) => void) | undefined;
/**
 * Holds one activation: another that arrives before a handler is set replaces it.
 */
let earlierActivation: ActivationArguments | undefined;
/** Notifications from a previous run that are still in the OS's notification centre. */
let delivered: NotificationConstructorOptions[] = [];

const statics = unbuilt("Notification", ["remove", "removeAll", "removeGroup"]);

export class Notification extends emitterWith({}) {
  readonly id: string;
  readonly groupId: string;
  readonly groupTitle: string;
  /**
   * This and the other writable properties are read at each `show()`, so a change does not alter
   * what is already displayed.
   */
  title: string;
  subtitle: string;
  body: string;
  silent: boolean;
  hasReply: boolean;
  replyPlaceholder: string;
  timeoutType: "default" | "never";
  urgency: "normal" | "critical" | "low";
  actions: NotificationAction[];
  closeButtonText: string;
  sound: string;
  toastXml: string;
  readonly #icon: NativeImage | string | undefined;
  /**
   * Stays set after a response or a close, so `visible` has to be asked whether the notification
   * is still displayed.
   */
  #shown: number | undefined;

  static isSupported(): boolean {
    return supported;
  }

  /** An activation that arrived before this call is delivered immediately. */
  static handleActivation(callback: (details: ActivationArguments) => void): void {
    activationHandler = callback;
    const earlier = earlierActivation;
    // Cleared before the callback runs, so the activation is delivered once even if the callback
    // registers another handler.
    earlierActivation = undefined;
    if (earlier) callback(earlier);
  }

  static async getHistory(): Promise<Notification[]> {
    // Creates new objects on each call, without showing them. Options without an id get a
    // different random one each time.
    return delivered.map((options) => new Notification(options));
  }

  static readonly remove = statics.remove;
  static readonly removeAll = statics.removeAll;
  static readonly removeGroup = statics.removeGroup;

  constructor(options: NotificationConstructorOptions = {}) {
    super();
    // Unlike the defaults below, this also replaces an empty string, so the id is never empty.
    this.id = options.id || randomUUID();
    this.groupId = options.groupId ?? "";
    this.groupTitle = options.groupTitle ?? "";
    this.title = options.title ?? "";
    this.subtitle = options.subtitle ?? "";
    this.body = options.body ?? "";
    this.silent = options.silent ?? false;
    this.hasReply = options.hasReply ?? false;
    this.replyPlaceholder = options.replyPlaceholder ?? "";
    this.timeoutType = options.timeoutType ?? "default";
    this.urgency = options.urgency ?? "normal";
    // The caller's array is kept as it is, so later changes to it appear in the next snapshot.
    this.actions = options.actions ?? [];
    this.closeButtonText = options.closeButtonText ?? "";
    this.sound = options.sound ?? "";
    this.toastXml = options.toastXml ?? "";
    this.#icon = options.icon;
  }

  show(): void {
    // Done before the checks, so the previous showing disappears even if this one fails. It gets
    // no 'close' event.
    if (this.#shown !== undefined) visible.delete(this.#shown);
    if (!supported) return;
    if (failure !== undefined) {
      emitVetoable(this, "failed", failure);
      return;
    }
    const shown = this.#describe();
    this.#shown = shown.id;
    // Registered before 'show' is emitted, so a listener can already close the notification.
    visible.set(shown.id, { notification: this, shown });
    history.push(shown);
    emitVetoable(this, "show");
  }

  #describe(): ShownNotification {
    const { title, subtitle, body, silent, urgency, timeoutType, toastXml } = this;
    return {
      id: ++lastId,
      title,
      subtitle,
      body,
      silent,
      hasIcon: this.#icon !== undefined,
      actions: this.actions.map(({ text }) => text ?? ""),
      replyPlaceholder: this.hasReply ? this.replyPlaceholder : undefined,
      urgency,
      timeoutType,
      toastXml,
    };
  }

  close(): void {
    // Calling `close()` before the first showing or after a response does nothing, whereas the
    // controls throw for an id that is not visible.
    if (this.#shown !== undefined && visible.has(this.#shown)) {
      notificationControls.close(this.#shown, "applicationHidden");
    }
  }
}

function find(id: number): Notification {
  const found = visible.get(id);
  if (!found) throw new Error(`The notification ${id} is not shown`);
  return found.notification;
}

/** Windows also reports every activation to the `Notification.handleActivation` callback. */
function activate(details: ActivationArguments): void {
  if (process.platform !== "win32") return;
  if (activationHandler) activationHandler(details);
  else earlierActivation = details;
}

export const notificationControls = {
  list: () => [...visible.values()].map(({ shown }) => shown),
  /** Returns one snapshot for each successful `show()`. */
  readHistory: (): readonly ShownNotification[] => history,
  click(id: number) {
    const notification = find(id);
    // Removed before the event: a listener that calls `close()` causes no extra 'close', and one
    // that calls `show()` keeps its new showing. The other responses keep the same order.
    visible.delete(id);
    emitVetoable(notification, "click");
    activate({ type: "click", arguments: "" });
  },
  pressAction(id: number, actionIndex: number) {
    const notification = find(id);
    visible.delete(id);
    // The values travel both on the event object and as separate arguments.
    emitSafely(notification, "action", createEvent({ actionIndex, selectionIndex: -1 }), actionIndex, -1);
    activate({ type: "action", arguments: "", actionIndex });
  },
  reply(id: number, reply: string) {
    const notification = find(id);
    visible.delete(id);
    emitSafely(notification, "reply", createEvent({ reply }), reply);
    activate({ type: "reply", arguments: "", reply });
  },
  // A close made here counts as the person's unless another reason is given, while
  // `Notification.close()` passes "applicationHidden". Listeners see the reason on Windows only,
  // and no activation is reported.
  close(id: number, reason: CloseReason = "userCanceled") {
    const notification = find(id);
    visible.delete(id);
    emitSafely(notification, "close", createEvent(process.platform === "win32" ? { reason } : {}));
  },
  setSupported(value: boolean) {
    // Affects later calls of `show()`; what is already visible stays.
    supported = value;
  },
  /** Makes `show()` emit 'failed' with this text. Pass `undefined` to reset. */
  setFailure(text: string | undefined) {
    failure = text;
  },
  /** Simulates a click on a notification from a previous run (Windows only). */
  activateFromPreviousRun: activate,
  setDelivered(notifications: NotificationConstructorOptions[]) {
    // Replaces the earlier list; `getHistory()` reads it at the time of its call.
    delivered = notifications;
  },
};
