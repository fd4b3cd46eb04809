/*
 * Turns any value into a valid server list, and reduces the list in the store to what is saved.
 * Each record is rebuilt from its validated fields, given its canonical URL and tabs, and then
 * checked for duplicates; selection sanitises the outcome and compares it with the list it
 * returned before. Unchanged input keeps its object identity at each stage, which lets later
 * stages and callers skip work. Results are remembered by reference in module state, so lists and
 * records must be replaced, never changed in place.
 */
import { memoizeByObject } from "../lang/memoize.shared.ts";
import { haveSameFields, haveSameItems, omitUndefined } from "../lang/records.shared.ts";
import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import type { RootState } from "../store/rootState.shared.ts";
import {
  coercePersistableTabList,
  isPrivateFileTabUrl,
  sanitizeTabForPersistence,
  toPersistedPageUrl,
} from "./persistableTabs.shared.ts";
import type { Server, ServerTab } from "./server.shared.ts";
import {
  getServerId,
  resolveCanonicalServerUrl,
  tryNormalizeHttpUrl,
  tryResolvePalvixWorkspaceUrl,
} from "./serverIdentity.shared.ts";
import {
  MAX_PERSISTED_WORKSPACE_URL_LENGTH,
  sanitizeWorkspaceMetadataForPersistence,
  sanitizeWorkspaceUrlForPersistence,
} from "./urlPersistence.shared.ts";
import { canonicalizeWorkspaceTabs } from "./workspaceTabs.shared.ts";
import { canonicalizeWorkspaceUrl, parseAbsoluteOrigin } from "./workspaceUrls.shared.ts";

/**
 * Counts raw entries, so invalid and duplicate ones use up places too.
 */
export const MAX_PERSISTED_SERVERS = 128;
export const MAX_PERSISTED_METADATA_LENGTH = 4096;
/**
 * Shared, so that repeated calls with something other than an array return the same reference.
 */
const EMPTY_SERVERS: readonly Server[] = [];

const isUrlText = (value: unknown) => isBoundedString(value, MAX_PERSISTED_WORKSPACE_URL_LENGTH);
const isText = (value: unknown) => isBoundedString(value, MAX_PERSISTED_METADATA_LENGTH);
const isFlag = (value: unknown) => typeof value === "boolean";

/** The fields that are persisted besides `url` and `tabs`. All others are transient. */
const SERVER_FIELD_VALIDATORS: { readonly [Field in keyof Server]?: (value: unknown) => boolean } = {
  id: isText,
  title: isText,
  lastPath: isUrlText,
  userLoggedIn: isFlag,
  subdomain: isText,
  displayUrl: isUrlText,
  isOwner: isFlag,
  chatUsername: isText,
  workspaceId: Number.isSafeInteger,
  workspaceUserId: Number.isSafeInteger,
  primaryColor: isText,
  workspaceName: isText,
  logoUrl: isUrlText,
  accountEmail: isText,
  accountUserHash: isText,
  partition: isText,
  serverUrl: isUrlText,
};

function coerceServerRecord(record: Record<string, unknown>): Server | undefined {
  // Only fields named in the table are copied, which is how unknown and transient ones fall away.
  // A field that fails its check is lost alone, not the record.
  const fields = Object.entries(SERVER_FIELD_VALIDATORS).filter(([field, isValid]) => isValid(record[field]));
  const valid: Partial<Server> = Object.fromEntries(fields.map(([field]) => [field, record[field]]));
  // Required even if the id names an origin, because the stored URL is needed below to tell
  // whether the workspace has moved.
  if (!isBoundedString(record.url, MAX_PERSISTED_WORKSPACE_URL_LENGTH, false)) return undefined;
  const url = resolveCanonicalServerUrl({ ...valid, url: record.url });
  if (!url) return undefined;
  const tabs = Array.isArray(record.tabs) ? coercePersistableTabList(record.tabs, url) : undefined;
  const server = moveToNamedOrigin(omitUndefined<Server>({ ...valid, url, tabs }), record.url);
  return haveSameFields(record, server) ? (record as unknown as Server) : server;
}

/**
 * If the origin in a workspace's id differs from its stored URL, moves `lastPath` and the tabs to it now,
 * while the old origin is still known. Later they would look foreign and be dropped.
 */
function moveToNamedOrigin(server: Server, storedUrl: string): Server {
  const { id, url, lastPath, tabs, displayUrl } = server;
  // Pages under the displayUrl's origin count as the workspace's own as well and move along.
  const previousOrigins = [storedUrl, displayUrl];
  const hasMoved = parseAbsoluteOrigin(storedUrl) !== parseAbsoluteOrigin(url);
  // Without an origin in the id, the new URL came from url or lastPath, and the pages stay where
  // they are.
  if (!hasMoved || !tryResolvePalvixWorkspaceUrl(id)) return server;
  return omitUndefined({
    ...server,
    lastPath: lastPath && (canonicalizeWorkspaceUrl(lastPath, url, previousOrigins) ?? lastPath),
    tabs: canonicalizeWorkspaceTabs(tabs, url, previousOrigins),
  });
}

const coerceRememberedServerRecord = memoizeByObject(coerceServerRecord);

