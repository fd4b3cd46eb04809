import type { Undo } from "../../../lang/undo.shared.ts";

export interface ViewDiscardLimits {
  /** With more idle views than this, those idle the longest are discarded without waiting for `idleMs`. */
  readonly maxWarmViews: number;
  readonly idleMs: number;
  /** Delay before retrying a refused or failed discard. Defaults to `idleMs`. */
  readonly retryMs?: number;
}

interface ViewDiscardHandlers {
  /** Resolves to true if the view was discarded. */
  requestDiscard(): Promise<boolean>;
  onDiscarded(): void;
  onError(error: unknown): void;
}

export interface ViewDiscardScheduler {
  /** Marks a view as idle. Call the returned function when the view is shown again or unmounted. */
  register(key: string, handlers: ViewDiscardHandlers): Undo;
}

interface Entry {
  readonly key: string;
  readonly handlers: ViewDiscardHandlers;
  timer?: ReturnType<typeof setTimeout>;
  request?: Promise<void>;
}

/**
 * Decides when to request that idle views be discarded, since each costs a process. Requests can be refused.
 */
export function createViewDiscardScheduler(limits: ViewDiscardLimits): ViewDiscardScheduler {
  const { maxWarmViews, idleMs, retryMs = idleMs } = limits;
  /** Oldest first. */
  const entries = new Map<string, Entry>();
  let isEnforcingCap = false;

  const isCurrent = (entry: Entry) => entries.get(entry.key) === entry;

  function dispose(entry: Entry): void {
    clearTimeout(entry.timer);
    if (isCurrent(entry)) entries.delete(entry.key);
  }

  async function tryDiscard(entry: Entry): Promise<void> {
    try {
      if (!(await entry.handlers.requestDiscard()) || !isCurrent(entry)) return;
      dispose(entry);
      entry.handlers.onDiscarded();
    } catch (error) {
      if (isCurrent(entry)) entry.handlers.onError(error);
    }
  }

  /** The idle timer and the cap can both trigger a discard, so they share one in-flight request. */
  function discard(entry: Entry): Promise<void> {
    entry.request ??= tryDiscard(entry).finally(() => {
      entry.request = undefined;
    });
    return entry.request;
  }

  function discardAfter(entry: Entry, delayMs: number): void {
    entry.timer = setTimeout(async () => {
      await discard(entry);
      if (isCurrent(entry)) discardAfter(entry, retryMs);
    }, delayMs);
  }

  async function enforceCap(): Promise<void> {
    if (isEnforcingCap) return;
    isEnforcingCap = true;
    // Map iteration skips entries deleted during the loop and visits entries added during it.
    for (const entry of entries.values()) {
      if (entries.size <= maxWarmViews) break;
      await discard(entry);
    }
    isEnforcingCap = false;
  }

  return {
    register(key, handlers) {
      const previous = entries.get(key);
      if (previous) dispose(previous);
      const entry: Entry = { key, handlers };
      entries.set(key, entry);
      discardAfter(entry, idleMs);
      void enforceCap();
      return () => dispose(entry);
    },
  };
}
