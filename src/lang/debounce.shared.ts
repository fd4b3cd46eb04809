export interface Debounced<Args extends unknown[]> {
  (...args: Args): void;
  /** Runs any pending call now and waits for all runs to finish. Rejects with the first error among them. */
  flush(): Promise<void>;
}

/** Runs the latest call after `waitMs` without further calls. Errors are only reported by `flush`. */
export function debounce<Args extends unknown[]>(
  callback: (...args: Args) => unknown,
  waitMs = 20,
): Debounced<Args> {
  let pending: { readonly args: Args; readonly timer: ReturnType<typeof setTimeout> } | undefined;
  const inFlight = new Set<Promise<unknown>>();

  function runPending(): void {
    if (!pending) return;
    const { args, timer } = pending;
    pending = undefined;
    clearTimeout(timer);
    const run = (async () => callback(...args))();
    const forget = () => inFlight.delete(run);
    inFlight.add(run);
    run.then(forget, forget);
  }

  function debounced(...args: Args): void {
    clearTimeout(pending?.timer);
    pending = { args, timer: setTimeout(runPending, waitMs) };
  }

  debounced.flush = async () => {
    let failure: PromiseRejectedResult | undefined;
    while (pending || inFlight.size > 0) {
      runPending();
      const outcomes = await Promise.allSettled(inFlight);
      failure ??= outcomes.find((outcome) => outcome.status === "rejected");
    }
    if (failure) throw failure.reason;
  };
  return debounced;
}
