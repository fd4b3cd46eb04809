/*
 * Declares a persisted setting that maps display ids to points, and checks stored entries one by
 * one: an id must be a whole decimal number, optionally negative, of at most 32 characters, and
 * coordinates are rounded.
 */
import { isRecord } from "../../lang/values.shared.ts";
import { createPersistedAtom } from "./persistedAtom.shared.ts";
import { isFiniteNumber, keepEntries, roundStored } from "./storedValues.shared.ts";

interface Point {
  readonly x: number;
  readonly y: number;
}

export const MAX_CAPTURE_PILL_POSITIONS = 32;
const MAX_CAPTURE_PILL_COORDINATE = 100_000;
/**
 * The limit is inclusive and applies in both directions: -100000 passes, 100001 does not.
 */
const isCoordinate = (value: unknown): value is number =>
  isFiniteNumber(value) && Math.abs(value) <= MAX_CAPTURE_PILL_COORDINATE;

/** The last position of the capture pill (the floating recording control), by display id. */
export const { atom: capturePillPositionsAtom, set: setCapturePillPositions } = createPersistedAtom<
  Readonly<Record<string, Point>>
>("capturePillPositions", {}, (value) =>
  keepEntries(value, MAX_CAPTURE_PILL_POSITIONS, (position, displayId) =>
    displayId.length <= 32 &&
    /^-?\d+$/.test(displayId) &&
    isRecord(position) &&
    isCoordinate(position.x) &&
    isCoordinate(position.y)
      ? { x: roundStored(position.x), y: roundStored(position.y) }
      : undefined,
  ),
);
