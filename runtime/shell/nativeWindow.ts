/*
 * Models the state of a window and the order in which its changes become events on its handle.
 * Flags for visible, minimized, maximized and full screen sit beside one set of normal bounds, and
 * `getBounds()` derives the current place from these and the matching display. Changes of geometry
 * end in `layout()`, which compares with the bounds reported last, refits the pages and emits the
 * events. The constructor adds the window to the desktop's shared list, through which raising and
 * focus work, and `destroy()` removes it. Closing asks the application, then the page, and then
 * destroys.
 */
import type { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, Rectangle } from "electron";
import { pageControl } from "../engine/webContents.ts";
import {
  addWindow,
  focusedWindow,
  focusTopmostWindow,
  focusWindow,
  openWindows,
  raiseWindow,
  removeWindow,
} from "./desktop.ts";
import { emitSafely, emitVetoable } from "./events.ts";
import { lastWindowClosed, quitWasRefused } from "./quit.ts";
import { retire } from "./retire.ts";
import { displayChanges, getDisplayMatching, screen } from "./screen.ts";
import type { ViewNode } from "./viewNode.ts";
import { getFrameHeight, getMaximizedBounds } from "./windowFrame.ts";
import { createLooks, type WindowLooks } from "./windowLooks.ts";

let lastId = 0;

/** How long a change of full screen takes; the system animates it. */
let fullScreenDelay = 0;

/**
 * Applies to changes requested afterwards; a timer that is already running keeps its delay.
 */
export function setFullScreenDelay(milliseconds: number): void {
  fullScreenDelay = milliseconds;
}

/**
 * In an area of 1920 by 1040 at 0, 0, a window of 800 by 600 goes to 560, 220.
 */
function centerIn(area: Rectangle, { width, height }: { width: number; height: number }) {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
  };
}

/** A window as the window manager has it. `BaseWindow` is the application's handle on it, and hears its events. */
export class NativeWindow {
  readonly id = ++lastId;
  readonly handle: EventEmitter;
  readonly looks: WindowLooks;
  parent: NativeWindow | undefined;
  /** The view that has the focus while the window has it. */
  focusedView: ViewNode | undefined;
  isClosed = false;
  minimumSize: readonly [number, number];
  /** A zero sets no limit. */
  maximumSize: readonly [number, number];

  #root: ViewNode | undefined;
  /**
   * Neither maximizing nor full screen overwrites these, so leaving either state brings the window
   * back to them.
   */
  #normalBounds: Rectangle;
  /**
   * The bounds that `layout()` compares with to find out what has changed.
   */
  #reported: Rectangle;
  #visible = false;
  #minimized = false;
  #maximized = false;
  #fullScreen = false;
  #fullScreenChange: NodeJS.Timeout | undefined;

  constructor(handle: EventEmitter, options: BrowserWindowConstructorOptions, parent?: NativeWindow) {
    this.handle = handle;
    this.parent = parent;
    // The looks and the limits have to be set before the bounds are worked out, because
    // `#placeInitially` reads them.
    this.looks = createLooks(options);
    this.minimumSize = [options.minWidth ?? 0, options.minHeight ?? 0];
    this.maximumSize = [options.maxWidth ?? 0, options.maxHeight ?? 0];
    this.#normalBounds = this.#placeInitially(options);
    // The initial place counts as reported, so it causes no 'move' or 'resize' of its own.
    this.#reported = this.#normalBounds;
    addWindow(this);
  }

