import { BackgroundTimer } from "../../../lang/backgroundTimer.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { NativeCardHandle } from "../../../notifications/cards/nativeCards.ts";
import type { AudioCaptureWindow } from "../../capture/audioCaptureWindow.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { showResumeFailedCard } from "../notices/takeCards.ts";
import type { AudioWatch } from "./audioWatch.ts";
import type { StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";
import type { TakeIndicator } from "./takeIndicator.ts";

const logger = createLogger("external-meeting");

const PAUSE_LIMIT_MS = 8 * MS_PER_MINUTE;
const RESUME_CHECK_MS = 1000;

interface TakePauseOptions {
  readonly take: Take;
  readonly indicator: TakeIndicator;
  readonly audio: AudioWatch;
  readonly captureWindow: Pick<AudioCaptureWindow, "setPaused">;
  readonly stop: (reason: StopReason) => Promise<void>;
}

/** Pauses a take, for the user or while the screen is locked. A long pause ends it. */
export class TakePause {
  readonly #options: TakePauseOptions;
  readonly #pauseLimitTimer: BackgroundTimer;
  #isPauseChangeInFlight = false;
  /** True while the take must not record, because the screen is locked. */
  #isHeldForLock = false;
  /** The present pause was made by a screen lock, so it ends with the lock. */
  #isPausedByLock = false;
  /** Rejected to cancel the resume that is in progress. */
  #resumeCancellation: PromiseWithResolvers<never> | undefined;
  #resumeFailedCard: NativeCardHandle | undefined;

  constructor(options: TakePauseOptions) {
    this.#options = options;
    this.#pauseLimitTimer = new BackgroundTimer(options.take.ended);
    options.take.ended.addEventListener("abort", () => this.#resumeFailedCard?.close(), { once: true });
  }

  /** Call when streaming begins. Pauses the take if the screen has been locked since it began to start. */
  start(): void {
    this.#followLock();
  }

  /** Ignored unless the take is streaming. Rejects if the capture page does not answer. */
  async pauseTranscription(): Promise<void> {
    // The user may ask for a pause while a short screen lock is still making its own.
    this.#isPausedByLock = false;
    await this.#pause();
  }

  async #pause(): Promise<void> {
    const { take, indicator, captureWindow } = this.#options;
    const isStreaming = take.indicatorStatus !== "starting" && take.indicatorStatus !== "finishing";
    if (this.#isPauseChangeInFlight || take.pausedAt !== null || !isStreaming) return;
    await this.#change(() => captureWindow.setPaused(true));
    if (take.ended.aborted) return;
    take.pausedAt = Date.now();
    externalMeetingActions.paused(take.pausedAt);
    indicator.publishIndicator();
    this.#armPauseLimit(PAUSE_LIMIT_MS);
    this.#followLock();
  }

  #armPauseLimit(delayMs: number): void {
    this.#pauseLimitTimer.arm(delayMs, () => {
      // The user has resumed in time, but opening the microphone and connecting can take seconds.
      if (this.#isPauseChangeInFlight) {
        this.#armPauseLimit(RESUME_CHECK_MS);
        return;
      }
      logger.info("Pause limit reached; ending the take");
      this.#options
        .stop("paused-too-long")
        .catch((error) => logger.error("Failed to stop after the pause limit:", error));
    });
  }

  /** If this fails, the take stays paused, and the user can try again on a card. */
  async resumeTranscription(): Promise<void> {
    const { take, indicator, audio } = this.#options;
    const { pausedAt } = take;
    if (this.#isPauseChangeInFlight || pausedAt === null) return;
    // The user can be back before the OS reports the unlock.
    this.#isHeldForLock = false;
    this.#isPausedByLock = false;
    try {
      await this.#change(() => this.#resumeCapture());
    } catch (error) {
      if (take.ended.aborted) throw error;
      if (!this.#isPausedByLock) {
        this.#showResumeFailed(error);
        throw error;
      }
      this.#armPauseLimit(PAUSE_LIMIT_MS);
      this.#followLock();
      return;
    }
    if (take.ended.aborted) return;
    take.pausedTotalMs += Date.now() - pausedAt;
    take.pausedAt = null;
    audio.restart();
    this.#pauseLimitTimer.cancel();
    this.#resumeFailedCard?.close();
    externalMeetingActions.resumed(take.effectiveStartedAt);
    indicator.publishIndicator();
    this.#followLock();
  }

  async #resumeCapture(): Promise<void> {
    const { take, captureWindow } = this.#options;
    this.#resumeCancellation = Promise.withResolvers();
    try {
      await Promise.race([captureWindow.setPaused(false), this.#resumeCancellation.promise]);
    } catch (error) {
      // The capture page may still be opening the microphone, and would then record although the take is paused.
      if (!take.ended.aborted) await captureWindow.setPaused(true).catch(() => {});
      throw error;
    } finally {
      this.#resumeCancellation = undefined;
    }
  }

  /**
   * Pauses the take until the unlock, unless the user has paused it. A take that is starting is paused as soon as it
   * streams, and a resume is cancelled.
   */
  holdTakeForLock(): void {
    this.#isHeldForLock = true;
    if (this.#resumeCancellation) {
      this.#isPausedByLock = true;
      this.#resumeCancellation.reject(new Error("The screen was locked"));
    }
    this.#followLock();
  }

  /** Call after an unlock. A take that the user has paused stays paused. */
  resumeTakeHeldForLock(): void {
    this.#isHeldForLock = false;
    this.#followLock();
  }

  /** Called again when the start, pause or resume that is in progress has finished. */
  #followLock(): void {
    const { take } = this.#options;
    if (this.#isPauseChangeInFlight || take.ended.aborted || take.indicatorStatus === "starting") return;
    if (this.#isHeldForLock && take.pausedAt === null) {
      this.#isPausedByLock = true;
      this.#pause().catch((error) => logger.error("Failed to pause transcription at screen lock:", error));
    } else if (!this.#isHeldForLock && this.#isPausedByLock) {
      this.#isPausedByLock = false;
      this.resumeTranscription().catch((error) =>
        logger.error("Failed to resume transcription after unlock:", error),
      );
    }
  }

  async #change(apply: () => Promise<void>): Promise<void> {
    this.#isPauseChangeInFlight = true;
    try {
      await apply();
    } finally {
      this.#isPauseChangeInFlight = false;
    }
  }

  #showResumeFailed(error: unknown): void {
    this.#resumeFailedCard?.close();
    this.#resumeFailedCard = showResumeFailedCard(error, () => {
      this.resumeTranscription().catch((failure) =>
        logger.error("Failed to resume after the resume-failed card:", failure),
      );
    });
  }
}
