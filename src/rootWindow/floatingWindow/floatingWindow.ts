import path from "node:path";
import {
  app,
  type BrowserWindow,
  nativeTheme,
  type Point,
  type Rectangle,
  screen,
  type WebPreferences,
} from "electron";
import type { DesktopIpcArgs, DesktopIpcChannel } from "../../ipc/contracts.shared.ts";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { getLocalAppUrl } from "../../ipc/localPages.ts";
import {
  createHardenedWebPreferences,
  isMainFrame,
  restrictWindowNavigation,
} from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { watchForHang } from "../../lang/watchForHang.ts";
import { getAppBackgroundColor } from "../chrome.ts";
import { placeWindow } from "../placeWindow.ts";
import { showFloating } from "./floatAbove.ts";
import { createFloatingBrowserWindow, type FloatingAppearance } from "./floatingAppearance.ts";

/** With a fractional scale factor, the OS rounds the position that a window is given. */
const ROUNDING_TOLERANCE = 1;

export type FloatingWindowFailure =
  | { readonly kind: "crashed"; readonly reason: string }
  | { readonly kind: "load-failed"; readonly error: unknown }
  /** The page did not send its ready message in time. */
  | { readonly kind: "not-ready" }
  | { readonly kind: "unresponsive" }
  /** The window was closed, but not by `destroy`. */
  | { readonly kind: "closed" };

export interface FloatingWindowOptions {
  /** The page's file, such as "native-card.html". */
  readonly page: string;
  /** Query parameters of the page's URL. */
  readonly query?: Readonly<Record<string, string>>;
  /** The bridge script's file, such as "nativeCard.bridge.js". */
  readonly bridge: string;
  /** The page sends this message once it can receive messages. */
  readonly readyChannel: DesktopIpcChannel;
  readonly readyTimeoutMs?: number;
  /** How long a page may be unresponsive before that counts as a failure. */
  readonly unresponsiveTimeoutMs?: number;
  readonly appearance?: Partial<FloatingAppearance>;
  readonly webPreferences?: WebPreferences;
  readonly onReady: () => void;
  /** Is not called after `destroy`. The window stays open until then, except for "closed". */
  readonly onFailure: (failure: FloatingWindowFailure) => void;
  /** Called when a display is added, removed or changed. */
  readonly onDisplayChange?: () => void;
  /** Called each time the window moves, but not for `placeAt`. */
  readonly onUserMove?: () => void;
}

/**
 * A small window of the app that floats above all others, such as the call cards. It only ever shows its own
 * local page, and only that page can send messages to it.
 */
export class FloatingWindow {
  readonly window: BrowserWindow;
  readonly #options: FloatingWindowOptions;
  readonly #displays = listenTo(screen);
  readonly #theme = listenTo(nativeTheme);
  #isReady = false;
  #isShown = false;
  #isDestroyed = false;
  /** True while our own code moves the window. On Windows that may take several steps. */
  #isPlacing = false;
  /** Where `placeAt` has put the window. Undefined once the user has moved it away. */
  #placedAt: Point | undefined;
  #readyTimer: NodeJS.Timeout | undefined;
  #stopWatchingForHang: Undo = () => {};

