import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  clearPersistedPalvixOAuthRequest,
  readPersistedPalvixOAuthRequest,
} from "../../state/credentials/signInRows.ts";
import type { ExchangedSession } from "./exchange/exchangeResponse.ts";
import {
  clearOAuthCheckpointBestEffort,
  type SignInCheckpoint,
  writeOAuthCheckpoint,
} from "./signInCheckpoints.ts";
import { createTimeoutError } from "./signInErrors.ts";
import { getPalvixAuthFlowLabel } from "./signInUrls.shared.ts";

const logger = createLogger("palvix/oauth");

export interface DesktopAppAuthSession extends ExchangedSession {
  /** The `state` of the sign-in. */
  readonly pendingLoginId: string;
}

export interface PalvixOAuthRequest extends SignInCheckpoint {
  resolve(session: DesktopAppAuthSession): void;
  reject(error: Error): void;
  /** Absent from a request that was restored from its checkpoint. */
  readonly signInUrl?: string;
  timeout?: NodeJS.Timeout;
  /** Aborts the exchange. Present once that has started. */
  exchangeAbortController?: AbortController;
  checkpointAttempts?: number;
  checkpointRetryTimeout?: NodeJS.Timeout;
}

/**
 * The sign-ins that this process is waiting for, by state. Code that continues after a wait must check
 * `holds`: a request may have been cancelled and another one restored under the same state.
 */
export class PendingSignIns {
  readonly #pendingPalvixOAuthRequests = new Map<string, PalvixOAuthRequest>();
  readonly #onRemoved: () => void;

  constructor(onRemoved: () => void) {
    this.#onRemoved = onRemoved;
  }

  /** Returns the requests, oldest first. */
  list(): PalvixOAuthRequest[] {
    return [...this.#pendingPalvixOAuthRequests.values()];
  }

  get(state: string): PalvixOAuthRequest | undefined {
    return this.#pendingPalvixOAuthRequests.get(state);
  }

  holds(request: PalvixOAuthRequest): boolean {
    return this.#pendingPalvixOAuthRequests.get(request.state) === request;
  }

  add(request: PalvixOAuthRequest): void {
    this.#pendingPalvixOAuthRequests.set(request.state, request);
    this.#armTimeout(request);
  }

  /** Stops the request's timers and forgets it, without settling it. */
  remove(request: PalvixOAuthRequest): void {
    clearTimeout(request.timeout);
    clearTimeout(request.checkpointRetryTimeout);
    if (!this.holds(request)) return;
    this.#pendingPalvixOAuthRequests.delete(request.state);
    this.#onRemoved();
  }

  /** Ends a request whose exchange has not started, and removes its checkpoint. */
  fail(request: PalvixOAuthRequest, error: Error, clearFailure?: string): void {
    this.remove(request);
    clearOAuthCheckpointBestEffort(request.state, clearFailure);
    request.reject(error);
  }

  hasExchangeStarted(state: string): boolean {
    const request = this.get(state);
    if (request) return request.exchangeAbortController !== undefined;
    try {
      return readPersistedPalvixOAuthRequest(state)?.callbackCode !== undefined;
    } catch {
      return false;
    }
  }

  /** Sets the timers from the clock again, because timers do not advance while the computer sleeps. */
  rearmTimeouts(): void {
    for (const request of this.list()) this.#armTimeout(request);
  }

  /** Rejects one sign-in, and removes its checkpoint unless its exchange still needs it. */
  cancel(state: string, error: Error): void {
    const request = this.get(state);
    if (request && this.#cancelRequest(request, error)) return;
    clearOAuthCheckpointBestEffort(state, "Failed to clear cancelled checkpoint");
  }

  /**
   * Rejects every sign-in. Returns true if a request or a checkpoint was affected. Throws if the checkpoints
   * cannot be cleared, since a restart would then resume the sign-ins.
   */
  cancelAll(error: Error): boolean {
    const requests = this.list();
    for (const request of requests) this.#cancelRequest(request, error);
    try {
      return clearPersistedPalvixOAuthRequest() || requests.length > 0;
    } catch (clearError) {
      logger.error("Failed to clear cancelled checkpoint", clearError);
      throw clearError;
    }
  }

  /** Returns true if the request's exchange was left to finish. */
  #cancelRequest(request: PalvixOAuthRequest, error: Error): boolean {
    this.remove(request);
    const isExchangeRetained = retainCancelledExchange(request);
    if (!isExchangeRetained) request.exchangeAbortController?.abort();
    request.reject(error);
    return isExchangeRetained;
  }

  #armTimeout(request: PalvixOAuthRequest): void {
    clearTimeout(request.timeout);
    if (request.exchangeAbortController) return;
    const expire = () => {
      const message = t("login.error.timedOut", { provider: getPalvixAuthFlowLabel(request.provider) });
      this.fail(request, createTimeoutError(message), "Failed to clear expired checkpoint");
    };
    request.timeout = setTimeout(expire, Math.max(0, request.expiresAt - Date.now()));
  }
}

/**
 * The service may already have created the session of a running exchange. That exchange is left to finish,
 * with its checkpoint marked as cancelled, so that the session can be revoked even after a crash.
 */
function retainCancelledExchange(request: PalvixOAuthRequest): boolean {
  if (!request.exchangeAbortController) return false;
  request.cancelledAt = Math.max(request.createdAt, Date.now());
  try {
    writeOAuthCheckpoint(request);
    return true;
  } catch (error) {
    logger.error("Failed to retain cancelled exchange", error);
    return false;
  }
}
