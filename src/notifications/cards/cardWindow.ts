import { BrowserWindow, type Display, Menu, type MenuItemConstructorOptions, nativeTheme } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { chooseDisplay } from "../../rootWindow/floatingWindow/chooseDisplay.ts";
import {
  FloatingWindow,
  type FloatingWindowFailure,
} from "../../rootWindow/floatingWindow/floatingWindow.ts";
import { type NativeCardAction, type NativeCardState, STATE_CHANNEL } from "./nativeCardProtocol.shared.ts";

const logger = createLogger("notifications/native-card");

const WINDOW_WIDTH = 344;
const WINDOW_MARGIN = 12;
const MIN_WINDOW_HEIGHT = 1;
const MAX_WINDOW_HEIGHT = 2000;
const READY_TIMEOUT_MS = 4000;

interface CardWindowOptions {
  readonly readState: () => NativeCardState;
  readonly onAction: (cardId: string, action: NativeCardAction) => void;
  /** Returns the menu to open, if any. */
  readonly onMenuRequest: (cardId: string) => readonly MenuItemConstructorOptions[] | undefined;
  readonly onFailure: () => void;
}

/** The window that shows all cards. It is visible only while there are cards and their height is known. */
export class CardWindow {
  readonly #options: CardWindowOptions;
  readonly #floating: FloatingWindow;
  readonly #theme = listenTo(nativeTheme);
  #contentHeight = 0;
  #displayId: number | undefined;
  #openedMenu: { readonly cardId: string; readonly menu: Menu } | undefined;

  constructor(options: CardWindowOptions) {
    this.#options = options;
    this.#floating = new FloatingWindow({
      page: "native-card.html",
      query: { platform: process.platform },
      bridge: "nativeCard.bridge.js",
      readyChannel: "native-card/ready",
      readyTimeoutMs: READY_TIMEOUT_MS,
      appearance: { width: WINDOW_WIDTH, height: MIN_WINDOW_HEIGHT, focusable: false },
      onReady: () => this.update(),
      onFailure: (failure) => this.#fail(failure),
      onDisplayChange: () => this.#floating.isShown && this.#place(),
    });
    this.#floating.on("native-card/action", options.onAction);
    this.#floating.on("native-card/open-menu", (cardId, point) => this.#openMenu(cardId, point));
    this.#floating.on("native-card/resize", (height) => {
      this.#contentHeight = height;
      if (options.readState().cards.length === 0) this.#floating.hide();
      else this.#place();
    });
    this.#theme.on("updated", () => this.update());
  }

  /** Call after every change of the cards. */
  update(): void {
    const state = this.#options.readState();
    this.#floating.send(STATE_CHANNEL, state);
    if (!state.cards.some(({ id }) => id === this.#openedMenu?.cardId)) this.#closeMenu();
    if (state.cards.length === 0) this.#floating.hide();
  }

  destroy(): void {
    this.#theme.stop();
    this.#closeMenu();
    this.#floating.destroy();
  }

  /** Uses the corner where the OS shows its own notifications. */
  #place(): void {
    const { workArea } = this.#chooseDisplay();
    const available = workArea.height - 2 * WINDOW_MARGIN;
    const height = Math.max(MIN_WINDOW_HEIGHT, Math.min(this.#contentHeight, MAX_WINDOW_HEIGHT, available));
    const isAtBottom = process.platform === "win32";
    this.#floating.showAt({
      x: workArea.x + workArea.width - WINDOW_WIDTH - WINDOW_MARGIN,
      y: isAtBottom ? workArea.y + workArea.height - height - WINDOW_MARGIN : workArea.y + WINDOW_MARGIN,
      width: WINDOW_WIDTH,
      height,
    });
  }

  /** Stays on one display while the window is visible, so that no card moves away from the pointer. */
  #chooseDisplay(): Display {
    const display = chooseDisplay(this.#floating.isShown ? this.#displayId : undefined);
    this.#displayId = display.id;
    return display;
  }

  #openMenu(cardId: string, { x, y }: { readonly x: number; readonly y: number }): void {
    const template = this.#options.onMenuRequest(cardId);
    if (!template) return;
    const { window } = this.#floating;
    const menu = Menu.buildFromTemplate([...template]);
    const opened = { cardId, menu };
    this.#openedMenu = opened;
    const releaseFocus = process.platform === "win32" ? focusForMenu(window) : undefined;
    const callback = () => {
      if (this.#openedMenu === opened) this.#openedMenu = undefined;
      releaseFocus?.();
    };
    menu.popup({ window, x: Math.round(x), y: Math.round(y), callback });
  }

  #closeMenu(): void {
    const { window } = this.#floating;
    if (!window.isDestroyed()) this.#openedMenu?.menu.closePopup(window);
  }

  #fail(failure: FloatingWindowFailure): void {
    if (failure.kind === "load-failed") logger.error("Failed to load the native card window", failure.error);
    logger.error(describeFailure(failure));
    this.#options.onFailure();
  }
}

/**
 * Windows closes a popup menu once its window loses the focus, so a click elsewhere would not close the menu of
 * a window that never has it. Call the returned function when the menu has closed.
 */
function focusForMenu(window: BrowserWindow): () => void {
  window.setFocusable(true);
  // `setFocusable(true)` also gives the window a taskbar button, and takes the focus away.
  window.setSkipTaskbar(true);
  window.focus();
  return () => {
    if (window.isDestroyed()) return;
    const focused = BrowserWindow.getFocusedWindow();
    window.setFocusable(false);
    // The chosen item may have revealed the root window.
    if (focused !== window) focused?.focus();
  };
}

function describeFailure(failure: FloatingWindowFailure): string {
  switch (failure.kind) {
    case "closed":
      return "Native card window closed unexpectedly";
    case "crashed":
      return `Native card renderer exited (${failure.reason})`;
    case "unresponsive":
      return "Native card renderer became unresponsive";
    case "not-ready":
      return "Native card renderer did not become ready";
    case "load-failed":
      return "Native card window failed to load";
  }
}
