import type { Undo } from "./undo.shared.ts";

export interface Listeners<Args extends unknown[]> {
  add(listener: (...args: Args) => void): Undo;
  /** Calls the listeners synchronously, in the order added. If one throws, the others still run. */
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
