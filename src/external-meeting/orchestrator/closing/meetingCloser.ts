/*
 * Pauses a take's meeting and leaves it, then closes it on the service, where only the result of
 * the close counts. `closeMeetingOnBackend` keeps one record per meeting from the first attempt
 * until a success or a final failure, and shares a running attempt with later callers. A failed
 * attempt sets a timer that comes back through the same method, so the attempt count, the age and
 * the newest token carry over. At a quit, `flushPendingMeetingCloses` replaces these timers with
 * short pauses.
 */
import { MS_PER_MINUTE, sleep } from "../../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import {
  getAccessTokenWorkspaceUser,
  WorkspaceAccessTokenIdentityError,
} from "../../../palvix/api/accessTokenUser.shared.ts";
import { getRemainingTokenMs } from "../../../palvix/api/serviceTime.ts";
import { fetchFreshAccountToken } from "../../api/accountToken.ts";
import {
  CLOSE_MEETING,
  LEAVE_MEETING,
  type MeetingLifecycleContext,
  MeetingLifecycleHttpError,
  type MeetingLifecycleRequest,
  PAUSE_MEETING_TIMER,
  runMeetingLifecycleRequest,
} from "../../api/meetingLifecycle.ts";
import { getWorkspaceIdentityKey } from "../../api/workspaceIdentity.ts";

const logger = createLogger("external-meeting");

const BACKEND_CLOSE_RETRY_BASE_MS = 5000;
const BACKEND_CLOSE_RETRY_MAX_MS = 5 * MS_PER_MINUTE;
/**
 * The seven waits between eight attempts add up to 615 seconds, so this limit comes before the
 * half hour unless requests are slow or timers late.
 */
const BACKEND_CLOSE_MAX_ATTEMPTS = 8;
const BACKEND_CLOSE_CONTEXT_TTL_MS = 30 * MS_PER_MINUTE;
const BACKEND_CLOSE_SHUTDOWN_FLUSH_MS = 10_000;
const BACKEND_CLOSE_SHUTDOWN_RETRY_GAP_MS = 1000;

/**
 * A status below 500 ends the attempts unless it is listed here. 401 is listed because the next
 * attempt can fetch another token.
 */
const RETRYABLE_CLIENT_ERRORS = [401, 408, 409, 425, 429];

/** A take's meeting, with what its requests need. */
export interface MeetingCloseContext extends MeetingLifecycleContext {
  /** True if the meeting existed before the take. */
  readonly isExistingMeeting: boolean;
  /** True if the take created or started the meeting, so that it must also close it. */
  readonly startedByThisTake: boolean;
}

interface CloseOptions {
  /** The caller has just refreshed the context's token. */
  readonly skipTokenRefresh?: boolean;
  /**
   * Sends the pause and the leave together, to save time.
   */
  readonly isQuitting?: boolean;
}

/**
 * Changed in place by the attempts, so that their limits count from the first one.
 */
interface PendingMeetingClose {
  context: MeetingCloseContext;
  attempts: number;
  readonly createdAt: number;
  rejectedAccessToken?: string;
  retryTimer?: NodeJS.Timeout | undefined;
}

export function getMeetingCloseKey({
  workspaceIdentity,
  workspaceOrigin,
  meetingHash,
}: MeetingCloseContext): string {
  return JSON.stringify([getWorkspaceIdentityKey(workspaceIdentity), workspaceOrigin, meetingHash]);
}

/** Throws if the context's token names another account. If no fresh token can be had, keeps the old one. */
export async function refreshMeetingCloseContext(
  context: MeetingCloseContext,
  rejectedToken?: string,
): Promise<MeetingCloseContext> {
  // Stands outside the `try`, because the `catch` below would turn a wrong account into a mere
  // warning and return the context.
  getAccessTokenWorkspaceUser(context.accessToken, context.workspaceIdentity);
  try {
    const accessToken = await fetchFreshAccountToken(
      context.workspaceIdentity,
      "Terminal token refresh",
      rejectedToken,
    );
    return { ...context, accessToken };
  } catch (error) {
    logger.warn(
      "Terminal token refresh failed; trying the revalidated retained token",
      errorLogFields(error),
    );
    return context;
  }
}

