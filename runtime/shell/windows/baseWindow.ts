/*
 * Gives applications a window object whose state lives in a `NativeWindow`, which the constructor
 * looks up once. Calls are passed on to that native window, with platform rules applied on the
 * way. Changes of bounds, position and size meet in `setBounds`, while maximising, full screen and
 * centring act on the native window directly. Parents are stored on the child's native window, and
 * the list of open windows comes from `desktop.ts`.
 */
import type { BaseWindowConstructorOptions, BaseWindow as ElectronBaseWindow, Rectangle } from "electron";
import { mayTakeFocus } from "../application/applicationVisibility.ts";
import { unbuilt } from "../unbuilt.ts";
import { focusedWindow, openWindows, raiseWindow } from "./desktop.ts";
import { landOnWindows } from "./displays.ts";
import { type NativeWindow, nativeWindow } from "./nativeWindow.ts";
import { View, viewNode, viewOfNode } from "./view.ts";
import { WindowAppearance } from "./windowAppearance.ts";
import { canPlaceWindows, canRaiseWindows } from "./windowLooks.ts";

/**
 * Counterpart of `setBounds`, which drops `x` and `y` under the same condition. A window at 100,
 * 50 of 640 by 480 then reads as 0, 0 with its size unchanged.
 */
const hidePosition = (bounds: Rectangle): Rectangle =>
  canPlaceWindows() ? bounds : { ...bounds, x: 0, y: 0 };

export class BaseWindow extends WindowAppearance {
  readonly #native: NativeWindow;

  static getAllWindows(): BaseWindow[] {
    return openWindows().map(({ handle }) => handle as BaseWindow);
  }

  static getFocusedWindow(): BaseWindow | null {
    const window = focusedWindow();
    // A foreign window can hold the focus too, and callers must not receive its handle.
    return window && !window.isForeign ? (window.handle as BaseWindow) : null;
  }

  static fromId(id: number): BaseWindow | null {
    return (openWindows().find((window) => window.id === id)?.handle as BaseWindow | undefined) ?? null;
  }

  static readonly clearPersistedState = unbuilt("BaseWindow", ["clearPersistedState"]).clearPersistedState;

  constructor(options: BaseWindowConstructorOptions = {}) {
    super(options);
    this.#native = nativeWindow(this);
    // Holds only for a direct `new BaseWindow()`. A subclass has to set its own content view and
    // then call `applyInitialState`, otherwise the window would be shown before its content
    // exists.
    if (new.target === BaseWindow) {
      this.setContentView(new View());
      this.applyInitialState(options);
    }
  }

  /** Applies the `fullscreen` and `show` options. Must be called last, once the content view exists. */
  protected applyInitialState({ show = true, fullscreen }: BaseWindowConstructorOptions): void {
    // Comes before `show`, so the window is already set to full screen when it first appears.
    if (fullscreen) this.setFullScreen(true);
    if (show) this.show();
  }

  get id(): number {
    return this.#native.id;
  }

  get contentView(): View {
    return this.getContentView();
  }

  set contentView(view: View) {
    this.setContentView(view);
  }

