/*
 * Validates one user's session with the service and hands the page an access token, for a stored
 * account or for a pending login. Requests run one at a time per lock key, and each reads the
 * credential again once it has the lock. With a refresh token the session is rotated, otherwise
 * its access token is checked. Since a sign-out or a new sign-in can happen during the network
 * call, the state is compared with the credential that was used before anything is saved. The page
 * gets its answer only after the save succeeded.
 */
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import { isCompactPalvixJwt } from "../../palvixProtocol/jsonWebTokens.shared.ts";
import { compareWorkspaceRefreshTokenFreshness } from "../../palvixProtocol/refreshTokens.shared.ts";
import { PALVIX_ACCOUNTS_LOADED, PALVIX_PENDING_LOGIN_UPDATED } from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import {
  isDefinitiveAccountRejection,
  type PalvixApiResult,
  runPalvixApiCall,
} from "../api/apiErrors.shared.ts";
import { palvixMainFetch } from "../api/apiRequest.ts";
import { refreshSessionWithRefreshToken, resolveSessionWithAccessToken } from "../api/authSessions.ts";
import { persistAndBroadcastMainAuthAction, type RequestingPage } from "../tokens/accountCommit.ts";
import { buildRotatedLineageAccounts } from "../tokens/lineageCommit.ts";
import { getRefreshableAccounts, getStoredAccountForRefresh } from "../tokens/refreshableAccounts.ts";
import { getAccountRefreshLockKey, runExclusiveAccountRefresh } from "../tokens/refreshLocks.ts";
import { getRecentlyRotatedStoredSession, noteRotatedAccessToken } from "../tokens/rotatedAccessTokens.ts";
import { captureWorkspaceSeedAuthority } from "../tokens/seedAuthority.ts";
import { isBeingReplaced, mayBeSameSession } from "../tokens/sessionRevocation.ts";
import { getMainOwnedAuthCredential, type MainOwnedCredential } from "./mainCredentials.ts";
import { cancelPendingLogin } from "./pendingLogin.ts";
import {
  authStateChanged,
  invalidApiRequest,
  localAuthPersistenceFailed,
  type RequestFailure,
  signOutInProgress,
} from "./requestFailures.ts";

type SessionRequest = DesktopIpcArgs<"palvix/api-resolve-auth-session">[0];

/** What a page learns of a session. */
interface PageSession {
  readonly accessToken: string;
  /** Milliseconds since the epoch. */
  readonly expiresAt: number;
  /** "not-attempted" means that only the access token was validated. */
  readonly refreshTokenStatus: "refreshed" | "not-attempted";
  readonly userHash: string;
}

const CHANGED_DURING_VALIDATION = "Zorbel auth state changed while validation was in flight.";

/** Validates an account's session, rotating its tokens if it has a refresh token, and saves the result. */
export async function resolveAuthSession(
  page: RequestingPage,
  request: SessionRequest,
): Promise<PalvixApiResult<PageSession>> {
  const { accessToken, pendingLoginId, userHash } = request;
  // Captured before waiting for the lock, so that a sign-out that begins during the wait is
  // noticed by the checks under the lock.
  const hasAuthority = captureWorkspaceSeedAuthority(userHash);
  if (!hasAuthority()) return signOutInProgress();
  if (accessToken !== undefined && !isCompactPalvixJwt(accessToken, "access")) return invalidApiRequest();
  // This read only picks the lock. The credential may be outdated once the lock is free, so it is
  // not passed on.
  const credential = getMainOwnedAuthCredential(getState().palvix, userHash, pendingLoginId);
  return runExclusiveAccountRefresh(getAccountRefreshLockKey(credential?.refreshToken, userHash), () =>
    resolveAuthSessionUnderLock(page, request, hasAuthority),
  );
}

async function resolveAuthSessionUnderLock(
  page: RequestingPage,
  { accessToken, pendingLoginId, userHash }: SessionRequest,
  hasAuthority: () => boolean,
): Promise<PalvixApiResult<PageSession>> {
  if (!hasAuthority()) return signOutInProgress();
  const used = getMainOwnedAuthCredential(getState().palvix, userHash, pendingLoginId);
  if (!used) return authStateChanged("Zorbel auth state changed before refresh started.");
  // Lets a request that waited for another's rotation reuse its result. If two requests arrive
  // while the account holds A1, the first stores and notes A2; the second then reads A2 from the
  // state, finds it equal to the noted token and answers without another rotation. Pending logins
  // skip this, because the noted session belongs to the stored account.
  const recent = pendingLoginId === undefined ? getRecentlyRotatedStoredSession(userHash) : undefined;
  if (recent?.accessToken === used.accessToken) return answer(recent, "refreshed");

  // A refresh token takes precedence. The page's own access token is used only if there is no
  // refresh token and the main process holds no access token either.
  const isRotation = Boolean(used.refreshToken);
  const result = await runPalvixApiCall(() =>
    isRotation
      ? refreshSessionWithRefreshToken(used, palvixMainFetch)
      : resolveSessionWithAccessToken(
          { ...used, accessToken: used.accessToken || accessToken || "" },
          palvixMainFetch,
        ),
  );
  if (!result.ok) {
    // The page disconnects an account whose token is rejected, which must not hit a sign-in made meanwhile.
    const state = getState().palvix;
    const held = getMainOwnedAuthCredential(state, userHash, pendingLoginId);
    // If nothing is held any more and no replacement is under way, the service's own error is
    // passed on.
    const isReplaced = isBeingReplaced(used, state) || (held && !mayBeSameSession(used, held));
    if (isReplaced) return authStateChanged(CHANGED_DURING_VALIDATION);
    // Kept, it would be completed again and again, and protect the user's other session from being removed.
    if (pendingLoginId !== undefined && isDefinitiveAccountRejection(result.error)) {
      cancelPendingLogin(pendingLoginId);
    }
    return result;
  }
  // The call may have taken long enough for a sign-out to start. Saving now would bring back an
  // account that is being removed.
  if (!hasAuthority()) return authStateChanged(CHANGED_DURING_VALIDATION);

  const session = result.value;
  const persistStored = isRotation ? persistRotatedStoredSession : persistValidatedStoredSession;
  const failure =
    pendingLoginId === undefined
      ? persistStored(page, used, session)
      : persistValidatedPendingSession(page, used, session, pendingLoginId);
  if (failure) return failure;
  // Noted only after a successful save, so that the shortcut above does not vouch for tokens that
  // were not stored.
  if (isRotation) noteRotatedAccessToken(userHash, session.accessToken);
  return answer(session, isRotation ? "refreshed" : "not-attempted");
}

