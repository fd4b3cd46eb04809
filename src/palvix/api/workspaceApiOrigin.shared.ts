import { tryParseUrl } from "../../lang/urls.shared.ts";
import {
  getZorbelAuthAuthorityForWorkspaceHostname,
  getZorbelAuthRootDomainForHostname,
  hasRequiredProductionWorkspaceAuthorityBinding,
  isLoopbackHost,
  tryParseServerUrl,
} from "../../servers/serviceHosts.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import { hasAllowedWorkspaceOriginTransport } from "./workspaceOrigins.shared.ts";

// Access tokens are sent to these origins, so a stale or forged record must never yield a foreign host.

type WorkspaceRecord = Pick<WorkspaceEntry, "chatUrl" | "subdomain" | "serverUrl">;

/** Returns the origin of the workspace's pages, or undefined if its record does not prove that it is one. */
export function getExternalMeetingCanonicalWorkspaceOrigin({
  chatUrl,
  subdomain,
  serverUrl,
}: WorkspaceRecord): string | undefined {
  const url = tryParseUrl(chatUrl);
  if (!url || !subdomain || !hasAllowedWorkspaceOriginTransport(url)) return undefined;
  const isWorkspaceHost =
    isLoopbackHost(url.hostname) ||
    getZorbelAuthAuthorityForWorkspaceHostname(url.hostname, subdomain) !== undefined;
  const isBound = hasRequiredProductionWorkspaceAuthorityBinding(subdomain, serverUrl);
  return isWorkspaceHost && isBound ? url.origin : undefined;
}

/**
 * Returns the origin of the workspace's API and sockets: its host in the region of its server, if that is
 * under the same auth root, or else the origin of its pages.
 */
export function getExternalMeetingWorkspaceApiOrigin(workspace: WorkspaceRecord): string | undefined {
  const pageOrigin = getExternalMeetingCanonicalWorkspaceOrigin(workspace);
  const serverHost = tryParseServerUrl(workspace.serverUrl)?.hostname;
  const label = workspace.subdomain.trim().toLowerCase();
  if (pageOrigin === undefined || !serverHost || !label) return pageOrigin;

  const regionalHost = `${label}.${serverHost}`;
  const pageRoot = getWorkspaceAuthRoot(new URL(pageOrigin).hostname, label);
  const isSameRoot = pageRoot !== undefined && pageRoot === getWorkspaceAuthRoot(regionalHost, label);
  return isSameRoot ? `https://${regionalHost}` : pageOrigin;
}

function getWorkspaceAuthRoot(hostname: string, label: string): string | undefined {
  const authority = getZorbelAuthAuthorityForWorkspaceHostname(hostname, label);
  return authority && getZorbelAuthRootDomainForHostname(authority);
}

/** Turns an http or https origin into the ws or wss origin of the same host. */
export function toWebSocketOrigin(origin: string): string {
  return origin.replace(/^http/i, "ws");
}
