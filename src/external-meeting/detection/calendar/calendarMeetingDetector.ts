import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import type { CalendarOccurrence } from "../detectedMeeting.ts";
import { CalendarContextMemory, isWithinFireWindow, LEAD_MS } from "./calendarContextMemory.ts";

const logger = createLogger("external-meeting/calendar-detector");

const NEAR_EVENT_POLL_INTERVAL_MS = 30_000;
const IDLE_POLL_INTERVAL_MS = 5 * MS_PER_MINUTE;
/** While nobody is at the computer, and the calendar is not read again. */
const UNATTENDED_TICK_MS = MS_PER_MINUTE;
const MAX_BACKOFF_DOUBLINGS = 4;
const MAX_CALENDAR_CONTEXTS = 128;

interface CalendarMeetingDetectorOptions {
  readonly fetchUpcomingEvents: () => Promise<readonly CalendarOccurrence[]>;
  readonly isUnattended: () => boolean;
}

/** From one `start` to the next `stop`. */
interface Run {
  readonly onStarting: (event: CalendarOccurrence) => void;
  timer?: NodeJS.Timeout;
  isPollInFlight: boolean;
}

/** Reports each meeting of the workspace's calendar once, when it is about to start. */
export class CalendarMeetingDetector {
  readonly #options: CalendarMeetingDetectorOptions;
  /** By workspace, the least recently used first. Kept while the detector is stopped. */
  readonly #answersByContext = new Map<string | null, CalendarContextMemory>();
  #contextKey: string | null = null;
  #memory = new CalendarContextMemory();
  #run: Run | undefined;
  #suppressUntil = 0;
  #consecutiveFailureCount = 0;

  constructor(options: CalendarMeetingDetectorOptions) {
    this.#options = options;
  }

