import { tryParseUrl } from "../lang/urls.shared.ts";
import {
  getZorbelAuthAuthorityForWorkspaceHostname,
  getZorbelAuthRootDomainForHostname,
  getZorbelAuthRootDomainForProductRoot,
  getZorbelWorkspaceOriginIdentity,
  hasRequiredProductionWorkspaceAuthorityBinding,
  hostnameMatchesDomain,
  isHttpsOrLoopbackUrl,
  isZorbelNonWorkspaceServiceHostname,
  parseWorkspaceServerAuthority,
  tryParseServerUrl,
  ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN,
} from "./serviceHosts.shared.ts";
import { sanitizeWorkspaceUrlForPersistence } from "./urlPersistence.shared.ts";

function isWorkspaceHost(hostname: string, label: string): boolean {
  return getZorbelAuthAuthorityForWorkspaceHostname(hostname, label) !== undefined;
}

/** Returns the auth root of `serverUrl`, if `label` is a valid workspace on that server. */
function getServerAuthRoot(serverUrl: string, label: string): string | undefined {
  const serverHost = parseWorkspaceServerAuthority(serverUrl)?.hostname;
  const root = serverHost && getZorbelAuthRootDomainForHostname(serverHost);
  if (!root) return undefined;
  const hosts = [`${label}.${serverHost}`, `${label}.${root}`];
  return hosts.every((host) => isWorkspaceHost(host, label)) ? root : undefined;
}

/**
 * Builds `https://<label>.<auth root>/`, using the root of the workspace's own server and falling back to
 * that of the selected environment.
 */
export function buildCanonicalWorkspaceUrlForRoot(
  subdomain: string,
  rootDomain: string,
  serverUrl?: string,
): string | undefined {
  const label = subdomain.trim().toLowerCase();
  if (!ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(label)) return undefined;
  if (serverUrl && !tryParseServerUrl(serverUrl)) return undefined;

  const serverRoot = serverUrl ? getServerAuthRoot(serverUrl, label) : undefined;
  const hostname = `${label}.${serverRoot ?? getZorbelAuthRootDomainForProductRoot(rootDomain)}`;
  const isBound = hasRequiredProductionWorkspaceAuthorityBinding(label, serverUrl);
  return isBound && isWorkspaceHost(hostname, label) ? `https://${hostname}/` : undefined;
}

/**
 * Returns the page's sanitised URL on the server's origin, or the server URL if the page is not the workspace's or
 * can't be stored.
 */
export function normalizeWorkspaceNavigationUrl(serverUrl: string, rawPageUrl: string): string {
  const server = tryParseUrl(serverUrl);
  const page = server && tryParseUrl(rawPageUrl, server.href);
  if (!page) return sanitizeWorkspaceUrlForPersistence(rawPageUrl);
  const pageUrl = sanitizeWorkspaceUrlForPersistence(withServerOrigin(server.href, page.href));
  return tryParseUrl(pageUrl)?.origin === server.origin ? pageUrl : server.href;
}

/** Unlike `normalizeWorkspaceNavigationUrl`, returns undefined for a page on another origin. */
export function normalizeCanonicalWorkspaceNavigationUrl(
  canonicalUrl: string,
  rawUrl: string,
): string | undefined {
  const canonical = tryParseUrl(canonicalUrl);
  const page = tryParseUrl(rawUrl, canonicalUrl);
  if (!canonical || page?.origin !== canonical.origin) return undefined;
  return (
    sanitizeWorkspaceUrlForPersistence(page.href) ||
    sanitizeWorkspaceUrlForPersistence(canonical.href) ||
    undefined
  );
}

export function parseAbsoluteOrigin(value: string | undefined): string | undefined {
  if (!value) return undefined;
  const url = tryParseUrl(value.includes("://") ? value : `https://${value}`);
  // Opaque origins all serialise to "null" and must not match one another.
  return !url || url.username || url.password || url.origin === "null" ? undefined : url.origin;
}

/** The origins from which a workspace's stored URLs may be moved to its canonical one. */
export function buildPermittedSourceOrigins(
  canonicalOrigin: string,
  previousOrigins: readonly (string | undefined)[],
): ReadonlySet<string> {
  const origins = previousOrigins.map(parseAbsoluteOrigin).filter((origin) => origin !== undefined);
  return new Set([...origins, canonicalOrigin]);
}

