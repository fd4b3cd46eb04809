/*
 * Matches servers and workspace entries to accounts by `accountUserHash`. One helper gathers
 * partitions for several accounts, and the other finds the first server of one account, on which
 * the store selector builds.
 */
import type { Server } from "../../../servers/server.shared.ts";
import type { RootState } from "../../../store/rootState.shared.ts";

type OwnedWorkspace = Pick<Server, "accountUserHash" | "partition">;

/** Returns the distinct partitions of the servers or workspace entries that belong to these accounts. */
export function collectPartitions(
  workspaces: readonly OwnedWorkspace[],
  userHashes: readonly string[],
): string[] {
  // Entries without a partition or an owner are dropped, so `undefined` never reaches the result.
  const partitions = workspaces.flatMap(({ accountUserHash, partition }) =>
    partition && accountUserHash && userHashes.includes(accountUserHash) ? [partition] : [],
  );
  return [...new Set(partitions)];
}

export function findServerOfAccount(servers: readonly Server[], userHash: string | null): Server | undefined {
  return userHash ? servers.find((server) => server.accountUserHash === userHash) : undefined;
}

export function selectActiveAccountHasServer({ palvix, servers }: RootState): boolean {
  return findServerOfAccount(servers, palvix.userHash) !== undefined;
}
