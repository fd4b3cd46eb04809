import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { normalizeExternalMeetingAppName } from "../meetingApps.shared.ts";
import type { ActiveInputProcess, DetectedMeeting } from "./detectedMeeting.ts";
import { detectedMeetingFromProcess, selectBestMeetingProcess } from "./meetingProcesses.ts";
import type { MicrophoneUsers, MicrophoneWatch } from "./microphoneUsers.ts";
import { SourceSessions, sourceKey } from "./sourceSessions.ts";

const logger = createLogger("external-meeting/detector");

/** While it is settling which applications use the microphone. */
const ACTIVE_POLL_INTERVAL_MS = 3000;
const IDLE_POLL_INTERVAL_MS = 10_000;
/** While nobody is at the computer. */
const SYSTEM_IDLE_POLL_INTERVAL_MS = MS_PER_MINUTE;
/** While changes are reported, a poll only makes sure that none was missed. */
const WINDOWS_WATCHED_SAFETY_POLL_INTERVAL_MS = MS_PER_MINUTE;
/** Added to a due time, so that the poll does not come just before it. */
const WAKE_MARGIN_MS = 50;

type Availability = "available" | "unavailable";

interface MeetingDetectorOptions {
  readonly microphoneUsers: MicrophoneUsers;
  /** Whether to report applications that are not known for meetings. */
  readonly shouldDetectUnknownApps: () => boolean;
  readonly isUnattended: () => boolean;
  readonly onAvailabilityChanged: (availability: Availability) => void;
}

/** From one `start` to the next `stop`. */
interface Run {
  readonly onDetected: (meeting: DetectedMeeting) => void;
  watch?: MicrophoneWatch;
  timer?: NodeJS.Timeout;
  isPollInFlight: boolean;
  /** Something changed during the poll, so the next one must come soon. */
  hasChangeDuringPoll: boolean;
}

/** Reports each application once when it begins to use the microphone, and again only after a break. */
export class MeetingDetector {
  readonly #options: MeetingDetectorOptions;
  /** Kept while the detector is stopped, so that nothing is reported twice. */
  readonly #sessions = new SourceSessions();
  #run: Run | undefined;
  #suppressUntil = 0;
  #lastProbeAt = 0;
  #lastAvailability: Availability | undefined;

  constructor(options: MeetingDetectorOptions) {
    this.#options = options;
  }

