/*
 * Computes the account state that follows a sign-in step, a sign-out, a disconnect or a load of
 * accounts. A pending sign-in holds its own refresh token and can stage further accounts, which
 * join the known ones when the login with its `pendingLoginId` succeeds. Results that carry a
 * different id are ignored. The session fields mirror the current account, so a change to the
 * account list has to update them in the same step.
 */
import { compareWorkspaceRefreshTokenFreshness } from "../../palvixProtocol/refreshTokens.shared.ts";
import type { ActionPayloads } from "../actionPayloads.shared.ts";
import {
  type Accounts,
  findAccount,
  getKnownAccounts,
  type LoadedAccount,
  rotateRefreshToken,
  upsertAccount,
  upsertLoadedAccounts,
  withoutAccount,
} from "./accountList.shared.ts";
import type { PalvixState, PendingLogin, StoredAccount } from "./accounts.shared.ts";
import { chooseCurrentAccount, toCurrentSession } from "./storedAccounts.shared.ts";

export function startPendingLogin(
  state: PalvixState,
  started: ActionPayloads["palvix/pending-login-started"],
): PalvixState {
  // Replaces an earlier pending sign-in together with its staged accounts, so late results for the
  // old id no longer match.
  return { ...state, pendingLogin: { ...started, refreshToken: started.refreshToken ?? "" } };
}

export function updatePendingLogin(state: PalvixState, update: PendingLogin): PalvixState {
  const { pendingLogin } = state;
  // Also covers the case without a pending sign-in, where the left side is undefined.
  if (pendingLogin?.pendingLoginId !== update.pendingLoginId) return state;
  const from = pendingLogin.refreshToken ?? "";
  const to = update.refreshToken ?? from;
  // An update without a token keeps the old one, so `from` and `to` are equal and nothing rotates.
  // Going from an empty token to "r2" is no rotation either: there is no old token by which to
  // find accounts, and only the pending sign-in stores "r2".
  const isRotated = from !== "" && to !== "" && from !== to;
  const refreshed = { ...update, email: update.email ?? "" };
  const rotate = (accounts: Accounts) => rotateRefreshToken(accounts, { from, to, refreshed });

  // The staged accounts come from the state, not from the update, so an update that carries none
  // does not lose them.
  const staged = isRotated && pendingLogin.accounts ? rotate(pendingLogin.accounts) : pendingLogin.accounts;
  const next = {
    ...state,
    pendingLogin: { ...update, refreshToken: to, ...(staged && { accounts: staged }) },
  };
  // Known accounts can share the pending sign-in's token, so a rotation has to reach them and the
  // session fields too.
  return isRotated ? withAccounts(next, rotate(getKnownAccounts(state))) : next;
}

/** Sets `accounts` and copies the current account's tokens to the session fields. */
function withAccounts(state: PalvixState, accounts: Accounts): PalvixState {
  const current = findAccount(accounts, state.userHash);
  // Without a current account in the list, the session fields stay as they are.
  if (!current) return { ...state, accounts };
  const { accessToken, refreshToken, expiresAt } = toCurrentSession(current);
  return { ...state, accounts, accessToken, refreshToken, expiresAt };
}

export function applyLoginSucceeded(
  state: PalvixState,
  payload: ActionPayloads["palvix/login-succeeded"],
): PalvixState {
  const { accessToken, userHash, email, expiresAt, pendingLoginId } = payload;
  // A login without an id skips this check, because it does not complete a pending sign-in.
  if (pendingLoginId && pendingLoginId !== state.pendingLogin?.pendingLoginId) return state;
  const known = getKnownAccounts(state);
  const pendingLogin = state.pendingLogin?.userHash === userHash ? state.pendingLogin : undefined;
  // A login with an id ignores the payload's refresh token and starts with the pending one, which
  // rotations may have advanced. The pending token counts only if it belongs to the same user.
  // `??` passes over null and undefined, so an empty string ends the search.
  const refreshToken =
    (pendingLoginId ? undefined : payload.refreshToken) ??
    pendingLogin?.refreshToken ??
    findAccount(known, userHash)?.refreshToken ??
    "";
  // Staged accounts are merged before the account that signed in is added below, so that account's
  // own new tokens are applied last.
  const accounts = pendingLoginId ? mergeStagedAccounts(known, state.pendingLogin?.accounts ?? []) : known;
  return {
    ...state,
    isAuthenticated: true,
    isLoading: false,
    error: null,
    accessToken,
    refreshToken,
    userHash,
    email,
    expiresAt,
    accounts: upsertAccount(accounts, { accessToken, refreshToken, userHash, email: email ?? "", expiresAt }),
    pendingLogin: pendingLoginId ? null : state.pendingLogin,
  };
}

/** A staged account replaces a known one only if its refresh token is definitely newer. */
function mergeStagedAccounts(known: Accounts, staged: Accounts): Accounts {
  return staged.reduce((accounts, account) => {
    const listed = findAccount(accounts, account.userHash);
    if (!listed) return upsertAccount(accounts, account);
    // On a tie the known record stays. The staged email is preferred in both cases, with the known
    // one as fallback.
    const isLater = compareWorkspaceRefreshTokenFreshness(account.refreshToken, listed.refreshToken) > 0;
    const kept = isLater ? account : listed;
    return upsertAccount(accounts, { ...kept, email: account.email || listed.email });
  }, known);
}

