import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isBrowserExternalMeetingApp, normalizeExternalMeetingAppName } from "../meetingApps.shared.ts";
import type { ActiveInputProcess } from "./detectedMeeting.ts";

const logger = createLogger("external-meeting/detector");

/** An application that has not used the microphone for this long begins a new meeting when it does. */
const SOURCE_REARM_INACTIVE_MS = MS_PER_MINUTE;
/** Browsers use the microphone for much else, mostly briefly. */
const BROWSER_CONFIRMATION_MS = 20_000;

/**
 * Identifies an application across polls, and in the setting that remembers dismissed meetings. On Windows, an
 * application can use the microphone through several programs and registry keys.
 */
export function sourceKey({ name, bundleIdentifier }: ActiveInputProcess): string {
  const knownName = normalizeExternalMeetingAppName(name);
  if (knownName) return `known:${knownName.toLowerCase()}`;
  return bundleIdentifier ? `bundle:${bundleIdentifier.toLowerCase()}` : `name:${name.toLowerCase()}`;
}

interface SourceSession {
  /** When the application was first seen not to use the microphone, if it does not now. */
  missingSince: number | undefined;
  /** The application is not reported again before this, nor without a break. */
  retainUntil: number;
  /** 0 if the application was using the microphone before detection began. */
  readonly startedAt: number;
  /** When a browser began to use the microphone. Undefined once that has lasted long enough for a meeting. */
  unconfirmedSince: number | undefined;
  /** The application made a long enough break while it was retained. */
  isNewOnceRetentionEnds: boolean;
}

/** Remembers which applications have been using the microphone, to tell a new meeting from one that goes on. */
export class SourceSessions {
  readonly #sessions = new Map<string, SourceSession>();
  #hasCompletedFirstPoll = false;
  #adoptActiveSourcesForMs = 0;

  /** True while a change is expected soon, so that polls should be frequent. */
  get isSettling(): boolean {
    return [...this.#sessions.values()].some(
      ({ missingSince, unconfirmedSince }) => missingSince !== undefined || unconfirmedSince !== undefined,
    );
  }

  /** Returns the times at which a session will have to be looked at again. */
  get dueTimes(): number[] {
    return [...this.#sessions.values()].flatMap(({ missingSince, unconfirmedSince, retainUntil }) => [
      ...(unconfirmedSince === undefined ? [] : [unconfirmedSince + BROWSER_CONFIRMATION_MS]),
      ...(missingSince === undefined ? [] : [Math.max(missingSince + SOURCE_REARM_INACTIVE_MS, retainUntil)]),
    ]);
  }

  /** Takes in the applications that use the microphone now, and returns those with a new meeting. */
  reconcileSourceSessions(active: readonly ActiveInputProcess[], now: number): ActiveInputProcess[] {
    this.#retireIdleSources(new Set(active.map(sourceKey)), now);
    const started = active.filter((process) => this.#observeActiveProcess(process, now));
    this.#adoptActiveSourcesForMs = 0;
    this.#hasCompletedFirstPoll = true;
    return started;
  }

  #retireIdleSources(activeKeys: ReadonlySet<string>, now: number): void {
    for (const [key, session] of this.#sessions) {
      const { missingSince, retainUntil } = session;
      const hasRested = missingSince !== undefined && now - missingSince >= SOURCE_REARM_INACTIVE_MS;
      if (activeKeys.has(key)) {
        if (missingSince !== undefined && session.unconfirmedSince !== undefined) {
          session.unconfirmedSince = now;
        }
        if (hasRested) session.isNewOnceRetentionEnds = true;
        session.missingSince = undefined;
      } else if (missingSince === undefined) {
        session.missingSince = now;
      } else if (hasRested && now >= retainUntil) {
        this.#sessions.delete(key);
        logger.debug("Input source remained idle; re-armed for a future session");
      }
    }
  }

  /** Returns true if the application has a new meeting. */
  #observeActiveProcess(process: ActiveInputProcess, now: number): boolean {
    const known = this.#sessions.get(sourceKey(process));
    const isNew = !known || (known.isNewOnceRetentionEnds && now >= known.retainUntil);
    const session = isNew ? this.#begin(process, now) : known;
    if (this.#adoptActiveSourcesForMs > 0) {
      if (isNew || session.unconfirmedSince !== undefined)
        this.retain(process, this.#adoptActiveSourcesForMs, now);
      return false;
    }
    if (session.unconfirmedSince === undefined) return isNew;
    if (now - session.unconfirmedSince < BROWSER_CONFIRMATION_MS) return false;
    session.unconfirmedSince = undefined;
    return true;
  }

  #begin(process: ActiveInputProcess, now: number): SourceSession {
    const appName = normalizeExternalMeetingAppName(process.name) ?? "";
    const session: SourceSession = {
      missingSince: undefined,
      retainUntil: 0,
      startedAt: process.startedAtMs ?? (this.#hasCompletedFirstPoll ? now : 0),
      unconfirmedSince: isBrowserExternalMeetingApp(appName) ? now : undefined,
      isNewOnceRetentionEnds: false,
    };
    this.#sessions.set(sourceKey(process), session);
    return session;
  }

  /** Retains the applications that the next `reconcileSourceSessions` would return, now or once they are confirmed. */
  adoptNext(milliseconds: number): void {
    this.#adoptActiveSourcesForMs = milliseconds;
  }

  /** Set `hasRested` if the application has made a long enough break, but no poll has seen it. */
  retain(process: ActiveInputProcess, milliseconds: number, now: number, hasRested = false): void {
    if (milliseconds <= 0) return;
    const session = this.#sessions.get(sourceKey(process)) ?? {
      missingSince: now,
      retainUntil: 0,
      startedAt: now,
      unconfirmedSince: undefined,
      isNewOnceRetentionEnds: false,
    };
    session.retainUntil = Math.max(session.retainUntil, now + milliseconds);
    session.unconfirmedSince = undefined;
    if (hasRested) session.isNewOnceRetentionEnds = true;
    this.#sessions.set(sourceKey(process), session);
  }

  forget(process: ActiveInputProcess): void {
    this.#sessions.delete(sourceKey(process));
  }

  /** Returns 0 for an unknown session. */
  getStart(process: ActiveInputProcess): number {
    return this.#sessions.get(sourceKey(process))?.startedAt ?? 0;
  }
}
