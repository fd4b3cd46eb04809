import { isDeepStrictEqual } from "node:util";
import { type BrowserWindow, type Rectangle, screen } from "electron";
import { isOnWayland } from "../platform/displayServer.ts";

const MIN_VISIBLE_WINDOW_EXTENT = 80;
/** How far the title bar may extend above the work area and still be draggable. */
const WORK_AREA_TOP_SLACK = 8;

function overlap(startA: number, lengthA: number, startB: number, lengthB: number): number {
  return Math.min(startA + lengthA, startB + lengthB) - Math.max(startA, startB);
}

/**
 * True if enough of the rectangle, including its top edge, is on a display for the user to drag it. Always true on
 * Wayland: `getBounds()` returns 0, 0 for every position there, and the desktop keeps windows on screen itself.
 */
export function isInsideSomeScreen({ x, y, width, height }: Rectangle): boolean {
  if (isOnWayland()) return true;
  return screen
    .getAllDisplays()
    .some(
      ({ workArea }) =>
        overlap(x, width, workArea.x, workArea.width) >= Math.min(MIN_VISIBLE_WINDOW_EXTENT, width) &&
        overlap(y, height, workArea.y, workArea.height) >= Math.min(MIN_VISIBLE_WINDOW_EXTENT, height) &&
        y >= workArea.y - WORK_AREA_TOP_SLACK &&
        y < workArea.y + workArea.height,
    );
}

export function moveInside({ x, y, width, height }: Rectangle, area: Rectangle): Rectangle {
  const fit = (start: number, length: number, areaStart: number, areaLength: number) =>
    Math.max(areaStart, Math.min(start, areaStart + areaLength - length));
  return { x: fit(x, width, area.x, area.width), y: fit(y, height, area.y, area.height), width, height };
}

/**
 * Sets the bounds of a window that may be on another display. On Windows, `setBounds` converts them to pixels with
 * the origin and scale factor of the display that the window is on, so the window must get to the right one first.
 */
export function placeWindow(window: BrowserWindow, bounds: Rectangle): void {
  if (process.platform === "win32") {
    const current = screen.getDisplayMatching(window.getBounds());
    if (current.id !== screen.getDisplayMatching(bounds).id) {
      const { x, y } = screen.screenToDipRect(window, screen.dipToScreenRect(null, bounds));
      window.setBounds({ ...bounds, x, y });
    }
  }
  window.setBounds(bounds);
}

/** Windows may scale a hidden window for its display only when it is shown. Restores its bounds then. */
export function showInPlace(window: BrowserWindow, show: () => void): void {
  const bounds = window.getNormalBounds();
  show();
  if (process.platform !== "win32" || !window.isNormal()) return;
  if (!isDeepStrictEqual(window.getNormalBounds(), bounds)) placeWindow(window, bounds);
}
