/*
 * Computes rectangles for picture-in-picture windows without touching a window. A size is first
 * fitted to the work area, then positioned, and moveInside corrects what still sticks out.
 */
import { type Rectangle, type Size, screen } from "electron";
import { moveInside } from "../../rootWindow/placeWindow.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { PIP_LAYOUT_SIZES, PIP_MIN_SIZE, type PipLayout } from "./pipProtocol.shared.ts";

const PIP_WINDOW_EDGE_MARGIN = 24;

const MIN_LAYOUT_SIZES: Readonly<Record<PipLayout, Size>> = {
  horizontal: PIP_MIN_SIZE,
  vertical: { width: 320, height: 320 },
};

/** A new window opens on the display that shows the root window. */
export function getNewPipWorkArea(): Rectangle {
  const rootWindow = getLiveRootWindow();
  const display = rootWindow ? screen.getDisplayMatching(rootWindow.getBounds()) : screen.getPrimaryDisplay();
  return display.workArea;
}

/** Places a new window in the bottom right corner. */
export function getPipInitialBounds(size: Size, workArea: Rectangle): Rectangle {
  const width = Math.min(size.width, workArea.width);
  const height = Math.min(size.height, workArea.height);
  // With a width of 580 in an area 1440 wide from 0, x is 1440 - 580 - 24 = 836.
  const x = workArea.x + workArea.width - width - PIP_WINDOW_EDGE_MARGIN;
  const y = workArea.y + workArea.height - height - PIP_WINDOW_EDGE_MARGIN;
  return moveInside({ x, y, width, height }, workArea);
}

/** Gives a window the shape of `layout`. Its area and centre stay the same as far as the display allows. */
export function getPipTargetBounds(current: Rectangle, layout: PipLayout, workArea: Rectangle): Rectangle {
  const reference = PIP_LAYOUT_SIZES[layout];
  const aspect = reference.width / reference.height;
  const { horizontal } = PIP_LAYOUT_SIZES;
  // A window smaller than the horizontal reference grows to that area, so repeated changes cannot
  // shrink it further.
  const area = Math.max(current.width * current.height, horizontal.width * horizontal.height);
  let width = 0;
  let height = 0;
  const setWidth = (value: number) => {
    width = value;
    height = Math.round(value / aspect);
  };
  const setHeight = (value: number) => {
    height = value;
    width = Math.round(value * aspect);
  };

  // Each setter derives the other side, which keeps the aspect. For 800 by 600 and an aspect of
  // 320 / 460, the width is 578 and the height 831.
  setWidth(Math.round(Math.sqrt(area * aspect)));
  const minWidth = Math.min(MIN_LAYOUT_SIZES[layout].width, workArea.width);
  const minHeight = Math.min(MIN_LAYOUT_SIZES[layout].height, workArea.height);
  if (width < minWidth) setWidth(minWidth);
  if (height < minHeight) setHeight(minHeight);
  // The upper limits come after the minimums, so the result fits the display even where a minimum
  // is then missed.
  if (width > workArea.width) setWidth(workArea.width);
  if (height > workArea.height) setHeight(workArea.height);

  const x = current.x + Math.trunc((current.width - width) / 2);
  const y = current.y + Math.trunc((current.height - height) / 2);
  return moveInside({ x, y, width, height }, workArea);
}
