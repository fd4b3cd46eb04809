import { powerSaveBlocker } from "electron";
import { createLogger } from "../../../logging/logger.shared.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { failAndReset } from "./failAndReset.ts";
import { createRunningTake, type RunningTake, type TakeServices } from "./runningTake.ts";
import { runTranscriptionStart } from "./runTranscriptionStart.ts";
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
  readonly #activeStartLifecycleTasks = new Set<Promise<void>>();
  #stopTranscriptionPromise: Promise<void> | undefined;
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

  get isStoppingTranscription(): boolean {
    return this.#stopTranscriptionPromise !== undefined;
  }

  /** "clearing" while a take is being stopped, or one that was stopped while it started cleans up. */
  get phase(): "free" | "running" | "clearing" {
    if (this.#stopTranscriptionPromise) return "clearing";
    if (this.#running) return "running";
    return this.#activeStartLifecycleTasks.size > 0 ? "clearing" : "free";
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
    await this.#stopTranscriptionPromise?.catch(() => {});
    await Promise.allSettled(this.#activeStartLifecycleTasks);
    return this.#queue.delete(waiting);
  }

  /** Resolves once the take is streaming, or has ended. Call only while `phase` is "free". */
  startTranscriptionFlow(take: Take, revealsWindow = false): Promise<void> {
    const running = createRunningTake(take, this.#services);
    this.#running = running;
    startAppSuspensionBlocker(take.ended);
    const start = this.#start(running, revealsWindow).finally(() => {
      this.#activeStartLifecycleTasks.delete(start);
      this.#options.onSettled();
    });
    this.#activeStartLifecycleTasks.add(start);
    return start;
  }

  /** Concurrent calls share one stop, with the reason of the first. */
  stopTranscription(reason: StopReason): Promise<void> {
    if (this.hasQueuedStart) {
      this.#queue.clear();
      externalMeetingActions.ended();
    }
    if (this.#stopTranscriptionPromise) {
      logger.debug("stopTranscription already in progress");
      return this.#stopTranscriptionPromise;
    }
    const take = this.#running?.take;
    this.#stopTranscriptionPromise = this.#stopTranscriptionOnce(reason).finally(() => {
      this.#stopTranscriptionPromise = undefined;
      this.#options.onStopped(take, reason);
      this.#options.onSettled();
    });
    return this.#stopTranscriptionPromise;
  }

  /** Resolves once no start is running or cleaning up. Never rejects. */
  async waitForStarts(): Promise<void> {
    await Promise.allSettled(this.#activeStartLifecycleTasks);
  }

  /** Drops what is left of a take when the application exits. */
  abandon(): void {
    this.#running?.take.end();
    this.#clear();
    this.#options.captureWindow
      .stop()
      .catch((error) => logger.error("Failed to drain audio capture during cleanup:", error));
  }

  async #start(running: RunningTake, revealsWindow: boolean): Promise<void> {
    const { take } = running;
    try {
      await runTranscriptionStart(running, this.#services, revealsWindow);
    } catch (error) {
      // Whatever has ended the take cleans up.
      if (take.ended.aborted) return;
      if (!take.isCurrent()) {
        await this.stopTranscription("workspace-identity-changed");
        return;
      }
      await failAndReset(running, this.#services, error);
      if (this.#running === running && !this.isStoppingTranscription) this.#clear();
      this.#options.onStartFailed();
    }
  }

  async #stopTranscriptionOnce(reason: StopReason): Promise<void> {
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
function startAppSuspensionBlocker(ended: AbortSignal): void {
  const appSuspensionBlockerId = powerSaveBlocker.start("prevent-app-suspension");
  logger.info("External-meeting app-suspension blocker started");
  ended.addEventListener(
    "abort",
    () => {
      if (powerSaveBlocker.isStarted(appSuspensionBlockerId)) powerSaveBlocker.stop(appSuspensionBlockerId);
      logger.info("External-meeting app-suspension blocker stopped");
    },
    { once: true },
  );
}
