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
  /** The pause that a screen lock has made, which its unlock ends. */
  #lockPause: Promise<void> | undefined;
  /** The screen was locked while the take was starting or resuming. */
  #isLockPending = false;
  #resumeFailedCard: NativeCardHandle | undefined;

  constructor(options: TakePauseOptions) {
    this.#options = options;
    this.#pauseLimitTimer = new BackgroundTimer(options.take.ended);
    options.take.ended.addEventListener("abort", () => this.#resumeFailedCard?.close(), { once: true });
  }

  /** Call when streaming begins. Pauses the take if the screen has been locked since it began to start. */
  start(): void {
    if (this.#isLockPending) this.holdTakeForLock();
  }

  /** Ignored unless the take is streaming. Rejects if the capture page does not answer. */
  async pauseTranscription(): Promise<void> {
    const { take, indicator, captureWindow } = this.#options;
    const isStreaming = take.indicatorStatus !== "starting" && take.indicatorStatus !== "finishing";
    if (this.#isPauseChangeInFlight || take.pausedAt !== null || !isStreaming) return;
    await this.#change(() => captureWindow.setPaused(true));
    if (take.ended.aborted) return;
    take.pausedAt = Date.now();
    externalMeetingActions.paused(take.pausedAt);
    indicator.publishIndicator();
    this.#armPauseLimit(PAUSE_LIMIT_MS);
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
    const { take, indicator, audio, captureWindow } = this.#options;
    const { pausedAt } = take;
    if (this.#isPauseChangeInFlight || pausedAt === null) return;
    try {
      await this.#change(() => captureWindow.setPaused(false));
    } catch (error) {
      if (!take.ended.aborted) this.#showResumeFailed(error);
      throw error;
    }
    if (take.ended.aborted) return;
    take.pausedTotalMs += Date.now() - pausedAt;
    take.pausedAt = null;
    this.#lockPause = undefined;
    audio.restart();
    this.#pauseLimitTimer.cancel();
    this.#resumeFailedCard?.close();
    externalMeetingActions.resumed(take.effectiveStartedAt);
    indicator.publishIndicator();
    if (this.#isLockPending) this.holdTakeForLock();
  }

  /**
   * Pauses a take that is starting or resuming as soon as it streams. Does nothing if the user has paused the take,
   * which then stays paused after the lock.
   */
  holdTakeForLock(): void {
    const { take } = this.#options;
    this.#isLockPending = take.indicatorStatus === "starting" || this.#isPauseChangeInFlight;
    if (this.#isLockPending || take.pausedAt !== null) return;
    this.#lockPause = this.pauseTranscription().catch((error) =>
      logger.error("Failed to pause transcription at screen lock:", error),
    );
  }

  /** Waits for the pause first, which may still be in progress if the lock was short. */
  async resumeTakeHeldForLock(): Promise<void> {
    this.#isLockPending = false;
    const pause = this.#lockPause;
    if (!pause) return;
    this.#lockPause = undefined;
    await pause;
    await this.resumeTranscription().catch((error) =>
      logger.error("Failed to resume transcription after unlock:", error),
    );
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
