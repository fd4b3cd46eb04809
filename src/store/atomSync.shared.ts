import type { PrimitiveAtom } from "jotai/vanilla";
import type { MainOwnedAtomKey, PersistedAtomKey } from "./atomKeys.shared.ts";
import { followAtomOfMain } from "./pageAtoms.shared.ts";
import { desktopStore } from "./store.shared.ts";

/** Gives the value as it may be stored, or nothing to refuse it. */
export type Normalizer<Value> = (value: unknown) => Value | undefined;
export type Equality<Value> = (left: Value, right: Value) => boolean;

export function atomChannel(key: string): string {
  return `atom-state/${key}`;
}

/** A value that this process owns, as the channels to the pages see it. */
export interface OwnedAtom {
  readonly key: string;
  get(): unknown;
  /** Only where pages may write. */
  set?(value: unknown): void;
}

export interface AtomMirror {
  serve(atom: OwnedAtom): void;
  broadcast(channel: string, value: unknown): void;
}

const ownedAtoms: OwnedAtom[] = [];
let mirror: AtomMirror | undefined;

/**
 * Atoms are declared while modules load, in whatever order that is. The main process connects them to its
 * channels once, before it creates the first page.
 */
export function installAtomMirror(installed: AtomMirror): void {
  mirror = installed;
  for (const atom of ownedAtoms) installed.serve(atom);
}

function own(atom: OwnedAtom): void {
  ownedAtoms.push(atom);
  mirror?.serve(atom);
}

const policyLockedAtomKeys = new Set<string>();

/** Fixes these settings, and no others, for the rest of the run: neither a page nor we ourselves change them. */
export function lockRendererAtomWritesToPolicy(keys: Iterable<string>): void {
  policyLockedAtomKeys.clear();
  for (const key of keys) policyLockedAtomKeys.add(key);
}

export function isAtomPolicyLocked(key: string): boolean {
  return policyLockedAtomKeys.has(key);
}

export function setAtomIfChanged<Value>(
  atom: PrimitiveAtom<Value>,
  value: Value,
  isEqual: Equality<Value> = Object.is,
): boolean {
  if (isEqual(value, desktopStore.get(atom))) return false;
  desktopStore.set(atom, value);
  return true;
}

/** Sends what is stored by then, which a subscriber may have replaced; and sends it although one has failed. */
function setAndBroadcast<Value>(
  atom: PrimitiveAtom<Value>,
  value: Value,
  isEqual: Equality<Value>,
  channel: string,
): void {
  let hasChanged = true;
  try {
    hasChanged = setAtomIfChanged(atom, value, isEqual);
  } finally {
    if (hasChanged) mirror?.broadcast(channel, desktopStore.get(atom));
  }
}

const isInPage = () => "desktopIpc" in globalThis;

/** A value that only the main process writes. In a page, the setter throws. */
export function syncAtomFromMain<Value>(
  atom: PrimitiveAtom<Value>,
  key: MainOwnedAtomKey,
): (value: Value) => void {
  const channel = atomChannel(key);
  if (isInPage()) {
    followAtomOfMain(atom, channel, channel, (value) => value as Value);
    return () => {
      throw new Error(`syncAtomFromMain: ${channel} is main-write-only; called from renderer`);
    };
  }
  own({ key, get: () => desktopStore.get(atom) });
  return (value) => setAndBroadcast(atom, value, Object.is, channel);
}

/** A value that the main process and the trusted pages write. The main process has the last word on it. */
export function syncAtomFromRenderer<Value>(
  atom: PrimitiveAtom<Value>,
  key: PersistedAtomKey,
  normalize: Normalizer<Value>,
  isEqual: Equality<Value> = Object.is,
): (value: Value) => void {
  const channel = atomChannel(key);
  if (isInPage()) {
    const { write } = followAtomOfMain(atom, channel, `${channel}/value`, normalize);
    return write;
  }
  const set = (value: unknown) => {
    if (isAtomPolicyLocked(key)) return;
    const accepted = normalize(value);
    if (accepted !== undefined) setAndBroadcast(atom, accepted, isEqual, `${channel}/value`);
  };
  own({ key, get: () => desktopStore.get(atom), set });
  return set;
}
