import { isDeepStrictEqual } from "node:util";
import { type BrowserWindow, type Display, type Rectangle, screen } from "electron";
import { isOnWayland } from "../platform/displayServer.ts";
import type { RootWindowState } from "../state/settings/settings.shared.ts";
import { isInsideSomeScreen, placeWindow } from "./placeWindow.ts";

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

/** Returns the saved bounds if they are still on a display, otherwise the first-run bounds. */
export function resolveRootWindowBounds({ bounds }: Pick<RootWindowState, "bounds">): Rectangle {
  let { x, y, width, height } = bounds;
  if (x === undefined || y === undefined || !isInsideSomeScreen({ x, y, width, height })) {
    ({ x, y, width, height } = firstRunBounds(screen.getPrimaryDisplay()));
  } else {
    // On Wayland, the window may open on any display.
    const displays = isOnWayland()
      ? screen.getAllDisplays()
      : [screen.getDisplayMatching({ x, y, width, height })];
    width = Math.min(width, Math.max(...displays.map(({ workArea }) => workArea.width)));
    height = Math.min(height, Math.max(...displays.map(({ workArea }) => workArea.height)));
  }
  return {
    x: roundToInteger(x),
    y: roundToInteger(y),
    width: roundToInteger(width),
    height: roundToInteger(height),
  };
}

/**
 * Moves a window back on screen, for example after its display was unplugged. Maximised, minimised and
 * full-screen windows are left to the OS.
 */
export function bringOnScreen(window: BrowserWindow): void {
  if (!window.isNormal()) return;
  const bounds = window.getBounds();
  if (!isInsideSomeScreen(bounds)) placeWindow(window, resolveRootWindowBounds({ bounds }));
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
