import { isBoundedString, isRecord } from "../../lang/values.shared.ts";

/**
 * Maps the first `maxEntries` entries through `accept`, dropping those for which it returns undefined.
 * Returns undefined if `record` is not an object.
 */
export function keepEntries<Value>(
  record: unknown,
  maxEntries: number,
  accept: (value: unknown, key: string) => Value | undefined,
): Readonly<Record<string, Value>> | undefined {
  if (!isRecord(record)) return undefined;
  const kept: [string, Value][] = [];
  for (const [key, value] of Object.entries(record).slice(0, maxEntries)) {
    const accepted = accept(value, key);
    if (accepted !== undefined) kept.push([key, accepted]);
  }
  return Object.fromEntries(kept);
}

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

/** `Math.round`, but with -0 converted to 0, because -0 does not survive a JSON round trip. */
export function roundStored(value: number): number {
  return Math.round(value) + 0;
}

export function oneOf<Value extends string | null>(
  ...allowed: readonly Value[]
): (value: unknown) => Value | undefined {
  return (value) => allowed.find((candidate) => candidate === value);
}

export function nullOrText(
  maxLength: number,
  allowEmpty: boolean,
): (value: unknown) => string | null | undefined {
  return (value) => (value === null || isBoundedString(value, maxLength, allowEmpty) ? value : undefined);
}
