import type { BrowserWindow } from "electron";

let hostWindow: BrowserWindow | undefined;

/** The window whose content the workspaces and the dialogs share. */
export function setWebContentsViewHostWindow(window: BrowserWindow): void {
  hostWindow = window;
}

export function getHostWindow(): BrowserWindow | undefined {
  return hostWindow?.isDestroyed() ? undefined : hostWindow;
}