  constructor(options: FloatingWindowOptions) {
    this.#options = options;
    const { page, query = {}, appearance, webPreferences } = options;
    this.window = createFloatingBrowserWindow({
      opaqueColor: getAppBackgroundColor(),
      ...appearance,
      webPreferences: createHardenedWebPreferences({
        preload: path.join(app.getAppPath(), "app", options.bridge),
        autoplayPolicy: "user-gesture-required",
        backgroundThrottling: false,
        ...webPreferences,
      }),
    });
    if (process.platform === "linux" && !appearance?.opaqueColor) {
      this.#theme.on("updated", () => this.window.setBackgroundColor(getAppBackgroundColor()));
    }
    const url = new URL(getLocalAppUrl(page));
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    restrictWindowNavigation(this.window.webContents, (target) => tryParseUrl(target)?.href === url.href);
    this.#watch();
    this.window.loadURL(url.href).catch((error) => this.#fail({ kind: "load-failed", error }));
  }

  get isReady(): boolean {
    return this.#isReady && this.isAlive;
  }

  get isAlive(): boolean {
    return !this.#isDestroyed && !this.window.isDestroyed();
  }

  /** Listens for messages from the window's page, which must match the channel's contract. */
  on<Channel extends DesktopIpcChannel>(
    channel: Channel,
    listener: (...args: DesktopIpcArgs<Channel>) => void,
  ): void {
    const { webContents } = this.window;
    webContents.ipc.on(
      channel,
      createValidatedIpcListener<Channel>(
        channel,
        (_event, ...args) => listener(...args),
        ({ senderFrame }) => this.isAlive && isMainFrame(senderFrame, webContents),
      ),
    );
  }

  /** Unlike `isVisible()`, stays true on macOS while the screen is locked. */
  get isShown(): boolean {
    return this.isAlive && this.#isShown;
  }

  /** Messages sent before the page is ready are dropped, so `onReady` must send the current state. */
  send(channel: string, ...args: unknown[]): void {
    if (this.isReady) this.window.webContents.send(channel, ...args);
  }

  /** Shows the window, or raises it if it is visible. Never takes the focus. */
  show(): void {
    if (!this.isAlive) return;
    this.#isShown = true;
    if (this.window.isVisible()) this.window.moveTop();
    else this.#moveByCode(() => showFloating(this.window));
  }

  hide(): void {
    this.#isShown = false;
    if (this.isAlive) this.window.hide();
  }

  placeAt(bounds: Rectangle): void {
    if (!this.isAlive) return;
    this.#placedAt = { x: bounds.x, y: bounds.y };
    this.#moveByCode(() => placeWindow(this.window, bounds));
  }

  #moveByCode(move: () => void): void {
    this.#isPlacing = true;
    try {
      move();
    } finally {
      this.#isPlacing = false;
    }
  }

  showAt(bounds: Rectangle): void {
    this.placeAt(bounds);
    this.show();
  }

  destroy(): void {
    this.#stop();
    if (!this.window.isDestroyed()) this.window.destroy();
  }

  #watch(): void {
    const { window } = this;
    const { readyChannel, readyTimeoutMs, unresponsiveTimeoutMs = 0 } = this.#options;
    const { onDisplayChange, onUserMove } = this.#options;
    if (readyTimeoutMs !== undefined) {
      this.#readyTimer = setTimeout(() => this.#fail({ kind: "not-ready" }), readyTimeoutMs).unref();
    }
    this.on(readyChannel, () => {
      clearTimeout(this.#readyTimer);
      this.#isReady = true;
      this.#options.onReady();
    });

    window.webContents.on("render-process-gone", (_event, { reason }) =>
      this.#fail({ kind: "crashed", reason }),
    );
    this.#stopWatchingForHang = watchForHang(window, unresponsiveTimeoutMs, () =>
      this.#fail({ kind: "unresponsive" }),
    );
    window.once("closed", () => {
      this.#fail({ kind: "closed" });
      this.#stop();
    });

    if (onUserMove) {
      window.on("move", () => {
        if (this.#isPlacing || this.#isWherePlaced()) return;
        this.#placedAt = undefined;
        onUserMove();
      });
    }
    if (!onDisplayChange) return;
    this.#displays.on("display-added", onDisplayChange);
    this.#displays.on("display-removed", onDisplayChange);
    this.#displays.on("display-metrics-changed", onDisplayChange);
  }

  #isWherePlaced(): boolean {
    if (!this.#placedAt) return false;
    const { x, y } = this.window.getBounds();
    const distance = Math.max(Math.abs(x - this.#placedAt.x), Math.abs(y - this.#placedAt.y));
    return distance <= ROUNDING_TOLERANCE;
  }

  #fail(failure: FloatingWindowFailure): void {
    if (!this.#isDestroyed) this.#options.onFailure(failure);
  }

  #stop(): void {
    this.#isDestroyed = true;
    clearTimeout(this.#readyTimer);
    this.#stopWatchingForHang();
    this.#displays.stop();
    this.#theme.stop();
  }
}
