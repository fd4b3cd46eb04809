/*
 * Updates, commits or cancels a sign-in that the browser has answered but that is not an account
 * yet. A call goes through only if its `pendingLoginId` still matches the login in the store, so a
 * late call for an earlier sign-in changes nothing. For updates and commits the refresh token
 * comes from the store, and a request that brings its own is refused. Both read the state again
 * after writing and report success only if the change is visible there.
 */
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { decodeWorkspaceRefreshTokenMetadata } from "../../palvixProtocol/refreshTokens.shared.ts";
import type { PendingLogin } from "../../store/accounts/accounts.shared.ts";
import {
  PALVIX_LOGIN_SUCCEEDED,
  PALVIX_PENDING_LOGIN_CANCELLED,
  PALVIX_PENDING_LOGIN_UPDATED,
} from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { getPartitionsInUse } from "../partitions/storage/activePartitions.ts";
import {
  clearServerPartitions,
  getAccountDisconnectPartitions,
} from "../partitions/storage/clearPartitions.ts";
import {
  commitAccountAction,
  persistAndBroadcastMainAuthAction,
  type RequestingPage,
} from "../tokens/accountCommit.ts";
import { abortAccountWork } from "./accountRemoval.ts";

const logger = createLogger("palvix/ipc");

type PendingLoginRequest = Omit<PendingLogin, "refreshToken" | "accounts">;

/** The channel contracts check the five known fields, but let others through. */
function isValidPendingLoginPayload(request: PendingLoginRequest): boolean {
  // Tests for the key, not its value, so even `refreshToken: undefined` is refused.
  return !("refreshToken" in request);
}

function withRefreshToken(request: PendingLoginRequest, { refreshToken }: PendingLogin): PendingLogin {
  // The fields are picked by name, so other keys that the page sent do not reach the store.
  const { pendingLoginId, accessToken, userHash, email, expiresAt } = request;
  return { pendingLoginId, accessToken, refreshToken, userHash, email, expiresAt };
}

/** Saves what the page has learnt about the sign-in so far. The tokens cannot be changed this way. */
export function updatePendingLoginFromPage(page: RequestingPage, request: PendingLoginRequest): boolean {
  if (!isValidPendingLoginPayload(request)) return false;
  const before = getState().palvix.pendingLogin;
  // With no pending login the left side is undefined, so this also covers a sign-in that was
  // committed or cancelled in the meantime.
  if (before?.pendingLoginId !== request.pendingLoginId) return false;
  // The account and its access token must stay as they are, which leaves `email` and `expiresAt`
  // for the page to fill in.
  if (before.userHash !== request.userHash || before.accessToken !== request.accessToken) return false;

  const payload = withRefreshToken(request, before);
  if (!persistAndBroadcastMainAuthAction({ type: PALVIX_PENDING_LOGIN_UPDATED, payload }, page)) return false;
  const after = getState().palvix.pendingLogin;
  return (
    after?.pendingLoginId === request.pendingLoginId &&
    after.accessToken === request.accessToken &&
    after.refreshToken === before.refreshToken
  );
}

/** Turns the pending login into the active account. */
export function commitPendingLogin(page: RequestingPage, request: PendingLoginRequest): boolean {
  // Named booleans let the log tell which check failed without writing any token. An unresolved
  // email gives `emailResolved: false, payloadIsValid: true`.
  const validity = {
    emailResolved: request.email !== null,
    payloadIsValid: isValidPendingLoginPayload(request),
  };
  if (!passes(validity, "Rejected invalid pending-login commit")) return false;
  const { pendingLogin } = getState().palvix;
  if (pendingLogin?.pendingLoginId !== request.pendingLoginId) {
    logger.warn("Rejected stale pending-login commit");
    return false;
  }
  const identity = {
    accessTokenMatched: pendingLogin.accessToken === request.accessToken,
    userHashMatched: pendingLogin.userHash === request.userHash,
  };
  if (!passes(identity, "Rejected mismatched pending-login commit")) return false;

  try {
    // Signals failure by throwing, unlike the persist call used for updates, so the error is
    // turned into `false` here.
    commitAccountAction(
      { type: PALVIX_LOGIN_SUCCEEDED, payload: withRefreshToken(request, pendingLogin) },
      page,
    );
  } catch (error) {
    logger.error("Pending-login commit failed", errorLogFields(error));
    return false;
  }
  const after = getState().palvix;
  // `pendingLogin` still refers to the record read before the commit, so its refresh token can be
  // compared with the one now in use.
  const outcome = {
    pendingCleared: after.pendingLogin === null,
    refreshTokenMatched: after.refreshToken === pendingLogin.refreshToken,
    userHashMatched: after.userHash === request.userHash,
  };
  if (!passes(outcome, "Pending-login commit did not apply")) return false;
  logger.info("Pending login committed");
  return true;
}

/** Drops a sign-in that the user cancels after the browser has answered. Returns false if it has been committed. */
export function cancelPendingLogin(pendingLoginId: string): boolean {
  const { pendingLogin } = getState().palvix;
  if (pendingLogin?.pendingLoginId !== pendingLoginId) return false;
  // The page may not have asked for the linked accounts yet.
  const linked = decodeWorkspaceRefreshTokenMetadata(pendingLogin.refreshToken).userHashes;
  const signingIn = [pendingLogin, ...(pendingLogin.accounts ?? [])].map(({ userHash }) => userHash);
  // The set removes duplicates: a pending login for A with accounts A and B, whose token names A
  // and C, gives A, B and C.
  const userHashes = [...new Set([...signingIn, ...linked])];
  for (const userHash of userHashes) abortAccountWork(userHash);
  // Not caught here: if this throws, the caller gets the error and no partition is cleared.
  commitAccountAction({ type: PALVIX_PENDING_LOGIN_CANCELLED });
  logger.info("Pending login cancelled");

  // Workspaces are seeded before they are added, so these partitions may belong to none.
  const inUse = new Set(getPartitionsInUse());
  const seeded = userHashes.flatMap((userHash) => getAccountDisconnectPartitions({ userHash }));
  // Runs on after the return. The login is already gone from the store, so a failed clearing is
  // only logged and the result stays true.
  clearServerPartitions(seeded.filter((partition) => !inUse.has(partition))).catch((error) =>
    logger.warn("Could not clear the partitions of a cancelled sign-in", errorLogFields(error)),
  );
  return true;
}

/** True if every check holds. Otherwise logs the warning with the checks. */
function passes(checks: Record<string, boolean>, warning: string): boolean {
  const didPass = Object.values(checks).every(Boolean);
  if (!didPass) logger.warn(warning, checks);
  return didPass;
}
