import type { Rectangle } from "electron";
import { SIDEBAR_RAIL_WIDTH } from "../../../rootWindow/chromeBar.shared.ts";

export const EMPTY_BOUNDS: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

/** Rounds fractional layout bounds outwards to whole pixels, so that the view never leaves a seam. */
export function toCoveringBounds({ x, y, width, height }: Rectangle): Rectangle {
  const left = Math.floor(x);
  const top = Math.floor(y);
  return {
    x: left,
    y: top,
    width: Math.max(0, Math.ceil(x + width) - left),
    height: Math.max(0, Math.ceil(y + height) - top),
  };
}

export function resolveInitialViewBounds(bounds: Rectangle | undefined): Rectangle {
  if (!bounds) return EMPTY_BOUNDS;
  const { x, y, width, height } = bounds;
  const isUsable = [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
  return isUsable ? toCoveringBounds(bounds) : EMPTY_BOUNDS;
}

export function isRailBesideBounds({ x }: Rectangle): boolean {
  return x > 0;
}

/** True if only the left edge moves, by at most the width of the side bar's rail. */
export function isRailToggle(from: Rectangle, to: Rectangle): boolean {
  const distance = Math.abs(to.x - from.x);
  return (
    from.width > 0 &&
    distance > 0 &&
    distance <= SIDEBAR_RAIL_WIDTH &&
    from.x + from.width === to.x + to.width &&
    from.y === to.y &&
    from.height === to.height
  );
}
