import { memoizeByObject } from "../lang/memoize.shared.ts";
import { sha256Hex } from "../lang/sha256.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import type { Server } from "./server.shared.ts";
import { isHttpsOrLoopbackUrl, isLoopbackHost } from "./serviceHosts.shared.ts";
import { sanitizeWorkspaceUrlForPersistence } from "./urlPersistence.shared.ts";

export const WORKSPACE_USER_ID_PREFIX = "palvix:workspace-user:";

const WORKSPACE_USER_ID_WITH_ORIGIN = /^palvix:workspace-user:\d+:([^/?#]+)$/;
const LOOPBACK_SUFFIX_PREFIX = "http@";
const DEFAULT_BRAND_LOGO_PATH = /\/api\/v1\/zorbel-logo(?:_dark)?\.svg$/i;

/** The fields from which a server's id and partition are derived. */
export type ServerIdentity = Pick<Server, "id" | "url" | "workspaceUserId">;

/** Normalises a server URL for storage and comparison. Returns undefined if it is not a valid one. */
export function tryNormalizeHttpUrl(value: string | null | undefined): string | undefined {
  const url = value ? tryParseUrl(value) : undefined;
  if (!url || !isHttpsOrLoopbackUrl(url) || url.username || url.password) return undefined;
  return sanitizeWorkspaceUrlForPersistence(url.href) || undefined;
}

export function normalizeServerIdReference(
  value: string | null | undefined,
  fallback: string,
): string | undefined {
  const reference = value?.trim();
  if (!reference) return undefined;
  return /^https?:\/\//i.test(reference) ? (tryNormalizeHttpUrl(reference) ?? fallback) : reference;
}

export function normalizeServerReference(value: string | null | undefined): string {
  return normalizeServerIdReference(value, "") ?? "";
}

/** True for the service's placeholder logo, which doesn't identify a workspace. */
export function isDefaultBrandLogoUrl(value: string | null | undefined): boolean {
  const url = value ? tryParseUrl(value) : undefined;
  return url !== undefined && DEFAULT_BRAND_LOGO_PATH.test(url.pathname);
}

/** Extracts the origin from a workspace's server id. */
export function tryResolvePalvixWorkspaceUrl(serverId: string | null | undefined): string | undefined {
  const suffix = serverId?.toLowerCase().match(WORKSPACE_USER_ID_WITH_ORIGIN)?.[1];
  if (!suffix) return undefined;
  const isLoopback = suffix.startsWith(LOOPBACK_SUFFIX_PREFIX);
  const url = tryParseUrl(
    isLoopback ? `http://${suffix.slice(LOOPBACK_SUFFIX_PREFIX.length)}/` : `https://${suffix}/`,
  );
  if (!url || url.username || url.password) return undefined;
  const isNameable = isLoopback ? isLoopbackHost(url.hostname) : !url.port;
  return isNameable ? `${url.origin}/` : undefined;
}

function getDirectoryUrl(value: string | undefined): string | undefined {
  const url = tryNormalizeHttpUrl(value);
  return url && new URL(".", url).href;
}

/** The origin in the id takes precedence over `url`, which may be stale. */
export function resolveCanonicalServerUrl(
  server: Partial<Pick<Server, "id" | "url" | "lastPath">>,
): string | undefined {
  return (
    tryResolvePalvixWorkspaceUrl(server.id) ??
    tryNormalizeHttpUrl(server.url) ??
    tryResolvePalvixWorkspaceUrl(server.url) ??
    getDirectoryUrl(server.lastPath)
  );
}

function getServerIdOriginSuffix(url: string): string {
  const { protocol, hostname, host } = new URL(url);
  return protocol === "http:" && isLoopbackHost(hostname) ? LOOPBACK_SUFFIX_PREFIX + host : hostname;
}

export function buildPalvixServerId(workspaceUserId: number | undefined, url?: string): string | undefined {
  if (!workspaceUserId) return undefined;
  const id = `${WORKSPACE_USER_ID_PREFIX}${workspaceUserId}`;
  return url ? `${id}:${getServerIdOriginSuffix(url)}` : id;
}

function tryBuildPalvixServerId(workspaceUserId: number | undefined, url?: string): string | undefined {
  return url && !tryParseUrl(url) ? undefined : buildPalvixServerId(workspaceUserId, url);
}

/** Identifies the workspace in the store, view keys, actions and IPC messages. */
export const getServerId: (server: ServerIdentity) => string = memoizeByObject(
  ({ id, url, workspaceUserId }) => tryBuildPalvixServerId(workspaceUserId, url) ?? (id || new URL(url).href),
);

// A workspace's cookies and storage are saved under its partition name. Changing these formats or the hash
// signs every user out.

function hashPartitionOrigin(url: string): string {
  return sha256Hex(new URL(url).origin);
}

function buildServerPartition(url: string): string {
  return `persist:zorbel-origin-v2-${hashPartitionOrigin(url)}`;
}

export function buildPalvixPartition(workspaceUserId: number | undefined, url?: string): string | undefined {
  if (!workspaceUserId) return undefined;
  const partition = `persist:palvix-workspace-user-v2-${workspaceUserId}`;
  return url ? `${partition}-${hashPartitionOrigin(url)}` : partition;
}

/** One partition per workspace user, so that two accounts in one workspace never share cookies. */
export function getServerPartition(server: Pick<Server, "url" | "workspaceUserId">): string {
  return buildPalvixPartition(server.workspaceUserId, server.url) ?? buildServerPartition(server.url);
}

export function findServerById(servers: readonly Server[], id: string): Server | undefined {
  return servers.find((server) => getServerId(server) === id || server.id === id);
}

export function findServerByUrl(servers: readonly Server[], url: string): Server | undefined {
  const key = tryNormalizeHttpUrl(url) ?? tryResolvePalvixWorkspaceUrl(url);
  return key === undefined ? undefined : servers.find((server) => resolveCanonicalServerUrl(server) === key);
}

/**
 * Finds a server by id, or else by URL. For the id of a removed workspace, this can be another account's record
 * of it.
 */
export function findServerByReference(servers: readonly Server[], reference: string): Server | undefined {
  return findServerById(servers, reference) ?? findServerByUrl(servers, reference);
}

function findServerByDisplayUrl(servers: readonly Server[], reference: string): Server | undefined {
  const key = tryNormalizeHttpUrl(reference);
  return key === undefined
    ? undefined
    : servers.find((server) => tryNormalizeHttpUrl(server.displayUrl) === key);
}

export interface SelectedServerResolution {
  readonly server: Server;
  /** True if the reference matched no server and the first one was used instead. */
  readonly isFallback: boolean;
}

export function resolveSelectedServer(
  servers: readonly Server[],
  reference: string | null | undefined,
): SelectedServerResolution | undefined {
  const found =
    reference && (findServerByReference(servers, reference) ?? findServerByDisplayUrl(servers, reference));
  if (found) return { server: found, isFallback: false };
  return servers[0] && { server: servers[0], isFallback: true };
}
