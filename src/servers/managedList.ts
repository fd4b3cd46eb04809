import { omitUndefined } from "../lang/records.shared.ts";
import { isBoundedString } from "../lang/values.shared.ts";
import { MAX_PERSISTED_METADATA_LENGTH, MAX_PERSISTED_SERVERS } from "./persistableServers.shared.ts";
import type { Server } from "./server.shared.ts";
import { getServerId, normalizeServerIdReference, tryNormalizeHttpUrl } from "./serverIdentity.shared.ts";
import { getZorbelWorkspaceOriginIdentity } from "./serviceHosts.shared.ts";
import { MAX_PERSISTED_WORKSPACE_URL_LENGTH } from "./urlPersistence.shared.ts";

export interface ManagedServer {
  readonly title: string;
  readonly url: string;
}

/** The file maps titles to URLs. Malformed entries are skipped. */
export function normalizeServerConfiguration(configuration: Record<string, unknown>): ManagedServer[] {
  return Object.entries(configuration)
    .flatMap(([title, value]) => {
      const url = toCanonicalWorkspaceUrl(value);
      return url && isBoundedString(title, MAX_PERSISTED_METADATA_LENGTH, false) ? [{ title, url }] : [];
    })
    .slice(0, MAX_PERSISTED_SERVERS);
}

/** The administrator may have copied the URL of a page, or of a regional host. Accounts' workspaces have neither. */
function toCanonicalWorkspaceUrl(value: unknown): string | undefined {
  const url = isBoundedString(value, MAX_PERSISTED_WORKSPACE_URL_LENGTH, false) && tryNormalizeHttpUrl(value);
  const identity = url ? getZorbelWorkspaceOriginIdentity(new URL(url).origin) : undefined;
  return identity && `${identity}/`;
}

/** A managed entry renames the workspace with the same URL, or is added if there is none. */
export function mergeServers(
  persisted: readonly Server[],
  managed: readonly ManagedServer[],
): { servers: Server[]; managedChanged: boolean } {
  const merged = new Map<string, Server>();
  /** Returns true if the server was added or its title changed. */
  const add = (key: string, server: Server): boolean => {
    const known = merged.get(key);
    if (!known && merged.size >= MAX_PERSISTED_SERVERS) return false;
    merged.set(key, { ...known, ...server });
    return known?.title !== server.title;
  };

  const saved = persisted.flatMap(normalizeEntry);
  const current = saved.filter((server) => !isOutdatedManagedServer(server, managed));
  for (const server of current) add(getServerId(server), server);
  const changes = managed.flatMap(normalizeEntry).map((server) => {
    const [key = getServerId(server)] = [...merged].find(([, { url }]) => url === server.url) ?? [];
    return add(key, server);
  });
  const managedChanged = current.length < saved.length || changes.includes(true);
  return { servers: [...merged.values()], managedChanged };
}

/** Earlier versions saved a managed workspace under the URL that the administrator wrote. */
function isOutdatedManagedServer(server: Server, managed: readonly ManagedServer[]): boolean {
  if (server.accountUserHash || server.workspaceUserId) return false;
  const url = toCanonicalWorkspaceUrl(server.url);
  return url !== server.url && managed.some((entry) => entry.url === url);
}

function normalizeEntry(server: Server): Server[] {
  const url = tryNormalizeHttpUrl(server.url);
  if (!url) return [];
  const displayUrl = tryNormalizeHttpUrl(server.displayUrl);
  const id = normalizeServerIdReference(server.id, url);
  return [omitUndefined({ ...server, url, displayUrl, id, title: normalizeServerTitle(server.title, url) })];
}

function normalizeServerTitle(title: unknown, url: string): string {
  if (!isBoundedString(title, MAX_PERSISTED_METADATA_LENGTH, false)) return url;
  return /^\s*https?:\/\//i.test(title) ? (tryNormalizeHttpUrl(title.trim()) ?? url) : title;
}
