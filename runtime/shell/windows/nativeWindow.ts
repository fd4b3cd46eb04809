import type { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, Rectangle } from "electron";
import {
  activateApplication,
  areWindowsHidden,
  grantForeground,
  setApplicationActive,
} from "../application/applicationVisibility.ts";
import { cancelQuit, lastWindowClosed } from "../application/appQuit.ts";
import { retire } from "../retire.ts";
import { emitSafely, emitVetoable } from "../shellEvents.ts";
import {
  addWindow,
  focusedWindow,
  focusTopmostWindow,
  focusWindow,
  openWindows,
  raiseWindow,
  removeWindow,
} from "./desktop.ts";
import { displayChanges } from "./displays.ts";
import type { ViewNode } from "./viewNode.ts";
import { createLooks, type WindowLooks } from "./windowLooks.ts";
import { WindowPlacement } from "./windowPlacement.ts";

let lastId = 0;

/** Simulated duration of the OS's full-screen animation, in milliseconds. */
let fullScreenDelay = 0;

export function setFullScreenDelay(milliseconds: number): void {
  fullScreenDelay = milliseconds;
}

const windows = new WeakMap<object, NativeWindow>();

/** Returns the `NativeWindow` behind a `BaseWindow`, even after it has closed. */
export function nativeWindow(handle: object): NativeWindow {
  const window = windows.get(handle);
  if (!window) throw new TypeError("Not a window");
  return window;
}

/** The window manager's side of a window. Emits events on `handle`, the application's `BaseWindow`. */
export class NativeWindow {
  readonly id = ++lastId;
  readonly handle: EventEmitter;
  readonly looks: WindowLooks;
  readonly placement: WindowPlacement;
  parent: NativeWindow | undefined;
  /** The view that receives key events while the window is focused. */
  focusedView: ViewNode | undefined;
  isVisible = false;
  isMinimized = false;
  /** True while other windows cover it completely, or macOS hides the whole application. */
  isCovered = false;
  isHiddenWithApplication = false;
  /** macOS: cancels each dialog that is attached to the window. */
  readonly sheets = new Set<() => void>();
  isClosed = false;
  /** True for another program's window, such as the system browser's. */
  isForeign = false;
  #isFullScreenForPage = false;
  #root: ViewNode | undefined;
  #reportedBounds: Rectangle;
  #fullScreenChange: NodeJS.Timeout | undefined;

  constructor(handle: EventEmitter, options: BrowserWindowConstructorOptions, parent?: NativeWindow) {
    this.handle = handle;
    this.parent = parent;
    this.looks = createLooks(options);
    this.placement = new WindowPlacement(this.looks, options);
    this.#reportedBounds = this.placement.bounds;
    windows.set(handle, this);
    addWindow(this);
  }

  get root(): ViewNode | undefined {
    return this.#root;
  }

