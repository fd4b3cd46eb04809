import { isValidatedPalvixAccessSession } from "../../palvixProtocol/sessionValidation.shared.ts";
import { findAccount } from "../../store/accounts/accountList.shared.ts";
import type { PalvixState, StoredAccount } from "../../store/accounts/accounts.shared.ts";
import { getServiceTime } from "../api/serviceTime.ts";
import { getStoredAccountForRefresh } from "../tokens/refreshableAccounts.ts";
import { captureWorkspaceSeedAuthority } from "../tokens/seedAuthority.ts";

export type MainOwnedCredential = StoredAccount;

/**
 * Returns the tokens that the main process holds for a user. With a `pendingLoginId` only that pending
 * login qualifies, so a request from an abandoned sign-in never acts on a stored account.
 */
export function getMainOwnedAuthCredential(
  state: PalvixState,
  userHash: string,
  pendingLoginId?: string,
): MainOwnedCredential | undefined {
  if (pendingLoginId === undefined) return getStoredAccountForRefresh(state, userHash);
  const { pendingLogin } = state;
  if (pendingLogin?.pendingLoginId !== pendingLoginId || pendingLogin.userHash !== userHash) return undefined;
  const { accessToken, refreshToken, email, expiresAt } = pendingLogin;
  return { accessToken, refreshToken, userHash, email: email ?? "", expiresAt };
}

/** For requests that name several users: the `pendingLoginId` applies only to the user who is signing in. */
export function getCredentialOfListedUser(
  state: PalvixState,
  userHash: string,
  pendingLoginId: string | undefined,
): MainOwnedCredential | undefined {
  const isSigningIn = state.pendingLogin?.userHash === userHash;
  return getMainOwnedAuthCredential(state, userHash, isSigningIn ? pendingLoginId : undefined);
}

export function hasValidAccessSession({ accessToken, userHash }: MainOwnedCredential): boolean {
  return isValidatedPalvixAccessSession(accessToken, userHash, undefined, { nowMs: getServiceTime() });
}

export function hasRefreshAuthority({ refreshToken, pendingLogin, accounts }: PalvixState): boolean {
  return Boolean(
    refreshToken || pendingLogin?.refreshToken || accounts.some((account) => account.refreshToken),
  );
}

/** Log fields that say how the users of a refused request relate to the known ones, without naming them. */
export function countIdentityMatches(
  state: PalvixState,
  requested: readonly { readonly userHash: string }[],
) {
  const count = (matches: (userHash: string) => unknown) =>
    requested.filter(({ userHash }) => matches(userHash)).length;
  return {
    activeIdentityMatchCount: count((userHash) => userHash === state.userHash),
    pendingIdentityMatchCount: count((userHash) => userHash === state.pendingLogin?.userHash),
    storedIdentityMatchCount: count((userHash) => findAccount(state.accounts, userHash)),
  };
}

/** Captures the authority of each account. The returned check is false for any other user. */
export function captureAuthorities(accounts: readonly StoredAccount[]): (userHash: string) => boolean {
  const checks = new Map(accounts.map(({ userHash }) => [userHash, captureWorkspaceSeedAuthority(userHash)]));
  return (userHash) => checks.get(userHash)?.() ?? false;
}
