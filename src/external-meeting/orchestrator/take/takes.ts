import { powerSaveBlocker } from "electron";
import { createLogger } from "../../../logging/logger.shared.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { failTake } from "./failTake.ts";
import { createRunningTake, type RunningTake, type TakeServices } from "./runningTake.ts";
import { startTake } from "./startTake.ts";
import type { StopReason } from "./stopReasons.ts";
import { stopTake } from "./stopTake.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

interface TakesOptions extends Omit<TakeServices, "stopTranscription"> {
  readonly onStartFailed: () => void;
  readonly onStopped: (take: Take | undefined, reason: StopReason) => void;
  /** Called after each start and each stop. */
  readonly onSettled: () => void;
}

/** Runs one take at a time. A start that is asked for while the last take is being cleared away waits for that. */
export class Takes {
  readonly #options: TakesOptions;
  readonly #services: TakeServices;
  #running: RunningTake | undefined;
  /** A start that was stopped or has failed stays here until it has cleaned up. */
  readonly #starts = new Set<Promise<void>>();
  #stopping: Promise<void> | undefined;
  /** Starts that wait until the last take is cleared away. */
  readonly #queue = new Set<object>();

  constructor(options: TakesOptions) {
    this.#options = options;
    this.#services = { ...options, stopTranscription: (reason) => this.stopTranscription(reason) };
  }

  /** The take that is starting, streaming or being stopped. */
  get running(): RunningTake | undefined {
    return this.#running;
  }

  get isStopping(): boolean {
    return this.#stopping !== undefined;
  }

  /** "clearing" while a take is being stopped, or one that was stopped while it started cleans up. */
  get phase(): "free" | "running" | "clearing" {
    if (this.#stopping) return "clearing";
    if (this.#running) return "running";
    return this.#starts.size > 0 ? "clearing" : "free";
  }

  /** True if a take will start once the last one is cleared away. */
  get hasQueuedStart(): boolean {
    return this.#queue.size > 0;
  }

  /** Resolves to false if another stop request has cancelled the waiting start. */
  async waitUntilCleared(): Promise<boolean> {
    logger.info("Waiting for the previous session to finish before starting");
    const waiting = {};
    this.#queue.add(waiting);
    externalMeetingActions.accepted();
    await this.#stopping?.catch(() => {});
    await Promise.allSettled(this.#starts);
    return this.#queue.delete(waiting);
  }

  /** Resolves once the take is streaming, or has ended. Call only while `phase` is "free". */
  start(take: Take, revealsWindow = false): Promise<void> {
    const running = createRunningTake(take, this.#services);
    this.#running = running;
    preventAppSuspension(take.ended);
    const start = this.#start(running, revealsWindow).finally(() => {
      this.#starts.delete(start);
      this.#options.onSettled();
    });
    this.#starts.add(start);
    return start;
  }

  /** Concurrent calls share one stop, with the reason of the first. */
  stopTranscription(reason: StopReason): Promise<void> {
    if (this.hasQueuedStart) {
      this.#queue.clear();
      externalMeetingActions.ended();
    }
    if (this.#stopping) {
      logger.debug("stopTranscription already in progress");
      return this.#stopping;
    }
    const take = this.#running?.take;
    this.#stopping = this.#stop(reason).finally(() => {
      this.#stopping = undefined;
      this.#options.onStopped(take, reason);
      this.#options.onSettled();
    });
    return this.#stopping;
  }

  /** Resolves once no start is running or cleaning up. Never rejects. */
  async waitForStarts(): Promise<void> {
    await Promise.allSettled(this.#starts);
  }

  /** Drops what is left of a take when the application exits. */
  abandon(): void {
    this.#running?.take.end();
    this.#clear();
    this.#options.capture
      .stop()
      .catch((error) => logger.error("Failed to drain audio capture during cleanup:", error));
  }

  async #start(running: RunningTake, revealsWindow: boolean): Promise<void> {
    const { take } = running;
    try {
      await startTake(running, this.#services, revealsWindow);
    } catch (error) {
      // Whatever has ended the take cleans up.
      if (take.ended.aborted) return;
      if (!take.isCurrent()) {
        await this.stopTranscription("workspace-identity-changed");
        return;
      }
      await failTake(running, this.#services, error);
      if (this.#running === running && !this.isStopping) this.#clear();
      this.#options.onStartFailed();
    }
  }

  async #stop(reason: StopReason): Promise<void> {
    if (!this.#running) return;
    try {
      await stopTake(this.#running, this.#services, reason);
    } finally {
      this.#clear();
    }
  }

  #clear(): void {
    this.#running?.indicator.clear();
    this.#running = undefined;
  }
}

/** Keeps the computer from sleeping, but lets its display turn off. */
function preventAppSuspension(ended: AbortSignal): void {
  const id = powerSaveBlocker.start("prevent-app-suspension");
  logger.info("External-meeting app-suspension blocker started");
  ended.addEventListener(
    "abort",
    () => {
      if (powerSaveBlocker.isStarted(id)) powerSaveBlocker.stop(id);
      logger.info("External-meeting app-suspension blocker stopped");
    },
    { once: true },
  );
}
