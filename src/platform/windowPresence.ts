import { app, type BaseWindow, BrowserWindow } from "electron";

/*
 * `isVisible()` is true for a minimised window on Linux, and false on Windows and macOS. On macOS, a window
 * that others cover completely also emits 'hide', and may not count as visible. These functions mean the same
 * everywhere, and a covered window is not hidden.
 */

/** The windows that `trackWindowPresence` follows and that are open, perhaps behind others. */
const openWindows = new WeakSet<BaseWindow>();
/** The child windows to show with their parent. */
const hiddenChildren = new WeakMap<BaseWindow, BaseWindow[]>();

/** macOS: the windows with a dialog attached. */
const windowsWithSheet = new WeakSet<BaseWindow>();

/** Call for a new window before it is shown. */
export function trackWindowPresence(window: BaseWindow): void {
  window.on("show", () => {
    // macOS reports changes late, so the window may have been hidden again by then.
    if (!window.isVisible()) return;
    openWindows.add(window);
    for (const child of hiddenChildren.get(window) ?? []) {
      if (!child.isDestroyed()) child.showInactive();
    }
    hiddenChildren.delete(window);
  });
  window.on("sheet-begin", () => windowsWithSheet.add(window));
  window.on("sheet-end", () => windowsWithSheet.delete(window));
}

/**
 * macOS: returns the windows that would cover the user's work if the hidden app were shown again. One in full
 * screen has a Space of its own.
 */
export function listWindowsThatUnhide(): BrowserWindow[] {
  return BrowserWindow.getAllWindows().filter(
    (window) => openWindows.has(window) && !window.isMinimized() && !window.isFullScreen(),
  );
}

/** macOS: true if a dialog is attached to the window, which `hide()` would cancel. */
export const hasSheet = (window: BaseWindow): boolean => windowsWithSheet.has(window);

/**
 * Use instead of `window.hide()` for a window that `trackWindowPresence` follows. Its child windows are shown
 * again with it. Electron hides them only on macOS, and never shows them again.
 */
export function hideWindow(window: BaseWindow): void {
  openWindows.delete(window);
  const children = window.getChildWindows().filter(isOpen);
  for (const child of children) hideWindow(child);
  if (children.length > 0) hiddenChildren.set(window, children);
  window.hide();
}

/** Shows a window that has just become ready. If its parent has been hidden by then, both are shown together. */
export function showWithParent(window: BaseWindow): void {
  const parent = window.getParentWindow();
  if (!parent || !isWindowHidden(parent)) window.show();
  else hiddenChildren.set(parent, [...(hiddenChildren.get(parent) ?? []), window]);
}

function isOpen(window: BaseWindow): boolean {
  if (process.platform !== "darwin") return window.isVisible();
  return !app.isHidden() && (window.isVisible() || openWindows.has(window));
}

/** True if the window is neither hidden nor minimised. */
export function isWindowOnScreen(window: BaseWindow): boolean {
  return isOpen(window) && !window.isMinimized();
}

/** True if the window is neither on screen nor minimised to the taskbar or dock. */
export function isWindowHidden(window: BaseWindow): boolean {
  return !isOpen(window) && (process.platform === "linux" || !window.isMinimized());
}
