/*
 * Finds the accounts whose tokens can be refreshed and judges whether an access token can still be
 * used. Sessions come from three places in the state: the account list, the top-level session
 * fields and the linked accounts of a pending sign-in. A lookup by user hash tries them in that
 * order, so a staged copy never replaces a stored account.
 */
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { decodeJwtExpiryMs } from "../../palvixProtocol/jsonWebTokens.shared.ts";
import { isValidatedPalvixAccessSession } from "../../palvixProtocol/sessionValidation.shared.ts";
import { type Accounts, findAccount } from "../../store/accounts/accountList.shared.ts";
import type { PalvixState, StoredAccount } from "../../store/accounts/accounts.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { getServiceTime } from "../api/serviceTime.ts";

const MIN_REMAINING_ACCESS_TOKEN_MS = 2 * MS_PER_MINUTE;

/** Returns the linked accounts of a pending sign-in that are not signed in yet. */
function getStagedLinkedAccounts({ pendingLogin, userHash, accounts }: PalvixState): Accounts {
  return (pendingLogin?.accounts ?? []).filter(
    (staged) =>
      staged.userHash !== pendingLogin?.userHash &&
      staged.userHash !== userHash &&
      !findAccount(accounts, staged.userHash),
  );
}

export function getRefreshableAccounts(state: PalvixState): Accounts {
  return [...state.accounts, ...getStagedLinkedAccounts(state)];
}

export function getStoredAccountForRefresh(state: PalvixState, userHash: string): StoredAccount | undefined {
  const stored = findAccount(state.accounts, userHash);
  if (stored) return stored;
  // The top-level session counts only if it belongs to this user and holds at least one token.
  // Staged accounts leave out the top-level user, so without tokens that user is not found there
  // either.
  if (state.userHash !== userHash || !(state.accessToken || state.refreshToken)) {
    return findAccount(getStagedLinkedAccounts(state), userHash);
  }
  // Missing fields become empty strings and 0. An expiry of 0 reads as long past, unless the
  // access token carries its own.
  return {
    accessToken: state.accessToken ?? "",
    refreshToken: state.refreshToken ?? "",
    userHash,
    email: state.email ?? "",
    expiresAt: state.expiresAt ?? 0,
  };
}

export function readStoredAccount(userHash: string): StoredAccount | undefined {
  return getStoredAccountForRefresh(getState().palvix, userHash);
}

/**
 * The expiry inside the token wins over the stored one, which is only the fallback for a token
 * without a readable expiry.
 */
export function getAccessTokenExpiry({ accessToken, expiresAt }: StoredAccount): number {
  return decodeJwtExpiryMs(accessToken) ?? expiresAt;
}

/** True if the access token belongs to the account and will not expire during a request. */
export function hasUsableAccessToken(account: StoredAccount): boolean {
  // One reading serves both checks. Exactly two minutes left is already too little, since the
  // comparison is strict.
  const nowMs = getServiceTime();
  return (
    isValidatedPalvixAccessSession(account.accessToken, account.userHash, undefined, { nowMs }) &&
    getAccessTokenExpiry(account) - nowMs > MIN_REMAINING_ACCESS_TOKEN_MS
  );
}
