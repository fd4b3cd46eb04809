/*
 * Carries an application's calls about a window's look and behaviour into the `looks` object of
 * the `NativeWindow` that the constructor creates. Getters read the same fields back, so they also
 * show what the window's initial options produced. The menu setters run `layout` as well, because
 * the frame height depends on their fields, and `setAlwaysOnTop` may restack the window and emit
 * an event. Where a platform check refuses a call, `looks` keeps its earlier value and the getter
 * goes on returning it.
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
import { emitVetoable } from "../shellEvents.ts";
import { emitterWith } from "../unbuilt.ts";
import { putOnTop } from "./desktop.ts";
import { missingWindowMembers } from "./missingWindowMembers.ts";
import { NativeWindow, nativeWindow } from "./nativeWindow.ts";
import { canRaiseWindows } from "./windowLooks.ts";
import { windowSwitches } from "./windowSwitches.ts";

/**
 * Shared by all windows: a refusal applies to each of them, but buttons stored earlier stay in
 * their `looks`.
 */
let taskbarTakesButtons = true;

/** Simulates Windows rejecting `setThumbarButtons` until the window has its own taskbar button. */
export function setThumbarButtonsAccepted(takes: boolean): void {
  taskbarTakesButtons = takes;
}

/** `BaseWindow`'s appearance and behaviour accessors. Values are stored in `looks` for drawing and tests. */
export class WindowAppearance extends emitterWith(missingWindowMembers, windowSwitches) {
  readonly #native: NativeWindow;

  constructor(options: BrowserWindowConstructorOptions) {
    super();
    // This object becomes the handle on which the window emits its events. A `parent` that no
    // `NativeWindow` was created for makes `nativeWindow` throw a TypeError.
    this.#native = new NativeWindow(this, options, options.parent && nativeWindow(options.parent));
  }

  get title(): string {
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
    if (!looks.titleBarOverlay) throw new Error("Titlebar overlay is not enabled");
    // `true` means enabled without settings, so it merges as an empty object. Otherwise keys that
    // are not passed survive: `{ height: 30 }` updated with `{ color: "red" }` keeps its height.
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
    // Clamped to 0 to 1, so 1.5 is stored as 1 and -0.2 as 0.
    if (process.platform !== "linux") this.#native.looks.opacity = Math.min(Math.max(opacity, 0), 1);
  }

  setShape(shape: Rectangle[]): void {
    this.#native.looks.shape = shape;
  }

  setMenu(menu: Menu | null): void {
    this.#native.looks.menu = menu;
    // On Windows, a framed window with the default title bar and a visible menu has a frame height
    // of 38 + 28 = 66. Removing the menu leaves 38, so the pages need a new layout.
    this.#native.layout();
  }

  removeMenu(): void {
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
    // Auto-hiding removes the bar from the frame height but leaves `menuBarVisible` alone, so
    // `isMenuBarVisible` can still return true.
    this.#native.layout();
  }

  isAlwaysOnTop(): boolean {
    return this.#native.looks.alwaysOnTop;
  }

  setAlwaysOnTop(flag: boolean, level = "floating"): void {
    const { looks } = this.#native;
    if (!canRaiseWindows()) return;
    // Must be read before the flag is overwritten. A new level alone is stored but counts as no
    // change, so it neither restacks nor emits.
    const changed = looks.alwaysOnTop !== flag;
    looks.alwaysOnTop = flag;
    looks.alwaysOnTopLevel = flag ? level : "normal";
    // Even a window that is no longer topmost stays above all others that are not.
    if (changed && process.platform === "win32") putOnTop(this.#native);
    // Emitted after `looks` is updated, so a listener that calls `isAlwaysOnTop` gets the new
    // value. The result is ignored: preventing the event does not undo the change.
    if (changed) emitVetoable(this, "always-on-top-changed", flag);
  }

  isVisibleOnAllWorkspaces(): boolean {
    return this.#native.looks.visibleOnAllWorkspaces;
  }

  setVisibleOnAllWorkspaces(visible: boolean): void {
    if (process.platform !== "win32") this.#native.looks.visibleOnAllWorkspaces = visible;
  }

  setSkipTaskbar(skip: boolean): void {
    this.#native.looks.skipTaskbar = skip;
  }

  get excludedFromShownWindowsMenu(): boolean {
    return this.#native.looks.excludedFromShownWindowsMenu;
  }

  set excludedFromShownWindowsMenu(excluded: boolean) {
    this.#native.looks.excludedFromShownWindowsMenu = excluded;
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

  flashFrame(flag: boolean): void {
    this.#native.looks.flashing = flag;
  }

  setProgressBar(progress: number): void {
    this.#native.looks.progress = progress;
  }

  setOverlayIcon(overlay: NativeImage | null, description: string): void {
    // Passing null drops the description along with the image.
    this.#native.looks.overlayIcon = overlay ? { image: overlay, description } : undefined;
  }

  setThumbarButtons(buttons: ThumbarButton[]): boolean {
    // The array is copied, so later additions to the caller's array have no effect, but the button
    // objects and their `click` callbacks stay shared.
    if (taskbarTakesButtons) this.#native.looks.thumbarButtons = [...buttons];
    return taskbarTakesButtons;
  }
}
