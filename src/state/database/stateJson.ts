import { memoizeByObject } from "../../lang/memoize.shared.ts";

/** Everything that is saved, by its key. */
export type StateValues = Readonly<Record<string, unknown>>;

const toObjectText = memoizeByObject((value) => JSON.stringify(value));

/** Remembered for as long as the value lives: state is replaced, never changed in place. */
export function toJsonText(value: unknown): string {
  return typeof value === "object" && value !== null
    ? toObjectText(value)
    : (JSON.stringify(value) ?? "null");
}

/**
 * The JSON text of a record in pieces. What has not changed since the last save costs next to nothing,
 * neither to write nor to compare: a new tab title serialises one workspace, not a hundred.
 */
export function toJsonPieces(values: StateValues): string[] {
  const pieces = ["{"];
  for (const [key, value] of Object.entries(values)) {
    if (value === undefined) continue;
    if (pieces.length > 1) pieces.push(",");
    pieces.push(JSON.stringify(key), ":");
    if (Array.isArray(value)) pieces.push(...toListPieces(value));
    else pieces.push(toJsonText(value));
  }
  return [...pieces, "}"];
}

function toListPieces(list: readonly unknown[]): string[] {
  const items = list.flatMap((item, index) => (index === 0 ? [toJsonText(item)] : [",", toJsonText(item)]));
  return ["[", ...items, "]"];
}
