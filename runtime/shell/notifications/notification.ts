/*
 * Emulates Electron's notifications: the class serves the application, and the controls play the
 * user and the system. `show()` dismisses the previous notification, takes a snapshot of the
 * current properties for the platform and posts it to the notification centre. A control looks the
 * entry up by snapshot id and emits the event on the owning object if that is still alive. On
 * Windows, responses can also reach an activation handler, which gets nothing until the
 * application has used notifications. Support, failure text, handler and history are shared by all
 * instances.
 */
import { randomUUID } from "node:crypto";
import type {
  ActivationArguments,
  NativeImage,
  NotificationAction,
  NotificationConstructorOptions,
} from "electron";
import { grantForeground } from "../application/applicationVisibility.ts";
import { isReady, setLaunchInfo } from "../application/readiness.ts";
import { toNativeImage } from "../images/nativeImage.ts";
import { createEvent, emitSafely, emitVetoable } from "../shellEvents.ts";
import { emitterWith, unbuilt } from "../unbuilt.ts";
import { getPosted, type Posted, post, remove, type ShownNotification } from "./notificationCentre.ts";
import { readBodyMarkup, readToastXml } from "./notificationMarkup.ts";

export type { ShownNotification } from "./notificationCentre.ts";

type CloseReason = "userCanceled" | "applicationHidden" | "timedOut";

const history: ShownNotification[] = [];

let supported = true;
let failure: string | undefined;
let activationHandler: ((details: ActivationArguments) => void) | undefined;
/**
 * Every activation passes through this slot, which holds only one: a second that arrives before
 * delivery replaces the first.
 */
let earlierActivation: ActivationArguments | undefined;
/** Electron registers with Windows for activations when the application first uses notifications. */
let isRegistered = false;

function register(): void {
  isRegistered = true;
  deliverEarlierActivation();
}

function deliverEarlierActivation(): void {
  if (!isRegistered || !activationHandler || !earlierActivation) return;
  const earlier = earlierActivation;
  // Emptied before the call, so a handler that leads back here does not receive the same
  // activation twice.
  earlierActivation = undefined;
  activationHandler(earlier);
}

/** macOS removes a notification when its object is garbage-collected, unless `getHistory` returned the object. */
const removeWhenCollected = new FinalizationRegistry((id: number) => {
  if (process.platform === "darwin") remove(id);
});

const statics = unbuilt("Notification", ["remove", "removeAll", "removeGroup"]);

function requirePlatform(member: string, platform: NodeJS.Platform): void {
  if (process.platform !== platform) throw new TypeError(`Notification.${member} is not a function`);
}

export class Notification extends emitterWith({}) {
  readonly id: string;
  readonly groupId: string;
  readonly groupTitle: string;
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
   * The snapshot id of the last successful `show()`. It is kept after the notification is gone, so
   * `close()` has to look it up before acting.
   */
  #shown: number | undefined;

  static isSupported(): boolean {
    register();
    return supported;
  }

  /** An activation that arrived before this call is delivered immediately. */
  static handleActivation(callback: (details: ActivationArguments) => void): void {
    requirePlatform("handleActivation", "win32");
    activationHandler = callback;
    deliverEarlierActivation();
  }

  static async getHistory(): Promise<Notification[]> {
    requirePlatform("getHistory", "darwin");
    return [...getPosted().values()].map((delivered) => {
      const { shown, nativeId: id, groupId } = delivered;
      const { title, subtitle, body } = shown;
      // An entry from an earlier run has no owner, and a collected owner derefs to `undefined`;
      // both get a new object with the snapshot's text. Storing it as the owner lets later events
      // reach it, and lets a later call return the same object while it lives.
      const owner = delivered.owner?.deref() ?? new Notification({ id, groupId, title, subtitle, body });
      delivered.owner = new WeakRef(owner);
      return owner as Notification;
    });
  }

  static readonly remove = statics.remove;
  static readonly removeAll = statics.removeAll;
  static readonly removeGroup = statics.removeGroup;

  constructor(options: NotificationConstructorOptions = {}) {
    super();
    register();
    // `||` also replaces an empty id with a random one, while the other options keep an empty
    // string.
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
    this.actions = options.actions ?? [];
    this.closeButtonText = options.closeButtonText ?? "";
    this.sound = options.sound ?? "";
    this.toastXml = options.toastXml ?? "";
    this.#icon = options.icon;
  }

  /** Dismisses what it showed before, which emits 'close'. */
  show(): void {
    // Runs before the checks below, so the previous notification goes even if the new one cannot
    // be shown.
    this.close();
    if (!supported) return;
    if (failure !== undefined) {
      emitVetoable(this, "failed", failure);
      return;
    }
    // The posted entry holds the object weakly; a strong reference would keep it from being
    // collected and `removeWhenCollected` from running.
    const { shown } = post({
      shown: this.#describe(),
      nativeId: this.id,
      groupId: this.groupId,
      owner: new WeakRef(this),
    });
    // Set before 'show' is emitted, so that a listener can already call `close()`.
    this.#shown = shown.id;
    removeWhenCollected.register(this, shown.id);
    history.push(shown);
    emitVetoable(this, "show");
  }

