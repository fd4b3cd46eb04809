/*
 * Builds the paired server and workspace entry that describe one workspace, and installs such
 * pairs as a store's whole state. Both halves take their URL, partition and user ids from the same
 * input, so they agree with each other.
 */
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { buildPalvixPartition, getServerId } from "../../servers/serverIdentity.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";

interface TestWorkspace {
  readonly label: string;
  readonly workspaceId: number;
  readonly workspaceUserId: number;
}

interface WorkspaceRecords {
  readonly server: Server;
  readonly entry: WorkspaceEntry;
}

/** Returns the store's two records of an account's workspace. */
export function createWorkspaceRecords(
  { label, workspaceId, workspaceUserId }: TestWorkspace,
  accountUserHash: string,
): WorkspaceRecords {
  // The label serves as subdomain, title and workspace name, so it must be valid in a host name.
  const url = `https://${label}.${PRODUCTION_ROOT}/`;
  const partition = buildPalvixPartition(workspaceUserId, url)!;
  const server: Server = { url, workspaceUserId, title: label, partition, accountUserHash };
  const entry = {
    serverId: getServerId(server),
    partition,
    accountUserHash,
    workspaceId,
    workspaceUserId,
    subdomain: label,
    workspaceName: label,
    serverUrl: PRODUCTION_ROOT,
    chatUrl: url,
    displayUrl: url,
  } as WorkspaceEntry;
  return { server, entry };
}

/** Makes these the workspaces of the only account, which is signed out if there are none. */
export function showAccount(
  store: typeof import("../../store/store.shared.ts"),
  records: readonly WorkspaceRecords[],
  userHash: string,
  accessToken: string,
): void {
  // `userHash` must be the hash that the records were created with, or they will belong to no
  // listed account. An expiry of 0 lies in 1970.
  const account = { userHash, email: "", refreshToken: "", accessToken, expiresAt: 0 };
  // This replaces the root state instead of merging into it, so nothing from an earlier call
  // remains.
  store.desktopStore.set(store.rootStateAtom, {
    servers: records.map(({ server }) => server),
    palvix: {
      ...store.INITIAL_STATE.palvix,
      workspaces: records.map(({ entry }) => entry),
      accounts: records.length > 0 ? [account] : [],
    },
  });
}
