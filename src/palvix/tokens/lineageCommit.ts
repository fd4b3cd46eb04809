/*
 * Saves a rotated session together with the linked accounts whose refresh token it has made
 * obsolete. The commit reads the live accounts, works out which of them must move, and stores them
 * all in one account action. Before that, the rotated account may itself switch to a newer token
 * that a linked account already holds. Lineage keys and the successor test decide which token is
 * newer, not the order of arrival.
 */
import { createLogger } from "../../logging/logger.shared.ts";
import {
  buildAccountRefreshLineageKey,
  isWorkspaceNativeRefreshTokenStructurallyUsable,
  isWorkspaceRefreshTokenSuccessor,
} from "../../palvixProtocol/refreshTokens.shared.ts";
import { type Accounts, findAccount } from "../../store/accounts/accountList.shared.ts";
import type { StoredAccount } from "../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNTS_LOADED } from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { commitAccountAction } from "./accountCommit.ts";
import { getRefreshableAccounts } from "./refreshableAccounts.ts";
import { noteRotatedAccessToken } from "./rotatedAccessTokens.ts";

const logger = createLogger("palvix/accountAccessToken");

function isSameLineage(left: string, right: string): boolean {
  return buildAccountRefreshLineageKey(left) === buildAccountRefreshLineageKey(right);
}

/** A replayed refresh returns its original successor, which a linked account may have spent since. */
function adoptProvablyNewerLineageToken(liveAccounts: Accounts, rotated: StoredAccount): StoredAccount {
  const newerTokens = [...new Set(liveAccounts.map((account) => account.refreshToken))].filter(
    (token) =>
      isSameLineage(token, rotated.refreshToken) &&
      isWorkspaceRefreshTokenSuccessor(token, rotated.refreshToken) &&
      isWorkspaceNativeRefreshTokenStructurallyUsable(token, rotated.userHash),
  );
  // The winner must succeed every other candidate. If no candidate does, the rotated account keeps
  // its own token.
  const newest = newerTokens.find((token) =>
    newerTokens.every((other) => other === token || isWorkspaceRefreshTokenSuccessor(token, other)),
  );
  if (!newest) return rotated;
  logger.info("Adopted a linked account’s newer token after a replayed refresh");
  // Only the refresh token is replaced; the access token from the refresh response stays.
  return { ...rotated, refreshToken: newest };
}

/** Returns the rotated account, followed by the linked accounts that must take over its refresh token. */
export function buildRotatedLineageAccounts(
  liveAccounts: Accounts,
  sourceRefreshToken: string,
  rotatedAccount: StoredAccount,
): StoredAccount[] {
  const rotated = adoptProvablyNewerLineageToken(liveAccounts, rotatedAccount);
  const { refreshToken } = rotated;
  // Without a source token there is no lineage to compare, so no linked account is moved.
  if (!sourceRefreshToken || !refreshToken) return [rotated];
  // With source rotation 1 and new rotation 2, a linked account at 0 or 1 moves to 2. If it is at
  // 4, the rotated account has adopted 4 above, so the tokens are equal and the linked account is
  // left alone.
  const isSpent = (token: string) =>
    token !== refreshToken &&
    (token === sourceRefreshToken ||
      (isSameLineage(token, sourceRefreshToken) && isWorkspaceRefreshTokenSuccessor(refreshToken, token)));
  const linked = liveAccounts.filter(
    (account) => account.userHash !== rotated.userHash && isSpent(account.refreshToken),
  );
  return [rotated, ...linked.map((account) => ({ ...account, refreshToken }))];
}

/** Moves the whole lineage to the account's new refresh token. Throws, changing nothing, if saving fails. */
export function commitRotatedAccountLineage(account: StoredAccount): void {
  const liveAccounts = getRefreshableAccounts(getState().palvix);
  // Must be read before the commit, while the store still holds the spent token.
  const sourceRefreshToken = findAccount(liveAccounts, account.userHash)?.refreshToken ?? "";
  const accounts = buildRotatedLineageAccounts(liveAccounts, sourceRefreshToken, account);
  commitAccountAction({ type: PALVIX_ACCOUNTS_LOADED, payload: { accounts } });
  // Noted after the commit, so a token that could not be saved is not recorded as rotated.
  if (account.accessToken) noteRotatedAccessToken(account.userHash, account.accessToken);
}
