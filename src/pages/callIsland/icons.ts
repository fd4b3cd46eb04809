/*
 * Holds path data for the call island's icons and turns an icon's name into an SVG element through
 * drawLineIcon, either plain or with a diagonal line across it.
 */
import { drawLineIcon } from "../kit/drawShape.ts";

/** Path data in a 20 × 20 viewBox, drawn with a pen. */
const SHAPES = {
  phone:
    "M6.3 3.4 8 7 6.5 8.5a10.5 10.5 0 0 0 5 5L13 12l3.6 1.7-.5 2.3a1.2 1.2 0 0 1-1.2 1A12 12 0 0 1 3 5.1 1.2 1.2 0 0 1 4 3.9Z",
  microphone:
    "M10 3a2.5 2.5 0 0 0-2.5 2.5v4a2.5 2.5 0 0 0 5 0v-4A2.5 2.5 0 0 0 10 3ZM5 9.5a5 5 0 0 0 10 0M10 14.5V17",
  camera:
    "M3.5 5.5H11a1.5 1.5 0 0 1 1.5 1.5v6a1.5 1.5 0 0 1-1.5 1.5H3.5A1.5 1.5 0 0 1 2 13V7a1.5 1.5 0 0 1 1.5-1.5ZM12.5 9 18 6.5v7L12.5 11",
  open: "M8.5 4.5H5A1.5 1.5 0 0 0 3.5 6v9A1.5 1.5 0 0 0 5 16.5h9a1.5 1.5 0 0 0 1.5-1.5v-3.5M11.5 3.5h5v5M16 4l-6.5 6.5",
  end: "M2.5 12c0-1.2.6-2 1.5-2.6a11.5 11.5 0 0 1 12 0c.9.6 1.5 1.4 1.5 2.6v.8a.9.9 0 0 1-1.1.9l-2.7-.6a.9.9 0 0 1-.7-.8l-.1-1.6a9 9 0 0 0-5.8 0L7 12.3a.9.9 0 0 1-.7.8l-2.7.6A.9.9 0 0 1 2.5 12.8Z",
} as const;

/**
 * Starts with an absolute move, so appending it to a shape's path data begins a separate line
 * instead of continuing the last one.
 */
const SLASH = "M3.5 3.5l13 13";

export type IconName = keyof typeof SHAPES;

export const drawIcon = (name: IconName) => drawLineIcon(SHAPES[name]);

export const drawCrossedOut = (name: IconName) => drawLineIcon(SHAPES[name] + SLASH);