  getContentView(): View {
    // Relies on a content view having been set, which the constructors do before they return.
    return viewOfNode(this.#native.root!);
  }

  setContentView(view: View): void {
    this.#native.setRoot(viewNode(view));
  }

  getParentWindow(): BaseWindow | null {
    return (this.#native.parent?.handle as BaseWindow | undefined) ?? null;
  }

  setParentWindow(parent: ElectronBaseWindow | null): void {
    this.#native.parent = parent ? nativeWindow(parent) : undefined;
  }

  getChildWindows(): BaseWindow[] {
    // Derived from the parent links of the open windows, so `setParentWindow` has just one
    // reference to keep up to date.
    return BaseWindow.getAllWindows().filter((window) => nativeWindow(window).parent === this.#native);
  }

  close(): void {
    this.#native.close();
  }

  destroy(): void {
    this.#native.destroy();
  }

  isDestroyed(): boolean {
    return this.#native.isClosed;
  }

  show(): void {
    if (process.platform === "win32" && !mayTakeFocus()) this.#native.showInactive();
    else this.#native.show();
  }

  showInactive(): void {
    this.#native.showInactive();
  }

  hide(): void {
    this.#native.hide();
  }

  isVisible(): boolean {
    const { isVisible, isMinimized, isCovered } = this.#native;
    // A shown window that is fully covered counts as visible on Linux and Windows, but not on
    // macOS. A minimised one still counts as visible on Linux alone.
    if (process.platform === "linux") return isVisible;
    return isVisible && !isMinimized && !(isCovered && process.platform === "darwin");
  }

  focus(): void {
    // On macOS and Windows, this does not bring the application in front of the active one.
    if (mayTakeFocus()) this.#native.focus();
  }

  blur(): void {
    this.#native.blur();
  }

  isFocused(): boolean {
    return this.#native.isFocused();
  }

  moveTop(): void {
    // Changes the z-order without moving the focus.
    if (canRaiseWindows()) raiseWindow(this.#native);
  }

  minimize(): void {
    this.#native.minimize();
  }

  restore(): void {
    this.#native.restore();
  }

  isMinimized(): boolean {
    return this.#native.isMinimized;
  }

  maximize(): void {
    // Must precede the state change, since afterwards the current bounds may no longer be the
    // normal ones.
    this.#native.placement.noticeNormalBounds();
    this.#native.setMaximized(true);
  }

  unmaximize(): void {
    this.#native.setMaximized(false);
  }

  isMaximized(): boolean {
    const { isMaximized, isFullScreen } = this.#native.placement;
    // The placement can stay maximised while the window is full-screen or minimised, and then
    // those states are reported instead.
    return isMaximized && !isFullScreen && !this.#native.isMinimized;
  }

  setFullScreen(flag: boolean): void {
    this.#native.placement.noticeNormalBounds();
    this.#native.setFullScreen(flag);
  }

  isFullScreen(): boolean {
    return this.#native.placement.isFullScreen;
  }

  isNormal(): boolean {
    return !this.isMinimized() && !this.isMaximized() && !this.isFullScreen();
  }

  getBounds(): Rectangle {
    return hidePosition(this.#native.placement.bounds);
  }

  setBounds(bounds: Partial<Rectangle>): void {
    const { x: _x, y: _y, ...size } = bounds;
    const { normalBounds } = this.#native.placement;
    // Without placement, only the size is passed on. Windows needs a complete rectangle for the
    // conversion, so missing values come from the normal bounds: `{ width: 800, height: 500 }` on
    // a window at 100, 50 becomes 100, 50, 800, 500 before `landOnWindows` adjusts the position.
    if (!canPlaceWindows()) this.#native.setBounds(size);
    else if (process.platform !== "win32") this.#native.setBounds(bounds);
    else this.#native.setBounds(landOnWindows(normalBounds, { ...normalBounds, ...bounds }));
  }

  getNormalBounds(): Rectangle {
    return hidePosition(this.#native.placement.getReportedNormalBounds(this.isMinimized()));
  }

  getContentBounds(): Rectangle {
    return hidePosition(this.#native.placement.content);
  }

  setContentBounds(bounds: Rectangle): void {
    this.setBounds(this.#native.placement.boundsForContent(bounds));
  }

  getPosition(): number[] {
    const { x, y } = this.getBounds();
    return [x, y];
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y });
  }

  getSize(): number[] {
    const { width, height } = this.getBounds();
    return [width, height];
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  getContentSize(): number[] {
    const { width, height } = this.getContentBounds();
    return [width, height];
  }

  setContentSize(width: number, height: number): void {
    // Leaves out the position, so that resizing the content is not also a request to move the
    // window.
    this.setBounds(this.#native.placement.boundsForContent({ width, height }));
  }

  center(): void {
    if (!canPlaceWindows()) return;
    this.#native.placement.center();
    // Centring works on the placement and bypasses `setBounds`, so the layout has to be requested
    // here.
    this.#native.layout();
  }

  getMinimumSize(): number[] {
    // A copy, so that a caller changing the array does not change the limit.
    return [...this.#native.placement.minimumSize];
  }

  setMinimumSize(width: number, height: number): void {
    this.#native.placement.minimumSize = [width, height];
    // An empty change sends the bounds through `setBounds` again, now that the new limit is
    // stored. On Windows, `{}` is filled up to the full normal bounds.
    this.setBounds({});
  }

  getMaximumSize(): number[] {
    return [...this.#native.placement.maximumSize];
  }

  setMaximumSize(width: number, height: number): void {
    this.#native.placement.maximumSize = [width, height];
    this.setBounds({});
  }
}
