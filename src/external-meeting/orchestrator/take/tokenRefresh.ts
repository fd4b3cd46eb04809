/*
 * Keeps a take's access token valid by a loop on one timer. Each successful renewal stores the
 * token, hands it to the capture page and arms the timer for the next. A failure arms it for
 * another attempt, or stops the take when the token is about to expire or the workspace identity
 * no longer holds. A refusal by the service enters the same loop through
 * `refreshTranscriptionToken(true)`.
 */
import { BackgroundTimer } from "../../../lang/backgroundTimer.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { WorkspaceAccessTokenIdentityError } from "../../../palvix/api/accessTokenUser.shared.ts";
import { getRemainingTokenMs } from "../../../palvix/api/serviceTime.ts";
import { fetchFreshAccountToken } from "../../api/accountToken.ts";
import type { AudioCaptureWindow } from "../../capture/audioCaptureWindow.ts";
import type { StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

const TRANSCRIPTION_TOKEN_REFRESH_LEEWAY_MS = 2 * MS_PER_MINUTE;
/** For a token that does not say when it expires. */
const TRANSCRIPTION_TOKEN_REFRESH_FALLBACK_MS = 3 * MS_PER_MINUTE;
/**
 * Also applies when the computed delay is negative, as for a token that has already expired.
 */
const TRANSCRIPTION_TOKEN_REFRESH_MIN_DELAY_MS = 1000;
const TRANSCRIPTION_TOKEN_REFRESH_MAX_DELAY_MS = 30 * MS_PER_MINUTE;
const TRANSCRIPTION_TOKEN_REFRESH_RETRY_BASE_MS = 5000;
const TRANSCRIPTION_TOKEN_REFRESH_RETRY_MAX_MS = 30_000;
/** With less time left, another attempt would come too late. */
const TRANSCRIPTION_TOKEN_EXPIRY_SAFETY_MS = 5000;

interface TokenRefreshOptions {
  readonly take: Take;
  readonly captureWindow: Pick<AudioCaptureWindow, "reauthenticate">;
  readonly stop: (reason: StopReason) => Promise<void>;
}

/**
 * Gives the capture page a new token before the service refuses the old one, or afterwards, also while the last audio
 * is being sent.
 */
export class TokenRefresh {
  readonly #options: TokenRefreshOptions;
  readonly #tokenRefreshTimer: BackgroundTimer;
  #isTokenRefreshInFlight = false;
  /**
   * Failures since the last success. They set the length of the backoff.
   */
  #tokenRefreshFailureCount = 0;
  /**
   * The token that the service refused, kept until a different one has been fetched.
   */
  #rejectedTranscriptionAccessToken: string | undefined;

  constructor(options: TokenRefreshOptions) {
    this.#options = options;
    this.#tokenRefreshTimer = new BackgroundTimer(options.take.ended);
  }

  scheduleTranscriptionTokenRefresh(): void {
    const remaining = getRemainingTokenMs(this.#options.take.accessToken);
    const delay =
      remaining === null
        ? TRANSCRIPTION_TOKEN_REFRESH_FALLBACK_MS
        : remaining - TRANSCRIPTION_TOKEN_REFRESH_LEEWAY_MS;
    // With 10 minutes left the delay is 8 minutes. With 90 seconds left it would be -30 seconds
    // and becomes 1 second, and with 60 minutes left it is cut from 58 to 30.
    this.#arm(
      Math.min(
        Math.max(delay, TRANSCRIPTION_TOKEN_REFRESH_MIN_DELAY_MS),
        TRANSCRIPTION_TOKEN_REFRESH_MAX_DELAY_MS,
      ),
      false,
    );
  }

  /** Set `isRejected` if the service has refused the current token. */
  async refreshTranscriptionToken(isRejected = false): Promise<void> {
    const { take, stop } = this.#options;
    // Noted before the check for a refresh in flight, so that a running `#rotate` can still see
    // that the token it is fetching is the refused one.
    if (isRejected) this.#rejectedTranscriptionAccessToken = take.accessToken;
    const isOver = take.ended.aborted && !take.isDraining;
    if (this.#isTokenRefreshInFlight || isOver || !take.takeMeeting) return;
    this.#isTokenRefreshInFlight = true;
    try {
      await this.#rotate();
    } catch (error) {
      // The stop is already under way, so a failure during the drain is neither retried nor
      // allowed to stop the take again.
      if (take.ended.aborted) return;
      if (error instanceof WorkspaceAccessTokenIdentityError) logger.error(error.message);
      if (error instanceof WorkspaceAccessTokenIdentityError || !take.isCurrent()) {
        await stop("workspace-identity-changed");
      } else {
        logger.error("Transcription token refresh failed:", error);
        await this.#retryOrStop(isRejected, error);
      }
    } finally {
      this.#isTokenRefreshInFlight = false;
    }
  }

  async #rotate(): Promise<void> {
    const { take, captureWindow } = this.#options;
    const token = await fetchFreshAccountToken(
      take.workspaceIdentity,
      "Token refresh",
      this.#rejectedTranscriptionAccessToken,
    );
    // A draining take has already ended and would throw here, although its last audio still needs
    // the token.
    if (!take.isDraining) take.throwUnlessCurrent();
    if (token === this.#rejectedTranscriptionAccessToken) {
      throw new Error("Authorization expired while token refresh was in flight");
    }
    this.#rejectedTranscriptionAccessToken = undefined;
    // Stored before the capture page answers, so `closeContext` and the check of the remaining
    // time use the new token even if that call fails.
    take.accessToken = token;
    await captureWindow.reauthenticate(token);
    // After a drain this throws on purpose of the flow: no further refresh is scheduled, and the
    // caller drops the error because the take has ended.
    take.throwUnlessCurrent();
    this.#tokenRefreshFailureCount = 0;
    logger.debug("Refreshed transcription socket authentication");
    this.scheduleTranscriptionTokenRefresh();
  }

  async #retryOrStop(isRejected: boolean, error: unknown): Promise<void> {
    const { take, stop } = this.#options;
    // A token without an expiry never counts as too late, so its refresh is retried with backoff
    // alone.
    const remaining = getRemainingTokenMs(take.accessToken) ?? Number.POSITIVE_INFINITY;
    if (remaining <= TRANSCRIPTION_TOKEN_EXPIRY_SAFETY_MS) {
      await stop(`capture-error: token refresh failed: ${error}`);
      return;
    }
    // Gives 5, 10 and 20 seconds, then 30, because the fourth value of 40 is cut.
    const backoff = Math.min(
      TRANSCRIPTION_TOKEN_REFRESH_RETRY_BASE_MS * 2 ** Math.min(this.#tokenRefreshFailureCount, 3),
      TRANSCRIPTION_TOKEN_REFRESH_RETRY_MAX_MS,
    );
    this.#tokenRefreshFailureCount += 1;
    // With 12 seconds left and a backoff of 20, the next attempt comes after 7, while the token
    // still has its last 5 seconds.
    this.#arm(
      Math.max(
        TRANSCRIPTION_TOKEN_REFRESH_MIN_DELAY_MS,
        Math.min(backoff, remaining - TRANSCRIPTION_TOKEN_EXPIRY_SAFETY_MS),
      ),
      isRejected,
    );
  }

  #arm(delay: number, isRejected: boolean): void {
    this.#tokenRefreshTimer.arm(delay, () => {
      this.refreshTranscriptionToken(isRejected).catch((error) =>
        logger.error("Scheduled transcription token refresh failed:", error),
      );
    });
  }
}
