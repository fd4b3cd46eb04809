import { atom, type PrimitiveAtom } from "jotai/vanilla";
import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import type { PersistedAtomKey } from "../../store/atomKeys.shared.ts";
import { type Normalizer, syncAtomFromRenderer } from "../../store/atomSync.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";

export interface PersistedAtomHandle<Value> {
  readonly atom: PrimitiveAtom<Value>;
  /** A value that is refused, or fixed by an administrator, changes nothing. */
  set(value: Value): void;
}

export interface PersistedAtomEntry {
  readInto(values: Record<string, unknown>): void;
  /** Nothing for a value that is refused. */
  normalize(value: unknown): unknown;
  /** Past every lock, and without telling the pages. False for a value that is refused. */
  seed(value: unknown): boolean;
  subscribe(callback: () => void): () => void;
}

/** Every setting that is declared, in that order. */
export const persistedAtoms = new Map<string, PersistedAtomEntry>();

export function normalizeBoolean(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}

/** A setting or another value that outlives the run, mirrored into the pages that declare it too. */
export function createPersistedAtom(key: PersistedAtomKey, initial: boolean): PersistedAtomHandle<boolean>;
export function createPersistedAtom<Value>(
  key: PersistedAtomKey,
  initial: Value,
  normalize: Normalizer<Value>,
): PersistedAtomHandle<Value>;
export function createPersistedAtom<Value>(
  key: PersistedAtomKey,
  initial: Value,
  normalize: Normalizer<Value> = normalizeBoolean as Normalizer<unknown> as Normalizer<Value>,
): PersistedAtomHandle<Value> {
  const value = atom(initial);
  persistedAtoms.set(key, {
    readInto: (values) => {
      values[key] = desktopStore.get(value);
    },
    normalize,
    seed: (stored) => {
      const accepted = normalize(stored);
      if (accepted === undefined) return false;
      desktopStore.set(value, accepted);
      return true;
    },
    subscribe: (callback) => desktopStore.sub(value, () => callback()),
  });
  return { atom: value, set: syncAtomFromRenderer(value, key, normalize, areJsonValuesEqual) };
}
