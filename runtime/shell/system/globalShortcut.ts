import type { GlobalShortcut, Input } from "electron";
import { runSettings } from "../../settings.ts";
import { grantForeground } from "../application/applicationVisibility.ts";
import { requireReady } from "../application/readiness.ts";
import { matchesAccelerator, normalizeAccelerator } from "../menus/accelerators.ts";

const registered = new Map<string, () => void>();
/** Shortcuts registered by other applications. */
const taken = new Set<string>();
let failure: string | undefined;
let suspended = false;

/** On Wayland, the desktop portal has the shortcuts. `register` always returns true, and nothing releases them. */
const isOnWayland = () => runSettings().platform.wayland;

function register(accelerator: string, callback: () => void): boolean {
  requireReady("globalShortcut");
  if (failure !== undefined) throw new Error(failure);
  const keys = normalizeAccelerator(accelerator);
  if (isOnWayland()) {
    registered.set(keys, callback);
    return true;
  }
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
  unregister(accelerator) {
    if (!isOnWayland()) registered.delete(normalizeAccelerator(accelerator));
  },
  unregisterAll() {
    if (!isOnWayland()) registered.clear();
  },
  isSuspended: () => suspended,
  setSuspended(value) {
    suspended = value;
  },
};

export const shortcutControls = {
  list: () => [...registered.keys()],
  /** Returns false if the shortcut is not registered or has no effect. */
  press(accelerator: string): boolean {
    const callback = suspended ? undefined : registered.get(normalizeAccelerator(accelerator));
    if (callback) grantForeground();
    callback?.();
    return callback !== undefined;
  },
  /** Does the same for a key press. A shortcut's key never reaches the focused application. */
  pressKey(input: Input): boolean {
    const accelerator = [...registered.keys()].find((candidate) => matchesAccelerator(candidate, input));
    return accelerator !== undefined && shortcutControls.press(accelerator);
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
