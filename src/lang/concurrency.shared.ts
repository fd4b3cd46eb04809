export type ConcurrencyLimiter = <Result>(task: () => Promise<Result>) => Promise<Result>;

/** Returns a runner that runs at most `limit` tasks at once. Waiting tasks start in order of arrival. */
export function createConcurrencyLimiter(limit: number): ConcurrencyLimiter {
  const waiting: (() => void)[] = [];
  let freeSlots = limit;
  return async (task) => {
    if (freeSlots > 0) freeSlots -= 1;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await task();
    } finally {
      // The slot is handed on directly, so that a new task cannot take it first.
      const next = waiting.shift();
      if (next) next();
      else freeSlots += 1;
    }
  };
}

/** Waits for all promises, unlike `Promise.all`, and returns the reasons of those that rejected. */
export async function collectRejections(promises: Iterable<Promise<unknown>>): Promise<unknown[]> {
  const outcomes = await Promise.allSettled(promises);
  return outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason] : []));
}

/** Rejects with the first failure, but only once no promise is pending. */
export async function settleAllOrThrow(promises: Iterable<Promise<unknown>>): Promise<void> {
  const failures = await collectRejections(promises);
  if (failures.length > 0) throw failures[0];
}
