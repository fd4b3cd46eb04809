import type { Undo } from "../../../lang/undo.shared.ts";

/** A flag for `useSyncExternalStore` that turns true `delayMs` after its first subscription. */
export function createTimedGate(delayMs: number) {
  const subscribers = new Set<() => void>();
  let isOpen = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function set(value: boolean): void {
    clearTimeout(timer);
    timer = value ? undefined : setTimeout(set, delayMs, true);
    if (isOpen === value) return;
    isOpen = value;
    for (const notify of subscribers) notify();
  }

  return {
    isOpen: () => isOpen,
    open: () => set(true),
    /** Closes the gate and starts the delay again. */
    restart: () => set(false),
    subscribe(notify: () => void): Undo {
      if (!isOpen && timer === undefined) set(false);
      subscribers.add(notify);
      return () => void subscribers.delete(notify);
    },
  };
}
