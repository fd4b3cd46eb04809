import { MS_PER_HOUR, MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import type { CalendarOccurrence } from "../detectedMeeting.ts";

/** A meeting may be reported this long before its start. */
export const LEAD_MS = MS_PER_MINUTE;
/** How long after its start a meeting without an end may be reported. */
const START_GRACE_MS = 30 * MS_PER_MINUTE;
const NOTIFIED_RETENTION_MS = 4 * MS_PER_HOUR;
/** How long before its start users may join a meeting. */
const EARLY_JOIN_MS = 5 * MS_PER_MINUTE;
const ANSWERED_WINDOW_TTL_MS = 30 * MS_PER_MINUTE;
/** A list of events younger than this need not be read again. */
const FRESH_EVENTS_MS = MS_PER_MINUTE;

const getWindowEnd = ({ startMs, endMs }: CalendarOccurrence) => endMs ?? startMs + START_GRACE_MS;

export function isWithinFireWindow(event: CalendarOccurrence): boolean {
  const now = Date.now();
  return now >= event.startMs - LEAD_MS && now <= getWindowEnd(event);
}

/** Remembers one workspace's calendar, and which of its meetings the user was notified of or has answered. */
export class CalendarContextMemory {
  #events: readonly CalendarOccurrence[] = [];
  #fetchedAtMs = 0;
  readonly #notifiedAt = new Map<string, number>();
  #answered = { answeredThroughStartMs: 0, answeredThroughExpiresAtMs: 0 };

  get events(): readonly CalendarOccurrence[] {
    return this.#events;
  }

  get hasEvents(): boolean {
    return this.#fetchedAtMs > 0;
  }

  get isFresh(): boolean {
    return Date.now() - this.#fetchedAtMs < FRESH_EVENTS_MS;
  }

  setEvents(events: readonly CalendarOccurrence[], fetchedAtMs = Date.now()): void {
    this.#events = events;
    this.#fetchedAtMs = fetchedAtMs;
  }

  /** Forgets events that may have changed since they were read. */
  dropStaleEvents(): void {
    if (!this.isFresh) this.setEvents([], 0);
  }

  markNotified(id: string): void {
    if (id) this.#notifiedAt.set(id, Date.now());
  }

  forget(id: string): void {
    this.#notifiedAt.delete(id);
  }

  /** Treats the meetings that start now as answered for a while. */
  answerCurrent(): void {
    const now = Date.now();
    const answeredThroughStartMs = Math.max(this.#answered.answeredThroughStartMs, now + LEAD_MS);
    this.#answered = { answeredThroughStartMs, answeredThroughExpiresAtMs: now + ANSWERED_WINDOW_TTL_MS };
  }

  /**
   * Treats the meetings that a take may have transcribed as notified. A meeting that began later during the take
   * is probably the user's next one.
   */
  markTranscribed(takeStartedAt: number): void {
    const latestStart = Math.min(Date.now(), takeStartedAt + EARLY_JOIN_MS);
    for (const { id, startMs } of this.#events) {
      if (startMs <= latestStart) this.markNotified(id);
    }
  }

  /** Meetings that may still be reported, earliest first. */
  #getPending(): CalendarOccurrence[] {
    const now = Date.now();
    const { answeredThroughStartMs, answeredThroughExpiresAtMs } = this.#answered;
    const isAnswered = ({ startMs }: CalendarOccurrence) =>
      now < answeredThroughExpiresAtMs && startMs <= answeredThroughStartMs;
    return this.#events
      .filter((event) => !this.#notifiedAt.has(event.id) && !isAnswered(event) && now <= getWindowEnd(event))
      .sort((left, right) => left.startMs - right.startMs);
  }

  findDue(): CalendarOccurrence | undefined {
    return this.#getPending().find(isWithinFireWindow);
  }

  /** Returns the start of the next meeting that may be reported. */
  getNextStart(): number | undefined {
    return this.#getPending()[0]?.startMs;
  }

  prune(): void {
    const now = Date.now();
    const current = new Set(this.#events.filter(isWithinFireWindow).map(({ id }) => id));
    for (const [id, notifiedAt] of this.#notifiedAt) {
      if (now - notifiedAt > NOTIFIED_RETENTION_MS && !current.has(id)) this.#notifiedAt.delete(id);
    }
  }
}
