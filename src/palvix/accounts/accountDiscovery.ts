import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { findAccount } from "../../store/accounts/accountList.shared.ts";
import type { PalvixState, StoredAccount } from "../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNTS_LOADED } from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { runPalvixApiCall } from "../api/apiErrors.shared.ts";
import { palvixMainFetch } from "../api/apiRequest.ts";
import { getAccountsDirect } from "../api/authSessions.ts";
import { persistAndBroadcastMainAuthAction, type RequestingPage } from "../tokens/accountCommit.ts";
import { getRefreshableAccounts, getStoredAccountForRefresh } from "../tokens/refreshableAccounts.ts";
import { captureWorkspaceSeedAuthority } from "../tokens/seedAuthority.ts";
import { readQueuedSignOuts } from "../tokens/sessionRevocation.ts";
import {
  captureAuthorities,
  getMainOwnedAuthCredential,
  type MainOwnedCredential,
} from "./mainCredentials.ts";
import {
  authStateChanged,
  invalidApiRequest,
  localAuthPersistenceFailed,
  signOutInProgress,
} from "./requestFailures.ts";

type AccountsRequest = DesktopIpcArgs<"palvix/api-get-accounts">[0];

/** Asks the service for the accounts that are linked to a signed-in one, and saves them. */
export async function discoverLinkedAccounts(
  page: RequestingPage,
  { userHash, pendingLoginId }: AccountsRequest,
) {
  const hasAuthority = captureWorkspaceSeedAuthority(userHash);
  if (!hasAuthority()) return signOutInProgress();
  const before = getState().palvix;
  const used = getMainOwnedAuthCredential(before, userHash, pendingLoginId);
  if (!used?.accessToken) return invalidApiRequest();
  const knownBefore = getRefreshableAccounts(before);
  const isStillSignedIn = captureAuthorities(knownBefore);

  const result = await runPalvixApiCall(() => getAccountsDirect(used.accessToken, userHash, palvixMainFetch));
  if (!result.ok) return result;
  const state = getState().palvix;
  const live = getMainOwnedAuthCredential(state, userHash, pendingLoginId);
  // The refresh token may differ, since a linked account's rotation replaces it for the whole lineage.
  if (!hasAuthority() || live?.accessToken !== used.accessToken) {
    return authStateChanged("Zorbel auth state changed while account discovery was in flight.");
  }

  // The service lists a linked account until its revocation arrives. Saving it would undo the sign-out.
  const isRevocationQueued = readQueuedSignOuts();
  const isSignedOut = (linked: string) =>
    findAccount(knownBefore, linked)
      ? !isStillSignedIn(linked)
      : linked !== userHash && isRevocationQueued({ userHash: linked, refreshToken: used.refreshToken });
  const found = result.value.data.accounts.filter((account) => !isSignedOut(account.user_hash));

  const accounts = found.map((account) => buildLinkedAccount(state, live, account.user_hash, account.email));
  const payload = { accounts, ...(pendingLoginId !== undefined && { pendingLoginId }) };
  if (
    accounts.length > 0 &&
    !persistAndBroadcastMainAuthAction({ type: PALVIX_ACCOUNTS_LOADED, payload }, page)
  ) {
    return localAuthPersistenceFailed("Zorbel loaded the linked accounts but local durability failed.");
  }
  return { ok: true, value: { success: true, data: { accounts: found } } } as const;
}

/**
 * A newly found account shares the refresh token of the account that found it. Both tokens come from one
 * session: a user who signs in again is stored with another one, and revoking that must not end the new one.
 */
function buildLinkedAccount(
  state: PalvixState,
  finder: MainOwnedCredential,
  userHash: string,
  email: string,
): StoredAccount {
  const stored = getStoredAccountForRefresh(state, userHash);
  const session = userHash === finder.userHash ? finder : stored;
  return {
    accessToken: session?.accessToken ?? "",
    refreshToken: session?.refreshToken || finder.refreshToken,
    userHash,
    email: email || stored?.email || "",
    expiresAt: session?.expiresAt ?? 0,
  };
}
