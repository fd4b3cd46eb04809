import { app, type BrowserWindow } from "electron";
import { hasSheet, hideWindow, listWindowsThatUnhide } from "../../platform/windowPresence.ts";
import { showInPlace } from "../placeWindow.ts";
import { revealWindow } from "../visibility.ts";

/** Keeps a window above all others, on every workspace, and on screen while the rest of the app is hidden. */
export function floatAboveAll(window: BrowserWindow, level: "floating" | "screen-saver"): void {
  window.setAlwaysOnTop(true, level);
  // Without `skipTransformProcessType`, macOS would remove the app from the dock.
  window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
  window.on("hide", unhideFloatingWindows);
}

/** Shows a floating window without focusing it. */
export function showFloating(window: BrowserWindow): void {
  showInPlace(window, () => window.showInactive());
  unhideFloatingWindows();
}

/**
 * On macOS, Command+H hides the floating windows too, and `showInactive` shows nothing while the app is hidden.
 * `app.show` brings back all windows, so hides the others first. They return once the user activates the app.
 */
function unhideFloatingWindows(): void {
  if (process.platform !== "darwin" || !app.isHidden()) return;
  if (app.isActive()) {
    // macOS has yet to activate another app. Before that, 'did-become-active' might not come again.
    app.once("did-resign-active", unhideFloatingWindows);
    return;
  }
  const others = listWindowsThatUnhide();
  // Hiding a window would cancel its dialog, so the floating windows stay hidden as well.
  if (others.some(hasSheet)) return;
  for (const window of others) hideWindow(window);
  app.show();
  if (others.length > 0) app.once("did-become-active", () => returnWindows(others));
}

function returnWindows(windows: readonly BrowserWindow[]): void {
  const remaining = windows.filter((window) => !window.isDestroyed());
  // If one of them is visible, revealing it has activated the app. It may not have the focus yet.
  const revealed = remaining.find((window) => window.isVisible());
  for (const window of remaining) if (!window.isVisible()) revealWindow(window);
  revealed?.focus();
}
