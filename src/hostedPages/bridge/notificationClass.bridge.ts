/*
 * Defines the `Notification` class that the page sees and connects it to the bridge. Constructing
 * one starts an asynchronous creation, whose promise later yields the handle needed for closing.
 * Events from the bridge and the class's own 'error' and 'close' events all go through one
 * handler, which informs listeners first and then the matching `on…` property. The permission is a
 * variable shared by the whole class, and the bridge script can change it later.
 */
import type { createNotificationMembers, NotificationEvent } from "./api/notificationApi.bridge.ts";

export type NotificationPermissionState = "granted" | "denied";

type NotificationBridge = ReturnType<typeof createNotificationMembers>;
type Handler = ((event: Event) => unknown) | null;

/**
 * Replaces the page's `Notification` with a class whose notifications are native. Electron runs this
 * function's source text in the main world, so it can use nothing else of this file.
 */
export function installNotificationPolyfill(
  initialPermission: NotificationPermissionState,
  maxActions: number,
): void {
  // Read once at installation, so `Zorbel` must already be on the window.
  const bridge = (window as unknown as { readonly Zorbel: NotificationBridge }).Zorbel;
  let permission = initialPermission;

  class DesktopNotification extends EventTarget {
    static readonly maxActions = maxActions;

    static get permission(): NotificationPermissionState {
      return permission;
    }

    static async requestPermission(): Promise<NotificationPermissionState> {
      return permission;
    }

    static async showNotification(title: string, options?: object): Promise<void> {
      // Names the class instead of using `this`, which is a registration when the method is called
      // from a service worker registration.
      await new DesktopNotification(title, options).#creation;
    }

    /**
     * These defaults are set before the constructor's body runs, so the given title and options
     * overwrite them there.
     */
    readonly actions = [];
    readonly badge = "";
    readonly body = "";
    readonly data = undefined;
    readonly dir = "auto";
    readonly icon = "";
    readonly image = "";
    readonly lang = document.documentElement.lang;
    readonly requireInteraction = false;
    readonly silent = false;
    readonly tag = "";
    readonly timestamp = Date.now();
    readonly title = "";
    readonly vibrate = [];
    onclick: Handler = null;
    onclose: Handler = null;
    onerror: Handler = null;
    onshow: Handler = null;
    onaction: Handler = null;
    readonly #creation: Promise<string | undefined>;
    #destruction: Promise<void> | undefined;
    #isClosed = false;

    constructor(title: string, options: object = {}) {
      super();
      const onEvent = (event: NotificationEvent) => this.#handle(event);
      // The async wrapper turns a synchronous throw into a rejection. `onEvent` comes last so that
      // the page's options cannot replace it.
      this.#creation = (async () => bridge.createNotification({ title, ...options, onEvent }))();
      this.#creation.catch((error) => {
        const message = error instanceof Error ? error.message : "Notification request failed";
        this.#handle({ type: "error", detail: message });
      });
      Object.assign(this, { title, ...options });
    }

    #handle({ type, detail }: NotificationEvent): void {
      if (type === "close") {
        // A close can be reported both by the bridge and by `#destroy`; only the first report gets
        // through.
        if (this.#isClosed) return;
        this.#isClosed = true;
      }
      const event = new CustomEvent(type, { detail });
      const reply = type === "reply" && (detail as { readonly reply?: unknown } | undefined)?.reply;
      if (typeof reply === "string") Object.assign(event, { response: reply });
      this.dispatchEvent(event);
      // Read after the listeners have run, so a handler that a listener has just set is used. A
      // 'reply' has no entry and reaches listeners only.
      const handlers: Partial<Record<string, Handler>> = {
        click: this.onclick,
        close: this.onclose,
        error: this.onerror,
        show: this.onshow,
        action: this.onaction,
      };
      try {
        handlers[type]?.call(this, event);
      } catch (error) {
        const name = error instanceof Error ? error.name : "Error";
        console.error("[Zorbel] Notification event handler failed", name);
      }
    }

    close(): void {
      // Repeated calls share one destruction.
      this.#destruction ??= this.#destroy();
    }

    async #destroy(): Promise<void> {
      // Waits for the handle, so closing right after construction works too. After a failed
      // creation there is nothing to destroy, but 'close' is still emitted.
      const handle = await this.#creation.catch(() => undefined);
      if (handle) bridge.destroyNotification(handle);
      this.#handle({ type: "close" });
    }
  }

  Object.defineProperty(window, "Notification", {
    value: DesktopNotification,
    writable: true,
    configurable: true,
  });
  // Called by the bridge script when the OS's permission changes.
  Object.defineProperty(window, "__zorbelSetOsNotificationPermission", {
    value: (value: unknown) => {
      // Any other value, such as "default", leaves the permission as it was.
      if (value === "granted" || value === "denied") permission = value;
    },
  });
  if (typeof window.ServiceWorkerRegistration?.prototype.showNotification === "function") {
    window.ServiceWorkerRegistration.prototype.showNotification = DesktopNotification.showNotification;
  }
}
