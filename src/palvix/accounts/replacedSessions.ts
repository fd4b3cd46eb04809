import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { decodeWorkspaceRefreshTokenMetadata } from "../../palvixProtocol/refreshTokens.shared.ts";
import { getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import { isSignedInOrSigningIn } from "../../store/accounts/accountList.shared.ts";
import type { PalvixState, StoredAccount } from "../../store/accounts/accounts.shared.ts";
import { queuePalvixRevocationsDurably } from "../tokens/revocationQueue.ts";
import { getCredentialsForRevocation } from "./revocationCredentials.ts";

const logger = createLogger("palvix/ipc");

type Session = Pick<StoredAccount, "userHash" | "refreshToken">;

function getLineageRoots({ refreshToken }: Session): Set<string> {
  const { identities } = decodeWorkspaceRefreshTokenMetadata(refreshToken);
  return new Set(identities.map(({ lineageRootJti }) => lineageRootJti));
}

/** False only if the refresh tokens prove that the two come from different sign-ins. */
export function mayBeSameSession(left: Session, right: Session): boolean {
  const [leftRoots, rightRoots] = [getLineageRoots(left), getLineageRoots(right)];
  return leftRoots.size === 0 || rightRoots.size === 0 || !leftRoots.isDisjointFrom(rightRoots);
}

/** True if the account's user is signing in again. Removing the account would drop that pending login as well. */
export function isBeingReplaced(account: Session, { pendingLogin }: PalvixState): boolean {
  return pendingLogin?.userHash === account.userHash && !mayBeSameSession(account, pendingLogin);
}

/** Reads from a session's refresh token which other accounts it is for. Each of them has to be revoked by itself. */
export function readLinkedAccounts({ userHash, refreshToken }: Session): StoredAccount[] {
  return decodeWorkspaceRefreshTokenMetadata(refreshToken)
    .userHashes.filter((linked) => linked !== userHash)
    .map((linked) => ({ userHash: linked, refreshToken, accessToken: "", email: "", expiresAt: 0 }));
}

/**
 * Returns the sessions that the accounts use, and those that their tokens have for linked accounts. A linked account
 * that is not signed in has left the session, unless the page has not asked yet who is linked to a pending login.
 */
function listSessions(state: PalvixState): StoredAccount[] {
  const used = getCredentialsForRevocation(state);
  const linked = used
    .flatMap(readLinkedAccounts)
    .filter(({ userHash }) => isSignedInOrSigningIn(state, userHash));
  return [...used, ...linked, ...(state.pendingLogin ? readLinkedAccounts(state.pendingLogin) : [])];
}

/**
 * Revokes the sessions whose tokens a sign-in overwrites, which no later sign-out could end. Call this in the
 * transaction that saves the sign-in. Saved later, the revocation could be lost in a crash; saved earlier, it
 * would make the next start sign out an account that is still in use.
 *
 * A session that a linked account still uses is left alone until one of its accounts signs out. Nobody has asked for
 * that yet, and it must not depend on the service whether the linked account stays signed in.
 */
export function revokeReplacedSessions(before: PalvixState, after: PalvixState): void {
  const used = getCredentialsForRevocation(after);
  revokeInBackground(
    listSessions(before).filter((old) => !used.some((account) => mayBeSameSession(old, account))),
    before,
  );
}

/**
 * Revokes the sessions that a sign-out leaves behind when linked accounts use different ones: those through which
 * another account would find the signed-out one again, and those that no account uses any more. The sign-out's own
 * sessions are revoked by its caller, who tells the user if that fails. Without a `userHash`, all accounts sign out.
 */
export function revokeSessionsLeftBySignOut(state: PalvixState, userHash?: string): void {
  const isLeaving = (account: StoredAccount) => userHash === undefined || account.userHash === userHash;
  const used = getCredentialsForRevocation(state);
  const left = listSessions(state).filter((session) => {
    const users = used.filter((account) => mayBeSameSession(session, account));
    const isRevokedByCaller = users.some(
      (account) => account.userHash === session.userHash && isLeaving(account),
    );
    return !isRevokedByCaller && (isLeaving(session) || users.every(isLeaving));
  });
  revokeInBackground(left, state);
}

function revokeInBackground(sessions: readonly StoredAccount[], { rootDomain }: PalvixState): void {
  if (sessions.length === 0) return;
  queuePalvixRevocationsDurably(sessions, getZorbelAuthRootDomainForProductRoot(rootDomain)).catch((error) =>
    logger.warn("Could not queue the revocation of unused sessions", errorLogFields(error)),
  );
}
