/*
 * Simulates the displays of a computer and answers Electron's `screen` queries about them. The
 * list `displays` and the point `cursor` are the shared state, and `displayControls` changes them.
 * Bounds are in device-independent pixels (DIPs); `nativeOrigin` and `scaleFactor` lead from there
 * to physical pixels and back. A change to the list is made first and announced afterwards, so
 * listeners see the new state. The list never becomes empty, which the searches and the primary
 * display depend on.
 */
import { EventEmitter } from "node:events";
import type { Display, Point, Rectangle, Screen } from "electron";
import { emitVetoable, withMembers } from "../shellEvents.ts";

export interface DisplayOptions {
  readonly bounds?: Rectangle;
  readonly scaleFactor?: number;
  readonly label?: string;
  readonly internal?: boolean;
}

/** Height of the panel that the screen page draws at the top of each display. */
const PANEL_HEIGHT = 32;

let lastId = 0;
/**
 * Runs `createDisplay` while `displays` itself is not yet initialised. That works because the
 * default `x` is 0, for which `findNativeStart` does not read the list. `lastId` and
 * `PANEL_HEIGHT` must be declared above.
 */
const displays: Display[] = [createDisplay({})];
let cursor: Point = { x: 0, y: 0 };

function createDisplay(options: DisplayOptions): Display {
  lastId += 1;
  const { bounds = { x: 0, y: 0, width: 1920, height: 1080 }, scaleFactor = 1, internal = false } = options;
  const { x, y, width, height } = bounds;
  // The panel is taken off the top: 1920 by 1080 at 0, 0 leaves a work area that starts at y = 32
  // and is 1048 high.
  const workArea = { x, y: y + PANEL_HEIGHT, width, height: height - PANEL_HEIGHT };
  return {
    id: lastId,
    label: options.label ?? `Display ${lastId}`,
    bounds: { ...bounds },
    size: { width, height },
    workArea,
    workAreaSize: { width, height: workArea.height },
    nativeOrigin: { x: findNativeStart(x, scaleFactor), y: y * scaleFactor },
    scaleFactor,
    rotation: 0,
    internal,
    detected: true,
    accelerometerSupport: "unknown",
    touchSupport: "unavailable",
    colorDepth: 24,
    colorSpace: "{primaries:BT709, transfer:SRGB, matrix:RGB, range:FULL}",
    depthPerComponent: 8,
    displayFrequency: 60,
    monochrome: false,
    maximumCursorSize: { width: 128, height: 128 },
  };
}

/** Displays also touch in pixels, so one on the right starts where its neighbour ends. */
function findNativeStart(x: number, scaleFactor: number): number {
  // Beside a neighbour 1920 wide with scale 2, a display at x = 1920 starts at pixel 3840.
  // Multiplying by its own scale of 1 would give 1920, in the middle of the neighbour. To the left
  // of 0 the product is right: -1920 at scale 1.5 starts at -2880 and ends at 0.
  const left = x > 0 ? displays.find(({ bounds }) => bounds.x + bounds.width === x) : undefined;
  return left ? left.nativeOrigin.x + left.size.width * left.scaleFactor : x * scaleFactor;
}

function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // Each side is clamped by itself, since two negative sides would otherwise multiply to a
  // positive area. Rectangles that merely touch give 0.
  return Math.max(width, 0) * Math.max(height, 0);
}

function distance({ x, y }: Point, area: Rectangle): number {
  // The end is exclusive: for a display from 0 with width 1920, the value 1919 is at distance 0
  // and 1920 at distance 1. A point on a shared edge thus belongs to the display on the right.
  const beyond = (value: number, start: number, length: number) =>
    Math.max(start - value, 0, value - (start + length - 1));
  return Math.hypot(beyond(x, area.x, area.width), beyond(y, area.y, area.height));
}

function getDisplayNearestPoint(point: Point): Display {
  // An area without size overlaps nothing, so `findDisplay` goes straight on to comparing
  // distances from the point.
  return findDisplay({ ...point, width: 0, height: 0 }, getDipBounds);
}

export function getDisplayMatching(area: Rectangle): Display {
  return findDisplay(area, getDipBounds);
}

const getDipBounds = ({ bounds }: Display): Rectangle => bounds;

const getPixelBounds = ({ nativeOrigin, size, scaleFactor }: Display): Rectangle => ({
  ...nativeOrigin,
  width: size.width * scaleFactor,
  height: size.height * scaleFactor,
});

/** Returns the display that shows most of the area, or else the nearest one. */
function findDisplay(area: Rectangle, getBounds: (display: Display) => Rectangle): Display {
  // The strict comparison keeps the earlier display on a tie, so the primary display wins against
  // others. `reduce` has no initial value and would throw on an empty list.
  const best = displays.reduce((best, display) =>
    overlap(area, getBounds(display)) > overlap(area, getBounds(best)) ? display : best,
  );
  if (overlap(area, getBounds(best)) > 0) return best;
  const center = { x: area.x + area.width / 2, y: area.y + area.height / 2 };
  return displays.reduce((best, display) =>
    distance(center, getBounds(display)) < distance(center, getBounds(best)) ? display : best,
  );
}

type Window = Parameters<Screen["dipToScreenRect"]>[0];

