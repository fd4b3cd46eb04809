import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("shell-store");

const BUSY_POLL_MS = 10_000;
const MIN_FILE_REQUEST_INTERVAL_MS = 50;

/** Ends a warm without a warning. */
export class WarmAbort extends Error {
  override readonly name = "WarmAbort";
}

/** The wait points of a warm, which keep it out of the way of calls and of the pages' own requests. */
export class WarmPacing {
  readonly #isBusy: () => boolean;
  #lastRequestAt = 0;
  #isStopped = false;

  constructor(isBusy: () => boolean) {
    this.#isBusy = isBusy;
  }

  get isStopped(): boolean {
    return this.#isStopped;
  }

  stop(): void {
    this.#isStopped = true;
  }

  throwIfStopped(): void {
    if (this.#isStopped) throw new WarmAbort("stopped");
  }

  async waitUntilQuiet(): Promise<void> {
    if (!this.#isStopped && this.#isBusy()) logger.info("warm paused during a call or a capture");
    while (!this.#isStopped && this.#isBusy()) await sleep(BUSY_POLL_MS);
    this.throwIfStopped();
  }

  async paceRequest(): Promise<void> {
    // Negative if the clock was set back.
    const elapsed = Math.max(0, Date.now() - this.#lastRequestAt);
    if (elapsed < MIN_FILE_REQUEST_INTERVAL_MS) await sleep(MIN_FILE_REQUEST_INTERVAL_MS - elapsed);
    this.#lastRequestAt = Date.now();
  }
}
