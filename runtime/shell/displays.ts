/*
 * Simulates the displays behind Electron's `screen` module, which reads the same list that
 * `displayControls` edits. Lookups choose a display by overlap or distance, and point conversion
 * uses each display's origin and scale factor. Every edit updates the list first and then
 * announces itself through `emitDisplayChange`, so listeners already see the new state. The list
 * never becomes empty, which the `reduce` calls without an initial value rely on.
 */
import { EventEmitter } from "node:events";
import type { Display, Point, Rectangle, Screen } from "electron";
import { emitVetoable, withMembers } from "./shellEvents.ts";
import { unbuilt } from "./unbuilt.ts";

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
 * This runs while the module loads, so `PANEL_HEIGHT` and `lastId` must be declared above it.
 */
const displays: Display[] = [createDisplay({})];
let cursor: Point = { x: 0, y: 0 };

function createDisplay(options: DisplayOptions): Display {
  lastId += 1;
  const { bounds = { x: 0, y: 0, width: 1920, height: 1080 }, scaleFactor = 1, internal = false } = options;
  const { x, y, width, height } = bounds;
  // The default 1920 × 1080 display gets a work area that starts at y 32 and is 1048 high.
  const workArea = { x, y: y + PANEL_HEIGHT, width, height: height - PANEL_HEIGHT };
  return {
    id: lastId,
    label: options.label ?? `Display ${lastId}`,
    bounds: { ...bounds },
    size: { width, height },
    workArea,
    workAreaSize: { width, height: workArea.height },
    nativeOrigin: { x: x * scaleFactor, y: y * scaleFactor },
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

/**
 * The shared area of two rectangles. Each side is clamped to 0 on its own, because two negative
 * sides would otherwise multiply to a positive area.
 */
function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(width, 0) * Math.max(height, 0);
}

function distance({ x, y }: Point, area: Rectangle): number {
  // How far a value lies outside a range whose last pixel is still inside: for start 0 and length
  // 1920, 1919 gives 0 and 1920 gives 1.
  const beyond = (value: number, start: number, length: number) =>
    Math.max(start - value, 0, value - (start + length - 1));
  return Math.hypot(beyond(x, area.x, area.width), beyond(y, area.y, area.height));
}

/**
 * The strict comparison keeps the earlier display on a tie, so the primary display wins over
 * equally near ones.
 */
function getDisplayNearestPoint(point: Point): Display {
  return displays.reduce((best, display) =>
    distance(point, display.bounds) < distance(point, best.bounds) ? display : best,
  );
}

export function getDisplayMatching(area: Rectangle): Display {
  const best = displays.reduce((best, display) =>
    overlap(area, display.bounds) > overlap(area, best.bounds) ? display : best,
  );
  // An area that touches no display falls back to the display nearest to its centre.
  if (overlap(area, best.bounds) > 0) return best;
  return getDisplayNearestPoint({ x: area.x + area.width / 2, y: area.y + area.height / 2 });
}

/** Converts between DIPs and physical pixels, scaling from the origin of the nearest display. */
function convertPoint({ x, y }: Point, toPixels: boolean): Point {
  // Origin and size must be in the same unit as the given point: DIPs when converting to pixels,
  // physical pixels when converting back.
  const from = (display: Display) => (toPixels ? display.bounds : display.nativeOrigin);
  const size = ({ size, scaleFactor }: Display) =>
    toPixels ? size : { width: size.width * scaleFactor, height: size.height * scaleFactor };
  const display = displays.reduce((best, candidate) =>
    distance({ x, y }, { ...from(candidate), ...size(candidate) }) <
    distance({ x, y }, { ...from(best), ...size(best) })
      ? candidate
      : best,
  );
  const to = toPixels ? display.nativeOrigin : display.bounds;
  const factor = toPixels ? display.scaleFactor : 1 / display.scaleFactor;
  const origin = from(display);
  // With a display at x 1920 and scale factor 2, the native origin is 3840. DIP 2020 becomes 3840
  // + 100 × 2 = 4040, and 4040 converts back to 1920 + 200 / 2 = 2020.
  return { x: Math.round(to.x + (x - origin.x) * factor), y: Math.round(to.y + (y - origin.y) * factor) };
}

const members = {
  // A copy, so callers cannot add or remove displays by changing the array.
  getAllDisplays: () => [...displays],
  getPrimaryDisplay: () => displays[0]!,
  getDisplayMatching,
  getDisplayNearestPoint,
  getCursorScreenPoint: () => ({ ...cursor }),
  dipToScreenPoint: (point: Point) => convertPoint(point, true),
  screenToDipPoint: (point: Point) => convertPoint(point, false),
};

export const screen = withMembers(
  new EventEmitter(),
  members,
  unbuilt("screen", ["dipToScreenRect", "screenToDipRect"]),
) satisfies Screen;

/** Emits 'change' before `screen` does, so maximised and full-screen windows are already refitted. */
export const displayChanges = new EventEmitter();

function emitDisplayChange(event: string, ...details: unknown[]): void {
  displayChanges.emit("change");
  emitVetoable(screen, event, ...details);
}

function findDisplay(id: number): Display {
  const display = displays.find((display) => display.id === id);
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
    if (displays.length === 1) throw new Error("The last display cannot be removed");
    // `findDisplay` throws on an unknown id, so `indexOf` cannot return -1 here, which would make
    // `splice` remove the last display.
    const [display] = displays.splice(displays.indexOf(findDisplay(id)), 1);
    emitDisplayChange("display-removed", display);
  },
  change(id: number, options: DisplayOptions) {
    const previous = findDisplay(id);
    const { bounds, scaleFactor, label, internal } = previous;
    // Rebuilding the display recomputes derived values such as the work area and native origin.
    // `id` comes last in order to override the fresh one.
    const changed = { ...createDisplay({ bounds, scaleFactor, label, internal, ...options }), id };
    // Gives back the id that `createDisplay` used up, so the next added display continues the
    // sequence without a gap.
    lastId -= 1;
    // The display keeps its place in the list, so a changed primary display stays primary.
    displays[displays.indexOf(previous)] = changed;
    // The rebuilt display holds new objects, so values are compared as JSON rather than by
    // identity. Moving a display yields `["bounds", "workArea"]`; changing only its label yields
    // an empty list, and the event is still emitted.
    const metrics = METRICS.filter(
      (name) => JSON.stringify(changed[name]) !== JSON.stringify(previous[name]),
    );
    emitDisplayChange("display-metrics-changed", changed, metrics);
  },
  moveCursor(point: Point) {
    cursor = { ...point };
  },
};
