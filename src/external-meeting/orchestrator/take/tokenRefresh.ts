import { BackgroundTimer } from "../../../lang/backgroundTimer.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { WorkspaceAccessTokenIdentityError } from "../../../palvix/api/accessTokenUser.shared.ts";
import { getRemainingTokenMs } from "../../../palvix/tokens/serviceTime.ts";
import { fetchFreshAccountToken } from "../../api/accountToken.ts";
import type { AudioCaptureWindow } from "../../capture/audioCaptureWindow.ts";
import type { StopReason } from "./stopReasons.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

const REFRESH_LEEWAY_MS = 2 * MS_PER_MINUTE;
/** For a token that does not say when it expires. */
const REFRESH_FALLBACK_MS = 3 * MS_PER_MINUTE;
const REFRESH_MIN_DELAY_MS = 1000;
const REFRESH_MAX_DELAY_MS = 30 * MS_PER_MINUTE;
const RETRY_BASE_MS = 5000;
const RETRY_MAX_MS = 30_000;
/** With less time left, another attempt would come too late. */
const EXPIRY_SAFETY_MS = 5000;

interface TokenRefreshOptions {
  readonly take: Take;
  readonly capture: Pick<AudioCaptureWindow, "reauthenticate">;
  readonly stop: (reason: StopReason) => Promise<void>;
}

/**
 * Gives the capture page a new token before the service refuses the old one, or afterwards, also while the last audio
 * is being sent.
 */
export class TokenRefresh {
  readonly #options: TokenRefreshOptions;
  readonly #timer: BackgroundTimer;
  #isInFlight = false;
  #failures = 0;
  #rejectedToken: string | undefined;

  constructor(options: TokenRefreshOptions) {
    this.#options = options;
    this.#timer = new BackgroundTimer(options.take.ended);
  }

  schedule(): void {
    const remaining = getRemainingTokenMs(this.#options.take.accessToken);
    const delay = remaining === null ? REFRESH_FALLBACK_MS : remaining - REFRESH_LEEWAY_MS;
    this.#arm(Math.min(Math.max(delay, REFRESH_MIN_DELAY_MS), REFRESH_MAX_DELAY_MS), false);
  }

  /** Set `isRejected` if the service has refused the current token. */
  async refresh(isRejected = false): Promise<void> {
    const { take, stop } = this.#options;
    if (isRejected) this.#rejectedToken = take.accessToken;
    const isOver = take.ended.aborted && !take.isDraining;
    if (this.#isInFlight || isOver || !take.takeMeeting) return;
    this.#isInFlight = true;
    try {
      await this.#rotate();
    } catch (error) {
      if (take.ended.aborted) return;
      if (error instanceof WorkspaceAccessTokenIdentityError) logger.error(error.message);
      if (error instanceof WorkspaceAccessTokenIdentityError || !take.isCurrent()) {
        await stop("workspace-identity-changed");
      } else {
        logger.error("Transcription token refresh failed:", error);
        await this.#retryOrStop(isRejected, error);
      }
    } finally {
      this.#isInFlight = false;
    }
  }

  async #rotate(): Promise<void> {
    const { take, capture } = this.#options;
    const token = await fetchFreshAccountToken(take.workspaceIdentity, "Token refresh", this.#rejectedToken);
    if (!take.isDraining) take.throwUnlessCurrent();
    if (token === this.#rejectedToken) {
      throw new Error("Authorization expired while token refresh was in flight");
    }
    this.#rejectedToken = undefined;
    take.accessToken = token;
    await capture.reauthenticate(token);
    take.throwUnlessCurrent();
    this.#failures = 0;
    logger.debug("Refreshed transcription socket authentication");
    this.schedule();
  }

  async #retryOrStop(isRejected: boolean, error: unknown): Promise<void> {
    const { take, stop } = this.#options;
    const remaining = getRemainingTokenMs(take.accessToken) ?? Number.POSITIVE_INFINITY;
    if (remaining <= EXPIRY_SAFETY_MS) {
      await stop(`capture-error: token refresh failed: ${error}`);
      return;
    }
    const backoff = Math.min(RETRY_BASE_MS * 2 ** Math.min(this.#failures, 3), RETRY_MAX_MS);
    this.#failures += 1;
    this.#arm(Math.max(REFRESH_MIN_DELAY_MS, Math.min(backoff, remaining - EXPIRY_SAFETY_MS)), isRejected);
  }

  #arm(delay: number, isRejected: boolean): void {
    this.#timer.arm(delay, () => {
      this.refresh(isRejected).catch((error) =>
        logger.error("Scheduled transcription token refresh failed:", error),
      );
    });
  }
}
