/*
 * Takes a sign-in from its callback code to a saved pending login, or to a queued revocation. The
 * code is first written to a checkpoint and then exchanged, and the outcome goes either to
 * `adoptSession` or to `handleExchangeFailure`. Both take the request off the pending list and
 * settle its promise if the sign-in was not cancelled or dropped meanwhile. Timers, the retry
 * count and the abort controller live on the request object itself, which the steps share.
 */
import { createLogger } from "../../logging/logger.shared.ts";
import { PALVIX_PENDING_LOGIN_STARTED } from "../../store/actions.shared.ts";
import { commitAccountAction } from "../tokens/accountCommit.ts";
import type { RevocableAccount } from "../tokens/revocationRules.ts";
import { sessionsToRevoke } from "../tokens/sessionRevocation.ts";
import { type ExchangeCode, takeUnadoptedAppAuthExchangeSession } from "./exchange/codeExchange.ts";
import type { ExchangedSession, MintedSession } from "./exchange/exchangeResponse.ts";
import type { PalvixOAuthRequest, PendingSignIns } from "./pendingSignIns.ts";
import {
  clearOAuthCheckpointBestEffort,
  createSignInSaveError,
  writeOAuthCheckpoint,
} from "./signInCheckpoints.ts";
import { isAuthCallbackError, isRetryableAuthCallbackError } from "./signInErrors.ts";

const logger = createLogger("palvix/oauth");

const CHECKPOINT_COMMIT_ATTEMPTS = 3;
const CHECKPOINT_COMMIT_RETRY_MS = 400;

export interface AdoptionDependencies {
  readonly pending: PendingSignIns;
  readonly exchangeCode: ExchangeCode;
  /** Throws if the sessions can't be saved for revocation. */
  queueRevocations(sessions: readonly RevocableAccount[], rootDomain: string): void;
}

/**
 * Redeems sign-in codes. A session that the service creates is either saved as the pending login or queued
 * for revocation, and the checkpoint stays until one of the two is on disk.
 */
export function createExchangeAdoption({ pending, exchangeCode, queueRevocations }: AdoptionDependencies) {
  /** The sign-ins whose code is being exchanged. */
  const busyStates = new Set<string>();

  function beginPalvixOAuthExchange(request: PalvixOAuthRequest, code: string): void {
    // The controller is not cleared afterwards, so a second callback for the same request is
    // ignored.
    if (request.exchangeAbortController) return;
    // The checkpoint is written from the request, so the code has to be on it first.
    request.callbackCode = code;
    clearTimeout(request.checkpointRetryTimeout);
    try {
      writeOAuthCheckpoint(request);
    } catch (error) {
      logger.error("Failed to checkpoint callback securely", error);
      if (!scheduleOAuthCheckpointRetry(request, code)) pending.fail(request, createSignInSaveError());
      return;
    }
    // This timer keeps running while checkpoint writes are retried, and stops only when the
    // exchange is about to start.
    clearTimeout(request.timeout);
    request.exchangeAbortController = new AbortController();
    busyStates.add(request.state);
    // The failure handler is the second argument of `then` and not a later `catch`, so it receives
    // exchange errors only and not those thrown by `adoptSession`.
    exchangeCode(request, code, request.exchangeAbortController.signal)
      .then(
        (session) => adoptSession(request, session),
        (error) => handleExchangeFailure(request, error),
      )
      .finally(() => busyStates.delete(request.state));
  }

  /** `pending.remove` stops the timer, so it fires only for a request that is still wanted. */
  function scheduleOAuthCheckpointRetry(request: PalvixOAuthRequest, code: string): boolean {
    const attempt = (request.checkpointAttempts ?? 0) + 1;
    request.checkpointAttempts = attempt;
    // The first and second failed write each schedule a retry 400 ms later. The third makes
    // `attempt` 3 and returns false, so the caller fails the sign-in.
    if (attempt >= CHECKPOINT_COMMIT_ATTEMPTS || request.cancelledAt !== undefined) return false;
    logger.warn("Retrying the callback checkpoint commit", { attempt });
    request.checkpointRetryTimeout = setTimeout(
      () => beginPalvixOAuthExchange(request, code),
      CHECKPOINT_COMMIT_RETRY_MS,
    );
    return true;
  }

  function adoptSession(request: PalvixOAuthRequest, session: ExchangedSession): void {
    // The sign-in may have been cancelled or dropped while the exchange ran. Its session is then
    // revoked and not saved.
    if (!pending.holds(request) || request.cancelledAt !== undefined) {
      pending.remove(request);
      revokeUnadoptedExchange(request, session);
      return;
    }
    const pendingLogin = { ...session, pendingLoginId: request.state };
    try {
      commitAccountAction({ type: PALVIX_PENDING_LOGIN_STARTED, payload: pendingLogin });
    } catch (error) {
      logger.error("Failed to save the completed sign-in", error);
      pending.remove(request);
      request.reject(createSignInSaveError());
      revokeUnadoptedExchange(request, session);
      return;
    }
    clearOAuthCheckpointBestEffort(request.state);
    pending.remove(request);
    request.resolve(pendingLogin);
  }

  function handleExchangeFailure(request: PalvixOAuthRequest, error: unknown): void {
    const minted = takeUnadoptedAppAuthExchangeSession(error);
    // Has to be read before `remove` takes the request off the list.
    const wasPending = pending.holds(request);
    pending.remove(request);
    // An exchange that was aborted may have created a session, which only a resumed exchange can collect.
    const isFinal = !isRetryableAuthCallbackError(error) && (wasPending || isAuthCallbackError(error));
    // With a session in hand, `revokeUnadoptedExchange` clears the checkpoint itself, after the
    // revocation is queued.
    if (!minted && isFinal) clearOAuthCheckpointBestEffort(request.state);
    if (wasPending && request.cancelledAt === undefined) {
      request.reject(error instanceof Error ? error : new Error("Zorbel sign-in exchange failed."));
    }
    if (minted) revokeUnadoptedExchange(request, minted);
  }

  function revokeUnadoptedExchange({ state, rootDomain }: PalvixOAuthRequest, session: MintedSession): void {
    try {
      queueRevocations(sessionsToRevoke.ofUnadoptedSignIn(session), rootDomain);
      // Skipped if `queueRevocations` throws, so the checkpoint remains as the way back to the
      // session.
      clearOAuthCheckpointBestEffort(state);
    } catch (error) {
      logger.error("Could not revoke an unadopted exchange", error);
    }
  }

  return { beginPalvixOAuthExchange, isBusy: (state: string) => busyStates.has(state) };
}
