import { tryParseUrl } from "../../lang/urls.shared.ts";
import {
  getZorbelAuthAuthorityForWorkspaceHostname,
  getZorbelAuthRootDomainForHostname,
  hasRequiredProductionWorkspaceAuthorityBinding,
  isDirectLoopbackHostname,
  isHttpsOrLoopbackUrl,
  isLoopbackHost,
  isZorbelAuthAuthorityHostname,
  isZorbelNonWorkspaceServiceHostname,
  parseWorkspaceServerAuthority,
  ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN,
} from "../../servers/serviceHosts.shared.ts";

// Account cookies are set on these origins, so a stale or forged record must never yield a foreign host.

/** Where the service says that a workspace is served. */
export interface WorkspaceLocation {
  readonly workspaceChatUrl: string;
  readonly subdomain: string;
  /** The workspace's API server, which tells its region. */
  readonly serverUrl?: string;
}

/** True if the URL is https without a custom port, or on a loopback host. It must not carry credentials. */
export function hasAllowedWorkspaceOriginTransport(url: URL): boolean {
  const hasUserInfo = Boolean(url.username || url.password);
  return isHttpsOrLoopbackUrl(url) && !hasUserInfo && (!url.port || isLoopbackHost(url.hostname));
}

function isMetadataDerivedLoopbackHostname(hostname: string, label: string): boolean {
  return isDirectLoopbackHostname(hostname) || hostname === `${label}.localhost`;
}

/**
 * Returns the chat origin and then the regional origin, each only if it provably belongs to the workspace.
 * Throws if the chat URL is malformed or has an unsafe transport.
 */
export function buildWorkspaceSessionOrigins(workspace: WorkspaceLocation): string[] {
  const chatUrl = new URL(workspace.workspaceChatUrl);
  if (!hasAllowedWorkspaceOriginTransport(chatUrl)) {
    throw new Error("Workspace chat URL does not use a safe transport");
  }
  const label = workspace.subdomain.trim().toLowerCase();
  const { hostname } = chatUrl;
  if (!ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(label)) return [];
  if (!hasRequiredProductionWorkspaceAuthorityBinding(label, workspace.serverUrl)) return [];
  if (isZorbelAuthAuthorityHostname(hostname) || isZorbelNonWorkspaceServiceHostname(hostname)) return [];

  const isTrustedLoopback = isMetadataDerivedLoopbackHostname(hostname, label);
  const authority = getZorbelAuthAuthorityForWorkspaceHostname(hostname, label);
  const origins = new Set(isTrustedLoopback || authority ? [chatUrl.origin] : []);
  const serverUrl = workspace.serverUrl && parseWorkspaceServerAuthority(workspace.serverUrl);
  const regionalOrigin =
    serverUrl && resolveRegionalWorkspaceOrigin(serverUrl, label, authority, isTrustedLoopback);
  if (regionalOrigin) origins.add(regionalOrigin);
  return [...origins];
}

/** Returns the origin on which the workspace's page ends up. */
export function getWorkspaceSessionTargetOrigin(workspace: WorkspaceLocation): string | undefined {
  return buildWorkspaceSessionOrigins(workspace).at(-1);
}

/** Returns the workspace's origin in the region of its API server. `label` must be in lower case. */
function resolveRegionalWorkspaceOrigin(
  serverUrl: URL,
  label: string,
  workspaceAuthority: string | undefined,
  isTrustedLoopbackWorkspace: boolean,
): string | undefined {
  const { protocol, hostname, host } = serverUrl;
  const derivedAuthority = getZorbelAuthAuthorityForWorkspaceHostname(hostname, label);
  const serverAuthority = isZorbelAuthAuthorityHostname(hostname) ? hostname : derivedAuthority;
  // A loopback workspace needs a loopback server, and a hosted one a server under the same auth root.
  const isServerAccepted = isLoopbackHost(hostname)
    ? isMetadataDerivedLoopbackHostname(hostname, label) && isTrustedLoopbackWorkspace && !workspaceAuthority
    : serverAuthority !== undefined &&
      !isTrustedLoopbackWorkspace &&
      !hasMismatchedAuthorityRoot(serverAuthority, workspaceAuthority);
  if (!isServerAccepted) return undefined;

  const isWorkspaceHost = hostname === `${label}.localhost` || derivedAuthority !== undefined;
  // A label in front of an IP address does not parse, so such a server has no regional origin.
  const regionalUrl = tryParseUrl(`${protocol}//${isWorkspaceHost ? host : `${label}.${host}`}`);
  if (!regionalUrl) return undefined;
  const belongsToWorkspace =
    isMetadataDerivedLoopbackHostname(regionalUrl.hostname, label) ||
    getZorbelAuthAuthorityForWorkspaceHostname(regionalUrl.hostname, label) !== undefined;
  return belongsToWorkspace ? regionalUrl.origin : undefined;
}

function hasMismatchedAuthorityRoot(
  serverAuthority: string,
  workspaceAuthority: string | undefined,
): boolean {
  return (
    workspaceAuthority !== undefined &&
    getZorbelAuthRootDomainForHostname(serverAuthority) !==
      getZorbelAuthRootDomainForHostname(workspaceAuthority)
  );
}