  /** Calls `onDetected` for each new meeting. Does nothing if the detector is running. */
  start(onDetected: (meeting: DetectedMeeting) => void): void {
    const { microphoneUsers } = this.#options;
    if (this.#run || microphoneUsers.isNativeOwnershipDetectionUnsupported) return;
    const run: Run = { onDetected, isPollInFlight: false, hasChangeDuringPoll: false };
    this.#run = run;
    this.#lastProbeAt = 0;
    microphoneUsers.resetNativeHelperBackoff();
    run.watch = microphoneUsers.watch(() => {
      if (this.#run === run) this.pollNow();
    });
    logger.debug("Started adaptive microphone-owner polling");
    this.#poll(run);
  }

  stop(): void {
    clearTimeout(this.#run?.timer);
    this.#run?.watch?.stop();
    this.#run = undefined;
  }

  /** Also ends the helper that watches the microphone. */
  dispose(): void {
    this.stop();
    this.#options.microphoneUsers.dispose();
  }

  pollNow(): void {
    const run = this.#run;
    if (!run || Date.now() < this.#suppressUntil) return;
    if (run.isPollInFlight) {
      run.hasChangeDuringPoll = true;
      return;
    }
    this.#options.microphoneUsers.resetNativeHelperBackoff();
    this.#lastProbeAt = 0;
    this.#poll(run);
  }

  /** Detects nothing for this long. */
  suppressFor(milliseconds: number): void {
    this.#suppressUntil = Date.now() + milliseconds;
  }

  /**
   * Does not report the application again for this long, nor while it keeps using the microphone. Set `hasRested` if
   * it has stopped using it for a minute while the detector was not running.
   */
  retainSource(source: ActiveInputProcess | undefined, milliseconds: number, hasRested = false): void {
    if (source) this.#sessions.retain(source, milliseconds, Date.now(), hasRested);
  }

  /** Retains the applications that use the microphone at the next poll, instead of reporting them. */
  retainActiveSourcesOnNextPoll(milliseconds: number): void {
    this.#sessions.adoptNext(milliseconds);
  }

  forgetSource(source: ActiveInputProcess | undefined): void {
    if (source) this.#sessions.forget(source);
  }

  describeSource(source: ActiveInputProcess): { key: string; sessionStartedAt: number } {
    return { key: sourceKey(source), sessionStartedAt: this.#sessions.getStart(source) };
  }

  #schedule(run: Run, delay: number): void {
    clearTimeout(run.timer);
    if (this.#run === run) run.timer = setTimeout(() => this.#poll(run), delay).unref();
  }

  #poll(run: Run): void {
    const now = Date.now();
    const isRecent = now - this.#lastProbeAt < SYSTEM_IDLE_POLL_INTERVAL_MS;
    if (now < this.#suppressUntil) {
      const remaining = Math.max(1000, this.#suppressUntil - now);
      this.#schedule(run, Math.min(IDLE_POLL_INTERVAL_MS, remaining));
    } else if (isRecent && !this.#sessions.isSettling && this.#options.isUnattended()) {
      this.#schedule(run, IDLE_POLL_INTERVAL_MS);
    } else {
      clearTimeout(run.timer);
      void this.#detect(run);
    }
  }

  async #detect(run: Run): Promise<void> {
    run.isPollInFlight = true;
    this.#lastProbeAt = Date.now();
    let delay = IDLE_POLL_INTERVAL_MS;
    try {
      const processes = await this.#options.microphoneUsers.detectActiveInputProcesses();
      if (this.#run !== run) return;
      if (Date.now() >= this.#suppressUntil) delay = this.#takeIn(processes, run);
    } catch (error) {
      logger.error("Meeting detector poll failed", errorLogFields(error));
    }
    run.isPollInFlight = false;
    if (run.hasChangeDuringPoll) delay = Math.min(delay, ACTIVE_POLL_INTERVAL_MS);
    run.hasChangeDuringPoll = false;
    this.#schedule(run, delay);
  }

  /** Returns the time until the next poll. */
  #takeIn(processes: readonly ActiveInputProcess[] | undefined, run: Run): number {
    const { microphoneUsers, shouldDetectUnknownApps } = this.#options;
    const now = Date.now();
    this.#reportAvailability(processes ? "available" : "unavailable");
    if (!processes) {
      if (microphoneUsers.isNativeOwnershipDetectionUnsupported) this.stop();
      return Math.max(IDLE_POLL_INTERVAL_MS, microphoneUsers.nativeHelperRetryAfter - now);
    }
    const includesUnknown = shouldDetectUnknownApps();
    const relevant = processes.filter(
      ({ name }) => includesUnknown || normalizeExternalMeetingAppName(name) !== undefined,
    );
    const chosen = selectBestMeetingProcess(this.#sessions.reconcileSourceSessions(relevant, now));
    const delay = this.#getNextDelay(run, now);
    if (chosen) {
      logger.debug("Application started an input stream — triggering detection");
      run.onDetected(detectedMeetingFromProcess(chosen));
    }
    return delay;
  }

  #getNextDelay({ watch }: Run, now: number): number {
    if (!watch?.isReady()) {
      return this.#sessions.isSettling ? ACTIVE_POLL_INTERVAL_MS : IDLE_POLL_INTERVAL_MS;
    }
    const waits = this.#sessions.dueTimes.map((due) =>
      Math.max(ACTIVE_POLL_INTERVAL_MS, due - now + WAKE_MARGIN_MS),
    );
    return Math.min(WINDOWS_WATCHED_SAFETY_POLL_INTERVAL_MS, ...waits);
  }

  #reportAvailability(availability: Availability): void {
    if (availability === this.#lastAvailability) return;
    this.#lastAvailability = availability;
    this.#options.onAvailabilityChanged(availability);
  }
}
