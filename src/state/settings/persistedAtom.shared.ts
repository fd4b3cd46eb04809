import { atom, type PrimitiveAtom } from "jotai/vanilla";
import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import type { PersistedAtomKey } from "../../store/atomKeys.shared.ts";
import { type Normalizer, syncAtomFromRenderer } from "../../store/atomSync.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";

export interface PersistedAtomHandle<Value> {
  readonly atom: PrimitiveAtom<Value>;
  /** Does nothing if the value is invalid or the setting is locked by an override. */
  set(value: Value): void;
}

export interface PersistedAtomEntry {
  readInto(values: Record<string, unknown>): void;
  /** Returns undefined for an invalid value. */
  normalize(value: unknown): unknown;
  /**
   * Sets the value, ignoring policy locks and without broadcasting to pages. Returns false if it is invalid.
   */
  seed(value: unknown): boolean;
  subscribe(callback: () => void): () => void;
}

/** All persisted atoms, in declaration order. */
export const persistedAtoms = new Map<string, PersistedAtomEntry>();

function normalizeBoolean(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}

/** Creates an atom that is saved across restarts and synced with the pages that also declare it. */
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
