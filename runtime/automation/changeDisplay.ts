import { isDeepStrictEqual } from "node:util";
import { controls } from "../shell/controls.ts";
import { openWindows } from "../shell/windows/desktop.ts";
import { screen } from "../shell/windows/displays.ts";
import { getMaximizedBounds } from "../shell/windows/frameMetrics.ts";
import type { NativeWindow } from "../shell/windows/nativeWindow.ts";
import type { Area, DisplaySize } from "./desktop.shared.ts";

/** A window's bounds (`area`) and the space that was available to it before a display change. */
interface Place {
  readonly area: Area;
  readonly space: Area;
}

/** Windows moved by `changeDisplay`. An entry only applies while the window is still at `to`. */
const moved = new WeakMap<NativeWindow, { readonly from: Place; readonly to: Area }>();

const findSpace = (window: NativeWindow) =>
  getMaximizedBounds(window.looks, screen.getPrimaryDisplay().workArea);

/**
 * Resizes the primary display to match the screen page. Windows that no longer fit are moved or shrunk, and
 * get their bounds back when the display grows again.
 */
export function changeDisplay({ width, height, scaleFactor }: DisplaySize): void {
  const { id, bounds, ...previous } = screen.getPrimaryDisplay();
  const isSame = bounds.width === width && bounds.height === height && previous.scaleFactor === scaleFactor;
  if (isSame) return;
  const places = openWindows().map((window) => ({ window, from: findPlace(window) }));
  controls.displays.change(id, { bounds: { ...bounds, width, height }, scaleFactor });
  for (const { window, from } of places) {
    window.setBounds(moveInto(findSpace(window), from));
    moved.set(window, { from, to: window.placement.normalBounds });
  }
}

function findPlace(window: NativeWindow): Place {
  const area = window.placement.normalBounds;
  const earlier = moved.get(window);
  return isDeepStrictEqual(earlier?.to, area) ? earlier!.from : { area, space: findSpace(window) };
}

function moveInto(space: Area, { area, space: former }: Place): Area {
  const [x, width] = fit([area.x, area.width], [former.x, former.width], [space.x, space.width]);
  const [y, height] = fit([area.y, area.height], [former.y, former.height], [space.y, space.height]);
  return { x, y, width, height };
}

type Span = readonly [start: number, length: number];

/**
 * Fits a window along one axis. A window that already fits is unchanged. Otherwise it keeps its relative
 * position: centred if it was centred, at the edge if it was at the edge.
 */
function fit([start, length]: Span, [formerStart, formerSpace]: Span, [spaceStart, space]: Span): Span {
  if (start >= spaceStart && start + length <= spaceStart + space) return [start, length];
  const fitting = Math.min(length, space);
  const share = formerSpace > length ? (start - formerStart) / (formerSpace - length) : 0;
  return [spaceStart + Math.round((space - fitting) * Math.min(Math.max(share, 0), 1)), fitting];
}
