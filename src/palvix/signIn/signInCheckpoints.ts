import { t } from "../../i18n/translate.shared.ts";
import { omitUndefined } from "../../lang/records.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getRootDomain, getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import type { PersistedPalvixOAuthRequest } from "../../state/credentials/oauthCheckpoints.ts";
import { isCredentialStoreUsable } from "../../state/credentials/protectedValues.ts";
import {
  clearPersistedPalvixOAuthRequest,
  persistPalvixOAuthRequest,
  readPersistedPalvixOAuthRequest,
} from "../../state/credentials/signInRows.ts";

const logger = createLogger("palvix/oauth");

/** Data needed to redeem a sign-in's code, in this process or after a restart. */
export interface SignInCheckpoint
  extends Pick<
    PersistedPalvixOAuthRequest,
    | "appHandler"
    | "codeVerifier"
    | "createdAt"
    | "exchangeNonce"
    | "expiresAt"
    | "provider"
    | "refreshDeliveryVerifier"
    | "rootDomain"
    | "state"
  > {
  callbackCode?: string;
  cancelledAt?: number;
}

/** Saves the checkpoint fields of `request`, and none of its others. Throws if they are not on disk. */
export function writeOAuthCheckpoint(request: SignInCheckpoint): void {
  persistPalvixOAuthRequest(
    omitUndefined({
      appHandler: request.appHandler,
      callbackCode: request.callbackCode,
      cancelledAt: request.cancelledAt,
      codeVerifier: request.codeVerifier,
      createdAt: request.createdAt,
      exchangeNonce: request.exchangeNonce,
      expiresAt: request.expiresAt,
      provider: request.provider,
      refreshDeliveryVerifier: request.refreshDeliveryVerifier,
      rootDomain: request.rootDomain,
      state: request.state,
      version: 2,
    }),
  );
}

/** A failure is only logged, because the checkpoint expires by itself. */
export function clearOAuthCheckpointBestEffort(
  state: string,
  failure = "Failed to clear completed checkpoint",
): void {
  try {
    clearPersistedPalvixOAuthRequest(state);
  } catch (error) {
    logger.error(failure, error);
  }
}

/** Returns the checkpoint of `state`. One that has expired or is for another environment is removed. */
export function readResumableOAuthCheckpoint(state: string): SignInCheckpoint | undefined {
  let checkpoint: PersistedPalvixOAuthRequest | null;
  try {
    checkpoint = readPersistedPalvixOAuthRequest(state);
  } catch (error) {
    logger.error("Failed to restore pending checkpoint", error);
    return undefined;
  }
  if (!checkpoint) return undefined;
  if (checkpoint.rootDomain !== getZorbelAuthRootDomainForProductRoot(getRootDomain())) {
    clearOAuthCheckpointBestEffort(state, "Failed to clear cross-environment checkpoint");
    return undefined;
  }
  if (checkpoint.expiresAt <= Date.now()) {
    clearOAuthCheckpointBestEffort(state, "Failed to clear stale checkpoint");
    return undefined;
  }
  return checkpoint;
}

/** Returns the error that the user sees when a sign-in cannot be saved, with advice that fits the cause. */
export function createSignInSaveError(): Error {
  return new Error(
    t(isCredentialStoreUsable() ? "login.error.saveFailed" : "login.error.credentialStoreUnavailable"),
  );
}
