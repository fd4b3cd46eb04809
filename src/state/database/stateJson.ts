import { memoizeByObject } from "../../lang/memoize.shared.ts";

/** All persisted values, by key. */
export type StateValues = Readonly<Record<string, unknown>>;

const toObjectText = memoizeByObject((value) => JSON.stringify(value));

/** Memoized by object identity, which is safe because state objects are never mutated. */
export function toJsonText(value: unknown): string {
  return typeof value === "object" && value !== null
    ? toObjectText(value)
    : (JSON.stringify(value) ?? "null");
}

/**
 * Serializes the values as a list of JSON fragments. Unchanged objects reuse their memoized fragment, so they
 * are cheap to serialize and compare: a new tab title serializes only the workspace that it belongs to.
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
