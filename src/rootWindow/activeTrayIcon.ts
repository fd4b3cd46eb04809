import type { Tray } from "electron";

let activeTrayIcon: Tray | undefined;

export function setActiveTrayIcon(tray: Tray): void {
  activeTrayIcon = tray;
}

/** Given a tray, unregisters it only if it is the registered one. */
export function clearActiveTrayIcon(tray?: Tray): void {
  if (!tray || tray === activeTrayIcon) activeTrayIcon = undefined;
}

/** True if a tray icon exists to restore a hidden window. Creating one can fail even if the setting is on. */
export function isTrayIconAvailable(): boolean {
  return activeTrayIcon !== undefined && !activeTrayIcon.isDestroyed();
}