  setRoot(root: ViewNode): void {
    if (this.#root) this.#root.window = undefined;
    root.parent?.remove(root);
    root.window = this;
    root.attach();
    this.#root = root;
    this.focusedView = root;
    this.refresh();
  }

  /** Resizes the root view to the content area and refreshes every page in the window. */
  refresh(): void {
    if (!this.#root) return;
    const { width, height } = this.placement.content;
    this.#root.bounds = { x: 0, y: 0, width, height };
    this.#root.refresh();
  }

  /** True if the user can see the window. */
  isShown(): boolean {
    return this.isVisible && !this.isMinimized && !this.isCovered;
  }

  show(): void {
    if (this.#activatesApplication) activateApplication();
    this.showInactive();
    this.focus();
  }

  /** Leaves a hidden application hidden. */
  showInactive(): void {
    this.restore();
    this.setHiddenWithApplication(!this.isForeign && areWindowsHidden());
    if (this.isVisible) return;
    this.isVisible = true;
    raiseWindow(this);
    this.refresh();
    if (!this.isCovered) emitSafely(this.handle, "show");
  }

  /** macOS panels take the focus without activating the application. */
  get #activatesApplication(): boolean {
    return !this.isForeign && !(process.platform === "darwin" && this.looks.type === "panel");
  }

  hide(): void {
    if (!this.isVisible) return;
    for (const cancel of this.sheets) cancel();
    this.isVisible = false;
    // As in Electron, showing the window again does not bring them back.
    if (process.platform === "darwin") {
      for (const window of openWindows()) if (window.parent === this) window.hide();
    }
    this.#afterHiding();
    // macOS has already emitted it.
    if (!this.isCovered || process.platform !== "darwin") emitSafely(this.handle, "hide");
  }

  /** On macOS, Electron also emits 'hide' for a window that others cover, and 'show' once it is uncovered. */
  setCovered(covered: boolean): void {
    if (!covered) this.isHiddenWithApplication = false;
    if (covered === this.isCovered) return;
    this.isCovered = covered;
    if (covered) this.#afterHiding();
    else this.refresh();
    if (process.platform === "darwin" && this.isVisible) emitSafely(this.handle, covered ? "hide" : "show");
  }

  /** As macOS does to all windows of an application, for example with Command+H. */
  setHiddenWithApplication(hidden: boolean): void {
    this.isHiddenWithApplication = hidden;
    this.setCovered(hidden);
  }

  minimize(): void {
    if (this.isMinimized) return;
    this.placement.noticeNormalBounds();
    this.isMinimized = true;
    this.#afterHiding();
    emitSafely(this.handle, "minimize");
  }

  restore(): void {
    if (!this.isMinimized) return;
    this.isMinimized = false;
    raiseWindow(this);
    this.refresh();
    emitSafely(this.handle, "restore");
  }

  #afterHiding(): void {
    this.refresh();
    if (this.isFocused()) focusTopmostWindow();
  }

  isFocused(): boolean {
    return focusedWindow() === this;
  }

  /** Acts like a click on the window. */
  focus(): void {
    if (this.#activatesApplication) activateApplication();
    this.setHiddenWithApplication(!this.isForeign && areWindowsHidden());
    if (this.isShown() && this.looks.focusable) focusWindow(this);
    else if (!this.isForeign) grantForeground();
  }

  blur(): void {
    if (this.isFocused()) focusWindow(undefined);
  }

  focusChanged(focused: boolean): void {
    // A window that regains focus gives it to its own page, even if an embedded view had it before.
    if (focused) this.focusedView = this.#root;
    if (focused && this.isForeign) setApplicationActive(false);
    else if (focused && this.#activatesApplication) setApplicationActive(true);
    this.refresh();
    if (!focused) emitVetoable(this.handle, "blur");
    // The OS confirms the activation in a later task.
    else setImmediate(() => this.isFocused() && emitVetoable(this.handle, "focus"));
  }

  focusView(view: ViewNode | undefined): void {
    const previous = this.focusedView;
    this.focusedView = view ?? this.#root;
    previous?.refresh();
    this.focusedView?.refresh();
  }

  setMaximized(maximized: boolean): void {
    if (maximized) this.showInactive();
    if (this.placement.isMaximized === maximized) return;
    this.placement.isMaximized = maximized;
    this.layout();
    emitSafely(this.handle, maximized ? "maximize" : "unmaximize");
  }

  /** Asynchronous, as on a real desktop. A later call replaces a pending one. */
  setFullScreen(fullScreen: boolean): void {
    clearTimeout(this.#fullScreenChange);
    // On macOS, such a window cannot leave full screen either.
    if (!this.looks.fullScreenable && (fullScreen || process.platform === "darwin")) return;
    this.#fullScreenChange = setTimeout(() => {
      if (this.placement.isFullScreen === fullScreen) return;
      const announce = () => emitSafely(this.handle, fullScreen ? "enter-full-screen" : "leave-full-screen");
      if (process.platform === "win32") announce();
      this.placement.isFullScreen = fullScreen;
      this.layout();
      if (process.platform !== "win32") announce();
    }, fullScreenDelay);
  }

  /** Follows any page of the window into and out of HTML full screen, unless it was in full screen before. */
  setHtmlFullScreen(entered: boolean): void {
    if (entered) this.#isFullScreenForPage = !this.placement.isFullScreen;
    if (this.#isFullScreenForPage) this.setFullScreen(entered);
    emitSafely(this.handle, entered ? "enter-html-full-screen" : "leave-html-full-screen");
  }

  setBounds(bounds: Partial<Rectangle>): void {
    this.placement.normalBounds = { ...this.placement.normalBounds, ...bounds };
    this.layout();
  }

  /** Applies the current placement and emits 'move' and 'resize' for any change, whatever caused it. */
  layout(): void {
    const [before, now] = [this.#reportedBounds, this.placement.bounds];
    this.#reportedBounds = now;
    this.refresh();
    const moved = now.x !== before.x || now.y !== before.y;
    if (moved) emitSafely(this.handle, "move");
    if (moved && process.platform === "darwin") emitSafely(this.handle, "moved");
    if (now.width !== before.width || now.height !== before.height) emitSafely(this.handle, "resize");
  }

  /** Acts like the close button: a 'close' listener can cancel, and then the page's beforeunload. */
  close(): void {
    if (emitVetoable(this.handle, "close")) cancelQuit();
    else void this.unloadAndDestroy();
  }

  async unloadAndDestroy(): Promise<void> {
    if (await (this.#root?.runBeforeUnload() ?? true)) this.destroy();
    else cancelQuit();
  }

  destroy(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    clearTimeout(this.#fullScreenChange);
    for (const window of openWindows()) if (window.parent === this) window.destroy();
    const wasFocused = this.isFocused();
    this.blur();
    removeWindow(this);
    retire(this.handle);
    emitSafely(this.handle, "closed");

    this.#root?.destroyPage();
    if (wasFocused && !focusedWindow()) focusTopmostWindow();
    if (!this.isForeign && openWindows().length === 0) lastWindowClosed();
  }
}

// Refit maximised and full-screen windows when a display changes.
displayChanges.on("change", () => {
  for (const window of openWindows()) window.layout();
});
