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

/** Migrates a saved workspace, including its `lastPath` and tabs, to its current canonical URL. */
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

/** A saved workspace at each stage of being restored. */
export interface RestoredWorkspace {
  /** The record as saved. Saved selections may still refer to its old id or URL. */
  readonly saved: Server;
  readonly moved: Server;
  /** `moved` after the store's normalization, in which the host in the workspace id overrides the URL. */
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

/** Keeps the first workspace per id. Separately saved workspaces can have the same id after URL migration. */
export function withoutRepeatedWorkspaces(
  workspaces: readonly RestoredWorkspace[],
): readonly RestoredWorkspace[] {
  const ids = new Set<string>();
  return workspaces.filter(({ server }) => !ids.has(getServerId(server)) && ids.add(getServerId(server)));
}

/** Resolves a saved selection to a workspace id, falling back to the first workspace. */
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

/** Earlier versions saved URLs unsanitized, so they may contain a token or password. */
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