  #placeInitially({
    x,
    y,
    width = 800,
    height = 600,
    useContentSize,
  }: BrowserWindowConstructorOptions): Rectangle {
    // With `useContentSize` the given height is that of the pages, so the frame is added before
    // the limits apply.
    const frameHeight = useContentSize ? getFrameHeight(this.looks, false) : 0;
    const size = this.#limitSize(width, height + frameHeight);
    const { workArea } = screen.getPrimaryDisplay();
    const centered = centerIn(workArea, size);
    // Each coordinate falls back by itself: with only `x` given, the window is still centered
    // vertically.
    return { x: x ?? centered.x, y: y ?? centered.y, ...size };
  }

  /**
   * The minimum wins over a smaller maximum: with a minimum of 400 and a maximum of 300, a width
   * of 350 becomes 300 and then 400.
   */
  #limitSize(width: number, height: number): { width: number; height: number } {
    const limit = (value: number, minimum: number, maximum: number) =>
      Math.round(Math.max(minimum, maximum > 0 ? Math.min(value, maximum) : value));
    return {
      width: limit(width, this.minimumSize[0], this.maximumSize[0]),
      height: limit(height, this.minimumSize[1], this.maximumSize[1]),
    };
  }

  get root(): ViewNode | undefined {
    return this.#root;
  }

  setRoot(root: ViewNode): void {
    // Cleared before the new link is set, so that setting the same root again leaves it attached.
    if (this.#root) this.#root.window = undefined;
    root.parent?.remove(root);
    root.window = this;
    this.#root = root;
    this.focusedView = root;
    this.refresh();
  }

  /** Fits the pages to the window. */
  refresh(): void {
    if (!this.#root) return;
    const { width, height } = this.getContentBounds();
    this.#root.bounds = { x: 0, y: 0, width, height };
    this.#root.refresh();
  }

  emit(event: string): void {
    emitSafely(this.handle, event);
  }

  /**
   * A true result means that a listener refused, which is how `close()` reads it.
   */
  emitEvent(event: string, ...details: unknown[]): boolean {
    return emitVetoable(this.handle, event, ...details);
  }

  /** For events that only some platforms have. */
  emitHere(event: string, platforms: readonly NodeJS.Platform[], ...details: unknown[]): boolean {
    return platforms.includes(process.platform) && this.emitEvent(event, ...details);
  }

  // Visibility and focus

  isVisible(): boolean {
    return this.#visible && !(this.#minimized && process.platform === "darwin");
  }

  /** Whether a person could see it. */
  isShown(): boolean {
    return this.#visible && !this.#minimized;
  }

  canFocus(): boolean {
    return this.looks.focusable;
  }

  isFocused(): boolean {
    return focusedWindow() === this;
  }

  show(): void {
    // Showing comes first because `focus()` ignores a window that is hidden or minimized.
    this.showInactive();
    this.focus();
  }

  showInactive(): void {
    // Done before the check below, so a visible but minimized window comes back with 'restore' and
    // without 'show'.
    this.restore();
    if (this.#visible) return;
    this.#visible = true;
    raiseWindow(this);
    this.refresh();
    this.emit("show");
  }

  hide(): void {
    if (!this.#visible) return;
    // Lowered before `#vanish()`, so `isShown()` is already false while the pages refresh and the
    // focus moves on.
    this.#visible = false;
    this.#vanish();
    this.emit("hide");
  }

  focus(): void {
    if (this.isShown() && this.canFocus()) focusWindow(this);
  }

  blur(): void {
    if (this.isFocused()) focusWindow(undefined);
  }

  focusChanged(focused: boolean): void {
    this.refresh();
    emitVetoable(this.handle, focused ? "focus" : "blur");
  }

  /**
   * Without a view the focus falls back to the root. The field changes first, so both the view
   * that loses the focus and the one that gains it refresh against the new state.
   */
  focusView(view: ViewNode | undefined): void {
    const previous = this.focusedView;
    this.focusedView = view ?? this.#root;
    previous?.refresh();
    this.focusedView?.refresh();
  }

  #vanish(): void {
    this.refresh();
    // A window in the background leaves the focus where it is.
    if (this.isFocused()) focusTopmostWindow();
  }

  // State

  isMinimized = () => this.#minimized;
  /**
   * Full screen masks the maximized state without clearing it, so the window is maximized again
   * when it leaves full screen.
   */
  isMaximized = () => this.#maximized && !this.#fullScreen;
  isFullScreen = () => this.#fullScreen;

  /**
   * `#visible` stays true here, which is why `restore()` needs no 'show'.
   */
  minimize(): void {
    if (this.#minimized) return;
    this.#minimized = true;
    this.#vanish();
    this.emit("minimize");
  }

  restore(): void {
    if (!this.#minimized) return;
    this.#minimized = false;
    raiseWindow(this);
    this.refresh();
    this.emit("restore");
  }

  maximize(): void {
    this.showInactive();
    this.#setMaximized(true);
  }

  unmaximize(): void {
    this.#setMaximized(false);
  }

  /**
   * In full screen the flag still changes and its event is emitted, but the bounds remain those of
   * the whole display.
   */
  #setMaximized(maximized: boolean): void {
    if (this.#maximized === maximized) return;
    this.#maximized = maximized;
    this.layout();
    this.emit(maximized ? "maximize" : "unmaximize");
  }

  /** The system takes its time; only the last wish counts. */
  setFullScreen(fullScreen: boolean): void {
    // Dropping the pending change makes the last wish count: entering and then leaving before the
    // delay ends finds the state unchanged below and emits nothing.
    clearTimeout(this.#fullScreenChange);
    if (fullScreen && !this.looks.fullScreenable) return;
    // Even with a delay of 0 this runs after the caller's code, so `isFullScreen()` still gives
    // the old state right after the call.
    this.#fullScreenChange = setTimeout(() => {
      if (this.#fullScreen === fullScreen || this.isClosed) return;
      this.#fullScreen = fullScreen;
      this.layout();
      this.emit(fullScreen ? "enter-full-screen" : "leave-full-screen");
    }, fullScreenDelay);
  }

  // Place and size

  getBounds(): Rectangle {
    // The normal bounds choose the display, also for a window that is maximized or in full screen.
    const { bounds, workArea } = getDisplayMatching(this.#normalBounds);
    if (this.#fullScreen) return { ...bounds };
    return this.#maximized ? getMaximizedBounds(this.looks, workArea) : this.getNormalBounds();
  }

  getNormalBounds(): Rectangle {
    return { ...this.#normalBounds };
  }

  getContentBounds(): Rectangle {
    const { x, y, width, height } = this.getBounds();
    const frameHeight = getFrameHeight(this.looks, this.#fullScreen);
    // With a frame of 30, a window 600 high at y 100 has pages 570 high at y 130. A window lower
    // than its frame gets a content height of 0, not a negative one.
    return { x, y: y + frameHeight, width, height: Math.max(height - frameHeight, 0) };
  }

  /**
   * Sides left out keep their normal values. While the window is maximized or in full screen, the
   * new bounds are stored but only help to choose the display until it leaves that state.
   */
  setBounds(bounds: Partial<Rectangle>): void {
    const { x, y, width, height } = { ...this.#normalBounds, ...bounds };
    this.#normalBounds = { x: Math.round(x), y: Math.round(y), ...this.#limitSize(width, height) };
    this.layout();
  }

  /** The bounds of a window whose pages are to lie there. */
  toBounds(content: Partial<Rectangle>): Rectangle {
    // Reverses `getContentBounds()`: pages 570 high at y 130 under a frame of 30 need a window 600
    // high at y 100.
    const frameHeight = getFrameHeight(this.looks, this.#fullScreen);
    const { x, y, width, height } = { ...this.getContentBounds(), ...content };
    return { x, y: y - frameHeight, width, height: height + frameHeight };
  }

  center(): void {
    const { workArea } = getDisplayMatching(this.#normalBounds);
    this.setBounds(centerIn(workArea, this.#normalBounds));
  }

  /** Tells of every change of place and size, whoever made it. */
  layout(): void {
    const [before, now] = [this.#reported, this.getBounds()];
    // Updated before the events, so a listener that calls `setBounds()` is compared with the new
    // place and not told of this change again.
    this.#reported = now;
    this.refresh();
    const moved = now.x !== before.x || now.y !== before.y;
    if (moved) this.emit("move");
    if (moved && process.platform === "darwin") this.emit("moved");
    if (now.width !== before.width || now.height !== before.height) this.emit("resize");
  }

  // End

  /** As a click on the close button: the application may say no, and after it the page. */
  close(): void {
    if (emitVetoable(this.handle, "close")) quitWasRefused();
    else void this.closeUnlessPageStays();
  }

  async closeUnlessPageStays(): Promise<void> {
    const contents = this.#root?.contents;
    // Contents that are destroyed or have no URL get no say.
    const hasDocument = contents && !contents.isDestroyed() && contents.getURL() !== "";
    // The await applies even without a document, so `destroy()` runs only after `close()` has
    // returned.
    const mayClose = await (hasDocument ? pageControl(contents).askToUnload() : true);
    if (mayClose) this.destroy();
    else quitWasRefused();
  }

  destroy(): void {
    if (this.isClosed) return;
    // Set before any listener can run, so a nested call returns at once.
    this.isClosed = true;
    clearTimeout(this.#fullScreenChange);
    // Children go while their parent is still listed, so none of them counts as the last window.
    for (const window of openWindows()) if (window.parent === this) window.destroy();
    // Read before `blur()` gives the focus away.
    const wasFocused = this.isFocused();
    this.blur();
    removeWindow(this);
    retire(this.handle);
    this.emit("closed");

    const contents = this.#root?.contents;
    if (contents && !contents.isDestroyed()) pageControl(contents).destroy();
    // A 'closed' listener may have focused another window, which then keeps the focus.
    if (wasFocused && !focusedWindow()) focusTopmostWindow();
    // Counted after 'closed', so a window opened by a listener prevents this call.
    if (openWindows().length === 0) lastWindowClosed();
  }
}

// Windows that fill a display follow it.
displayChanges.on("change", () => {
  for (const window of openWindows()) window.layout();
});
