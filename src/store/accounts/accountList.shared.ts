import { isPage } from "../../lang/processInformation.shared.ts";
import type { ActionPayloads } from "../actionPayloads.shared.ts";
import type { PalvixState, StoredAccount } from "./accounts.shared.ts";
import { coerceStoredAccount, isUsableStoredAccount } from "./storedAccounts.shared.ts";

export type Accounts = readonly StoredAccount[];

/** An account in an action payload. `refreshToken` is omitted if the sender does not have it. */
export type LoadedAccount = ActionPayloads["palvix/accounts-loaded"]["accounts"][number];

export function findAccount(accounts: Accounts, userHash: string | null): StoredAccount | undefined {
  return accounts.find((account) => account.userHash === userHash);
}

/** Also true for the accounts that a pending sign-in is about to add. */
export function isSignedInOrSigningIn(state: PalvixState, userHash: string): boolean {
  const { accounts, pendingLogin } = state;
  const signingIn = pendingLogin ? [pendingLogin, ...(pendingLogin.accounts ?? [])] : [];
  return [state, ...accounts, ...signingIn].some((account) => account.userHash === userHash);
}

export function withoutAccount(accounts: Accounts, userHash: string | null): Accounts {
  return accounts.filter((account) => account.userHash !== userHash);
}

/**
 * In a page, a signed-in account may have neither token, because only the main process holds the refresh
 * token. It still counts as signed in; dropping it would stop its workspaces from syncing.
 */
function hasStoredAccountCredentials(account: LoadedAccount): boolean {
  if (isPage() && account.refreshToken === undefined) return account.userHash !== "";
  return isUsableStoredAccount(coerceStoredAccount(account));
}

/** Returns the current session as an account, or undefined if it has no credentials. */
function buildStoredAccount(state: PalvixState): StoredAccount | undefined {
  const account = {
    accessToken: state.accessToken ?? "",
    refreshToken: state.refreshToken ?? "",
    userHash: state.userHash ?? "",
    email: state.email ?? "",
    expiresAt: state.expiresAt ?? 0,
  };
  return hasStoredAccountCredentials(account) ? account : undefined;
}

/** Replaces the account with the same user hash, or appends it. */
export function upsertAccount(accounts: Accounts, account: StoredAccount): Accounts {
  if (!account.userHash) return accounts;
  const index = accounts.findIndex(({ userHash }) => userHash === account.userHash);
  if (index < 0) return [...accounts, account];
  return accounts
    .with(index, account)
    .filter((other, position) => position <= index || other.userHash !== account.userHash);
}

export function getKnownAccounts(state: PalvixState): Accounts {
  const accounts = state.accounts.filter(hasStoredAccountCredentials);
  const current = buildStoredAccount(state);
  return current ? upsertAccount(accounts, current) : accounts;
}

function withKnownRefreshToken(account: LoadedAccount, accounts: Accounts): StoredAccount {
  const refreshToken = account.refreshToken ?? findAccount(accounts, account.userHash)?.refreshToken ?? "";
  // Leave `refreshToken` absent in a page's copy, where "" would mean that the account is signed out.
  const isMirrored = isPage() && account.refreshToken === undefined && !refreshToken && !account.accessToken;
  return isMirrored ? (account as StoredAccount) : { ...account, refreshToken };
}

export function upsertLoadedAccounts(accounts: Accounts, loaded: readonly LoadedAccount[]): Accounts {
  return loaded.reduce(
    (list, account) => upsertAccount(list, withKnownRefreshToken(account, list)),
    accounts,
  );
}

/**
 * Accounts that were signed in together share a refresh token. When it rotates, all of them get the new one,
 * and only the `refreshed` account keeps a valid access token.
 */
export function rotateRefreshToken(
  accounts: Accounts,
  { from, to, refreshed }: { readonly from: string; readonly to: string; readonly refreshed?: LoadedAccount },
): Accounts {
  return accounts.map((account) => {
    if (account.refreshToken !== from) return account;
    const isRefreshed = account.userHash === refreshed?.userHash;
    const { accessToken, expiresAt } = isRefreshed ? refreshed : { accessToken: "", expiresAt: 0 };
    return { ...account, refreshToken: to, accessToken, expiresAt };
  });
}
