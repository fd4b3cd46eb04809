/*
 * Implements the part of a window class that covers title, colours, permissions, stacking and
 * taskbar decorations. The constructor creates a `NativeWindow` and registers it in a weak map,
 * through which `nativeWindow()` finds it again from the public object. Setters write to the
 * `looks` of that native object and getters read them back, so other code can see the same values
 * there. Members that are not implemented come from stubs on the base class.
 */
import type {
  BaseWindow,
  BrowserWindowConstructorOptions,
  Menu,
  NativeImage,
  Rectangle,
  ThumbarButton,
  TitleBarOverlayOptions,
} from "electron";
import { NativeWindow } from "./nativeWindow.ts";
import { emitterWith, unbuilt, unbuiltValues } from "./unbuilt.ts";

/**
 * Weak keys let a window be collected together with its entry. Nothing here deletes entries, which
 * is why a closed window can still be looked up.
 */
const nativeWindows = new WeakMap<object, NativeWindow>();

/** The window manager's side of a `BaseWindow`; also of one that is closed. */
export function nativeWindow(window: object): NativeWindow {
  const native = nativeWindows.get(window);
  // Reached for any object that did not go through the `WindowAppearance` constructor.
  if (!native) throw new TypeError("Not a window");
  return native;
}

/**
 * One switch for all windows in the process, not one for each.
 */
let taskbarTakesButtons = true;

/** The taskbar refuses buttons until it has one for the window itself. */
export function setTaskbarTakesButtons(takes: boolean): void {
  taskbarTakesButtons = takes;
}

/**
 * `as const` keeps the names as literal types, which the cast on `notBuilt` turns into its keys.
 */
const NOT_BUILT = [
  "addBrowserView",
  "addTabbedWindow",
  "blurWebView",
  "capturePage",
  "closeFilePreview",
  "getAccentColor",
  "getBrowserView",
  "getBrowserViews",
  "getMediaSourceId",
  "getNativeWindowHandle",
  "getRepresentedFilename",
  "getWindowButtonPosition",
  "hookWindowMessage",
  "invalidateShadow",
  "isDocumentEdited",
  "isEnabled",
  "isHiddenInMissionControl",
  "isKiosk",
  "isModal",
  "isSimpleFullScreen",
  "isSnapped",
  "isTabletMode",
  "isWindowMessageHooked",
  "mergeAllWindows",
  "moveAbove",
  "moveTabToNewWindow",
  "previewFile",
  "removeBrowserView",
  "selectNextTab",
  "selectPreviousTab",
  "setAccentColor",
  "setAppDetails",
  "setAspectRatio",
  "setAutoHideCursor",
  "setBrowserView",
  "setDocumentEdited",
  "setEnabled",
  "setHiddenInMissionControl",
  "setKiosk",
  "setRepresentedFilename",
  "setSheetOffset",
  "setSimpleFullScreen",
  "setThumbnailClip",
  "setThumbnailToolTip",
  "setTopBrowserView",
  "setTouchBar",
  "setWindowButtonPosition",
  "setWindowButtonVisibility",
  "showAllTabs",
  "showDefinitionForSelection",
  "toggleTabBar",
  "unhookAllWindowMessages",
  "unhookWindowMessage",
] as const;

const VALUES_NOT_BUILT = [
  "accessibleTitle",
  "autoHideMenuBar",
  "closable",
  "documentEdited",
  "excludedFromShownWindowsMenu",
  "focusable",
  "fullScreen",
  "fullScreenable",
  "kiosk",
  "maximizable",
  "menuBarVisible",
  "minimizable",
  "movable",
  "representedFilename",
  "resizable",
  "shadow",
  "simpleFullScreen",
  "snapped",
  "tabbingIdentifier",
  "visibleOnAllWorkspaces",
] as const;

/**
 * Copies property descriptors, because spreading would run the getters instead of carrying them
 * over.
 */