  /**
   * Copies the current properties, so later changes to them appear only after another `show()`.
   * Later spreads win over earlier ones, which is how a platform replaces common values.
   */
  #describe(): Omit<ShownNotification, "id"> {
    const { title, body, silent, urgency, timeoutType } = this;
    const common = { silent, urgency, timeoutType, toastXml: "" };
    const icon = this.#icon && toNativeImage(this.#icon);
    const content = { title, body, icon: icon && !icon.isEmpty() ? icon.toDataURL() : "" };
    if (process.platform === "linux") {
      const linuxContent = { ...content, body: readBodyMarkup(body), subtitle: "", actions: [] };
      return { ...common, ...linuxContent, replyPlaceholder: undefined };
    }
    // Toast XML replaces the title, body, icon, silence, buttons and reply field, but not urgency
    // or timeout. On other platforms it is ignored and the snapshot's `toastXml` stays empty.
    if (process.platform === "win32" && this.toastXml) {
      const toast = readToastXml(this.toastXml);
      return {
        ...common,
        toastXml: this.toastXml,
        title: toast.title,
        subtitle: toast.attribution,
        body: toast.body,
        silent: toast.silent,
        icon: toast.icon,
        actions: toast.buttons.map(({ label }) => label),
        replyPlaceholder: toast.reply?.placeholder,
      };
    }
    // An empty placeholder still means that a reply is possible; `undefined` means that there is
    // no reply field.
    return {
      ...common,
      ...content,
      subtitle: process.platform === "darwin" ? this.subtitle : "",
      actions: this.actions.map(({ text }) => text ?? ""),
      replyPlaceholder: this.hasReply ? this.replyPlaceholder : undefined,
    };
  }

  close(): void {
    // A notification that the user has already answered is no longer posted, so closing it emits
    // nothing.
    const posted = this.#shown === undefined ? undefined : getPosted().get(this.#shown);
    if (!posted) return;
    // Windows emits 'close' only once.
    if (posted.hasTimedOut) remove(posted.shown.id);
    else notificationControls.close(posted.shown.id, "applicationHidden");
  }
}

function find(id: number): Posted {
  const found = getPosted().get(id);
  if (!found) throw new Error(`The notification ${id} is not shown`);
  return found;
}

/** Called for buttons, replies, and clicks on the toasts of earlier runs. */
function activate(details: ActivationArguments): void {
  // An activation that starts the application waits until it has registered.
  if (process.platform !== "win32" || (isReady() && !isRegistered)) return;
  earlierActivation = details;
  deliverEarlierActivation();
}

/** Returns what Windows passes for a click on a part of the toast. */
function getArguments({ shown, nativeId }: Posted, type: "click" | "action" | "reply", index = 0): string {
  // Without toast XML the arguments are composed, for example `type=action&action=1&tag=call-7`
  // for the second button of the id `call-7`.
  if (!shown.toastXml) return `type=${type}${type === "action" ? `&action=${index}` : ""}&tag=${nativeId}`;
  const { launch, buttons, reply } = readToastXml(shown.toastXml);
  return { click: launch, action: buttons[index]?.arguments, reply: reply?.arguments }[type] ?? "";
}

export const notificationControls = {
  /** Includes the notifications of earlier runs that the OS still shows (macOS and Windows). */
  list: () => [...getPosted().values()].map(({ shown }) => shown),
  /** Returns one snapshot for each successful `show()`. */
  readHistory: (): readonly ShownNotification[] => history,
  click(id: number) {
    const notification = find(id);
    grantForeground();
    // Removal comes before the event, so a listener that calls `show()` again finds nothing to
    // dismiss and causes no 'close'.
    remove(id);
    // An entry with an owner ends here even if the object has been collected. Only one without an
    // owner, from an earlier run, goes on to the launch information and activation.
    if (notification.owner) {
      const owner = notification.owner.deref();
      if (owner) emitVetoable(owner, "click");
      return;
    }
    if (process.platform === "darwin" && !isReady()) setLaunchInfo({ identifier: notification.nativeId });
    activate({ type: "click", arguments: getArguments(notification, "click") });
  },
  pressAction(id: number, actionIndex: number) {
    const notification = find(id);
    // Checked before the removal, so a wrong index leaves the notification posted.
    if (notification.shown.actions[actionIndex] === undefined) {
      throw new Error(`The notification ${id} has no action ${actionIndex}`);
    }
    remove(id);
    grantForeground();
    const event = createEvent({ actionIndex, selectionIndex: -1 });
    const owner = notification.owner?.deref();
    if (owner) emitSafely(owner, "action", event, actionIndex, -1);
    // Unlike a click, this also activates on Windows when a live object has received the event.
    activate({ type: "action", arguments: getArguments(notification, "action", actionIndex), actionIndex });
  },
  reply(id: number, reply: string) {
    const notification = find(id);
    if (notification.shown.replyPlaceholder === undefined) {
      throw new Error(`The notification ${id} takes no reply`);
    }
    remove(id);
    const owner = notification.owner?.deref();
    if (owner) emitSafely(owner, "reply", createEvent({ reply }), reply);
    activate({ type: "reply", arguments: getArguments(notification, "reply"), reply });
  },
  close(id: number, reason: CloseReason = "userCanceled") {
    const notification = find(id);
    const isWindows = process.platform === "win32";
    // The toast stays listed and clickable; the flag tells `Notification.close()` to remove it
    // later without a second 'close'.
    if (isWindows && reason === "timedOut") notification.hasTimedOut = true;
    else remove(id);
    const owner = notification.owner?.deref();
    if (owner) emitSafely(owner, "close", createEvent(isWindows ? { reason } : {}));
  },
  setSupported(value: boolean) {
    supported = value;
  },
  /** Makes `show()` emit 'failed' with this text. Pass `undefined` to reset. */
  setFailure(text: string | undefined) {
    failure = text;
  },
};