function toPixels(dips: Rectangle, { bounds, nativeOrigin, scaleFactor }: Display): Rectangle {
  return scale(dips, bounds, nativeOrigin, scaleFactor);
}

function toDips(pixels: Rectangle, { bounds, nativeOrigin, scaleFactor }: Display): Rectangle {
  return scale(pixels, nativeOrigin, bounds, 1 / scaleFactor);
}

/**
 * Scales the offset from one origin and adds it to the other. With DIP origin 1920, pixel origin
 * 3840 and scale 1.5, x = 2020 becomes 3840 + 100 × 1.5 = 3990. Values are rounded one by one, so
 * converting there and back can be off by a little.
 */
function scale({ x, y, width, height }: Rectangle, from: Point, to: Point, factor: number): Rectangle {
  return {
    x: Math.round(to.x + (x - from.x) * factor),
    y: Math.round(to.y + (y - from.y) * factor),
    width: Math.round(width * factor),
    height: Math.round(height * factor),
  };
}

function dipToScreenRect(window: Window, dips: Rectangle): Rectangle {
  return toPixels(dips, getDisplayMatching(window?.getBounds() ?? dips));
}

function screenToDipRect(window: Window, pixels: Rectangle): Rectangle {
  // Without a window, the display has to be found by pixel bounds, because the same numbers read
  // as DIPs could lie on a different display.
  const display = window ? getDisplayMatching(window.getBounds()) : findDisplay(pixels, getPixelBounds);
  return toDips(pixels, display);
}

/**
 * Returns where Windows puts a window that the application gives these bounds. They are converted to pixels as on
 * the display that the window is on, although they may lie on another. Its size is right, since Chromium rescales it.
 */
export function landOnWindows(current: Rectangle, wanted: Rectangle): Rectangle {
  // Take a window on a display 1920 wide at scale 2, with a scale 1 display to its right. Wanted
  // at 2000, 100, it goes to pixel 4000, 200, which lies on the right display, 160 pixels from its
  // start at 3840. The result is 2080, 200.
  const pixels = toPixels(wanted, getDisplayMatching(current));
  const { x, y } = toDips(pixels, findDisplay(pixels, getPixelBounds));
  return { ...wanted, x, y };
}

function toPoint({ x, y }: Rectangle): Point {
  return { x, y };
}

const members = {
  // Copies the list, so that callers cannot add or remove displays, but the display objects in it
  // are shared.
  getAllDisplays: () => [...displays],
  getPrimaryDisplay: () => displays[0]!,
  getDisplayMatching,
  getDisplayNearestPoint,
  getCursorScreenPoint: () => ({ ...cursor }),
  // A point is converted as a rectangle without size. With no window given, the display on which
  // the point lies, or the nearest one, decides the scale.
  dipToScreenPoint: (point: Point) => toPoint(dipToScreenRect(null, { ...point, width: 0, height: 0 })),
  screenToDipPoint: (point: Point) => toPoint(screenToDipRect(null, { ...point, width: 0, height: 0 })),
  dipToScreenRect,
  screenToDipRect,
};

export const screen = withMembers(new EventEmitter(), members) satisfies Screen;

/** Emits 'change' before `screen` does, so maximised and full-screen windows are already refitted. */
export const displayChanges = new EventEmitter();

function emitDisplayChange(event: string, ...details: unknown[]): void {
  displayChanges.emit("change");
  emitVetoable(screen, event, ...details);
}

function getDisplay(id: number): Display {
  const display = displays.find((display) => display.id === id);
  // Throwing here also protects `remove` and `change`, where an `indexOf` of -1 would hit the
  // wrong place in the list.
  if (!display) throw new Error(`There is no display ${id}`);
  return display;
}

const METRICS = ["bounds", "workArea", "scaleFactor", "rotation"] as const;

export const displayControls = {
  list: () => [...displays],
  /** Appends a display. The first one in the list is always the primary display. */
  add(options: DisplayOptions): Display {
    const display = createDisplay(options);
    displays.push(display);
    emitDisplayChange("display-added", display);
    return display;
  },
  remove(id: number) {
    // Keeps the list from becoming empty. Removing the first display is allowed and makes the next
    // one primary.
    if (displays.length === 1) throw new Error("The last display cannot be removed");
    const [display] = displays.splice(displays.indexOf(getDisplay(id)), 1);
    emitDisplayChange("display-removed", display);
  },
  change(id: number, options: DisplayOptions) {
    const previous = getDisplay(id);
    const { bounds, scaleFactor, label, internal } = previous;
    // Builds the display anew so that work area, sizes and native origin follow from the merged
    // options, then restores the id that callers know it by.
    const changed = { ...createDisplay({ bounds, scaleFactor, label, internal, ...options }), id };
    // Takes back the number that `createDisplay` used up, so the next added display continues the
    // sequence.
    lastId -= 1;
    displays[displays.indexOf(previous)] = changed;
    // Compared as JSON because the rectangles are new objects even when their values are equal.
    // New bounds also list `workArea`, which is derived from them. The event is emitted even if
    // the list is empty.
    const metrics = METRICS.filter(
      (name) => JSON.stringify(changed[name]) !== JSON.stringify(previous[name]),
    );
    emitDisplayChange("display-metrics-changed", changed, metrics);
  },
  moveCursor(point: Point) {
    cursor = { ...point };
  },
};
