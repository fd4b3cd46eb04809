import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { isCurrentDesktopAppAuthCallbackParams } from "../../palvixProtocol/appAuthCallback.shared.ts";
import type { OAuthCheckpoints } from "../../state/credentials/oauthCheckpoints.ts";
import { readPersistedPalvixOAuthRequests } from "../../state/credentials/signInRows.ts";
import { PALVIX_LOGIN_RESUME_FAILED } from "../../store/actions.shared.ts";
import { dispatch, getState } from "../../store/store.shared.ts";
import { type AdoptionDependencies, createExchangeAdoption } from "./exchangeAdoption.ts";
import type { LoopbackCallbackResult } from "./loopback/loopbackRequests.ts";
import type { PalvixOAuthRequest } from "./pendingSignIns.ts";
import {
  clearOAuthCheckpointBestEffort,
  readResumableOAuthCheckpoint,
  type SignInCheckpoint,
} from "./signInCheckpoints.ts";
import { createProviderOutcomeError } from "./signInErrors.ts";

const logger = createLogger("palvix/oauth");

/** Continues sign-ins when their callback arrives, and those that an earlier run left unfinished. */
export function createSignInCallbacks(dependencies: AdoptionDependencies) {
  const { pending } = dependencies;
  const { beginPalvixOAuthExchange, isBusy } = createExchangeAdoption(dependencies);

  function getPendingPalvixOAuthRequestForCallback(state: string): PalvixOAuthRequest | undefined {
    const live = pending.get(state);
    if (live || isBusy(state)) return live;
    const checkpoint = readResumableOAuthCheckpoint(state);
    if (!checkpoint) return undefined;
    const restored = restorePendingOAuthRequest(checkpoint);
    pending.add(restored);
    return restored;
  }

  function consumePalvixOAuthLoopbackCallback(params: URLSearchParams): LoopbackCallbackResult {
    if (!isCurrentDesktopAppAuthCallbackParams(params)) {
      logger.warn("Rejected malformed desktop callback");
      return false;
    }
    const request = getPendingPalvixOAuthRequestForCallback(params.get("state")!);
    if (!request) {
      logger.warn("Desktop callback has no pending request", { pendingCount: pending.list().length });
      return false;
    }
    if (request.exchangeAbortController) {
      logger.info("Desktop callback exchange is already active");
      return "in-flight";
    }
    const providerOutcome = params.get("error");
    if (providerOutcome) {
      pending.fail(request, createProviderOutcomeError(providerOutcome));
      return "failed";
    }
    logger.info("Starting desktop callback exchange", { provider: request.provider });
    beginPalvixOAuthExchange(request, params.get("app_auth_code")!);
    return true;
  }

  /** Starts the exchange of a request whose code could not be saved yet. Returns true if there was one. */
  function resumeLivePalvixOAuthExchange(): boolean {
    const request = pending
      .list()
      .find(({ callbackCode, exchangeAbortController }) => callbackCode && !exchangeAbortController);
    if (!request?.callbackCode) return false;
    beginPalvixOAuthExchange(request, request.callbackCode);
    return true;
  }

  function resumeCheckpoint({ state, expiresAt, callbackCode }: SignInCheckpoint): boolean {
    const isExpired = expiresAt <= Date.now();
    if (isExpired || getState().palvix.pendingLogin?.pendingLoginId === state) {
      clearOAuthCheckpointBestEffort(state);
      return !isExpired;
    }
    // Without a code the user may still be in the browser, and the callback restores the request.
    if (!callbackCode) return false;
    const request = getPendingPalvixOAuthRequestForCallback(state);
    if (request) beginPalvixOAuthExchange(request, callbackCode);
    return request !== undefined;
  }

  /**
   * Called at start-up and when a window gets the focus. Returns true if an exchange was started or turned out to be
   * adopted already.
   */
  function resumePendingPalvixOAuthExchange(): boolean {
    if (resumeLivePalvixOAuthExchange()) return true;
    // All of them, so that the checkpoint of a cancelled sign-in does not hold up the one that replaced it.
    return readCheckpointsToResume().map(resumeCheckpoint).includes(true);
  }

  return {
    /** Returns false if the callback is malformed or belongs to no pending sign-in. */
    consumePalvixOAuthCallback: (params: URLSearchParams) =>
      consumePalvixOAuthLoopbackCallback(params) !== false,
    consumePalvixOAuthLoopbackCallback,
    resumePendingPalvixOAuthExchange,
  };
}

function readCheckpointsToResume(): OAuthCheckpoints {
  try {
    return readPersistedPalvixOAuthRequests();
  } catch (error) {
    logger.error("Failed to inspect restart checkpoint", error);
    return [];
  }
}

/** No caller is waiting for a restored request, so the root window learns its outcome from the store. */
function restorePendingOAuthRequest(checkpoint: SignInCheckpoint): PalvixOAuthRequest {
  return {
    ...checkpoint,
    resolve() {},
    reject(error) {
      logger.warn("Restored browser login failed", {
        ...errorLogFields(error),
        provider: checkpoint.provider,
      });
      if (error.name !== "AbortError") {
        dispatch({ type: PALVIX_LOGIN_RESUME_FAILED, payload: { error: error.message } });
      }
    },
  };
}