function withoutWorkspacesOf(state: PalvixState, userHash: string | null): PalvixState {
  // With a null `userHash` everything is kept, since no owner equals null. `hiddenWorkspaceIds` is
  // left alone, so after a new sign-in the same workspaces are still filtered out.
  const isKept = (workspace: { readonly accountUserHash: string }) => workspace.accountUserHash !== userHash;
  return {
    ...state,
    workspaces: state.workspaces.filter(isKept),
    hiddenWorkspaces: state.hiddenWorkspaces.filter(isKept),
  };
}

/** Signs the current account out; the first of the others becomes the current one. */
export function applyLogout(state: PalvixState): PalvixState {
  const accounts = withoutAccount(getKnownAccounts(state), state.userHash);
  // The session fields must come after the spread state to replace the old ones. If no account is
  // left, `accounts[0]` is undefined and they become signed-out values.
  return {
    ...withoutWorkspacesOf(state, state.userHash),
    ...toCurrentSession(accounts[0]),
    isLoading: false,
    error: null,
    accounts,
    pendingLogin: null,
  };
}

export function applyAccountDisconnected(
  state: PalvixState,
  { userHash }: ActionPayloads["palvix/account-disconnected"],
): PalvixState {
  const accounts = withoutAccount(getKnownAccounts(state), userHash);
  // The current account stays current unless it is the one disconnected. With ada and bob listed
  // and bob current, disconnecting ada keeps bob, and disconnecting bob selects ada.
  return {
    ...withoutWorkspacesOf(state, userHash),
    ...toCurrentSession(chooseCurrentAccount(accounts, state.userHash)),
    accounts,
    pendingLogin: withoutStagedAccount(state.pendingLogin, userHash),
  };
}

function withoutStagedAccount(pendingLogin: PendingLogin | null, userHash: string): PendingLogin | null {
  // A pending sign-in of the disconnected user is dropped as a whole. That of another user only
  // loses the staged account.
  if (!pendingLogin || pendingLogin.userHash === userHash) return null;
  const { accounts } = pendingLogin;
  return accounts ? { ...pendingLogin, accounts: withoutAccount(accounts, userHash) } : pendingLogin;
}

export function applyAccountsLoaded(
  state: PalvixState,
  payload: ActionPayloads["palvix/accounts-loaded"],
): PalvixState {
  const { accounts: loaded, pendingLoginId } = payload;
  if (pendingLoginId !== undefined) {
    // Accounts loaded for a pending sign-in are staged there and do not touch the known accounts
    // until the login succeeds.
    const isCurrent = state.pendingLogin?.pendingLoginId === pendingLoginId;
    return isCurrent ? { ...state, pendingLogin: stageLoadedAccounts(state.pendingLogin, loaded) } : state;
  }

  const known = getKnownAccounts(state);
  const staged = state.pendingLogin?.accounts ?? [];
  // Keeps an account that is only staged from becoming known early. With ada known and bob staged,
  // loading both updates ada in `accounts` and bob in the pending sign-in.
  const isStagedOnly = ({ userHash }: LoadedAccount) =>
    !findAccount(known, userHash) && findAccount(staged, userHash) !== undefined;
  const stagedOnly = loaded.filter(isStagedOnly);
  // Compares against `known` as it was before this load, because the old tokens show which account
  // shared the pending one.
  const advanced = advancePendingLoginCredential(state.pendingLogin, known, loaded);
  const pendingLogin = stagedOnly.length > 0 ? stageLoadedAccounts(advanced, stagedOnly) : advanced;

  const accounts = upsertLoadedAccounts(
    known,
    loaded.filter((account) => !isStagedOnly(account)),
  );
  const current = findAccount(accounts, state.userHash);
  return {
    ...withAccounts(state, accounts),
    isAuthenticated: current !== undefined,
    email: current?.email || state.email,
    pendingLogin,
  };
}

function stageLoadedAccounts(
  pendingLogin: PendingLogin | null,
  loaded: readonly LoadedAccount[],
): PendingLogin | null {
  return (
    pendingLogin && { ...pendingLogin, accounts: upsertLoadedAccounts(pendingLogin.accounts ?? [], loaded) }
  );
}

/**
 * If `loaded` rotates a refresh token that the pending sign-in shares, updates the pending sign-in too. The
 * same user may still be known with an older session, whose rotation says nothing about the pending one.
 */
function advancePendingLoginCredential(
  pendingLogin: PendingLogin | null,
  known: Accounts,
  loaded: readonly LoadedAccount[],
): PendingLogin | null {
  const from = pendingLogin?.refreshToken;
  if (!pendingLogin || !from) return pendingLogin;
  // The known record takes precedence over the staged one. If ada is known with "r1" and the
  // pending token is "r1", loading ada with "r2" moves the pending sign-in to "r2". If ada is
  // known with "r0", nothing matches and the pending token stays.
  const findHeld = (userHash: string): StoredAccount | undefined =>
    findAccount(known, userHash) ?? findAccount(pendingLogin.accounts ?? [], userHash);
  const to = loaded.find(
    ({ refreshToken, userHash }) =>
      refreshToken && refreshToken !== from && findHeld(userHash)?.refreshToken === from,
  )?.refreshToken;
  if (!to) return pendingLogin;
  // Staged accounts that hold the old token must move with the pending sign-in, or they would keep
  // a token that has been replaced.
  const staged = pendingLogin.accounts && rotateRefreshToken(pendingLogin.accounts, { from, to });
  return { ...pendingLogin, refreshToken: to, ...(staged && { accounts: staged }) };
}
