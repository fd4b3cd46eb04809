import { isDeepStrictEqual } from "node:util";
import { type BrowserWindow, type Display, type Rectangle, screen } from "electron";
import type { RootWindowState } from "../state/settings/settings.shared.ts";

const MIN_VISIBLE_WINDOW_EXTENT = 80;
/** A title bar may stand this far above the work area and still be caught with the mouse. */
const WORK_AREA_TOP_SLACK = 8;

interface Extent {
  readonly min: number;
  readonly max: number;
}

function getFirstRunWindow(): { fraction: number; width: Extent; height: Extent } {
  return process.platform === "win32"
    ? { fraction: 0.8, width: { min: 1080, max: 1600 }, height: { min: 680, max: 1000 } }
    : { fraction: 0.9, width: { min: 0, max: 1400 }, height: { min: 0, max: 900 } };
}

function resolveFirstRunExtent(available: number, fraction: number, { min, max }: Extent): number {
  return Math.min(available, Math.min(max, Math.max(min, available * fraction)));
}

function overlap(startA: number, lengthA: number, startB: number, lengthB: number): number {
  return Math.min(startA + lengthA, startB + lengthB) - Math.max(startA, startB);
}

/** Whether enough of the rectangle, its top edge included, lies on a display for a person to get hold of it. */
export function isInsideSomeScreen({ x, y, width, height }: Rectangle): boolean {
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

function firstRunBounds({ workArea }: Display): Rectangle {
  const { fraction, width: widths, height: heights } = getFirstRunWindow();
  const width = resolveFirstRunExtent(workArea.width, fraction, widths);
  const height = resolveFirstRunExtent(workArea.height, fraction, heights);
  return {
    x: workArea.x + (workArea.width - width) / 2,
    y: workArea.y + (workArea.height - height) / 2,
    width,
    height,
  };
}

function roundToInteger(value: number): number {
  return Number.isFinite(value) ? Math.round(value) : 0;
}

/** Where the window goes when it is first shown: where it was, if that is still on a screen. */
export function resolveRootWindowBounds({ bounds }: Pick<RootWindowState, "bounds">): Rectangle {
  let { x, y, width, height } = bounds;
  if (x === undefined || y === undefined || !isInsideSomeScreen({ x, y, width, height })) {
    ({ x, y, width, height } = firstRunBounds(screen.getPrimaryDisplay()));
  } else {
    const { workArea } = screen.getDisplayMatching({ x, y, width, height });
    width = Math.min(width, workArea.width);
    height = Math.min(height, workArea.height);
  }
  return {
    x: roundToInteger(x),
    y: roundToInteger(y),
    width: roundToInteger(width),
    height: roundToInteger(height),
  };
}

/** For a window that comes back after its display was unplugged. The system places those that aren't normal. */
export function bringOnScreen(window: BrowserWindow): void {
  if (!window.isNormal()) return;
  const bounds = window.getBounds();
  if (!isInsideSomeScreen(bounds)) window.setBounds(resolveRootWindowBounds({ bounds }));
}

export function placeWindow(window: BrowserWindow, bounds: Rectangle): void {
  window.setBounds(bounds);
  if (process.platform !== "win32") return;
  // Windows has converted the size by the scale of the display that the window came from.
  const { scaleFactor } = screen.getDisplayMatching(bounds);
  if (scaleFactor !== screen.getPrimaryDisplay().scaleFactor) window.setBounds(bounds);
}

/** macOS may pull a window onto another display while it shows it. Whoever moves it after that is right. */
export function correctBoundsAfterMacShow(window: BrowserWindow, intendedBounds: Rectangle): void {
  const isShownNormally = () => !window.isDestroyed() && window.isVisible() && window.isNormal();
  if (process.platform !== "darwin" || !isShownNormally()) return;
  const shownBounds = window.getBounds();
  setImmediate(() => {
    if (isShownNormally() && isDeepStrictEqual(window.getBounds(), shownBounds)) {
      window.setBounds(intendedBounds);
    }
  });
}
