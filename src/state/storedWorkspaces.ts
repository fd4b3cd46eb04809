import { tryParseUrl } from "../lang/urls.shared.ts";
import { areJsonValuesEqual, isBoundedString, isRecord } from "../lang/values.shared.ts";
import { tryNormalizeServer } from "../servers/normalizeServer.shared.ts";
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
import type { SettingsSource } from "./settings/settingsSources.ts";

const MAX_REFERENCE_LENGTH = 8192;

/** A stored workspace at the URL that it has today, with its last page and its tabs moved along. */
function normalizePersistedServer(server: Server, rootDomain: string): Server {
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

/** A saved workspace on its way into the store. */
export interface RestoredWorkspace {
  /** As it was saved, which is how selections may name it still. */
  readonly saved: Server;
  readonly moved: Server;
  /** What the store makes of it: there, the host that a workspace's id names wins over its URL. */
  readonly server: Server;
}

export function restoreWorkspaces(
  servers: readonly Server[],
  rootDomain: string,
): readonly RestoredWorkspace[] {
  return servers.flatMap((saved) => {
    const moved = normalizePersistedServer(saved, rootDomain);
    const server = tryNormalizeServer(moved);
    return server ? [{ saved, moved, server }] : [];
  });
}

/** Workspaces that were saved apart may have come to one address, and are one from then on. */
export function withoutRepeatedWorkspaces(
  workspaces: readonly RestoredWorkspace[],
): readonly RestoredWorkspace[] {
  const ids = new Set<string>();
  return workspaces.filter(({ server }) => !ids.has(getServerId(server)) && ids.add(getServerId(server)));
}

/** The id of the workspace that a stored selection means, else of the first one. */
export function normalizePersistedSelectionReference(
  workspaces: readonly RestoredWorkspace[],
  reference: unknown,
): string | undefined {
  if (!isBoundedString(reference, MAX_REFERENCE_LENGTH, false)) return undefined;
  const wanted = normalizeServerReference(reference);
  if (!wanted) return undefined;
  const isWanted = (server: Server) =>
    [getServerId(server), server.id, server.url, server.displayUrl].includes(wanted);
  const selected =
    workspaces.find(({ server }) => isWanted(server)) ??
    workspaces.find(({ saved }) => isWanted(saved)) ??
    workspaces[0];
  return selected ? getServerId(selected.server) : wanted;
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