/**
 * Moves a tab's URL to the canonical origin. Returns undefined if its origin is not permitted. `canonicalUrl` must be
 * serialised, so that a slash ends its host.
 */
export function remapWorkspaceTabUrl(
  rawUrl: string,
  canonicalUrl: string,
  permittedOrigins: ReadonlySet<string>,
): string | undefined {
  if (rawUrl.startsWith(canonicalUrl) && sanitizeWorkspaceUrlForPersistence(rawUrl) === rawUrl) return rawUrl;
  const url = tryParseUrl(rawUrl);
  const canonicalOrigin = tryParseUrl(canonicalUrl)?.origin;
  if (!url || !canonicalOrigin || url.username || url.password) return undefined;
  if (url.origin !== canonicalOrigin && !permittedOrigins.has(url.origin)) return undefined;
  return normalizeCanonicalWorkspaceNavigationUrl(
    canonicalUrl,
    canonicalOrigin + url.pathname + url.search + url.hash,
  );
}

export function canonicalizeWorkspaceUrl(
  rawUrl: string,
  canonicalUrl: string,
  previousOrigins: readonly (string | undefined)[],
): string | undefined {
  const origin = parseAbsoluteOrigin(canonicalUrl);
  return (
    origin && remapWorkspaceTabUrl(rawUrl, canonicalUrl, buildPermittedSourceOrigins(origin, previousOrigins))
  );
}

/** Regional and canonical hosts of one workspace count as the same. */
function isSameWorkspaceOrigin(
  serverUrl: unknown,
  targetOrigin: string,
  targetIdentity: string | undefined,
): boolean {
  const origin = typeof serverUrl === "string" ? tryParseUrl(serverUrl)?.origin : undefined;
  if (!origin) return false;
  return (
    origin === targetOrigin ||
    (targetIdentity !== undefined && getZorbelWorkspaceOriginIdentity(origin) === targetIdentity)
  );
}

/**
 * Moves a URL on another host of the workspace to the origin of `serverUrl`. The service redirects the pages of a
 * regional workspace to its regional host, while stored URLs are all on the workspace's own. Returns the URL of any
 * other page unchanged.
 */
export function withServerOrigin(serverUrl: string, pageUrl: string): string {
  if (pageUrl.startsWith(serverUrl) || !getMatchingServerUrl(pageUrl, [serverUrl])) return pageUrl;
  const { pathname, search, hash } = new URL(pageUrl);
  return new URL(serverUrl).origin + pathname + search + hash;
}

/** Whether a URL belongs to one of the given servers or root domains, so that it may open inside Zorbel. */
export function isInternalWorkspaceUrl(
  rawUrl: string,
  serverUrls: readonly (string | undefined)[],
  rootDomains: readonly string[] = [],
): boolean {
  const url = tryParseUrl(rawUrl);
  if (!url || !isHttpsOrLoopbackUrl(url) || url.username || url.password) return false;
  const hostname = url.hostname.replace(/\.$/, "");
  if (isZorbelNonWorkspaceServiceHostname(hostname)) return false;

  const mayMatchRoot = url.protocol === "http:" || !url.port;
  if (mayMatchRoot && rootDomains.some((root) => hostnameMatchesDomain(hostname, root))) return true;
  return getMatchingServerUrl(url, serverUrls) !== undefined;
}

/** Whether a view of this workspace may show the URL. */
export function isWorkspaceNavigationUrlAllowed(url: string, serverUrl: string): boolean {
  return isInternalWorkspaceUrl(url, [serverUrl]);
}

/** Returns the first of `serverUrls`, exactly as listed, that is the same workspace as `rawUrl`. */
export function getMatchingServerUrl<ServerUrl extends string | undefined>(
  rawUrl: string | URL,
  serverUrls: readonly ServerUrl[],
): ServerUrl | undefined {
  const origin = tryParseUrl(rawUrl)?.origin;
  if (!origin) return undefined;
  const identity = getZorbelWorkspaceOriginIdentity(origin);
  return serverUrls.find((serverUrl) => isSameWorkspaceOrigin(serverUrl, origin, identity));
}
