import type { BaseWindow } from "electron";

/*
 * `isVisible()` is true for a minimised window on Linux, and false on Windows and macOS. These functions mean
 * the same everywhere.
 */

/** True if the window is neither hidden nor minimised. */
export function isWindowOnScreen(window: BaseWindow): boolean {
  return window.isVisible() && !window.isMinimized();
}

/** True if the window is neither on screen nor minimised to the taskbar or dock. */
export function isWindowHidden(window: BaseWindow): boolean {
  return !window.isVisible() && (process.platform === "linux" || !window.isMinimized());
}
