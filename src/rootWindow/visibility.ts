import { app, type BrowserWindow } from "electron";
import { isRootWindowInTerminalDrain, markRootWindowQuitting } from "../lifecycle/closeGate.ts";
import { hideWindow, isWindowHidden } from "../platform/windowPresence.ts";
import { showInPlace } from "./placeWindow.ts";
import { getLiveRootWindow, getRootWindow } from "./rootWindow.ts";
import { bringOnScreen } from "./rootWindowBounds.ts";
import { isInitialRootWindowStateApplied, storeLastRootWindowState } from "./windowState.ts";

/** The macOS animation takes about a second. */
const LEAVE_FULL_SCREEN_TIMEOUT_MS = 3000;

type VisibilityIntent = "show" | "hide";

/** The latest request to show or hide the window. Each request is an object of its own. */
let latestRequest: { readonly intent: VisibilityIntent } | undefined;

/**
 * Records a show or hide request. The latest request wins, even if an earlier one is still in progress.
 * Returns a function that checks whether this request is still the latest.
 */
export function recordVisibilityIntent(intent: VisibilityIntent): () => boolean {
  const request = { intent };
  latestRequest = request;
  return () => latestRequest === request;
}

export function getLatestVisibilityIntent(): VisibilityIntent | undefined {
  return latestRequest?.intent;
}

/**
 * Restores, shows and focuses any window, in front of other applications. For the root window, prefer
 * `revealRootWindowForUserActivation`, which can be called at any time.
 */
export function revealWindow(window: BrowserWindow): void {
  if (window.isDestroyed() || (window === getLiveRootWindow() && isRootWindowInTerminalDrain())) return;
  // On macOS, `focus()` does not bring the app in front of another one, such as the browser after a sign-in.
  if (process.platform === "darwin") app.focus({ steal: true });
  if (window.isMinimized()) window.restore();
  bringOnScreen(window);
  if (!window.isVisible()) {
    const wasMaximized = window.isMaximized();
    showInPlace(window, () => window.show());
    if (wasMaximized) window.maximize();
  }
  // Windows does not let a background process take the focus, but puts a topmost window in front. The default
  // level puts it below the taskbar, which Windows moves behind an application in full screen.
  const isRaised = process.platform === "win32" && !window.isAlwaysOnTop();
  if (isRaised) window.setAlwaysOnTop(true, "pop-up-menu");
  window.focus();
  if (isRaised) window.setAlwaysOnTop(false);
}

/**
 * Brings the root window to the front because the user asked for it. Until the saved window state is applied, this
 * only records the intent, and start-up shows the window.
 */
export async function revealRootWindowForUserActivation(): Promise<void> {
  if (isRootWindowInTerminalDrain()) return;
  const isLatest = recordVisibilityIntent("show");
  const window = await getRootWindow();
  if (isInitialRootWindowStateApplied() && isLatest()) revealWindow(window);
}

export async function hideRootWindowForUserActivation(): Promise<void> {
  if (isRootWindowInTerminalDrain()) return;
  const isLatest = recordVisibilityIntent("hide");
  const window = await getRootWindow();
  await leaveFullScreenBeforeHide(window);
  if (!window.isDestroyed() && isLatest()) hideWindow(window);
}

/** On macOS, hiding a full-screen window leaves an empty black Space behind. */
export async function leaveFullScreenBeforeHide(window: BrowserWindow): Promise<void> {
  if (window.isDestroyed() || !window.isFullScreen()) return;
  const { promise: left, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, LEAVE_FULL_SCREEN_TIMEOUT_MS);
  window.once("leave-full-screen", resolve);
  // An open modal dialog has disabled full screen, and Electron would then ignore the call.
  if (process.platform === "darwin") window.setFullScreenable(true);
  window.setFullScreen(false);
  await left;
  clearTimeout(timer);
  window.removeListener("leave-full-screen", resolve);
}

export function hideRootWindowForTerminalDrain(): void {
  markRootWindowQuitting();
  const window = getLiveRootWindow();
  if (!window) return;
  storeLastRootWindowState(window);
  if (isWindowHidden(window)) return;
  // The shutdown goes on during the animation.
  if (process.platform === "darwin" && window.isFullScreen()) void hideAfterFullScreen(window);
  else hideWindow(window);
}

async function hideAfterFullScreen(window: BrowserWindow): Promise<void> {
  await leaveFullScreenBeforeHide(window);
  if (!window.isDestroyed()) hideWindow(window);
}

export function isWindowInForeground(window: BrowserWindow): boolean {
  return !window.isDestroyed() && window.isVisible() && !window.isMinimized() && window.isFocused();
}