/** Ends meetings on the service. Failed requests are repeated for up to half an hour. */
export class MeetingCloser {
  /** Closes that have not succeeded yet, by `getMeetingCloseKey`. */
  readonly #pendingMeetingCloses = new Map<string, PendingMeetingClose>();
  /**
   * Attempts that are running now. An entry goes when its attempt settles, while the pending close
   * stays if a retry is due.
   */
  readonly #meetingClosePromises = new Map<string, Promise<void>>();

  /** Rejects if this attempt fails, even if it will be repeated. Leaves a meeting open that the take only joined. */
  closeMeetingOnBackend(context: MeetingCloseContext, options: CloseOptions = {}): Promise<void> {
    // A meeting that existed before but was started by this take is still closed.
    if (context.isExistingMeeting && !context.startedByThisTake) {
      logger.debug("Leaving the existing meeting open after transcription");
      return Promise.resolve();
    }
    const key = getMeetingCloseKey(context);
    const inFlight = this.#meetingClosePromises.get(key);
    // The caller joins the running attempt, and its own context and options are not used.
    if (inFlight) return inFlight;
    const pending = this.#pendingMeetingCloses.get(key) ?? { context, attempts: 0, createdAt: Date.now() };
    // Without a just refreshed token, the stored context stays, as its token may be newer than the
    // caller's.
    if (options.skipTokenRefresh) pending.context = context;
    this.#pendingMeetingCloses.set(key, pending);
    const attempt = this.#attempt(key, pending, options).finally(() =>
      this.#meetingClosePromises.delete(key),
    );
    this.#meetingClosePromises.set(key, attempt);
    return attempt;
  }

  /** Tries again to close what is still open, for as long as a quit can wait. Never rejects. */
  async flushPendingMeetingCloses(): Promise<void> {
    const deadline = Date.now() + BACKEND_CLOSE_SHUTDOWN_FLUSH_MS;
    while (this.#pendingMeetingCloses.size > 0) {
      const closes = [...this.#pendingMeetingCloses.values()].map((pending) => {
        // Without this, the timer could start an attempt of its own between two rounds. A failed
        // round sets the timer again, so it is cleared in the next round too. These attempts also
        // count towards the limit of eight, which can end the loop before the deadline.
        clearTimeout(pending.retryTimer);
        pending.retryTimer = undefined;
        return this.closeMeetingOnBackend(pending.context, {
          skipTokenRefresh: !needsFreshToken(pending),
          isQuitting: true,
        });
      });
      await Promise.allSettled(closes);
      if (this.#pendingMeetingCloses.size === 0) return;
      // The last pause is cut to the time left: with 400 ms to go, it lasts 400 ms. The deadline
      // is checked only between rounds, so running requests are not cut off.
      await sleep(Math.min(BACKEND_CLOSE_SHUTDOWN_RETRY_GAP_MS, Math.max(0, deadline - Date.now())));
      if (Date.now() >= deadline) break;
    }
    if (this.#pendingMeetingCloses.size > 0) {
      logger.error("Backend meeting close flush exhausted its shutdown budget", {
        left: this.#pendingMeetingCloses.size,
      });
    }
  }

  async #attempt(key: string, pending: PendingMeetingClose, options: CloseOptions): Promise<void> {
    try {
      await closeMeetingOnBackendOnce(pending, options);
    } catch (error) {
      // Counted before `isFinal` looks at it, so the eighth failure is the last.
      pending.attempts += 1;
      const status = error instanceof MeetingLifecycleHttpError ? error.status : undefined;
      // The context already holds the token that this attempt used, because a refresh stores its
      // result there before any request is sent.
      if (status === 401) pending.rejectedAccessToken = pending.context.accessToken;
      if (isFinal(error, status, pending)) {
        this.#forget(key);
        const { attempts } = pending;
        logger.error("Backend meeting close reached a terminal failure", { attempts, status });
      } else {
        this.#scheduleMeetingCloseRetry(pending);
      }
      throw error;
    }
    this.#forget(key);
  }

  #forget(key: string): void {
    clearTimeout(this.#pendingMeetingCloses.get(key)?.retryTimer);
    this.#pendingMeetingCloses.delete(key);
  }

  #scheduleMeetingCloseRetry(pending: PendingMeetingClose): void {
    // The wait doubles from 5 seconds: 5 after the first failure, 10 after the second, 160 after
    // the sixth. After the seventh it would be 320, which is cut to 300.
    const delay = Math.min(
      BACKEND_CLOSE_RETRY_MAX_MS,
      BACKEND_CLOSE_RETRY_BASE_MS * 2 ** (pending.attempts - 1),
    );
    clearTimeout(pending.retryTimer);
    // `unref` lets the process end while a retry is waiting.
    pending.retryTimer = setTimeout(() => {
      pending.retryTimer = undefined;
      // Without options, so the retry refreshes the token first. The catch only logs, since
      // `#attempt` has by then planned the next retry or given up.
      this.closeMeetingOnBackend(pending.context).catch((error) =>
        logger.warn("Retained backend meeting close retry failed", errorLogFields(error)),
      );
    }, delay).unref();
  }
}

