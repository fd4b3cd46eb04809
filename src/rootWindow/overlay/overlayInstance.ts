import type { BrowserWindow, WebContents } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createOverlayPage, loadOverlayPage, logger, replayOverlayBootstrapState } from "./overlayPage.ts";

const OVERLAY_LOADING_SCRIM_COLOR = "#33000000";
const OVERLAY_READY_COLOR = "#00000000";
const OVERLAY_UNRESPONSIVE_GRACE_MS = 5000;

/** Logs instead of throwing, because an error would leave the window's input blocked. True on success. */
function attempt(warning: string, step: () => void): boolean {
  try {
    step();
    return true;
  } catch (error) {
    logger.warn(warning, error);
    return false;
  }
}

/** One overlay view and its renderer process, from creation to destruction. */
export class OverlayInstance {
  readonly #view = createOverlayPage();
  /** Kept separately because `view.webContents` is unavailable once the contents are closed. */
  readonly contents: WebContents = this.#view.webContents;
  readonly #host: BrowserWindow;
  readonly #onLost: (reason: string) => void;
  #stopListening: Undo = () => {};
  #overlayUnresponsiveTimer: ReturnType<typeof setTimeout> | undefined;
  #isShown = false;

  /** `onLost` is called when the renderer is gone or beyond saving, but never after `destroy`. */
  constructor(host: BrowserWindow, onLost: (reason: string) => void) {
    this.#host = host;
    this.#onLost = onLost;
  }

  /** Shows the view as a plain scrim at once, and resolves when its page has rendered. */
  async start(): Promise<void> {
    this.#stopListening = combineUndos(this.#watchProcess(), this.#followHost());
    this.#view.setBackgroundColor(OVERLAY_LOADING_SCRIM_COLOR);
    this.showExistingOverlayView();
    await loadOverlayPage(this.contents);
    replayOverlayBootstrapState(this.contents);
    this.#view.setBackgroundColor(OVERLAY_READY_COLOR);
    this.raise();
    this.focusOverlay();
  }

  showExistingOverlayView(): void {
    this.#isShown = true;
    attempt("failed to show modal overlay view", () => {
      this.contents.setBackgroundThrottling(false);
      this.#view.setVisible(true);
    });
    this.raise();
    this.focusOverlay();
  }

  /** Returns false if the view could not be detached, in which case it may still take input. */
  hideExistingOverlayView(): boolean {
    this.#isShown = false;
    // First, because a page that is hidden without throttling goes on drawing.
    attempt("failed to throttle hidden modal overlay page", () =>
      this.contents.setBackgroundThrottling(true),
    );
    return attempt("failed to detach hidden modal overlay view", () => this.#detachOverlayFromHost());
  }

  raise(): void {
    if (!this.#isShown || this.#host.isDestroyed()) return;
    const { contentView } = this.#host;
    if (contentView.children.at(-1) === this.#view) return;
    // `addChildView` moves an existing child to the top, which can make it lose focus.
    attempt("failed to ensure overlay view is on top", () => contentView.addChildView(this.#view));
    this.focusOverlay();
  }

  focusOverlay(): void {
    if (!this.#isShown || this.#host.isDestroyed() || !this.#host.isFocused()) return;
    if (this.contents.isDestroyed()) return;
    attempt("[wcv] failed to focus modal overlay", () => this.contents.focus());
  }

  destroy(): void {
    this.#isShown = false;
    clearTimeout(this.#overlayUnresponsiveTimer);
    attempt("failed to remove overlay runtime listeners", this.#stopListening);
    attempt("failed to remove overlay child view", () => this.#detachOverlayFromHost());
    if (!this.contents.isDestroyed())
      attempt("failed to close overlay renderer", () => this.contents.close());
  }

  #detachOverlayFromHost(): void {
    this.#view.setVisible(false);
    if (!this.#host.isDestroyed()) this.#host.contentView.removeChildView(this.#view);
  }

  #followHost(): Undo {
    const fit = () => {
      const { width, height } = this.#host.getContentBounds();
      this.#view.setBounds({ x: 0, y: 0, width, height });
    };
    fit();
    const window = listenTo(this.#host);
    window.on("resize", fit);
    window.on("maximize", fit);
    window.on("unmaximize", fit);
    window.on("restore", fit);
    window.on("focus", () => this.focusOverlay());
    return window.stop;
  }

  #watchProcess(): Undo {
    const page = listenTo(this.contents);
    page.on("render-process-gone", (_event, { reason }) => this.#onLost(`render-process-gone:${reason}`));
    page.on("destroyed", () => this.#onLost("destroyed"));
    page.on("unresponsive", () => {
      clearTimeout(this.#overlayUnresponsiveTimer);
      this.#overlayUnresponsiveTimer = setTimeout(() => this.#terminate(), OVERLAY_UNRESPONSIVE_GRACE_MS);
    });
    page.on("responsive", () => {
      clearTimeout(this.#overlayUnresponsiveTimer);
      this.raise();
      this.focusOverlay();
    });
    return page.stop;
  }

  /** On success, 'render-process-gone' follows. */
  #terminate(): void {
    logger.warn("[wcv] terminating unresponsive overlay");
    const crash = () => this.contents.forcefullyCrashRenderer();
    if (!attempt("[wcv] failed to terminate unresponsive overlay", crash)) this.#onLost("unresponsive");
  }
}
