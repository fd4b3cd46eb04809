import type { BrowserWindow, DownloadItem } from "electron";

/** Values with a special meaning to `setProgressBar`. */
const NO_PROGRESS = -1;
const INDETERMINATE = 2;

const nativeProgressByWindow = new WeakMap<BrowserWindow, number>();

function setNativeProgress(window: BrowserWindow, value: number): void {
  if (window.isDestroyed() || nativeProgressByWindow.get(window) === value) return;
  nativeProgressByWindow.set(window, value);
  if (value === INDETERMINATE) window.setProgressBar(value, { mode: "indeterminate" });
  else window.setProgressBar(value);
}

function getOverallProgress(items: readonly DownloadItem[]): number {
  if (items.length === 0) return NO_PROGRESS;
  if (items.some((item) => item.getTotalBytes() <= 0)) return INDETERMINATE;
  const received = items.reduce((sum, item) => sum + item.getReceivedBytes(), 0);
  const total = items.reduce((sum, item) => sum + item.getTotalBytes(), 0);
  return Math.min(1, received / total);
}

/** Shows the combined progress of `items` on the window's taskbar button or the dock icon. */
export function updateNativeProgress(window: BrowserWindow, items: readonly DownloadItem[]): void {
  setNativeProgress(window, getOverallProgress(items));
}
