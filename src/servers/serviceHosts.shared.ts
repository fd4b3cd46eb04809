import { tryParseUrl } from "../lang/urls.shared.ts";
import {
  DEVELOPMENT_API_HOST,
  DEVELOPMENT_ROOT,
  DOCUMENTATION_HOSTS,
  PRODUCTION_API_HOST,
  PRODUCTION_LABEL_EXCEPTIONS,
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
  RESERVED_DEVELOPMENT_HOSTS,
  RESERVED_LABELS,
  RETIRED_REGIONAL_ROOTS,
  SIBLING_ROOT,
} from "../palvixProtocol/serviceHostNames.shared.ts";

// The lists are searched in order, and the first match wins.

/** Roots that a user may select as the environment. */
export const KNOWN_ROOT_DOMAINS: readonly string[] = [PRODUCTION_ROOT, DEVELOPMENT_ROOT, SIBLING_ROOT];
/** Roots whose authority issues sessions. Every canonical workspace host is a direct subdomain of one. */
export const ZORBEL_AUTH_ROOT_DOMAINS: readonly string[] = [DEVELOPMENT_ROOT, PRODUCTION_ROOT];
/** Hosts that serve sign-in. Their workspaces are at `<label>.<authority>`. */
const ZORBEL_AUTH_AUTHORITY_HOSTNAMES: readonly string[] = [
  DEVELOPMENT_ROOT,
  PRODUCTION_ROOT,
  REGIONAL_AUTHORITY,
];
export const ZORBEL_AUTH_AUTHORITIES_LONGEST_FIRST: readonly string[] =
  ZORBEL_AUTH_AUTHORITY_HOSTNAMES.toSorted((left, right) => right.length - left.length);
export const ZORBEL_INTEGRATION_OAUTH_HOSTNAMES: readonly string[] = [
  ...ZORBEL_AUTH_AUTHORITY_HOSTNAMES,
  PRODUCTION_API_HOST,
  DEVELOPMENT_API_HOST,
];
const ZORBEL_RETIRED_REGIONAL_ROOT_HOSTNAMES: readonly string[] = RETIRED_REGIONAL_ROOTS;
export const ZORBEL_NON_WORKSPACE_SERVICE_LABELS: ReadonlySet<string> = new Set(RESERVED_LABELS);
export const ZORBEL_NON_WORKSPACE_SERVICE_HOSTS: ReadonlySet<string> = new Set([
  REGIONAL_AUTHORITY,
  ...RETIRED_REGIONAL_ROOTS,
  ...DOCUMENTATION_HOSTS,
  ...RESERVED_DEVELOPMENT_HOSTS,
]);
const PRODUCTION_ZORBEL_WORKSPACE_LABEL_EXCEPTIONS: ReadonlySet<string> = new Set(
  PRODUCTION_LABEL_EXCEPTIONS,
);

export const ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

const IPV4_LOOPBACK = /^127(?:\.\d{1,3}){3}$/;
const MAX_HOSTNAME_LENGTH = 253;
const URL_SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i;

function isIpv4Loopback(hostname: string): boolean {
  return IPV4_LOOPBACK.test(hostname) && hostname.split(".").every((part) => Number(part) <= 255);
}

export function isLoopbackHost(hostname: string): boolean {
  const host = hostname.trim().toLowerCase().replace(/^\[/, "").replace(/\]$/, "");
  return host === "localhost" || host.endsWith(".localhost") || host === "::1" || isIpv4Loopback(host);
}

/** Plain http is accepted only for loopback hosts. */
export function isHttpsOrLoopbackUrl(url: URL): boolean {
  return url.protocol === "https:" || (url.protocol === "http:" && isLoopbackHost(url.hostname));
}

export function isDirectLoopbackHostname(hostname: string): boolean {
  return ["localhost", "127.0.0.1", "[::1]"].includes(hostname.toLowerCase());
}

function isHostOrUnder(hostname: string, domain: string): boolean {
  return hostname === domain || hostname.endsWith(`.${domain}`);
}