const notBuilt = Object.defineProperties(
  unbuilt("BrowserWindow", NOT_BUILT),
  Object.getOwnPropertyDescriptors(unbuiltValues("BrowserWindow", VALUES_NOT_BUILT)),
) as Record<(typeof NOT_BUILT)[number], (...args: never[]) => never> &
  Record<(typeof VALUES_NOT_BUILT)[number], never>;

/** What the application says of a window's looks and manners: kept for whoever draws it, and given back. */
export class WindowAppearance extends emitterWith(notBuilt) {
  readonly #native: NativeWindow;

  constructor(options: BrowserWindowConstructorOptions) {
    super();
    // The parent must already be registered, or `nativeWindow` throws and no window is created.
    this.#native = new NativeWindow(this, options, options.parent && nativeWindow(options.parent));
    // Happens after the `NativeWindow` constructor has returned; looking this window up from
    // inside that constructor would throw.
    nativeWindows.set(this, this.#native);
  }

  get title(): string {
    // Goes through the method, as the setter does, so a subclass that overrides `getTitle` or
    // `setTitle` changes the property as well.
    return this.getTitle();
  }

  set title(title: string) {
    this.setTitle(title);
  }

  getTitle(): string {
    return this.#native.looks.title;
  }

  setTitle(title: string): void {
    this.#native.looks.title = title;
  }

  setIcon(icon: NativeImage | string): void {
    this.#native.looks.icon = icon;
  }

  getBackgroundColor(): string {
    return this.#native.looks.backgroundColor;
  }

  setBackgroundColor(color: string): void {
    this.#native.looks.backgroundColor = color;
  }

  setBackgroundMaterial(material: Parameters<BaseWindow["setBackgroundMaterial"]>[0]): void {
    this.#native.looks.backgroundMaterial = material;
  }

  setVibrancy(type: Parameters<BaseWindow["setVibrancy"]>[0]): void {
    this.#native.looks.vibrancy = type;
  }

  setTitleBarOverlay(options: TitleBarOverlayOptions): void {
    const { looks } = this.#native;
    // An overlay can only be changed here, not switched on: the looks must already hold `true` or
    // an options object.
    if (!looks.titleBarOverlay) throw new Error("Titlebar overlay is not enabled");
    // Options that are not passed keep their value: `{ color: "red", height: 30 }` updated with `{
    // height: 40 }` gives red and 40. A plain `true` has no options to keep.
    looks.titleBarOverlay = { ...(looks.titleBarOverlay === true ? {} : looks.titleBarOverlay), ...options };
  }

  hasShadow(): boolean {
    return this.#native.looks.hasShadow;
  }

  setHasShadow(hasShadow: boolean): void {
    this.#native.looks.hasShadow = hasShadow;
  }

  getOpacity(): number {
    return this.#native.looks.opacity;
  }

  setOpacity(opacity: number): void {
    // Clamps to the range 0 to 1, so 1.7 becomes 1 and -0.2 becomes 0. On Linux the call changes
    // nothing and `getOpacity` keeps its earlier answer.
    if (process.platform !== "linux") this.#native.looks.opacity = Math.min(Math.max(opacity, 0), 1);
  }

  setShape(shape: Rectangle[]): void {
    this.#native.looks.shape = shape;
  }

  // Menu bar

  setMenu(menu: Menu | null): void {
    this.#native.looks.menu = menu;
    // Menu bar setters lay the window out again. The look has to be written first, so that the
    // layout runs with the new value already in place.
    this.#native.layout();
  }

  removeMenu(): void {
    // Null is the value for having no menu; `windowControls` reports it as `hasMenu: false`.
    this.setMenu(null);
  }

  isMenuBarVisible(): boolean {
    return this.#native.looks.menuBarVisible;
  }

  setMenuBarVisibility(visible: boolean): void {
    this.#native.looks.menuBarVisible = visible;
    this.#native.layout();
  }

  isMenuBarAutoHide(): boolean {
    return this.#native.looks.autoHideMenuBar;
  }

  setAutoHideMenuBar(hide: boolean): void {
    this.#native.looks.autoHideMenuBar = hide;
    this.#native.layout();
  }

  // What a person may do with it

  isResizable(): boolean {
    return this.#native.looks.resizable;
  }

  setResizable(resizable: boolean): void {
    // Only records the permission, like the similar setters that follow. This class does not check
    // it, so enforcing it is up to whoever reads the looks.
    this.#native.looks.resizable = resizable;
  }

  isMovable(): boolean {
    return this.#native.looks.movable;
  }

  setMovable(movable: boolean): void {
    this.#native.looks.movable = movable;
  }

  isMinimizable(): boolean {
    return this.#native.looks.minimizable;
  }

  setMinimizable(minimizable: boolean): void {
    this.#native.looks.minimizable = minimizable;
  }

  isMaximizable(): boolean {
    return this.#native.looks.maximizable;
  }

  setMaximizable(maximizable: boolean): void {
    this.#native.looks.maximizable = maximizable;
  }

  isClosable(): boolean {
    return this.#native.looks.closable;
  }

  setClosable(closable: boolean): void {
    this.#native.looks.closable = closable;
  }

  isFocusable(): boolean {
    return this.#native.looks.focusable;
  }

  setFocusable(focusable: boolean): void {
    this.#native.looks.focusable = focusable;
  }

  isFullScreenable(): boolean {
    return this.#native.looks.fullScreenable;
  }

  setFullScreenable(fullScreenable: boolean): void {
    this.#native.looks.fullScreenable = fullScreenable;
  }

  // Among other windows

  isAlwaysOnTop(): boolean {
    return this.#native.looks.alwaysOnTop;
  }

  setAlwaysOnTop(flag: boolean, level = "floating"): void {
    const { looks } = this.#native;
    // Must be compared before the assignment below, which would otherwise hide the change.
    const changed = looks.alwaysOnTop !== flag;
    looks.alwaysOnTop = flag;
    // Switching the flag off resets the level, whatever level was passed.
    looks.alwaysOnTopLevel = flag ? level : "normal";
    // Going from `(true, "floating")` to `(true, "screen-saver")` updates the level but emits
    // nothing, since the flag stays true.
    if (changed) this.#native.emitEvent("always-on-top-changed", flag);
  }

  isVisibleOnAllWorkspaces(): boolean {
    return this.#native.looks.visibleOnAllWorkspaces;
  }

  setVisibleOnAllWorkspaces(visible: boolean): void {
    // On Windows the call is ignored, and the getter keeps returning the earlier value.
    if (process.platform !== "win32") this.#native.looks.visibleOnAllWorkspaces = visible;
  }

  setSkipTaskbar(skip: boolean): void {
    this.#native.looks.skipTaskbar = skip;
  }

  isContentProtected(): boolean {
    return this.#native.looks.contentProtected;
  }

  setContentProtection(enable: boolean): void {
    this.#native.looks.contentProtected = enable;
  }

  setIgnoreMouseEvents(ignore: boolean): void {
    this.#native.looks.ignoresMouseEvents = ignore;
  }

  // In the taskbar

  flashFrame(flag: boolean): void {
    this.#native.looks.flashing = flag;
  }

  setProgressBar(progress: number): void {
    // Stored as given, without the clamping that `setOpacity` does.
    this.#native.looks.progress = progress;
  }

  setOverlayIcon(overlay: NativeImage | null, description: string): void {
    // Passing null removes the description along with the image.
    this.#native.looks.overlayIcon = overlay ? { image: overlay, description } : undefined;
  }

  setThumbarButtons(buttons: ThumbarButton[]): boolean {
    // Copies the array, so later additions by the caller have no effect, though the button objects
    // stay shared. When the taskbar refuses, the previous buttons remain and the result is false.
    if (taskbarTakesButtons) this.#native.looks.thumbarButtons = [...buttons];
    return taskbarTakesButtons;
  }
}
