import type { Undo } from "../../../lang/undo.shared.ts";

export interface ViewDiscardLimits {
  /** Beyond this many, those that have been idle longest are asked to go at once. */
  readonly maxWarmViews: number;
  readonly idleMs: number;
  /** After a refusal. */
  readonly retryMs?: number;
}

export interface ViewDiscardHandlers {
  /** True when the view is gone. */
  requestDiscard(): Promise<boolean>;
  onDiscarded(): void;
  onError(error: unknown): void;
}

export interface ViewDiscardScheduler {
  /** From now on the view is idle. The undo is for when it is shown again, or gone. */
  register(key: string, handlers: ViewDiscardHandlers): Undo;
}

interface Entry {
  readonly key: string;
  readonly handlers: ViewDiscardHandlers;
  timer?: ReturnType<typeof setTimeout>;
  request?: Promise<void>;
}

/** Every view costs a process. This says when to ask for an idle one to be put away; a view may always refuse. */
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

  async function ask(entry: Entry): Promise<void> {
    try {
      if (!(await entry.handlers.requestDiscard()) || !isCurrent(entry)) return;
      dispose(entry);
      entry.handlers.onDiscarded();
    } catch (error) {
      if (isCurrent(entry)) entry.handlers.onError(error);
    }
  }

  /** Its own timer and the cap may both want it gone: they share one request. */
  function discard(entry: Entry): Promise<void> {
    entry.request ??= ask(entry).finally(() => {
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
    // The walk skips what leaves the map on the way, and reaches what joins it.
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