function needsFreshToken({ rejectedAccessToken, context }: PendingMeetingClose): boolean {
  // A token whose remaining time is unknown counts as not expired.
  const remaining = getRemainingTokenMs(context.accessToken) ?? Number.POSITIVE_INFINITY;
  return rejectedAccessToken !== undefined || remaining <= 0;
}

function isFinal(error: unknown, status: number | undefined, pending: PendingMeetingClose): boolean {
  // An error without a status, such as a lost connection, is not a refusal and is tried again. So
  // is 503 or 409, but 404 is final.
  const isRefused = status !== undefined && status < 500 && !RETRYABLE_CLIENT_ERRORS.includes(status);
  return (
    isRefused ||
    error instanceof WorkspaceAccessTokenIdentityError ||
    pending.attempts >= BACKEND_CLOSE_MAX_ATTEMPTS ||
    Date.now() - pending.createdAt >= BACKEND_CLOSE_CONTEXT_TTL_MS
  );
}

async function closeMeetingOnBackendOnce(
  pending: PendingMeetingClose,
  { skipTokenRefresh = false, isQuitting = false }: CloseOptions,
): Promise<void> {
  // Kept for the next attempt, which then starts from the newest token.
  if (!skipTokenRefresh) {
    pending.context = await refreshMeetingCloseContext(pending.context, pending.rejectedAccessToken);
  }
  const { context } = pending;
  // Checks the token that is really sent: it may have just been replaced, or the refresh, with its
  // own check, may have been skipped.
  getAccessTokenWorkspaceUser(context.accessToken, context.workspaceIdentity);

  // Never rejects, so a failed pause or leave does not keep the meeting from being closed. Both
  // are sent again with a repeated close.
  const prepare = async (request: MeetingLifecycleRequest) => {
    try {
      await runMeetingLifecycleRequest(context, request);
      logger.debug(`${request.operation} completed`);
    } catch (error) {
      logger.warn(`${request.operation} failed (non-fatal)`, errorLogFields(error));
    }
  };
  const paused = prepare(PAUSE_MEETING_TIMER);
  // Normally the leave waits for the pause to finish. In a quit it does not, but the close still
  // waits for both.
  if (!isQuitting) await paused;
  await Promise.all([paused, prepare(LEAVE_MEETING)]);
  await runMeetingLifecycleRequest(context, CLOSE_MEETING);
  logger.info("Close meeting completed");
}
