/*
 * Refreshes the stored accounts at startup. Accounts are grouped by token lineage: lineages run in
 * parallel, the members of one strictly in turn, each under the refresh lock. Since the user may
 * sign in or out meanwhile, tokens are read from the store again at each step, and the authorities
 * captured at the start tell whether an account is still the same one. A definitive rejection
 * disconnects the lineage, while other failures leave its accounts in the result.
 */
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  buildAccountRefreshLineageKey,
  isWorkspaceNativeRefreshTokenStructurallyUsable,
} from "../../../palvixProtocol/refreshTokens.shared.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNT_DISCONNECTED } from "../../../store/actions.shared.ts";
import { getState } from "../../../store/store.shared.ts";
import { isDefinitiveRefreshRejection } from "../../api/apiErrors.shared.ts";
import { palvixMainFetch } from "../../api/apiRequest.ts";
import { refreshSessionWithRefreshToken } from "../../api/authSessions.ts";
import { commitAccountAction } from "../../tokens/accountCommit.ts";
import { commitRotatedAccountLineage } from "../../tokens/lineageCommit.ts";
import { getStoredAccountForRefresh } from "../../tokens/refreshableAccounts.ts";
import { getAccountRefreshLockKey, runExclusiveAccountRefresh } from "../../tokens/refreshLocks.ts";
import { isBeingReplaced } from "../../tokens/sessionRevocation.ts";
import { captureAuthorities } from "../mainCredentials.ts";

const logger = createLogger("palvix/seedOnStartup");

interface StartupRefreshContext {
  /**
   * Compares with the moment the refresh began, so it turns false for an account whose sign-in has
   * changed since.
   */
  ownsAuthAuthority(userHash: string): boolean;
  readonly disconnectedUserHashes: Set<string>;
}

/**
 * Rotates the tokens of every account, and disconnects those that the service has ended. Returns the
 * accounts that remain, including those that could not be refreshed right now.
 */
export async function refreshPersistedAccountsBeforeWorkspaceHydration(
  accounts: readonly StoredAccount[],
): Promise<StoredAccount[]> {
  const context: StartupRefreshContext = {
    ownsAuthAuthority: captureAuthorities(accounts),
    disconnectedUserHashes: new Set(),
  };
  const refreshable = accounts.filter(hasRefreshableToken);
  // If A and B share a lineage and C has its own, B waits for A while C runs beside them.
  const lineages = Map.groupBy(refreshable, ({ refreshToken }) =>
    buildAccountRefreshLineageKey(refreshToken),
  );
  await Promise.all(
    [...lineages.values()].map((members) =>
      refreshLineage(members, context).catch((error) =>
        logger.warn("A credential lineage failed to refresh", { message: getErrorMessage(error) }),
      ),
    ),
  );
  // Read from the store at the end, so a rotated account is returned with its new tokens and one
  // that failed with those it had.
  return refreshable
    .filter(
      ({ userHash }) => context.ownsAuthAuthority(userHash) && !context.disconnectedUserHashes.has(userHash),
    )
    .map(readLiveAccount);
}

function hasRefreshableToken({ refreshToken, userHash }: StoredAccount): boolean {
  return isWorkspaceNativeRefreshTokenStructurallyUsable(refreshToken, userHash);
}

function readLiveAccount(account: StoredAccount): StoredAccount {
  return getStoredAccountForRefresh(getState().palvix, account.userHash) ?? account;
}

/** Members share one refresh token, so each must wait for the previous member's successor. */
async function refreshLineage(
  members: readonly StoredAccount[],
  context: StartupRefreshContext,
): Promise<void> {
  for (const member of members) {
    // The previous member's commit may have replaced this token. The copy in `members` would then
    // be spent, and sending it would be a replay.
    const account = readLiveAccount(member);
    // Skips only this member; the others may still be refreshed.
    if (!context.ownsAuthAuthority(account.userHash) || !hasRefreshableToken(account)) continue;
    try {
      await runExclusiveAccountRefresh(getAccountRefreshLockKey(account.refreshToken, account.userHash), () =>
        rotateStartupAccountUnderLock(account, context),
      );
    } catch (error) {
      logger.warn("Failed to refresh an account for hydration", { message: getErrorMessage(error) });
      // A network failure proves nothing about the session, so only a definitive rejection may
      // remove accounts.
      if (context.ownsAuthAuthority(account.userHash) && isDefinitiveRefreshRejection(error)) {
        disconnectDeadLineage(members, context);
      }
      // The remaining members depend on the successor token that this refresh did not deliver, so
      // they are not tried.
      return;
    }
  }
}

async function rotateStartupAccountUnderLock(
  source: StoredAccount,
  context: StartupRefreshContext,
): Promise<void> {
  const assertUnchanged = () => {
    if (
      context.ownsAuthAuthority(source.userHash) &&
      readLiveAccount(source).refreshToken === source.refreshToken
    )
      return;
    throw new Error("Zorbel auth changed during startup refresh");
  };
  // Waiting for the lock may have taken a while, and another refresh may have used the token by
  // then.
  assertUnchanged();
  const rotated = await refreshSessionWithRefreshToken(source, palvixMainFetch);
  // Checked again because a sign-out or new sign-in may have happened during the request. Throwing
  // here keeps the answer from overwriting it.
  assertUnchanged();
  commitRotatedAccountLineage(rotated);
}

function disconnectDeadLineage(members: readonly StoredAccount[], context: StartupRefreshContext): void {
  for (const member of members) {
    const { userHash, refreshToken } = readLiveAccount(member);
    // The shell may be running by now, and the user may have signed this account in again.
    const isSameLineage =
      buildAccountRefreshLineageKey(refreshToken) === buildAccountRefreshLineageKey(member.refreshToken);
    if (!isSameLineage || !context.ownsAuthAuthority(userHash)) continue;
    // Disconnecting an account whose user is signing in again would drop that pending login too.
    if (isBeingReplaced(member, getState().palvix)) continue;
    // Recorded before the commit, so the result leaves the account out even if the commit throws.
    context.disconnectedUserHashes.add(userHash);
    commitAccountAction({ type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash, partitions: [] } });
  }
}
