import { haveSameFields } from "../../../lang/records.shared.ts";
import type { RootState } from "../../../store/rootState.shared.ts";
import { useRootStateSelector } from "../useStore.ts";

export interface KnownAccount {
  readonly userHash: string;
  /** Empty if unknown. */
  readonly email: string;
}

/** Lists every account that the page knows of, including owners of leftover workspaces. */
export function selectKnownAccounts({ palvix, servers }: RootState): readonly KnownAccount[] {
  const candidates = [
    ...(palvix.accessToken ? [palvix] : []),
    ...palvix.accounts,
    ...servers.map((server) => ({ userHash: server.accountUserHash, email: server.accountEmail })),
  ];
  const emails = new Map<string, string>();
  for (const { userHash, email } of candidates) {
    if (userHash && !emails.get(userHash)) emails.set(userHash, email ?? "");
  }
  return Array.from(emails, ([userHash, email]) => ({ userHash, email }));
}

function areSameAccounts(left: readonly KnownAccount[], right: readonly KnownAccount[]): boolean {
  return (
    left.length === right.length && left.every((account, index) => haveSameFields(account, right[index]!))
  );
}

export function useKnownAccounts(): readonly KnownAccount[] {
  return useRootStateSelector(selectKnownAccounts, areSameAccounts);
}
