import { type Point, screen } from "electron";

/** Relates a screenshot, in whose pixels the agent names every position, to the display that it shows. */
export interface ScaleContext {
  readonly displayId: number;
  /** The size of the image that the agent received. */
  readonly modelW: number;
  readonly modelH: number;
  /** The display's logical bounds when it was captured. */
  readonly originX: number;
  readonly originY: number;
  readonly logicalW: number;
  readonly logicalH: number;
}

export function isScaleContextCurrent({
  displayId,
  originX,
  originY,
  logicalW,
  logicalH,
}: ScaleContext): boolean {
  const { x, y, width, height } = screen.getAllDisplays().find(({ id }) => id === displayId)?.bounds ?? {};
  return x === originX && y === originY && width === logicalW && height === logicalH;
}

/** Clamps the point to the screenshot first, so that it cannot reach another display. */
export function modelToLogical({ x, y }: Point, context: ScaleContext): Point {
  const map = (position: number, modelSize: number, logicalSize: number) => {
    const clamped = Math.min(Math.max(position, 0), modelSize - 1);
    return Math.round((clamped / Math.max(modelSize - 1, 1)) * Math.max(logicalSize - 1, 0));
  };
  return {
    x: context.originX + map(x, context.modelW, context.logicalW),
    y: context.originY + map(y, context.modelH, context.logicalH),
  };
}

/** A point on another display maps to a position outside the screenshot. */
export function logicalToModel({ x, y }: Point, context: ScaleContext): Point {
  const map = (offset: number, logicalSize: number, modelSize: number) =>
    Math.round((offset / Math.max(logicalSize - 1, 1)) * Math.max(modelSize - 1, 0));
  return {
    x: map(x - context.originX, context.logicalW, context.modelW),
    y: map(y - context.originY, context.logicalH, context.modelH),
  };
}
