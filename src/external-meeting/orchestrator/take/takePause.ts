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
  /** The pause that a screen lock has made, and that ends with the lock. */
  #lockPause: Promise<void> | undefined;
  #resumeFailedCard: NativeCardHandle | undefined;

  constructor(options: TakePauseOptions) {
    this.#options = options;
    this.#pauseLimitTimer = new BackgroundTimer(options.take.ended);
    options.take.ended.addEventListener("abort", () => this.#resumeFailedCard?.close(), { once: true });
  }

  /** False while the take is starting, being stopped or already changing. */
  get #canPause(): boolean {
    const { pausedAt, indicatorStatus } = this.#options.take;
    const isStreaming = indicatorStatus !== "starting" && indicatorStatus !== "finishing";
    return !this.#isPauseChangeInFlight && pausedAt === null && isStreaming;
  }

  /** Ignored unless the take is streaming. Rejects if the capture page does not answer. */
  async pauseTranscription(): Promise<void> {
    const { take, indicator, captureWindow, stop } = this.#options;
    if (!this.#canPause) return;
    await this.#change(() => captureWindow.setPaused(true));
    if (take.ended.aborted) return;
    take.pausedAt = Date.now();
    externalMeetingActions.paused(take.pausedAt);
    indicator.publishIndicator();
    this.#pauseLimitTimer.arm(PAUSE_LIMIT_MS, () => {
      logger.info("Pause limit reached; ending the take");
      stop("paused-too-long").catch((error) => logger.error("Failed to stop after the pause limit:", error));
    });
  }

  /** If this fails, the take stays paused, and the user can try again on a card. */
  async resumeTranscription(): Promise<void> {
    const { take, indicator, audio } = this.#options;
    const { pausedAt } = take;
    if (take.ended.aborted || this.#isPauseChangeInFlight || pausedAt === null) return;
    try {
      await this.#change(() => this.#resumeCapture());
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
  }

  async #resumeCapture(): Promise<void> {
    const { take, captureWindow } = this.#options;
    try {
      await captureWindow.setPaused(false);
    } catch (error) {
      // The capture page may still be opening the microphone, and would then record although the take is paused.
      if (!take.ended.aborted) await captureWindow.setPaused(true).catch(() => {});
      throw error;
    }
  }

  /** Pauses the take until the unlock, unless the user has paused it. */
  holdTakeForLock(): void {
    if (!this.#canPause) return;
    this.#lockPause = this.pauseTranscription().catch((error) =>
      logger.error("Failed to pause transcription at screen lock:", error),
    );
  }

  /** Call after an unlock. A take that the user has paused stays paused. */
  async resumeTakeHeldForLock(): Promise<void> {
    const pause = this.#lockPause;
    if (!pause) return;
    this.#lockPause = undefined;
    // A short lock ends before its pause has been made.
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
