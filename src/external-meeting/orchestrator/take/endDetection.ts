import { runEvery } from "../../../lang/backgroundTimer.ts";
import { MS_PER_HOUR, MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { NativeCardHandle } from "../../../notifications/cards/nativeCards.ts";
import type { MeetingDetection } from "../../detection/meetingDetection.ts";
import type { AudioWatch } from "./audioWatch.ts";
import { StillTranscribingPrompt } from "./stillTranscribingPrompt.ts";
import { MAX_TAKE_MS, type StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

const MEETING_END_POLL_MS = 10_000;
const MEETING_END_POLL_MS_MANUAL = 30_000;
const ABSENCE_ENDS_TAKE_MS = MS_PER_MINUTE;
/** For takes that go on without their application, because the other side is still heard. */
const ABSENCE_PROMPT_MS = 5 * MS_PER_MINUTE;
const MANUAL_END_PROMPT_IDLE_MS = 5 * MS_PER_MINUTE;
const MANUAL_END_PROMPT_ELAPSED_MS = MS_PER_HOUR;

interface EndDetectionOptions {
  readonly take: Take;
  readonly audio: AudioWatch;
  readonly detection: MeetingDetection;
  readonly stop: (reason: StopReason) => Promise<void>;
}

/**
 * Notices that a meeting is over. A take that was offered for an application ends when that releases the microphone.
 * For any other, the user is asked once no application has used the microphone for a while.
 */
export class EndDetection {
  readonly #options: EndDetectionOptions;
  readonly #prompt: StillTranscribingPrompt;
  #isEndPollInFlight = false;
  /** How long the take has run without its pauses. */
  #runningMs = 0;
  /**
   * Start of the present period in which the detected application has not used the microphone. For other takes, in
   * which no application has.
   */
  #absentSince: number | undefined;
  #absencePromptCard: NativeCardHandle | undefined;

  constructor(options: EndDetectionOptions) {
    this.#options = options;
    this.#prompt = new StillTranscribingPrompt(options);
  }

  startEndDetection(): void {
    const { take } = this.#options;
    const interval = take.detectedProcess ? MEETING_END_POLL_MS : MEETING_END_POLL_MS_MANUAL;
    let measuredUntil = performance.now();
    runEvery(interval, take.ended, () => {
      const now = performance.now();
      if (take.pausedAt === null) this.#runningMs += now - measuredUntil;
      measuredUntil = now;
      void this.#poll();
    });
  }

  async #poll(): Promise<void> {
    if (this.#isEndPollInFlight) return;
    this.#isEndPollInFlight = true;
    const { take } = this.#options;
    try {
      if (await this.#stopAtDurationLimit()) return;
      if (take.detectedProcess) await this.#pollDetectedSessionEnd();
      else await this.#pollManualSessionIdle();
    } catch (error) {
      this.#absentSince = undefined;
      logger.error("Meeting end poll failed; retaining capture", error);
    } finally {
      this.#isEndPollInFlight = false;
    }
  }

  async #stopAtDurationLimit(): Promise<boolean> {
    const { take, stop } = this.#options;
    if (take.pausedAt !== null || this.#runningMs < MAX_TAKE_MS) return false;
    await stop("duration-limit");
    return true;
  }

  async #pollDetectedSessionEnd(): Promise<void> {
    const { take, audio, detection, stop } = this.#options;
    if (take.indicatorStatus === "quiet") this.#prompt.maybeShowManualEndPrompt("quiet");
    const { availability, meeting } = await detection.detectExternalMeetingStatus(take.detectedProcess);
    if (take.ended.aborted) return;
    if (availability === "unavailable" || meeting) {
      this.#absentSince = undefined;
      this.#prompt.dismissManualEndPrompt(this.#absencePromptCard);
      if (!meeting) this.#offerElapsedPrompt();
      return;
    }
    this.#absentSince ??= performance.now();
    const absence = performance.now() - this.#absentSince;
    if (absence < ABSENCE_ENDS_TAKE_MS) return;
    if (audio.isSystemAudioHoldingTake()) {
      if (absence >= ABSENCE_PROMPT_MS)
        this.#absencePromptCard = this.#prompt.maybeShowManualEndPrompt("idle") ?? this.#absencePromptCard;
      return;
    }
    logger.info("Microphone reliably idle — detected meeting likely ended");
    await stop("detector-mic-idle");
  }

  async #pollManualSessionIdle(): Promise<void> {
    const { take, detection } = this.#options;
    if (take.pausedAt !== null || this.#prompt.isResting) {
      this.#absentSince = undefined;
      return;
    }
    // Any application counts, also one that is no meeting application.
    const { availability, meeting } = await detection.detectExternalMeetingStatus(undefined, true);
    if (take.ended.aborted || take.pausedAt !== null) return;
    if (availability === "unavailable" || meeting) {
      this.#absentSince = undefined;
      if (!meeting) this.#offerElapsedPrompt();
      return;
    }
    this.#absentSince ??= performance.now();
    if (performance.now() - this.#absentSince >= MANUAL_END_PROMPT_IDLE_MS)
      this.#prompt.maybeShowManualEndPrompt("idle");
  }

  /** The only question that can be asked where the OS does not report who uses the microphone. */
  #offerElapsedPrompt(): void {
    if (this.#runningMs >= MANUAL_END_PROMPT_ELAPSED_MS) this.#prompt.maybeShowManualEndPrompt("elapsed");
  }
}
