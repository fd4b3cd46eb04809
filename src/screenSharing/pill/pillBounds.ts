import type { Display, Point, Rectangle, Size } from "electron";

const CAPTURE_PILL_MARGIN = 16;
/** A taskbar that hides itself takes no room from the work area, but covers the pill when it appears. */
const WINDOWS_AUTO_HIDE_TASKBAR_ALLOWANCE = 48;

/** If the pill does not fit between the two edges, it keeps to the first one. */
function keepBetween(start: number, end: number, position: number): number {
  return Math.round(Math.max(start, Math.min(position, end)));
}

/** Places the pill where the user left it on this display, or else at the bottom centre. */
export function computePillBounds(
  { bounds, workArea }: Pick<Display, "bounds" | "workArea">,
  { width, height }: Size,
  remembered: Point | undefined,
): Rectangle {
  const bottom = workArea.y + workArea.height;
  const isTaskbarElsewhere = process.platform === "win32" && bottom >= bounds.y + bounds.height;
  const margin = CAPTURE_PILL_MARGIN + (isTaskbarElsewhere ? WINDOWS_AUTO_HIDE_TASKBAR_ALLOWANCE : 0);
  const { x, y } = remembered ?? {
    x: workArea.x + (workArea.width - width) / 2,
    y: bottom - height - margin,
  };
  return {
    x: keepBetween(workArea.x, workArea.x + workArea.width - width, x),
    y: keepBetween(workArea.y, bottom - height, y),
    width,
    height,
  };
}
