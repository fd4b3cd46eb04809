import type { Undo } from "./undo.shared.ts";

export interface Listeners<Args extends unknown[]> {
  add(listener: (...args: Args) => void): Undo;
  /** Calls them at once, in the order in which they were added. One that throws keeps no other from hearing. */
  notify(...args: Args): void;
}

export function createListeners<Args extends unknown[] = []>(
  onFailure: (error: unknown) => void,
): Listeners<Args> {
  const listeners = new Set<(...args: Args) => void>();
  return {
    add(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    notify(...args) {
      for (const listener of [...listeners]) {
        try {
          if (listeners.has(listener)) listener(...args);
        } catch (error) {
          onFailure(error);
        }
      }
    },
  };
}