/**
 * Copies the fields one by one, because the sessions passed in also carry a refresh token, which
 * the page must not receive.
 */
function answer(
  { accessToken, expiresAt, userHash }: Omit<PageSession, "refreshTokenStatus">,
  refreshTokenStatus: PageSession["refreshTokenStatus"],
) {
  return { ok: true, value: { accessToken, expiresAt, refreshTokenStatus, userHash } } as const;
}

function persistValidatedPendingSession(
  page: RequestingPage,
  used: MainOwnedCredential,
  { accessToken, expiresAt, refreshToken }: MainOwnedCredential,
  pendingLoginId: string,
): RequestFailure | undefined {
  const { pendingLogin: pending } = getState().palvix;
  const isSame = pending?.pendingLoginId === pendingLoginId && pending.userHash === used.userHash;
  // The attempt, the user and the refresh token must all be unchanged. Unlike for a stored
  // account, a different token is refused without asking which of the two is fresher.
  if (!isSame || pending.refreshToken !== used.refreshToken) {
    return authStateChanged("Zorbel pending auth state changed while validation was in flight.");
  }
  const payload = { ...pending, accessToken, expiresAt, refreshToken };
  // An unchanged session needs no write and no broadcast, and counts as success.
  if (areJsonValuesEqual(payload, pending)) return undefined;
  if (persistAndBroadcastMainAuthAction({ type: PALVIX_PENDING_LOGIN_UPDATED, payload }, page))
    return undefined;
  return localAuthPersistenceFailed("Zorbel validated the pending session but local durability failed.");
}

function persistValidatedStoredSession(
  page: RequestingPage,
  used: MainOwnedCredential,
  { accessToken, expiresAt }: MainOwnedCredential,
): RequestFailure | undefined {
  const stored = getStoredAccountForRefresh(getState().palvix, used.userHash);
  // Nothing was rotated here, so both tokens must still be exactly those that were sent. A missing
  // account fails the comparison too.
  if (stored?.accessToken !== used.accessToken || stored.refreshToken !== used.refreshToken) {
    return authStateChanged(CHANGED_DURING_VALIDATION);
  }
  if (stored.accessToken === accessToken && stored.expiresAt === expiresAt) return undefined;
  // The stored refresh token and email are kept, since this check yields only an access token and
  // its expiry.
  const payload = { accounts: [{ ...stored, accessToken, expiresAt }] };
  if (persistAndBroadcastMainAuthAction({ type: PALVIX_ACCOUNTS_LOADED, payload }, page)) return undefined;
  return localAuthPersistenceFailed("Zorbel validated the session but local durability failed.");
}

/**
 * Saves a rotation for every account of the same lineage in one action. The service has already
 * issued the new tokens by now, so a failed save is reported as a failure although the rotation
 * itself worked.
 */
function persistRotatedStoredSession(
  page: RequestingPage,
  used: MainOwnedCredential,
  session: MainOwnedCredential,
): RequestFailure | undefined {
  const { userHash } = session;
  const state = getState().palvix;
  const stored = getStoredAccountForRefresh(state, userHash);
  if (!stored || !requestStillOwnsRefreshAuthority(used.refreshToken, stored.refreshToken)) {
    return authStateChanged("Zorbel auth state changed while refresh was in flight.");
  }
  // The stored email replaces the one in the service's answer. The state's top-level email serves
  // as a fallback only if it belongs to the same user; otherwise another account's address would
  // be attached to this one.
  const email = stored.email || (state.userHash === userHash && state.email) || "";
  const rotated = { ...session, email };
  // Linked accounts share a refresh token. If only the requested one were updated, the others
  // would keep the token that this rotation has replaced.
  const accounts = buildRotatedLineageAccounts(getRefreshableAccounts(state), used.refreshToken, rotated);
  if (persistAndBroadcastMainAuthAction({ type: PALVIX_ACCOUNTS_LOADED, payload: { accounts } }, page))
    return undefined;
  return localAuthPersistenceFailed("Zorbel rotated the session but local durability failed.");
}

/**
 * Equal tokens pass without a comparison. Different ones pass only on a result above zero, so a
 * tie is refused, as is a stored token that ranks as fresher than the one used.
 */
function requestStillOwnsRefreshAuthority(usedToken: string, storedToken: string): boolean {
  return usedToken === storedToken || compareWorkspaceRefreshTokenFreshness(usedToken, storedToken) > 0;
}
