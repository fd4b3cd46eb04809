import { omitUndefined } from "../lang/records.shared.ts";
import { createLogger, errorLogFields } from "../logging/logger.shared.ts";
import { sanitizeUrlForLog } from "../logging/scrubbing.shared.ts";
import type { Server } from "./server.shared.ts";
import {
  getServerId,
  getServerPartition,
  isDefaultBrandLogoUrl,
  normalizeServerIdReference,
  resolveCanonicalServerUrl,
  tryNormalizeHttpUrl,
  tryResolvePalvixWorkspaceUrl,
} from "./serverIdentity.shared.ts";
import { canonicalizeWorkspaceTabs, isWorkspaceTab } from "./workspaceTabs.shared.ts";
import { normalizeCanonicalWorkspaceNavigationUrl } from "./workspaceUrls.shared.ts";

const logger = createLogger("servers/reducers");

/**
 * Returns the canonical form of a server record, deriving its id, partition, URL and tabs from its identity.
 * If the id contains an origin (a stable origin), `url`, `lastPath` and the tabs are kept on that origin.
 */
function normalizeServer(server: Server): Server {
  const url = resolveCanonicalServerUrl(server);
  if (!url) throw new Error("cannot handle non-http server URLs");
  const hasStableOrigin = tryResolvePalvixWorkspaceUrl(server.id) !== undefined;

  const normalized = omitUndefined<Server>({
    ...server,
    url,
    id: normalizeServerIdReference(server.id, url),
    title: normalizeTitle(server.title, url),
    displayUrl: tryNormalizeHttpUrl(server.displayUrl),
    lastPath: hasStableOrigin ? normalizeLastPath(server.lastPath, url) : server.lastPath,
    logoUrl: withoutDefaultLogo(server.logoUrl),
    favicon: withoutDefaultLogo(server.favicon),
    tabs: hasStableOrigin
      ? canonicalizeWorkspaceTabs(server.tabs, url, [server.url, server.displayUrl])
      : server.tabs?.filter(isWorkspaceTab),
  });
  return { ...normalized, id: getServerId(normalized), partition: getServerPartition(normalized) };
}

function normalizeTitle(title: string | undefined, url: string): string | undefined {
  const isUrl = title !== undefined && /^\s*https?:\/\//i.test(title);
  return isUrl ? normalizeServerIdReference(title, url) : title || undefined;
}

function normalizeLastPath(lastPath: string | undefined, url: string): string | undefined {
  return lastPath && (normalizeCanonicalWorkspaceNavigationUrl(url, lastPath) ?? url);
}

function withoutDefaultLogo(logoUrl: string | undefined): string | undefined {
  return isDefaultBrandLogoUrl(logoUrl) ? "" : logoUrl;
}

/** Logs and returns undefined if the record is invalid. */
export function tryNormalizeServer(server: Server): Server | undefined {
  try {
    return normalizeServer(server);
  } catch (error) {
    logger.warn("[reducer] Ignoring invalid server entry:", {
      id: scrubText(server.id),
      url: scrubText(server.url),
      displayUrl: scrubText(server.displayUrl),
      ...errorLogFields(error),
    });
    return undefined;
  }
}

function scrubText(value: unknown): unknown {
  return typeof value === "string" ? sanitizeUrlForLog(value) : undefined;
}
