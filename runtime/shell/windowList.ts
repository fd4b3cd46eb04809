/*
 * Tracks windows in the order they were added, and closes or destroys all of them on request.
 */
import type { BaseWindow } from "./baseWindow.ts";

const windows = new Set<BaseWindow>();

export function addWindow(window: BaseWindow): void {
  windows.add(window);
}

export function removeWindow(window: BaseWindow): void {
  windows.delete(window);
}

export function openWindows(): BaseWindow[] {
  return [...windows];
}

export function hasOpenWindows(): boolean {
  return windows.size > 0;
}

export function closeAllWindows(): void {
  // Walks a copy and checks membership again, because closing one window may already have removed
  // another, such as its child.
  for (const window of openWindows()) if (windows.has(window)) window.close();
}

export function destroyAllWindows(): void {
  for (const window of openWindows()) if (windows.has(window)) window.destroy();
}
