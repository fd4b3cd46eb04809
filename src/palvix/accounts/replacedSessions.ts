import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { decodeWorkspaceRefreshTokenMetadata } from "../../palvixProtocol/refreshTokens.shared.ts";
import { getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import { findAccount } from "../../store/accounts/accountList.shared.ts";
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

/** Adds the linked accounts to the pending sign-in, for which the page may not have asked yet. */
export function withLinkedAccounts(state: PalvixState): PalvixState {
  const { pendingLogin } = state;
  if (!pendingLogin) return state;
  const { accounts = [] } = pendingLogin;
  const unlisted = readLinkedAccounts(pendingLogin).filter(
    ({ userHash }) => !findAccount(accounts, userHash),
  );
  return { ...state, pendingLogin: { ...pendingLogin, accounts: [...accounts, ...unlisted] } };
}

/**
 * Revokes the sessions whose tokens a sign-in overwrites, which no later sign-out could end. Call this in the
 * transaction that saves the sign-in. Saved later, the revocation could be lost in a crash; saved earlier, it
 * would make the next start sign out an account that is still in use.
 */
export function revokeReplacedSessions(before: PalvixState, after: PalvixState): void {
  const replaced = getCredentialsForRevocation(before).filter(
    (old) => !getCredentialsForRevocation(after, old.userHash).some((held) => mayBeSameSession(old, held)),
  );
  if (replaced.length === 0) return;
  queuePalvixRevocationsDurably(replaced, getZorbelAuthRootDomainForProductRoot(before.rootDomain)).catch(
    (error) => logger.warn("Could not queue the revocation of a replaced session", errorLogFields(error)),
  );
}
