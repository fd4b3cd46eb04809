import type { Server } from "../src/servers/server.shared.ts";
import { getServerId, getServerPartition } from "../src/servers/serverIdentity.shared.ts";
import type { WorkspaceEntry } from "../src/store/accounts/accounts.shared.ts";
import type { SignedInAccount } from "./scriptedSignIn.ts";

/** Returns the entry that a sync would have saved. A server without one is dropped when a sync fails. */
const toWorkspaceEntry = (server: Server, domain: string): WorkspaceEntry => ({
  serverId: getServerId(server),
  partition: getServerPartition(server),
  subdomain: server.subdomain ?? "",
  workspaceName: server.workspaceName ?? "",
  chatUsername: "",
  chatUserId: "",
  domain,
  serverUrl: server.serverUrl ?? domain,
  chatUrl: server.url,
  displayUrl: server.displayUrl ?? server.url,
  logoUrl: server.logoUrl ?? "",
  primaryColor: "",
  accountEmail: server.accountEmail ?? "",
  accountUserHash: server.accountUserHash ?? "",
  workspaceId: server.workspaceId!,
  workspaceUserId: server.workspaceUserId!,
  unreadCount: 0,
  isOwner: server.isOwner ?? false,
});

/** Returns the saved state of a profile with these accounts and workspaces. The first of each is current. */
export function createSignedInState(
  rootDomain: string,
  accounts: readonly SignedInAccount[],
  servers: readonly Server[],
) {
  const workspaces = servers
    .filter(({ workspaceId, workspaceUserId }) => workspaceId && workspaceUserId)
    .map((server) => toWorkspaceEntry(server, rootDomain));
  return {
    servers,
    palvix: { rootDomain, accounts, ...accounts[0], workspaces },
    currentView: { url: servers[0]?.url },
  };
}
