import { isDeepStrictEqual } from "node:util";
import { type BrowserWindow, type Display, type Rectangle, screen } from "electron";
import { isOnWayland } from "../platform/displayServer.ts";
import type { RootWindowState } from "../state/settings/settings.shared.ts";
import { isInsideSomeScreen, moveInside, overlap, placeWindow } from "./placeWindow.ts";

/** Windows counts the invisible borders of a window, which extend past the display if it is snapped to an edge. */
const MAX_INVISIBLE_BORDER = 8;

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

/** True if no part is behind a taskbar, past an edge, or in a gap between displays. */
function isWhollyOnScreen(bounds: Rectangle): boolean {
  const x = bounds.x + MAX_INVISIBLE_BORDER;
  const y = bounds.y + MAX_INVISIBLE_BORDER;
  const width = bounds.width - 2 * MAX_INVISIBLE_BORDER;
  const height = bounds.height - 2 * MAX_INVISIBLE_BORDER;
  let visibleArea = 0;
  for (const { workArea } of screen.getAllDisplays()) {
    const visibleWidth = Math.max(0, overlap(x, width, workArea.x, workArea.width));
    const visibleHeight = Math.max(0, overlap(y, height, workArea.y, workArea.height));
    visibleArea += visibleWidth * visibleHeight;
  }
  return visibleArea >= width * height;
}

/** Limits the size to the greatest width and height of the displays. */
function limitSize(bounds: Rectangle, displays: readonly Display[]): Rectangle {
  const width = Math.min(bounds.width, Math.max(...displays.map(({ workArea }) => workArea.width)));
  const height = Math.min(bounds.height, Math.max(...displays.map(({ workArea }) => workArea.height)));
  return { ...bounds, width, height };
}

/** Keeps a window that is all visible, also across displays. Any other is limited to a display, and moved into it. */
function fitOnScreen(bounds: Rectangle): Rectangle {
  // On Wayland, the desktop places the window, on any display.
  if (isOnWayland()) return limitSize(bounds, screen.getAllDisplays());
  if (isWhollyOnScreen(bounds)) return bounds;
  const display = screen.getDisplayMatching(bounds);
  return moveInside(limitSize(bounds, [display]), display.workArea);
}

/** Returns the saved bounds, fitted to the displays, or the first-run bounds if they are on none. */
export function resolveRootWindowBounds({ bounds }: Pick<RootWindowState, "bounds">): Rectangle {
  const { x, y, width, height } = bounds;
  const isOnScreen = x !== undefined && y !== undefined && isInsideSomeScreen({ x, y, width, height });
  const resolved = isOnScreen
    ? fitOnScreen({ x, y, width, height })
    : firstRunBounds(screen.getPrimaryDisplay());
  return {
    x: roundToInteger(resolved.x),
    y: roundToInteger(resolved.y),
    width: roundToInteger(resolved.width),
    height: roundToInteger(resolved.height),
  };
}

/**
 * Moves a window back on screen, for example after its display was unplugged. Maximised, minimised and
 * full-screen windows are left to the OS.
 */
export function bringOnScreen(window: BrowserWindow): void {
  if (!window.isNormal()) return;
  const bounds = window.getBounds();
  // The user may have moved a visible window partly off screen. macOS moves hidden windows itself.
  const mayStay = process.platform === "darwin" || window.isVisible();
  if (mayStay && isInsideSomeScreen(bounds)) return;
  const resolved = resolveRootWindowBounds({ bounds });
  if (!isDeepStrictEqual(resolved, bounds)) placeWindow(window, resolved);
}

/**
 * macOS may move a window to another display when showing it. Restores the intended bounds, unless the window
 * has been moved again since.
 */
export function correctBoundsAfterMacShow(window: BrowserWindow, intendedBounds: Rectangle): void {
  const isNormal = () => !window.isDestroyed() && window.isNormal();
  if (process.platform !== "darwin" || !isNormal()) return;
  const shownBounds = window.getBounds();
  setImmediate(() => {
    if (isNormal() && isDeepStrictEqual(window.getBounds(), shownBounds)) {
      window.setBounds(intendedBounds);
    }
  });
}
