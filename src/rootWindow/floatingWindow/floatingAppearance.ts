import { BrowserWindow, type BrowserWindowConstructorOptions } from "electron";
import { floatAboveAll } from "./floatAbove.ts";

/** Neither type takes the focus from another application when its window is shown. */
const WINDOW_TYPES: Partial<Record<NodeJS.Platform, string>> = { darwin: "panel", win32: "toolbar" };

export interface FloatingAppearance extends BrowserWindowConstructorOptions {
  /** The background on Linux, where transparency needs a compositor that the desktop may lack. */
  readonly opaqueColor: string;
  /** False keeps the window out of screenshots and screen shares, where the OS supports that. */
  readonly isCapturable?: boolean;
}

/** Creates a hidden, frameless window that stays above all others, on every workspace. */
export function createFloatingBrowserWindow({
  opaqueColor,
  isCapturable = false,
  ...options
}: FloatingAppearance): BrowserWindow {
  const transparent = process.platform !== "linux";
  const window = new BrowserWindow({
    show: false,
    frame: false,
    type: WINDOW_TYPES[process.platform],
    transparent,
    backgroundColor: transparent ? "#00000000" : opaqueColor,
    resizable: false,
    movable: false,
    focusable: process.platform !== "win32",
    fullscreenable: false,
    minimizable: false,
    maximizable: false,
    alwaysOnTop: true,
    skipTaskbar: true,
    hasShadow: false,
    acceptFirstMouse: true,
    ...options,
  });
  window.setContentProtection(!isCapturable);
  floatAboveAll(window, "screen-saver");
  // Windows shows its window menu for a right click on a drag region.
  window.on("system-context-menu", (event) => event.preventDefault());
  // Windows moves a window that is not focusable only at the end of a drag. `placeWindow` would misplace it: Electron
  // has converted `bounds` with the scale factor of the window's present display, and so does `setBounds`.
  if (process.platform === "win32") window.on("will-move", (_event, bounds) => window.setBounds(bounds));
  return window;
}
