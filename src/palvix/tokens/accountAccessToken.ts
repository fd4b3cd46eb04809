/*
 * Hands out access tokens for stored accounts and rotates a session when its token can no longer
 * be used. Callers with the same lock key wait for the refresh in flight and then start over from
 * the store, so they see what it saved. The refresh reads the store both before and after its
 * network request, and commits only if no sign-out or other token change came in between.
 */
import { createLogger } from "../../logging/logger.shared.ts";
import { isWorkspaceNativeRefreshTokenStructurallyUsable } from "../../palvixProtocol/refreshTokens.shared.ts";
import { palvixMainFetch } from "../api/apiRequest.ts";
import { refreshSessionWithRefreshToken } from "../api/authSessions.ts";
import { commitRotatedAccountLineage } from "./lineageCommit.ts";
import { hasUsableAccessToken, readStoredAccount } from "./refreshableAccounts.ts";
import { getAccountRefreshLockKey, runExclusiveAccountRefresh } from "./refreshLocks.ts";
import { captureWorkspaceSeedAuthority } from "./seedAuthority.ts";

const logger = createLogger("palvix/accountAccessToken");

const AUTH_CHANGED = "Zorbel auth changed during token refresh";

const inFlightRefreshes = new Map<string, { readonly userHash: string; readonly token: Promise<string> }>();

/**
 * Returns an access token with some time left, rotating the account's tokens only if necessary. Pass a token
 * that the service has refused as `rejectedToken`. Concurrent callers share one rotation.
 */
export async function getFreshAccountAccessToken(userHash: string, rejectedToken?: string): Promise<string> {
  const lockKey = getAccountRefreshLockKey(readStoredAccount(userHash)?.refreshToken, userHash);
  // No `await` stands between this lookup and the `set` below, so two callers cannot both miss the
  // entry.
  const inFlight = inFlightRefreshes.get(lockKey);
  if (inFlight) {
    // A failure for a linked account says nothing about this one.
    await (inFlight.userHash === userHash ? inFlight.token : inFlight.token.catch(() => {}));
    // Starting over lets a linked account rotate from the token it was just given: if ada spends
    // rotation 0, ben then spends rotation 1 instead of replaying 0.
    return getFreshAccountAccessToken(userHash, rejectedToken);
  }
  const token = runExclusiveAccountRefresh(lockKey, () =>
    refreshAccountAccessToken(userHash, rejectedToken),
  ).finally(() => inFlightRefreshes.delete(lockKey));
  inFlightRefreshes.set(lockKey, { userHash, token });
  return token;
}

async function refreshAccountAccessToken(
  userHash: string,
  rejectedToken: string | undefined,
): Promise<string> {
  const hasAuthority = captureWorkspaceSeedAuthority(userHash);
  if (!hasAuthority()) throw new Error("Zorbel sign-out is in progress");
  const account = readStoredAccount(userHash);
  if (!account) throw new Error("No stored Zorbel account matches this workspace");
  // A rejected token that differs from the stored one has already been replaced, so it forces no
  // rotation.
  if (account.accessToken !== rejectedToken && hasUsableAccessToken(account)) return account.accessToken;
  const spentToken = account.refreshToken;
  if (!isWorkspaceNativeRefreshTokenStructurallyUsable(spentToken, userHash)) {
    throw new Error("Stored Zorbel refresh credential is not usable");
  }

  const rotated = await refreshSessionWithRefreshToken(account, palvixMainFetch);
  if (!hasAuthority()) throw new Error(AUTH_CHANGED);

  const liveAccount = readStoredAccount(userHash);
  // The stored refresh token changed during the request, for example through a new sign-in, so the
  // rotated result is dropped rather than written over it.
  if (liveAccount?.refreshToken !== spentToken) {
    if (!liveAccount || !hasUsableAccessToken(liveAccount)) throw new Error(AUTH_CHANGED);
    logger.debug("Account rotated concurrently; using the live access token");
    return liveAccount.accessToken;
  }
  // This throws if saving fails, so the caller does not get a token whose successor was not
  // stored.
  commitRotatedAccountLineage(rotated);
  return rotated.accessToken;
}
