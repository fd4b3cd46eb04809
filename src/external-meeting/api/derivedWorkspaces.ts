/*
 * Derives the missing half of a workspace target from the half that is known. From a server it
 * makes a full workspace record, filling gaps from the host name of the canonical URL and the root
 * domain; from a record it makes a small server. Both directions build new objects and give
 * undefined when there is no usable URL.
 */
import { tryParseUrl } from "../../lang/urls.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId, resolveCanonicalServerUrl } from "../../servers/serverIdentity.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import type { WorkspaceTarget } from "./workspaceTarget.ts";

/* Targets of which the state has only the server or only the workspace's record. */

/** Builds a workspace record from its server. Returns undefined if the server has no usable URL. */
export function buildWorkspaceTargetFromServer(
  server: Server,
  rootDomain: string,
): WorkspaceTarget | undefined {
  const canonicalUrl = resolveCanonicalServerUrl(server);
  if (!canonicalUrl) return undefined;
  // `origin` keeps a non-default port and `hostname` drops it, so with port 8443 `chatUrl`
  // contains the port but `serverUrl` does not.
  const { origin, hostname } = new URL(canonicalUrl);
  const chatUrl = `${origin}/`;
  const serverId = getServerId(server);
  // `||` also replaces empty strings and 0, not just missing fields. `chatUserId` and
  // `unreadCount` are fixed because they are not taken from the server.
  const workspace: WorkspaceEntry = {
    serverId,
    partition: server.partition || "",
    workspaceId: server.workspaceId || 0,
    workspaceUserId: server.workspaceUserId || 0,
    subdomain: server.subdomain || inferSubdomain(hostname, rootDomain),
    workspaceName: server.workspaceName || server.title || hostname,
    chatUsername: server.chatUsername || "",
    chatUserId: "",
    isOwner: Boolean(server.isOwner),
    domain: inferDomainFromHostname(hostname, rootDomain),
    serverUrl: hostname,
    chatUrl,
    displayUrl: server.displayUrl || chatUrl,
    logoUrl: server.logoUrl || "",
    primaryColor: server.primaryColor || "",
    accountEmail: server.accountEmail || "",
    accountUserHash: server.accountUserHash || "",
    unreadCount: 0,
  };
  return { workspace, server, serverId };
}

/** Builds a server from a workspace's record. Returns undefined if its chat URL is invalid. */
export function buildWorkspaceServerFallback(workspace: WorkspaceEntry): Server | undefined {
  const url = tryParseUrl(workspace.chatUrl)?.href;
  if (!url) return undefined;
  // `accountUserHash` is not copied, so `getWorkspaceIdentity` falls back to the record's own
  // value for such a server.
  const { serverId: id, displayUrl, subdomain, partition, workspaceUserId } = workspace;
  return { id, url, displayUrl, subdomain, partition, workspaceUserId };
}

function inferSubdomain(hostname: string, rootDomain: string): string {
  const host = hostname.toLowerCase();
  const suffix = `.${rootDomain.toLowerCase()}`;
  // With root palvix.example, acme.eu.palvix.example gives "acme.eu". A host outside the root
  // gives its first label, so chat.acme.org gives "chat".
  return host.endsWith(suffix) ? host.slice(0, -suffix.length) : host.split(".")[0] || host;
}

function inferDomainFromHostname(hostname: string, rootDomain: string): string {
  const [host, root] = [hostname.toLowerCase(), rootDomain.toLowerCase()];
  if (host === root || host.endsWith(`.${root}`)) return root;
  // Outside the root the first label is dropped: chat.acme.org gives "acme.org". A single label
  // such as localhost leaves nothing, so the root domain is used.
  return host.split(".").slice(1).join(".") || root;
}
