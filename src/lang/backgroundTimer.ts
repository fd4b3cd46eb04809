/** A single timeout that does not keep the process alive. Once `stopped` aborts, it never fires again. */
export class BackgroundTimer {
  readonly #stopped: AbortSignal;
  #timeout: NodeJS.Timeout | undefined;

  constructor(stopped: AbortSignal) {
    this.#stopped = stopped;
  }

  get isArmed(): boolean {
    return this.#timeout !== undefined && !this.#stopped.aborted;
  }

  /** Replaces the pending timeout, if there is one. */
  arm(delayMs: number, run: () => void): void {
    this.cancel();
    if (this.#stopped.aborted) return;
    this.#timeout = setTimeout(() => {
      this.#timeout = undefined;
      if (!this.#stopped.aborted) run();
    }, delayMs).unref();
  }

  cancel(): void {
    clearTimeout(this.#timeout);
    this.#timeout = undefined;
  }
}

/** Calls `run` at an interval until `stopped` aborts. Does not keep the process alive. */
export function runEvery(intervalMs: number, stopped: AbortSignal, run: () => void): void {
  if (stopped.aborted) return;
  const timer = setInterval(run, intervalMs).unref();
  stopped.addEventListener("abort", () => clearInterval(timer), { once: true });
}
