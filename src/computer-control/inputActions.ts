/*
 * Turns each input action into one argument list for the helper and returns what its run gives
 * back. Pointer actions first convert their logical point to the unit the helper expects; key
 * texts must already be normalised by keyCombinations.
 */
import { type Point, screen } from "electron";
import type { AgentDesktop } from "./agentDesktop.ts";
import type { CommandOf } from "./controlCommands.ts";
import { getHeldModifiers, toKeyCombo } from "./keyCombinations.ts";

/* The helper's command lines for the pointer, the keyboard and launching. All points are logical. */

const DRAG_DURATION_MS = 350;
const WHEEL_LINES_PER_STEP = 3;
/**
 * Equals the 50 steps that the command check allows, times 3 lines.
 */
const MAX_WHEEL_LINES = 150;

/**
 * Pairs of [dx, dy]; up is positive dy.
 */
const WHEEL_DIRECTIONS = { up: [0, 1], down: [0, -1], left: [-1, 0], right: [1, 0] } as const;

export interface ClickOptions {
  readonly button: "left" | "middle" | "right";
  readonly count: number;
  /** A normalised modifier text. */
  readonly modifiers?: string;
}

/** The helper takes logical points on macOS and physical pixels elsewhere. */
function toInputPoint(point: Point): Point {
  // On a primary display scaled to 150%, the logical point 100,100 becomes 150,150.
  const { x, y } = process.platform === "darwin" ? point : screen.dipToScreenPoint(point);
  return { x: Math.round(x), y: Math.round(y) };
}

/**
 * Coordinates can be negative on a display left of or above the primary one. Callers therefore
 * join the value to its flag with "=", so that "-200,50" is not an argument of its own.
 */
function formatPoint(point: Point): string {
  const { x, y } = toInputPoint(point);
  return `${x},${y}`;
}

/**
 * A left button and a count of 1 are left out as arguments. The text "cmd+shift" gives two
 * --modifiers flags, meta and shift, and an empty text gives none.
 */
export function click(helper: AgentDesktop, point: Point, { button, count, modifiers = "" }: ClickOptions) {
  return helper.run([
    ...["--headed", "mouse-click", `--xy=${formatPoint(point)}`],
    ...(button === "left" ? [] : ["--button", button]),
    ...(count > 1 ? ["--count", String(count)] : []),
    ...getHeldModifiers(modifiers).flatMap((name) => ["--modifiers", name === "cmd" ? "meta" : name]),
  ]);
}

export function moveTo(helper: AgentDesktop, point: Point) {
  return helper.run(["--headed", "mouse-move", `--xy=${formatPoint(point)}`]);
}

/** Drags in a straight line from the first point to the last. */
export function drag(helper: AgentDesktop, points: readonly Point[]) {
  // Needs at least one point; points between the first and the last are ignored.
  return helper.run([
    ...["--headed", "drag", `--from-xy=${formatPoint(points[0]!)}`, `--to-xy=${formatPoint(points.at(-1)!)}`],
    ...["--duration", String(DRAG_DURATION_MS), "--timeout-ms", "8000"],
  ]);
}

export function scroll(
  helper: AgentDesktop,
  point: Point,
  direction: CommandOf<"scroll">["scroll_direction"],
  amount: number,
) {
  const { x, y } = toInputPoint(point);
  // Rounds to whole lines, from 1 to 150: an amount of 2.5 gives 8 lines, and 0.1 still gives 1.
  const lines = Math.min(MAX_WHEEL_LINES, Math.max(1, Math.round(amount * WHEEL_LINES_PER_STEP)));
  const [dx, dy] = WHEEL_DIRECTIONS[direction];
  return helper.run([
    "--headed",
    "mouse-wheel",
    `--x=${x}`,
    `--y=${y}`,
    `--dy=${dy * lines}`,
    `--dx=${dx * lines}`,
  ]);
}

/**
 * For example, "ctrl+fn+backspace" is sent as "ctrl+delete".
 */
export function pressKeys(helper: AgentDesktop, combination: string) {
  return helper.run(["press", toKeyCombo(combination)]);
}

/**
 * The name is a bare argument, so it relies on the earlier command check, which refuses a leading
 * dash and path separators.
 */
export function launchApp(helper: AgentDesktop, name: string) {
  return helper.run(["launch", name, "--activate", "--timeout", "15000"]);
}