const withoutFinalDot = (hostname: string) => hostname.replace(/\.$/, "");

export function hostnameMatchesDomain(hostname: string, domain: string): boolean {
  return isHostOrUnder(withoutFinalDot(hostname.toLowerCase()), withoutFinalDot(domain.toLowerCase()));
}

/**
 * Used for all authority, reserved-host and workspace checks: a host with a trailing dot matches none of
 * them. Do not merge this with the checks that ignore the trailing dot.
 */
function normalizeStrictHostname(hostname: string): string | undefined {
  const host = hostname.trim().toLowerCase();
  return host === "" || host.endsWith(".") ? undefined : host;
}

function isSelectableRootDomain(hostname: string): boolean {
  return (
    KNOWN_ROOT_DOMAINS.includes(hostname) ||
    hostname.endsWith(`.${DEVELOPMENT_ROOT}`) ||
    isLoopbackHost(hostname)
  );
}

/** Validates a typed or stored root domain. The messages it throws are meant for the user. */
export function normalizePalvixRootDomain(value: string): string {
  const domain = value.trim().replace(/^\./, "").replace(/\.$/, "").toLowerCase();
  if (!domain) throw new Error("Root domain is required.");

  const url = tryParseUrl(`https://${domain}`);
  if (!url) throw new Error("Root domain must be a valid host name.");
  // These differ if the input has more than a host, or if the parser dropped or mapped something (a default
  // port, an internationalised name).
  if (url.hostname !== domain) throw new Error("Root domain must be a host name only.");

  const isIpv6 = domain.startsWith("[");
  const hasValidLabels =
    domain.length <= MAX_HOSTNAME_LENGTH &&
    domain.split(".").every((label) => ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(label));
  if (!isIpv6 && !hasValidLabels) throw new Error("Root domain must be a valid host name.");
  if (!isSelectableRootDomain(domain)) throw new Error("Root domain must be a Zorbel environment.");
  return domain;
}

export function isZorbelAuthRootDomain(value: unknown): value is string {
  return typeof value === "string" && ZORBEL_AUTH_ROOT_DOMAINS.includes(value);
}

function isRetiredZorbelRegionalHostname(hostname: string): boolean {
  return ZORBEL_RETIRED_REGIONAL_ROOT_HOSTNAMES.some((root) => isHostOrUnder(hostname, root));
}

function isProductionZorbelWorkspaceLabelException(subdomain: string): boolean {
  return PRODUCTION_ZORBEL_WORKSPACE_LABEL_EXCEPTIONS.has(subdomain.trim().toLowerCase());
}

export function isZorbelAuthAuthorityHostname(hostname: string): boolean {
  const host = normalizeStrictHostname(hostname);
  return host !== undefined && ZORBEL_AUTH_AUTHORITY_HOSTNAMES.includes(host);
}

/** Returns the part of `host` before `.<domain>`, or undefined if it is not a subdomain of `domain`. */
function prefixUnder(host: string, domain: string): string | undefined {
  return host.endsWith(`.${domain}`) ? host.slice(0, -domain.length - 1) : undefined;
}

/** True for hosts reserved by the service, which look like workspaces but never are. */
export function isZorbelNonWorkspaceServiceHostname(hostname: string): boolean {
  const host = normalizeStrictHostname(hostname);
  if (host === undefined) return false;
  if (ZORBEL_NON_WORKSPACE_SERVICE_HOSTS.has(host)) return true;
  const productionPrefix = prefixUnder(host, PRODUCTION_ROOT);
  if (productionPrefix && PRODUCTION_ZORBEL_WORKSPACE_LABEL_EXCEPTIONS.has(productionPrefix)) return false;
  if (isRetiredZorbelRegionalHostname(host)) return true;

  const root = ZORBEL_AUTH_ROOT_DOMAINS.find((domain) => isHostOrUnder(host, domain));
  const prefix = root && prefixUnder(host, root);
  return prefix !== undefined && ZORBEL_NON_WORKSPACE_SERVICE_LABELS.has(prefix.split(".")[0]!);
}

