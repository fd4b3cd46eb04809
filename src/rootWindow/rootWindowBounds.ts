import { isDeepStrictEqual } from "node:util";
import { type BrowserWindow, type Display, type Rectangle, screen } from "electron";
import { isOnWayland } from "../platform/displayServer.ts";
import type { RootWindowState } from "../state/settings/settings.shared.ts";
import { isInsideSomeScreen, moveInside, placeWindow } from "./placeWindow.ts";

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

/** Limits the size to the display that the window is on, and moves the window into the display if that changed it. */
function fitOnScreen(bounds: Rectangle): Rectangle {
  const display = screen.getDisplayMatching(bounds);
  // On Wayland, the position is unknown, so the window may be on any display.
  const areas = (isOnWayland() ? screen.getAllDisplays() : [display]).map(({ workArea }) => workArea);
  const width = Math.min(bounds.width, Math.max(...areas.map((area) => area.width)));
  const height = Math.min(bounds.height, Math.max(...areas.map((area) => area.height)));
  if (width === bounds.width && height === bounds.height) return bounds;
  return moveInside({ ...bounds, width, height }, display.workArea);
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
