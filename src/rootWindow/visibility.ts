import { app, type BrowserWindow } from "electron";
import { isTerminalActionActive } from "../app/terminalAction.ts";
import { isInsideSomeScreen, resolveRootWindowBounds } from "./rootWindowBounds.ts";

const LEAVE_FULL_SCREEN_TIMEOUT_MS = 1000;

type Gate = "open" | "deferred until the quit flush" | "allowed";

let teardownGate: Gate = "open";
let isHiddenForGood = false;
/** What the person asked for last wins, however long an earlier request takes to be carried out. */
let intentGeneration = 0;

/** True from the moment the application begins to end: nothing is shown over its window any more. */
export function isRootWindowInTerminalDrain(): boolean {
  return isHiddenForGood || isTerminalActionActive();
}

/** From then on, the window does not look as the person left it. */
export function isRootWindowHiddenForGood(): boolean {
  return isHiddenForGood;
}

export function deferRootWindowTeardownUntilQuitFlush(): void {
  teardownGate = "deferred until the quit flush";
}

export function allowRootWindowTeardownAfterQuitFlush(): void {
  teardownGate = "allowed";
}

export function hideRootWindowForTerminalDrain(window: BrowserWindow): void {
  isHiddenForGood = true;
  if (!window.isDestroyed() && window.isVisible()) window.hide();
}

export function revealWindow(window: BrowserWindow): void {
  if (window.isDestroyed() || isRootWindowInTerminalDrain()) return;
  intentGeneration += 1;
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) {
    const wasMaximized = window.isMaximized();
    if (window.isNormal() && !isInsideSomeScreen(window.getBounds())) {
      window.setBounds(resolveRootWindowBounds({ bounds: window.getBounds() }));
    }
    window.show();
    if (wasMaximized && !window.isMaximized()) window.maximize();
  }
  window.focus();
}

function leaveFullScreen(window: BrowserWindow): Promise<void> {
  if (!window.isFullScreen()) return Promise.resolve();
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, LEAVE_FULL_SCREEN_TIMEOUT_MS);
    window.once("leave-full-screen", () => {
      clearTimeout(timer);
      resolve();
    });
    window.setFullScreen(false);
  });
}

/** The close button hides the window where the application can be reached without it, and quits elsewhere. */
export function handleRootWindowClose(window: BrowserWindow, event: Electron.Event): void {
  if (teardownGate === "allowed") return;
  event.preventDefault();
  if (isRootWindowInTerminalDrain()) return;
  if (process.platform !== "darwin") {
    app.quit();
    return;
  }
  intentGeneration += 1;
  const generation = intentGeneration;
  void leaveFullScreen(window).then(() => {
    if (generation === intentGeneration && !window.isDestroyed()) window.hide();
  });
}
