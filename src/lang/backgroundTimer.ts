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
