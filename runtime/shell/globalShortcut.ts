/*
 * Keeps global shortcuts in a map from normalised accelerator to callback, without touching the
 * operating system. `globalShortcut` is the application's side, while `shortcutControls` presses
 * shortcuts and simulates conflicts and failures. Both sides normalise accelerators the same way,
 * so different spellings of one shortcut meet at the same key.
 */
import type { GlobalShortcut } from "electron";
import { normalizeAccelerator } from "./accelerators.ts";
import { requireReady } from "./readiness.ts";

const registered = new Map<string, () => void>();
/** Shortcuts registered by other applications. */
const taken = new Set<string>();
let failure: string | undefined;
let suspended = false;

function register(accelerator: string, callback: () => void): boolean {
  requireReady("globalShortcut");
  if (failure !== undefined) throw new Error(failure);
  const keys = normalizeAccelerator(accelerator);
  // The first registration wins: a second one for the same keys returns false and leaves the
  // existing callback in place.
  if (suspended || taken.has(keys) || registered.has(keys)) return false;
  registered.set(keys, callback);
  return true;
}

export const globalShortcut: GlobalShortcut = {
  register,
  registerAll(accelerators, callback) {
    for (const accelerator of accelerators) register(accelerator, callback);
  },
  isRegistered: (accelerator) => registered.has(normalizeAccelerator(accelerator)),
  unregister: (accelerator) => void registered.delete(normalizeAccelerator(accelerator)),
  unregisterAll: () => registered.clear(),
  isSuspended: () => suspended,
  setSuspended(value) {
    // Registrations survive a suspension; meanwhile `press` ignores them and `register` refuses
    // new ones.
    suspended = value;
  },
};

export const shortcutControls = {
  list: () => [...registered.keys()],
  /** Returns false if the shortcut is not registered or shortcuts are suspended. */
  press(accelerator: string): boolean {
    const callback = suspended ? undefined : registered.get(normalizeAccelerator(accelerator));
    callback?.();
    return callback !== undefined;
  },
  setTaken(accelerator: string, isTaken: boolean) {
    if (isTaken) taken.add(normalizeAccelerator(accelerator));
    else taken.delete(normalizeAccelerator(accelerator));
  },
  /** Makes `register()` throw this message. Pass `undefined` to reset. */
  setFailure(message: string | undefined) {
    failure = message;
  },
};
