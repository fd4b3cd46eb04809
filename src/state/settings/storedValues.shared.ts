import { isBoundedString, isRecord } from "../../lang/values.shared.ts";

/** Keeps what passes of the first entries of a stored record; gives nothing for what is no record. */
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

/** Halves go up. Never -0, which a stored value would not keep. */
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
