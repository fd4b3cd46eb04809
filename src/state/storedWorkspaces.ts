import { tryParseUrl } from "../lang/urls.shared.ts";
import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import {
  getServerId,
  normalizeServerReference,
  resolveCanonicalServerUrl,
} from "../servers/serverIdentity.shared.ts";
import { sanitizeWorkspaceMetadataForPersistence } from "../servers/urlPersistence.shared.ts";
import { canonicalizeWorkspaceTabs } from "../servers/workspaceTabs.shared.ts";
import {
  buildCanonicalWorkspaceUrlForRoot,
  canonicalizeWorkspaceUrl,
} from "../servers/workspaceUrls.shared.ts";
import type { StateValues } from "./stateJson.ts";

const MAX_REFERENCE_LENGTH = 8192;

/** A stored workspace at the URL that it has today, with its last page and its tabs moved along. */
export function normalizePersistedServer(server: Server, rootDomain: string): Server {
  const { subdomain, serverUrl, accountUserHash, workspaceUserId, id } = server;
  const isServiceWorkspace = accountUserHash || workspaceUserId || id?.startsWith("palvix:workspace");
  if (!subdomain || !isServiceWorkspace) {
    const url = resolveCanonicalServerUrl(server);
    return !url || url === server.url ? server : { ...server, url };
  }

  const url = buildCanonicalWorkspaceUrlForRoot(subdomain, rootDomain, serverUrl);
  if (!url) return server;
  const previousOrigins = [server.url, server.displayUrl];
  const lastPath = server.lastPath && canonicalizeWorkspaceUrl(server.lastPath, url, previousOrigins);
  const tabs = canonicalizeWorkspaceTabs(server.tabs, url, previousOrigins);
  return {
    ...server,
    url,
    lastPath: lastPath || buildDashboardUrl(url, accountUserHash),
    ...(tabs && { tabs }),
  };
}

function buildDashboardUrl(canonicalUrl: string, userHash: string | undefined): string {
  const url = new URL("/dashboard", canonicalUrl);
  if (userHash && /^[\w-]{1,512}$/.test(userHash)) url.searchParams.set("userhash", userHash);
  return url.href;
}

/** The id of the workspace that a stored selection means, else of the first one. */
export function normalizePersistedSelectionReference(
  servers: readonly Server[],
  reference: unknown,
): string | undefined {
  if (!isBoundedString(reference, MAX_REFERENCE_LENGTH, false)) return undefined;
  const wanted = normalizeServerReference(reference);
  if (!wanted) return undefined;
  const selected = servers.find((server) =>
    [getServerId(server), server.id, server.url, server.displayUrl].includes(wanted),
  );
  const server = selected ?? servers[0];
  return server ? getServerId(server) : wanted;
}

/** Earlier versions saved addresses as they were, some with a token or a password inside. */
export function containsUrlCredentials({
  servers,
  currentView,
  lastSelectedServerUrl,
}: StateValues): boolean {
  return (
    (Array.isArray(servers) && servers.some(serverContainsPersistedUrlCredential)) ||
    isChangedBySanitizing(lastSelectedServerUrl) ||
    (isRecord(currentView) && isChangedBySanitizing(currentView.url))
  );
}

const SERVER_FIELDS = ["id", "url", "displayUrl", "lastPath", "title", "favicon", "logoUrl"];
const TAB_FIELDS = ["url", "currentUrl", "originalUrl"];

function serverContainsPersistedUrlCredential(server: unknown): boolean {
  if (!isRecord(server)) return false;
  const tabs = Array.isArray(server.tabs) ? server.tabs.filter(isRecord) : [];
  return (
    SERVER_FIELDS.some((field) => isChangedBySanitizing(server[field])) ||
    tabs.some((tab) => TAB_FIELDS.some((field) => isChangedBySanitizing(tab[field])))
  );
}

function isChangedBySanitizing(value: unknown): boolean {
  if (typeof value !== "string") return false;
  const sanitized = sanitizeWorkspaceMetadataForPersistence(value);
  return sanitized !== value && sanitized !== tryParseUrl(value)?.href;
}
