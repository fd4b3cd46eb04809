import type { ActionPayloads } from "../actionPayloads.shared.ts";
import type { PalvixState, StoredAccount } from "./accounts.shared.ts";
import { coerceStoredAccount, isUsableStoredAccount } from "./storedAccounts.shared.ts";

export type Accounts = readonly StoredAccount[];

/** An account as an action brings it: whoever has no refresh token at hand leaves the field out. */
export type LoadedAccount = ActionPayloads["palvix/accounts-loaded"]["accounts"][number];

export function findAccount(accounts: Accounts, userHash: string | null): StoredAccount | undefined {
  return accounts.find((account) => account.userHash === userHash);
}

export function withoutAccount(accounts: Accounts, userHash: string | null): Accounts {
  return accounts.filter((account) => account.userHash !== userHash);
}

/**
 * In a page, an account may hold neither token and be signed in all the same, because the main process has
 * its refresh token. Dropping it there would end the sync of its workspaces.
 */
function hasStoredAccountCredentials(account: LoadedAccount): boolean {
  if (account.refreshToken === undefined) return account.userHash !== "";
  return isUsableStoredAccount(coerceStoredAccount(account));
}

/** The current session as an account, when it has credentials. */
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

/** Puts an account in the place of the one with its user hash, or at the end. */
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
  // Without any token it is an account that a page mirrors, which keeps lacking the field.
  const isMirrored = account.refreshToken === undefined && !refreshToken && !account.accessToken;
  return isMirrored ? (account as StoredAccount) : { ...account, refreshToken };
}

export function upsertLoadedAccounts(accounts: Accounts, loaded: readonly LoadedAccount[]): Accounts {
  return loaded.reduce(
    (list, account) => upsertAccount(list, withKnownRefreshToken(account, list)),
    accounts,
  );
}

/**
 * Accounts that were signed in together share a refresh token. When it rotates, all of them take the new
 * one, and only the account that was refreshed has an access token that still holds.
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
