import { runEvery } from "../../../lang/backgroundTimer.ts";
import { MS_PER_HOUR, MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { NativeCardHandle } from "../../../notifications/cards/nativeCards.ts";
import type { DetectedMeeting } from "../../detection/detectedMeeting.ts";
import type { MeetingDetection } from "../../detection/meetingDetection.ts";
import { isSameInputProcess } from "../../detection/meetingProcesses.ts";
import { isBrowserExternalMeetingApp, isKnownExternalMeetingApp } from "../../meetingApps.shared.ts";
import type { AudioWatch } from "./audioWatch.ts";
import { StillTranscribingPrompt } from "./stillTranscribingPrompt.ts";
import { MAX_TAKE_MS, type StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

const MEETING_END_POLL_MS = 10_000;
const MEETING_END_POLL_MS_MANUAL = 30_000;
const ABSENCE_ENDS_TAKE_MS = MS_PER_MINUTE;
/** A shorter use of the microphone may be a dictation or a voice message. */
const USE_IS_MEETING_MS = MS_PER_MINUTE;
/** How late a user may join a calendar meeting. An application that is used later is in the next meeting. */
const MAX_JOIN_DELAY_MS = 10 * MS_PER_MINUTE;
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
 * Notices that a meeting is over. A take that was offered on a card ends when the meeting's application releases the
 * microphone. For any other, the user is asked once no application has used the microphone for a while.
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
  /** The application that was using the microphone at the last poll. */
  #lastUser = { platform: "", since: 0 };

  constructor(options: EndDetectionOptions) {
    this.#options = options;
    this.#prompt = new StillTranscribingPrompt({
      take: options.take,
      stop: options.stop,
      onAnswer: () => {
        // The answer says nothing about the application of a detected take.
        if (!options.take.detectedProcess) this.#absentSince = undefined;
      },
    });
  }

  startEndDetection(): void {
    const { take } = this.#options;
    const interval = take.startMode === "detected" ? MEETING_END_POLL_MS : MEETING_END_POLL_MS_MANUAL;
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
    const lastingMeeting = this.#findLastingMeeting(meeting);
    // The user may join a calendar meeting late, from another one in a browser, which the take has followed until now.
    const isJoining = this.#runningMs < MAX_JOIN_DELAY_MS && meeting?.platform === take.meeting?.platform;
    if (isJoining) this.#followApplication(meeting);
    const found = meeting?.processIdentity;
    const isPresent = found && take.detectedProcess && isSameInputProcess(found, take.detectedProcess);
    if (availability === "unavailable" || isPresent) {
      this.#absentSince = undefined;
      this.#prompt.dismissManualEndPrompt(this.#absencePromptCard);
      if (!isPresent) this.#offerElapsedPrompt();
      return;
    }
    this.#absentSince ??= performance.now();
    const absence = performance.now() - this.#absentSince;
    if (absence < ABSENCE_ENDS_TAKE_MS) return;
    // If the user is in another application's meeting by now, that is what can be heard.
    if (audio.isSystemAudioHoldingTake() && !lastingMeeting) {
      if (absence >= ABSENCE_PROMPT_MS)
        this.#absencePromptCard = this.#prompt.maybeShowManualEndPrompt("idle") ?? this.#absencePromptCard;
      return;
    }
    logger.info("Microphone reliably idle — detected meeting likely ended");
    await stop("detector-mic-idle");
  }

  async #pollManualSessionIdle(): Promise<void> {
    const { take, detection } = this.#options;
    if (take.pausedAt !== null) this.#absentSince = undefined;
    if (take.pausedAt !== null || this.#prompt.isResting) return;
    const expected = { pid: 0, name: take.meeting?.platform ?? "" };
    // Any application counts, also one that is no meeting application.
    const { availability, meeting } = await detection.detectExternalMeetingStatus(expected, true);
    if (take.ended.aborted || take.pausedAt !== null) return;
    this.#followApplication(this.#findLastingMeeting(meeting));
    if (availability === "unavailable" || meeting) {
      this.#absentSince = undefined;
      if (!meeting) this.#offerElapsedPrompt();
      return;
    }
    this.#absentSince ??= performance.now();
    if (performance.now() - this.#absentSince >= MANUAL_END_PROMPT_IDLE_MS)
      this.#prompt.maybeShowManualEndPrompt("idle");
  }

  /** Returns what a poll has found if it is a meeting application that has used the microphone for long enough. */
  #findLastingMeeting(found: DetectedMeeting | undefined): DetectedMeeting | undefined {
    const platform = found?.platform ?? "";
    const now = performance.now();
    if (platform !== this.#lastUser.platform) this.#lastUser = { platform, since: now };
    const isLasting = now - this.#lastUser.since >= USE_IS_MEETING_MS;
    return isLasting && isKnownExternalMeetingApp(platform) ? found : undefined;
  }

  /** Lets the take of a calendar meeting end with the application that the user has joined it in. */
  #followApplication(found: DetectedMeeting | undefined): void {
    const { take } = this.#options;
    if (!found || take.meeting?.source !== "calendar" || take.meeting.platform === "") return;
    const { platform, processIdentity } = found;
    if (platform !== take.meeting.platform && !isBrowserExternalMeetingApp(platform)) return;
    take.meeting = { ...take.meeting, processIdentity };
  }

  /** The only question that can be asked where the OS does not report who uses the microphone. */
  #offerElapsedPrompt(): void {
    if (this.#runningMs >= MANUAL_END_PROMPT_ELAPSED_MS) this.#prompt.maybeShowManualEndPrompt("elapsed");
  }
}
