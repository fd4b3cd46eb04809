/*
 * Gathers the appearance and behaviour of a window into one mutable record, filled from the
 * options that the application gave and from defaults for the rest. `createLooks` builds the
 * record, after passing some options through platform rules: `resolveSwitch` overrides what Linux
 * doesn't support, and `canRaiseWindows` drops `alwaysOnTop` on Wayland. Later changes are written
 * straight to the record's fields, so a setter has to apply the same rules itself, as the
 * accessors generated from `SWITCHES` do.
 */
import type {
  BrowserWindowConstructorOptions,
  Menu,
  NativeImage,
  Point,
  Rectangle,
  ThumbarButton,
} from "electron";
import { runSettings } from "../../settings.ts";
import { readMenuOfNewWindow } from "../menus/applicationMenu.ts";

/**
 * Each name is also the key of a boolean field in `WindowLooks` and the stem of generated
 * accessors, so a new entry needs a field of the same name. "fullScreenable" has a capital S here,
 * while the constructor option is spelled `fullscreenable`.
 */
export const SWITCHES = [
  "resizable",
  "movable",
  "minimizable",
  "maximizable",
  "closable",
  "focusable",
  "fullScreenable",
] as const;

export type Switch = (typeof SWITCHES)[number];

/** Always enabled on Linux, where Electron does not implement these options. */
const ALWAYS_ON_FOR_LINUX: ReadonlySet<Switch> = new Set([
  "movable",
  "minimizable",
  "maximizable",
  "closable",
]);

/** On Wayland, an application cannot bring a window above others without an action of the user. */
export const canRaiseWindows = () => !runSettings().platform.wayland;

/** On Wayland, an application can neither read nor change the position of a window. */
export const canPlaceWindows = () => !runSettings().platform.wayland;

/**
 * Returns the value that takes effect, with an omitted option counting as true.
 * `resolveSwitch("movable", false)` gives true on Linux and false elsewhere, while
 * `resolveSwitch("resizable", false)` is false on every platform.
 */
export function resolveSwitch(name: Switch, wanted = true): boolean {
  return wanted || (process.platform === "linux" && ALWAYS_ON_FOR_LINUX.has(name));
}

/** The appearance and behaviour options that the application set on a window. */
export interface WindowLooks {
  title: string;
  icon: NativeImage | string | undefined;
  backgroundColor: string;
  frame: boolean;
  titleBarStyle: NonNullable<BrowserWindowConstructorOptions["titleBarStyle"]>;
  titleBarOverlay: BrowserWindowConstructorOptions["titleBarOverlay"];
  trafficLightPosition: Point | undefined;
  transparent: boolean;
  hasShadow: boolean;
  opacity: number;
  backgroundMaterial: string;
  vibrancy: string | null;
  type: string | undefined;

  menu: Menu | null;
  menuBarVisible: boolean;
  autoHideMenuBar: boolean;

  resizable: boolean;
  movable: boolean;
  minimizable: boolean;
  maximizable: boolean;
  closable: boolean;
  focusable: boolean;
  fullScreenable: boolean;
  skipTaskbar: boolean;
  excludedFromShownWindowsMenu: boolean;

  alwaysOnTop: boolean;
  alwaysOnTopLevel: string;
  visibleOnAllWorkspaces: boolean;
  contentProtected: boolean;
  ignoresMouseEvents: boolean;
  shape: readonly Rectangle[];
  flashing: boolean;
  /**
   * Starts at -1, since Electron takes a negative value to mean no progress bar; 0 would be a bar
   * that is still empty.
   */
  progress: number;
  overlayIcon: { readonly image: NativeImage; readonly description: string } | undefined;
  thumbarButtons: readonly ThumbarButton[];
}

export function createLooks(options: BrowserWindowConstructorOptions): WindowLooks {
  // These two skip `resolveSwitch` because neither is in the Linux set, so the result would be the
  // same. `focusable` is also needed below: on Windows, a window that can't be focused stays out
  // of the taskbar unless `skipTaskbar` is given explicitly.
  const { titleBarStyle = "default", fullscreenable = true, focusable = true } = options;
  // Decided before the record is built because the level depends on it: on Wayland, a window that
  // asked to be on top gets false and the level "normal".
  const alwaysOnTop = (options.alwaysOnTop ?? false) && canRaiseWindows();
  return {
    title: options.title ?? "Electron",
    icon: options.icon,
    backgroundColor: options.backgroundColor ?? "#FFFFFF",
    frame: options.frame ?? true,
    titleBarStyle,
    titleBarOverlay: options.titleBarOverlay,
    trafficLightPosition: options.trafficLightPosition,
    transparent: options.transparent ?? false,
    hasShadow: options.hasShadow ?? true,
    opacity: options.opacity ?? 1,
    backgroundMaterial: options.backgroundMaterial ?? "auto",
    vibrancy: options.vibrancy ?? null,
    type: options.type,

    menu: readMenuOfNewWindow(),
    menuBarVisible: true,
    autoHideMenuBar: options.autoHideMenuBar ?? false,

    resizable: resolveSwitch("resizable", options.resizable),
    movable: resolveSwitch("movable", options.movable),
    minimizable: resolveSwitch("minimizable", options.minimizable),
    maximizable: resolveSwitch("maximizable", options.maximizable),
    closable: resolveSwitch("closable", options.closable),
    focusable,
    fullScreenable: fullscreenable,
    skipTaskbar: options.skipTaskbar ?? (!focusable && process.platform === "win32"),
    excludedFromShownWindowsMenu: false,

    alwaysOnTop,
    alwaysOnTopLevel: alwaysOnTop ? "floating" : "normal",
    visibleOnAllWorkspaces: false,
    contentProtected: false,
    ignoresMouseEvents: false,
    shape: [],
    flashing: false,
    progress: -1,
    overlayIcon: undefined,
    thumbarButtons: [],
  };
}
