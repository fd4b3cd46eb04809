import type { Rectangle } from "electron";
import type { DockLayout } from "./dockProtocol.shared.ts";

const PILL_WIDTH = 36;
const PILL_HEIGHT = 60;
const PANEL_WIDTH = 264;
const PANEL_GAP = 8;
const PANEL_HEIGHT = 300;
const EXPANDED_WIDTH = PANEL_WIDTH + PANEL_GAP + PILL_WIDTH;
const EDGE_INSET = 6;
const VERTICAL_MARGIN = 8;
const DEFAULT_VERTICAL_POSITION = 0.42;

export interface DockPlacement extends DockLayout {
  readonly bounds: Rectangle;
  /** The parts of the window that take pointer input. Empty means all of it. */
  readonly shape: Rectangle[];
}

/** Keeps `height` pixels from `y` on inside the work area. If they do not fit, they start at its top. */
function keepInside(workArea: Rectangle, y: number, height: number): number {
  const lowest = workArea.y + workArea.height - height - VERTICAL_MARGIN;
  return Math.max(workArea.y + VERTICAL_MARGIN, Math.min(Math.round(y), lowest));
}

/** `position` is the pill's top as a fraction of the work area's height. */
export function computeLayout(
  workArea: Rectangle,
  isExpanded: boolean,
  position = DEFAULT_VERTICAL_POSITION,
): DockPlacement {
  const pillX = workArea.x + workArea.width - PILL_WIDTH - EDGE_INSET;
  const pillY = keepInside(workArea, workArea.y + workArea.height * position, PILL_HEIGHT);
  if (!isExpanded) {
    const bounds = { x: pillX, y: pillY, width: PILL_WIDTH, height: PILL_HEIGHT };
    return { isExpanded, pillTop: 0, bounds, shape: [] };
  }
  const height = Math.min(PANEL_HEIGHT, workArea.height - 2 * VERTICAL_MARGIN);
  const y = keepInside(workArea, pillY + PILL_HEIGHT / 2 - height / 2, height);
  const pillTop = pillY - y;
  return {
    isExpanded,
    pillTop,
    bounds: { x: pillX + PILL_WIDTH - EXPANDED_WIDTH, y, width: EXPANDED_WIDTH, height },
    shape: [
      { x: 0, y: 0, width: PANEL_WIDTH, height },
      { x: PANEL_WIDTH + PANEL_GAP, y: pillTop, width: PILL_WIDTH, height: PILL_HEIGHT },
    ],
  };
}
