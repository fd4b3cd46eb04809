import { tryParseUrl } from "../../lang/urls.shared.ts";
import { parseCurrentDesktopAppAuthCallback } from "../../palvixProtocol/appAuthCallback.shared.ts";
import {
  DESKTOP_APP_AUTH_CALLBACK_ACTION,
  DESKTOP_APP_AUTH_PROTOCOL,
  getNestedLink,
  INTEGRATION_LINK_ACTIONS,
  MAX_DEEP_LINK_LENGTH,
  OPEN_LINK_ACTION,
} from "../../palvixProtocol/appLinks.shared.ts";
import {
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
  SECOND_LINK_DOMAIN,
} from "../../palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import {
  getZorbelAuthRootDomainForHostname,
  getZorbelWorkspaceOriginIdentity,
  hostnameMatchesDomain,
  isLoopbackHost,
  isZorbelNonWorkspaceServiceHostname,
  ZORBEL_AUTH_ROOT_DOMAINS,
} from "../../servers/serviceHosts.shared.ts";
import { isInternalWorkspaceUrl } from "../../servers/workspaceUrls.shared.ts";
import { getState } from "../../store/store.shared.ts";

/* Deep links are untrusted input. This module parses them and decides which ones the app accepts. */

/** A recognised deep link: a web URL, a sign-in callback or an integration link. */
export type DeepLink =
  | { readonly kind: "web"; readonly url: URL }
  | { readonly kind: "auth-callback"; readonly args: URLSearchParams }
  | { readonly kind: "integration" };

/** Checks only the link's format, so it can be called before the workspaces are loaded. */
export function parseDeepLink(link: string): DeepLink | undefined {
  if (link.length > MAX_DEEP_LINK_LENGTH) return undefined;
  const parsed = tryParseUrl(link);
  const schemeLink = parsed && parseSchemeLink(parsed);
  if (schemeLink?.hostname === DESKTOP_APP_AUTH_CALLBACK_ACTION) {
    const args = parseCurrentDesktopAppAuthCallback(link);
    return args ? { kind: "auth-callback", args } : undefined;
  }
  if (schemeLink && INTEGRATION_LINK_ACTIONS.includes(schemeLink.hostname)) return { kind: "integration" };
  const webLink = schemeLink?.hostname === OPEN_LINK_ACTION ? getNestedLink(schemeLink) : parsed;
  const url = webLink && parseWorkspaceLaunchUrl(webLink);
  return url ? { kind: "web", url } : undefined;
}

export function parseSchemeLink(link: string | URL): URL | undefined {
  const url = tryParseUrl(link);
  return url?.protocol === `${DESKTOP_APP_AUTH_PROTOCOL}:` ? url : undefined;
}

export function isLaunchLinkCandidate(link: string): boolean {
  return parseDeepLink(link) !== undefined;
}

/** True if the link parses and, for a web link, points to the service or to a known workspace. */
export function isSupportedPendingLaunchArgument(link: string): boolean {
  const parsed = parseDeepLink(link);
  return parsed !== undefined && (parsed.kind !== "web" || isInternalWebLink(parsed.url));
}

/** Includes the service's other sites, such as its help pages: macOS opens their links in Zorbel too. */
export function isInternalWebLink(url: URL): boolean {
  return (
    isZorbelNonWorkspaceServiceHostname(url.hostname) ||
    isInternalWorkspaceUrl(url.href, getDeepLinkServerUrls(), ZORBEL_AUTH_ROOT_DOMAINS)
  );
}

/** Returns the URLs of the workspaces that a deep link may open. */
export function getDeepLinkServerUrls(): string[] {
  return getState()
    .servers.filter((server) => !isBoundToAccount(server) || isServiceUrl(server.url))
    .map(({ url }) => url);
}

function isBoundToAccount({ id, workspaceUserId, accountUserHash }: Server): boolean {
  return Boolean(workspaceUserId || accountUserHash || id?.startsWith("palvix:workspace"));
}

function isServiceUrl(url: string): boolean {
  const hostname = tryParseUrl(url)?.hostname ?? "";
  return isLoopbackHost(hostname) || getZorbelAuthRootDomainForHostname(hostname) !== undefined;
}

function parseWorkspaceLaunchUrl(link: string | URL): URL | undefined {
  const url = tryParseUrl(link);
  if (!url || url.username || url.password) return undefined;
  const hostname = url.hostname.replace(/\.$/, "");
  if (url.protocol !== "https:" && !(url.protocol === "http:" && isLoopbackHost(hostname))) return undefined;
  return hostnameMatchesDomain(hostname, SECOND_LINK_DOMAIN) ? moveToProductionRoot(url, hostname) : url;
}

function moveToProductionRoot(url: URL, hostname: string): URL | undefined {
  if (url.port) return undefined;
  const moved = new URL(url);
  moved.hostname = hostname.slice(0, -SECOND_LINK_DOMAIN.length) + PRODUCTION_ROOT;
  const workspaceOrigin = getZorbelWorkspaceOriginIdentity(moved.origin);
  if (workspaceOrigin) moved.hostname = new URL(workspaceOrigin).hostname;
  return workspaceOrigin || [PRODUCTION_ROOT, REGIONAL_AUTHORITY].includes(moved.hostname)
    ? moved
    : undefined;
}
