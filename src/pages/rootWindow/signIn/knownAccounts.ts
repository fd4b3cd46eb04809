/*
 * Merges the active account, the stored accounts and the workspace owners into one list with a
 * single entry for each user hash. The selector builds a new array on each call, so the hook
 * passes a comparison by content along with it.
 */
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import type { RootState } from "../../../store/rootState.shared.ts";
import { useRootStateSelector } from "../useStore.ts";

type Accounts = readonly StoredAccount[];

/** Lists every account that the page knows of, including owners of leftover workspaces, without tokens. */
export function selectKnownAccounts({ palvix, servers }: RootState): Accounts {
  const candidates = [
    ...(palvix.accessToken ? [palvix] : []),
    ...palvix.accounts,
    ...servers.map((server) => ({ userHash: server.accountUserHash, email: server.accountEmail })),
  ];
  // A `Map` keeps a key at its first position when its value is replaced. The order of the
  // candidates therefore decides the order of the list, and a later candidate can supply a missing
  // address without moving the account.
  const emails = new Map<string, string>();
  for (const { userHash, email } of candidates) {
    if (userHash && !emails.get(userHash)) emails.set(userHash, email ?? "");
  }
  return Array.from(emails, ([userHash, email]) => ({
    userHash,
    email,
    accessToken: "",
    refreshToken: "",
    expiresAt: 0,
  }));
}

/**
 * Compares only the hash and the address, as the other fields are constants. The length check
 * comes first, so `right[index]` exists.
 */
function sameKnownAccounts(left: Accounts, right: Accounts): boolean {
  return (
    left.length === right.length &&
    left.every(
      ({ userHash, email }, index) => userHash === right[index]!.userHash && email === right[index]!.email,
    )
  );
}

export function useKnownAccounts(): Accounts {
  return useRootStateSelector(selectKnownAccounts, sameKnownAccounts);
}
