import { runEvery } from "../../../lang/backgroundTimer.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { isSystemSessionLocked } from "../../../platform/sessionLock.ts";
import { isWindowOnScreen } from "../../../platform/windowPresence.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import { publishTranscriptionIndicatorLevel } from "../../../state/live/transcriptionIndicator.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { showSystemAudioSilentCard } from "../notices/takeCards.ts";
import type { Take } from "./take.ts";
import type { TakeIndicator } from "./takeIndicator.ts";

/** Levels go from 0 to 1. From this one on, something can be heard. */
const QUIET_LEVEL = 0.03;
const QUIET_AUDIO_MS = 5 * MS_PER_MINUTE;
const QUIET_CHECK_MS = 10_000;
/** System audio has no background noise. */
const SYSTEM_AUDIO_SILENT_LEVEL = 0.005;
const SYSTEM_AUDIO_SILENT_WARNING_MS = 3 * MS_PER_MINUTE;
const SYSTEM_AUDIO_SILENT_MIN_MIC_MS = 30_000;
/** Two loud moments of the microphone that are closer than this count as one. */
const MIC_HEARD_CONTINUITY_MS = 1000;

/** Watches a take's audio levels, and whether its audio reaches the service. */
export class AudioWatch {
  readonly #take: Take;
  readonly #indicator: TakeIndicator;
  readonly #reconnecting = new Set<string>();
  #lastLoudAt = performance.now();
  #shownLevel = 0;
  #lastAudibleAt = performance.now();
  /** How long the user has been heard since the other side was last audible. */
  #micHeardMs = 0;
  #lastMicHeardAt = 0;
  #hasWarned = false;

  constructor(take: Take, indicator: TakeIndicator) {
    this.#take = take;
    this.#indicator = indicator;
  }

  /** Call when streaming begins. */
  start(): void {
    this.restart();
    runEvery(QUIET_CHECK_MS, this.#take.ended, () => this.#checkQuiet());
  }

  /** Call after a pause, during which nothing could be heard. The user is still warned only once. */
  restart(): void {
    this.#lastLoudAt = performance.now();
    this.#lastAudibleAt = performance.now();
    this.#micHeardMs = 0;
    this.#lastMicHeardAt = 0;
  }

  /** How long neither side has been heard. */
  get quietMs(): number {
    return performance.now() - this.#lastLoudAt;
  }

  /** True if the meeting seems to go on, although its application has released the microphone. */
  isSystemAudioHoldingTake(): boolean {
    const isAudible = performance.now() - this.#lastAudibleAt < MS_PER_MINUTE;
    return isAudible && this.#take.pausedAt === null && !isSystemSessionLocked();
  }

  noteAudioLevel(source: string, level: number): void {
    if (level >= QUIET_LEVEL) this.#lastLoudAt = performance.now();
    if (this.#take.startedAt !== null && this.#take.pausedAt === null)
      this.#noteSystemAudioLevel(source, level);
    if (source !== "mic") return;
    publishTranscriptionIndicatorLevel(level);
    // The level is sent to the root page, which does not need it while it is hidden.
    if (level === this.#shownLevel || (level > 0 && !isRootWindowShowing())) return;
    this.#shownLevel = level;
    externalMeetingActions.audioLevel(level);
  }

  /** `status` is a `PcmTransportStatus`. */
  noteTransportStatus(source: string, status: string): void {
    if (status === "reconnecting") this.#reconnecting.add(source);
    else this.#reconnecting.delete(source);
    const shown = this.#take.indicatorStatus;
    if (shown === "starting" || shown === "finishing") return;
    const isReconnecting = this.#reconnecting.size > 0;
    if (isReconnecting !== (shown === "reconnecting")) {
      this.#indicator.publishIndicator(isReconnecting ? "reconnecting" : "streaming");
    }
  }

  #checkQuiet(): void {
    if (this.#take.pausedAt !== null) {
      this.#lastLoudAt = performance.now();
      return;
    }
    const shown = this.#take.indicatorStatus;
    const status = this.quietMs >= QUIET_AUDIO_MS ? "quiet" : "streaming";
    if ((shown === "streaming" || shown === "quiet") && status !== shown)
      this.#indicator.publishIndicator(status);
  }

  /** Warns if the user talks and the other side stays silent, because the call may play on another device. */
  #noteSystemAudioLevel(source: string, level: number): void {
    const now = performance.now();
    if (source === "system") {
      if (level < SYSTEM_AUDIO_SILENT_LEVEL) return;
      this.#lastAudibleAt = now;
      this.#micHeardMs = 0;
    } else if (level >= QUIET_LEVEL) {
      const gap = now - this.#lastMicHeardAt;
      if (gap <= MIC_HEARD_CONTINUITY_MS) this.#micHeardMs += gap;
      this.#lastMicHeardAt = now;
      const isSilent = now - this.#lastAudibleAt >= SYSTEM_AUDIO_SILENT_WARNING_MS;
      if (this.#hasWarned || !isSilent || this.#micHeardMs < SYSTEM_AUDIO_SILENT_MIN_MIC_MS) return;
      this.#hasWarned = true;
      showSystemAudioSilentCard();
    }
  }
}

function isRootWindowShowing(): boolean {
  const window = getLiveRootWindow();
  return !window || isWindowOnScreen(window);
}
