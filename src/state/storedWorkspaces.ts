import { tryParseUrl } from "../lang/urls.shared.ts";
import { areJsonValuesEqual, isBoundedString, isRecord } from "../lang/values.shared.ts";
import { sanitizeServerForPersistence } from "../servers/persistableServers.shared.ts";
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
import type { SettingsSource } from "./settingsSources.ts";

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
}: SettingsSource): boolean {
  return (
    !areJsonValuesEqual(servers?.map(sanitizeServerForPersistence), servers) ||
    isChangedBySanitizing(lastSelectedServerUrl) ||
    (isRecord(currentView) && isChangedBySanitizing(currentView.url))
  );
}

function isChangedBySanitizing(value: unknown): boolean {
  if (typeof value !== "string") return false;
  const sanitized = sanitizeWorkspaceMetadataForPersistence(value);
  return sanitized !== value && sanitized !== tryParseUrl(value)?.href;
}