  /** Calls `onStarting` for each new meeting. Does nothing if the detector is running. */
  start(onStarting: (event: CalendarOccurrence) => void): void {
    if (this.#run) return;
    const run: Run = { onStarting, isPollInFlight: false };
    this.#run = run;
    logger.debug("Started adaptive calendar polling");
    void this.#poll(run, { allowsRecentList: true });
  }

  stop(): void {
    clearTimeout(this.#run?.timer);
    this.#run = undefined;
  }

  pollNow(): void {
    if (this.#run && !this.#run.isPollInFlight) void this.#poll(this.#run, { allowsRecentList: false });
  }

  /** Reports nothing for this long. */
  suppressFor(milliseconds: number): void {
    this.#suppressUntil = Date.now() + milliseconds;
  }

  /** Switches to another workspace's calendar, which stops the detector. */
  setContext(workspaceKey: string | null): void {
    if (workspaceKey === this.#contextKey) return;
    this.stop();
    this.#answersByContext.delete(this.#contextKey);
    if (this.#contextKey !== null) this.#answersByContext.set(this.#contextKey, this.#memory);
    for (const oldest of this.#answersByContext.keys()) {
      if (this.#answersByContext.size <= MAX_CALENDAR_CONTEXTS) break;
      this.#answersByContext.delete(oldest);
    }
    this.#contextKey = workspaceKey;
    this.#memory = this.#answersByContext.get(workspaceKey) ?? new CalendarContextMemory();
    this.#memory.dropStaleEvents();
    this.#suppressUntil = 0;
    this.#consecutiveFailureCount = 0;
  }

  /** Treats the meetings that start now as answered. */
  consumeCurrentFireWindow(): void {
    this.#memory.answerCurrent();
  }

  markEventNotified(eventId: string): void {
    this.#memory.markNotified(eventId);
  }

  /** Call when a take has ended, so that its meeting is not reported. */
  markTranscribed(takeStartedAt: number): void {
    this.#memory.markTranscribed(takeStartedAt);
  }

  /** Lets a meeting be reported again. */
  forgetEvent(eventId: string, workspaceKey = this.#contextKey): void {
    const memory =
      workspaceKey === this.#contextKey ? this.#memory : this.#answersByContext.get(workspaceKey);
    memory?.forget(eventId);
  }

  /** Returns the platform's meeting that is held now, or null if that is not certain. */
  getCurrentEvent(platform: string): CalendarOccurrence | null {
    const [latest, second] = this.#getCurrentEvents(new Set([platform])).sort(
      (left, right) => right.startMs - left.startMs,
    );
    return latest && latest.startMs !== second?.startMs ? latest : null;
  }

  /** Returns the only meeting that is held now on one of the platforms. */
  getOnlyCurrentEvent(platforms: ReadonlySet<string>): CalendarOccurrence | null {
    const [event, ...others] = this.#getCurrentEvents(platforms);
    return event && others.length === 0 ? event : null;
  }

  #getCurrentEvents(platforms: ReadonlySet<string>): CalendarOccurrence[] {
    return this.#memory.events.filter(
      (event) => platforms.has(event.platform ?? "") && isWithinFireWindow(event),
    );
  }

  async #poll(run: Run, { allowsRecentList }: { readonly allowsRecentList: boolean }): Promise<void> {
    clearTimeout(run.timer);
    run.isPollInFlight = true;
    let delay: number;
    try {
      const due = this.#isSuppressed() ? undefined : await this.#findDueEvent(run, allowsRecentList);
      if (this.#run !== run) return;
      delay = this.#getNextDelay();
      if (due && !this.#isSuppressed()) {
        this.#memory.markNotified(due.id);
        delay = this.#getNextDelay();
        logger.debug("Calendar event starting — notifying");
        run.onStarting(due);
      }
    } catch (error) {
      if (this.#run !== run) return;
      if (this.#consecutiveFailureCount === 0) logger.error("Calendar poll failed", errorLogFields(error));
      else logger.warn("Calendar poll still failing", errorLogFields(error));
      const doublings = Math.min(this.#consecutiveFailureCount, MAX_BACKOFF_DOUBLINGS);
      delay = Math.min(IDLE_POLL_INTERVAL_MS, NEAR_EVENT_POLL_INTERVAL_MS * 2 ** doublings);
      this.#consecutiveFailureCount += 1;
    }
    run.isPollInFlight = false;
    if (this.#run !== run) return;
    run.timer = setTimeout(() => void this.#poll(run, { allowsRecentList: false }), delay).unref();
  }

  async #findDueEvent(run: Run, allowsRecentList: boolean): Promise<CalendarOccurrence | undefined> {
    const isFreshEnough = allowsRecentList && this.#memory.isFresh;
    const canReuse = this.#memory.hasEvents && (isFreshEnough || this.#options.isUnattended());
    if (!canReuse) await this.#fetchEvents(run);
    if (this.#run !== run) return undefined;
    this.#consecutiveFailureCount = 0;
    this.#memory.prune();
    const due = this.#memory.findDue();
    if (!due || this.#memory.isFresh) return due;
    // The meeting may have been moved or cancelled since the calendar was read.
    await this.#fetchEvents(run);
    return this.#memory.findDue();
  }

  async #fetchEvents(run: Run): Promise<void> {
    const events = await this.#options.fetchUpcomingEvents();
    // After a change of workspace, the events belong to another memory.
    if (this.#run === run && !this.#isSuppressed()) this.#memory.setEvents(events);
  }

  #isSuppressed(): boolean {
    return Date.now() < this.#suppressUntil;
  }

  #getNextDelay(): number {
    if (this.#isSuppressed()) {
      return Math.min(IDLE_POLL_INTERVAL_MS, Math.max(1000, this.#suppressUntil - Date.now()));
    }
    const nextStart = this.#memory.getNextStart() ?? Number.POSITIVE_INFINITY;
    const delay = Math.min(IDLE_POLL_INTERVAL_MS, nextStart - LEAD_MS - Date.now());
    const longest = this.#memory.isFresh ? IDLE_POLL_INTERVAL_MS : UNATTENDED_TICK_MS;
    return Math.min(longest, Math.max(NEAR_EVENT_POLL_INTERVAL_MS, delay));
  }
}
