import type { Rectangle } from "electron";

export const SIDEBAR_RAIL_WIDTH = 48;

export const EMPTY_BOUNDS: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

/** Pages are measured in fractions, views in whole pixels: the view covers its place, and never leaves a seam. */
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
  const isPlace = [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
  return isPlace ? toCoveringBounds(bounds) : EMPTY_BOUNDS;
}

export function isRailBesideBounds({ x }: Rectangle): boolean {
  return x > 0;
}

/** Only the left edge moves, and no further than the side bar's rail is wide. */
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
