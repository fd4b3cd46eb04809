import { atom, type PrimitiveAtom } from "jotai/vanilla";
import type { MainOwnedAtomKey, PersistedAtomKey } from "./atomKeys.shared.ts";
import { followAtomOfMain } from "./pageAtoms.shared.ts";
import { desktopStore } from "./store.shared.ts";

/** Returns the normalized value, or undefined if it is invalid. */
export type Normalizer<Value> = (value: unknown) => Value | undefined;
export type Equality<Value> = (left: Value, right: Value) => boolean;

export function atomChannel(key: string): string {
  return `atom-state/${key}`;
}

/** A main-process atom, as exposed to the IPC channels. */
interface OwnedAtom {
  readonly key: string;
  get(): unknown;
  /** Present only if pages may write the atom. */
  set?(value: unknown): void;
}

export interface AtomMirror {
  serve(atom: OwnedAtom): void;
  broadcast(channel: string, value: unknown): void;
}

const ownedAtoms: OwnedAtom[] = [];
let mirror: AtomMirror | undefined;

/**
 * Connects all atoms, whether declared earlier or later, to IPC, so that module load order does not matter.
 * The main process calls this once, before it creates the first page.
 */
export function installAtomMirror(installed: AtomMirror): void {
  mirror = installed;
  for (const atom of ownedAtoms) installed.serve(atom);
}

function registerOwnedAtom(atom: OwnedAtom): void {
  ownedAtoms.push(atom);
  mirror?.serve(atom);
}

function setAtomIfChanged<Value>(
  atom: PrimitiveAtom<Value>,
  value: Value,
  isEqual: Equality<Value> = Object.is,
): boolean {
  if (isEqual(value, desktopStore.get(atom))) return false;
  desktopStore.set(atom, value);
  return true;
}

/**
 * Broadcasts the atom's final value, which a subscriber may have changed again, even if a subscriber throws.
 */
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

/** Syncs an atom that only the main process can write. Returns its setter, which throws in a page. */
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
  registerOwnedAtom({ key, get: () => desktopStore.get(atom) });
  return (value) => setAndBroadcast(atom, value, Object.is, channel);
}

/** The settings that an administrator has locked. Neither pages nor the main process can change them. */
export const policyLockedAtomKeysAtom = atom<readonly string[]>([]);

/** Replaces the list of locked settings. */
export const lockRendererAtomWritesToPolicy = syncAtomFromMain(
  policyLockedAtomKeysAtom,
  "policyLockedAtomKeys",
);

export function isAtomPolicyLocked(key: string): boolean {
  return desktopStore.get(policyLockedAtomKeysAtom).includes(key);
}

/** Syncs an atom that the main process and trusted pages can write. The main process is authoritative. */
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
  registerOwnedAtom({ key, get: () => desktopStore.get(atom), set });
  return set;
}
