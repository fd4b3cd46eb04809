import type { BrowserWindow } from "electron";

let hostWindow: BrowserWindow | undefined;

/** Sets the window that hosts the workspace views and the dialog overlay. */
export function setWebContentsViewHostWindow(window: BrowserWindow): void {
  hostWindow = window;
}

export function getHostWindow(): BrowserWindow | undefined {
  return hostWindow?.isDestroyed() ? undefined : hostWindow;
}