/** Returns the authority if `hostname` is the workspace host `<subdomain>.<authority>`. */
export function getZorbelAuthAuthorityForWorkspaceHostname(
  hostname: string,
  subdomain: string,
): string | undefined {
  const host = normalizeStrictHostname(hostname);
  const label = subdomain.trim().toLowerCase();
  if (host === undefined || !ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(label)) return undefined;
  if (isZorbelAuthAuthorityHostname(host) || isZorbelNonWorkspaceServiceHostname(host)) return undefined;
  return ZORBEL_AUTH_AUTHORITY_HOSTNAMES.find((authority) => host === `${label}.${authority}`);
}

/**
 * Returns a key shared by all origins of one workspace. A workspace under the regional authority is the same
 * as the one with that label directly under the production root.
 */
export function getZorbelWorkspaceOriginIdentity(origin: string): string | undefined {
  const url = tryParseUrl(origin);
  if (url?.protocol !== "https:" || url.username || url.password || url.port) return undefined;
  const host = normalizeStrictHostname(url.hostname);
  if (host === undefined || isZorbelNonWorkspaceServiceHostname(host)) return undefined;

  for (const authority of ZORBEL_AUTH_AUTHORITIES_LONGEST_FIRST) {
    const label = prefixUnder(host, authority);
    if (label !== undefined && ZORBEL_WORKSPACE_SUBDOMAIN_PATTERN.test(label)) {
      return `https://${label}.${getZorbelAuthRootDomainForHostname(authority)}`;
    }
  }
  return undefined;
}

export function getZorbelAuthRootDomainForHostname(hostname: string): string | undefined {
  const host = withoutFinalDot(hostname.trim()).toLowerCase();
  if (ZORBEL_NON_WORKSPACE_SERVICE_HOSTS.has(host) && !ZORBEL_AUTH_AUTHORITY_HOSTNAMES.includes(host)) {
    return undefined;
  }
  return ZORBEL_AUTH_ROOT_DOMAINS.find((domain) => isHostOrUnder(host, domain));
}

/** Returns the auth root for a selected environment. The sibling product and loopback use production. */
export function getZorbelAuthRootDomainForProductRoot(rootDomain: string): string {
  return getZorbelAuthRootDomainForHostname(rootDomain) === DEVELOPMENT_ROOT
    ? DEVELOPMENT_ROOT
    : PRODUCTION_ROOT;
}

/** Parses text that may leave out `https://`. */
export function tryParseServerUrl(value: string): URL | undefined {
  const text = value.trim();
  return tryParseUrl(URL_SCHEME.test(text) ? text : `https://${text}`);
}

/** Parses a server URL that is only an origin. Plain http and custom ports are for loopback hosts only. */
export function parseWorkspaceServerAuthority(value: string): URL | undefined {
  const url = tryParseServerUrl(value);
  if (!url) return undefined;
  const isLoopback = isLoopbackHost(url.hostname);
  const isBare = !url.username && !url.password && url.pathname === "/" && !url.search && !url.hash;
  return isHttpsOrLoopbackUrl(url) && isBare && (isLoopback || !url.port) ? url : undefined;
}

/** A reserved label that production allows as a workspace is refused on any other server. */
export function hasRequiredProductionWorkspaceAuthorityBinding(
  subdomain: string,
  serverUrl?: string,
): boolean {
  if (!isProductionZorbelWorkspaceLabelException(subdomain)) return true;
  return parseWorkspaceServerAuthority(serverUrl ?? "")?.hostname === PRODUCTION_ROOT;
}

let currentRootDomain: string = PRODUCTION_ROOT;

/** The environment that sign-in, canonical workspace URLs and deep links refer to. */
export function getRootDomain(): string {
  return currentRootDomain;
}

export function setRootDomain(domain: string): void {
  currentRootDomain = normalizePalvixRootDomain(domain);
}
