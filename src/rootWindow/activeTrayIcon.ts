import type { Tray } from "electron";

let activeTrayIcon: Tray | undefined;

export function setActiveTrayIcon(tray: Tray): void {
  activeTrayIcon = tray;
}

/** Whether a hidden window could be brought back through it. The setting alone doesn't tell: making one can fail. */
export function isTrayIconAvailable(): boolean {
  return activeTrayIcon !== undefined && !activeTrayIcon.isDestroyed();
}