/** Returns the same object if it is valid, a repaired copy if possible, and otherwise undefined. */
export function coercePersistableServer(value: unknown): Server | undefined {
  return isRecord(value) ? coerceRememberedServerRecord(value) : undefined;
}

/** Servers of different workspace users may share a URL. For other servers, the first per URL is kept. */
function withoutDuplicates(servers: readonly Server[]): readonly Server[] {
  const ids = new Set<string>();
  const urls = new Set<string>();
  return servers.filter((server) => {
    // Needs coerced servers: for one with neither a workspace user nor an id, getServerId parses
    // the URL and throws if it is invalid.
    const id = getServerId(server);
    const isWorkspace = server.workspaceUserId !== undefined;
    if (ids.has(id) || (!isWorkspace && urls.has(server.url))) return false;
    ids.add(id);
    // The URL of a workspace user's server is not recorded, so a server without a user may follow
    // it with the same URL.
    if (!isWorkspace) urls.add(server.url);
    return true;
  });
}

/**
 * Holds lists already known to be valid, whether passed in or built here. Being weak, it doesn't
 * keep old lists in memory.
 */
const validatedPersistableServerArrays = new WeakSet<readonly unknown[]>();

/** Coerces any value to a valid list. Returns the same array if nothing needed repair. */
export function coercePersistableServers(value: unknown): readonly Server[] {
  if (!Array.isArray(value)) return EMPTY_SERVERS;
  if (validatedPersistableServerArrays.has(value)) return value;
  const servers = withoutDuplicates(
    value
      .slice(0, MAX_PERSISTED_SERVERS)
      .map(coercePersistableServer)
      .filter((server) => server !== undefined),
  );
  // Comparing items works because coercion returns a valid record itself. A list that was cut,
  // filtered or repaired differs and is replaced.
  const result = haveSameItems(value, servers) ? value : servers;
  validatedPersistableServerArrays.add(result);
  return result;
}

function showsPrivateFile(tab: ServerTab): boolean {
  // One match is enough: a tab opened on an ordinary page may since have navigated to a file.
  // Absent URLs default to an empty string and don't match.
  return [tab.url, tab.currentUrl, tab.originalUrl].some(isPrivateFileTabUrl);
}

/**
 * Passes undefined through, so that an absent field is omitted from the saved record.
 */
const sanitizeUrl = (url: string | undefined) =>
  url === undefined ? undefined : sanitizeWorkspaceUrlForPersistence(url);
const sanitizeText = (text: string | undefined) =>
  text === undefined ? undefined : sanitizeWorkspaceMetadataForPersistence(text);

/** Returns the server as persisted: without credentials, private file tabs and transient fields. */
export const sanitizeServerForPersistence: (server: Server) => Server = memoizeByObject((server) =>
  omitUndefined({
    ...server,
    id: sanitizeText(server.id),
    url: sanitizeWorkspaceUrlForPersistence(server.url),
    title: sanitizeText(server.title),
    displayUrl: sanitizeUrl(server.displayUrl),
    lastPath: server.lastPath && toPersistedPageUrl(server.lastPath),
    logoUrl: tryNormalizeHttpUrl(server.logoUrl),
    tabs: server.tabs?.filter((tab) => !showsPrivateFile(tab)).map(sanitizeTabForPersistence),
    badge: undefined,
    favicon: undefined,
    pageTitle: undefined,
    webContentsId: undefined,
  }),
);

function arePersistedServersEqual(left: Server, right: Server): boolean {
  if (left === right) return true;
  // Sanitising builds a new tabs array each time, so tabs are taken out here and compared one by
  // one below.
  const { tabs: leftTabs, ...leftFields } = left;
  const { tabs: rightTabs, ...rightFields } = right;
  if (!haveSameFields(leftFields, rightFields)) return false;
  // A server without tabs equals only another without tabs, not one with an empty array.
  if (!leftTabs || !rightTabs) return leftTabs === rightTabs;
  return (
    leftTabs.length === rightTabs.length &&
    leftTabs.every((tab, index) => tab === rightTabs[index] || haveSameFields(tab, rightTabs[index]!))
  );
}

let previousPersistedServers: readonly Server[] | undefined;

/**
 * Returns the list as persisted. Reuses the previous array if nothing in it differs, because a new array
 * triggers a save.
 */
function stabilizePersistedServers(servers: readonly Server[]): readonly Server[] {
  const written = servers.map(sanitizeServerForPersistence);
  const previous = previousPersistedServers;
  // On the first call there is no previous list, and its undefined length matches no number.
  // Servers are compared by position, so reordering the side bar gives a new array.
  if (
    previous?.length === written.length &&
    written.every((server, index) => arePersistedServersEqual(server, previous[index]!))
  ) {
    return previous;
  }
  previousPersistedServers = written;
  return written;
}

let lastSelection: { readonly servers: unknown; readonly persistable: readonly Server[] } | undefined;

export function selectPersistableServers({ servers }: Pick<RootState, "servers">): readonly Server[] {
  // A first, cheap check by reference. If only a badge changes, the store's list is new and the
  // work is repeated, but stabilizing still yields the previous array.
  if (lastSelection?.servers !== servers) {
    const persistable = stabilizePersistedServers(coercePersistableServers(servers));
    lastSelection = { servers, persistable };
  }
  return lastSelection!.persistable;
}
