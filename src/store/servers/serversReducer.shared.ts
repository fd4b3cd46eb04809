import { haveSameItems, omitUndefined } from "../../lang/records.shared.ts";
import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import { tryNormalizeServer } from "../../servers/normalizeServer.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId, WORKSPACE_USER_ID_PREFIX } from "../../servers/serverIdentity.shared.ts";
import { canonicalizeWorkspaceTabs } from "../../servers/workspaceTabs.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../servers/workspaceUrls.shared.ts";
import type { ActionPayloads } from "../actionPayloads.shared.ts";
import * as actions from "../actions.shared.ts";
import { canonicalizeUrlReference, findServerIndexByReference, update } from "./serverPatches.shared.ts";
import {
  reduceTabActivated,
  reduceTabActivatedByIndex,
  reduceTabAdded,
  reduceTabRemoved,
  reduceTabTitleUpdated,
  reduceTabUrlUpdated,
} from "./tabActions.shared.ts";

type Servers = readonly Server[];

const NO_SERVERS: Servers = [];

/**
 * Reducer for the workspaces, in side bar order. Returns the same array if an action changes nothing, because
 * subscribers compare by identity.
 */
export function servers(state: Servers = NO_SERVERS, action: actions.DesktopAction): Servers {
  const { payload } = action;
  switch (action.type) {
    case actions.SERVER_TAB_ADDED:
      return reduceTabAdded(state, payload);
    case actions.SERVER_TAB_REMOVED:
      return reduceTabRemoved(state, payload);
    case actions.SERVER_TAB_ACTIVATED:
      return reduceTabActivated(state, payload);
    case actions.SERVER_TAB_ACTIVATED_BY_INDEX:
      return reduceTabActivatedByIndex(state, payload);
    case actions.SERVER_TAB_TITLE_UPDATED:
      return reduceTabTitleUpdated(state, payload);
    case actions.SERVER_TAB_URL_UPDATED:
      return reduceTabUrlUpdated(state, payload);

    case actions.WORKSPACE_VIEW_PAGE_TITLE_CHANGED:
      return update(state, payload.url, { pageTitle: payload.pageTitle });
    case actions.WORKSPACE_VIEW_UNREAD_CHANGED:
      return update(state, payload.url, { badge: payload.badge });
    case actions.WORKSPACE_VIEW_USER_LOGGED_IN:
      return update(state, payload.url, { userLoggedIn: payload.userLoggedIn });
    case actions.WORKSPACE_VIEW_ATTACHED:
      return update(state, payload.url, { webContentsId: payload.webContentsId });
    case actions.WORKSPACE_VIEW_DID_NAVIGATE:
      return reduceDidNavigate(state, payload);

    case actions.PALVIX_WORKSPACES_LOADED:
      return reduceWorkspacesLoaded(state, payload);
    case actions.PALVIX_ADD_WORKSPACE:
      return reduceAddWorkspace(state, payload);
    case actions.PALVIX_ACCOUNT_DISCONNECTED:
      return without(state, ({ accountUserHash }) =>
        Boolean(accountUserHash && accountUserHash === payload.userHash),
      );
    case actions.PALVIX_LOGOUT_ALL:
      return state.length === 0 ? state : NO_SERVERS;
    case actions.SIDE_BAR_REMOVE_SERVER_CLICKED: {
      const removedId = canonicalizeUrlReference(payload);
      return without(state, (server) => getServerId(server) === removedId);
    }
    case actions.SIDE_BAR_SERVERS_SORTED:
      return reduceServersSorted(state, payload);
    case actions.SERVERS_LOADED:
    case actions.APP_SETTINGS_LOADED:
      return reduceServersLoaded(state, payload);
    default:
      return state;
  }
}

function without(state: Servers, isRemoved: (server: Server) => boolean): Servers {
  return state.some(isRemoved) ? state.filter((server) => !isRemoved(server)) : state;
}

function reduceDidNavigate(
  state: Servers,
  { url, pageUrl }: ActionPayloads["workspace-view/did-navigate"],
): Servers {
  const server = state[findServerIndexByReference(state, url)];
  if (!server || !pageUrl) return state;
  const lastPath = normalizeWorkspaceNavigationUrl(server.url, pageUrl);
  return update(state, url, { lastPath });
}

function reduceServersSorted(state: Servers, references: readonly string[]): Servers {
  const positions = new Map(
    references.map((reference, position) => [canonicalizeUrlReference(reference), position]),
  );
  const positionOf = (server: Server) => positions.get(getServerId(server)) ?? references.length;
  const sorted = state.toSorted((left, right) => positionOf(left) - positionOf(right));
  return haveSameItems(state, sorted) ? state : sorted;
}

function isPalvixWorkspaceServer(server: Server): boolean {
  return Boolean(server.workspaceUserId) || Boolean(server.id?.startsWith(WORKSPACE_USER_ID_PREFIX));
}

/**
 * Removes the workspaces that a synced account has left, and unlisted ones whose account is unknown. New ones arrive
 * through `PALVIX_ADD_WORKSPACE`. The workspaces of all other accounts stay, with their tabs. If the OS has lost the
 * encryption key, the user has to sign in to each account again, and the first one's sync must not remove the
 * workspaces of the next.
 */
function reduceWorkspacesLoaded(
  state: Servers,
  { workspaces, syncedUserHashes }: ActionPayloads["palvix/workspaces-loaded"],
): Servers {
  const synced = new Set(syncedUserHashes);
  const ids = new Set(workspaces.map(({ serverId }) => serverId));
  const workspaceUserIds = new Set<number | undefined>(workspaces.map((entry) => entry.workspaceUserId));
  const isListed = (server: Server) =>
    workspaceUserIds.has(server.workspaceUserId) || ids.has(getServerId(server));
  const isSynced = ({ accountUserHash }: Server) =>
    accountUserHash ? synced.has(accountUserHash) : synced.size > 0;
  return without(state, (server) => isPalvixWorkspaceServer(server) && isSynced(server) && !isListed(server));
}

/** A workspace that gets another address, and so another id, is still the same one. */
export function isSameWorkspaceServer(existing: Server, candidate: Server): boolean {
  return (
    getServerId(existing) === getServerId(candidate) ||
    (Boolean(candidate.workspaceUserId) && existing.workspaceUserId === candidate.workspaceUserId) ||
    ((existing.accountUserHash || "") === (candidate.accountUserHash || "") && existing.url === candidate.url)
  );
}

/** True if `existing` was added by URL only and `candidate` is an account's workspace at the same URL. */
function isIdentitylessUrlMatch(existing: Server, candidate: Server): boolean {
  return (
    !existing.workspaceUserId &&
    !existing.accountUserHash &&
    Boolean(candidate.workspaceUserId || candidate.accountUserHash) &&
    existing.url === candidate.url
  );
}

/** Returns the server's tabs, migrated to `url` if the service has moved the workspace. */
function getTabsOn(url: string, existing: Server): Server["tabs"] {
  if (existing.url === url) return existing.tabs;
  return canonicalizeWorkspaceTabs(existing.tabs, url, [existing.url, existing.displayUrl]);
}

/**
 * A workspace that is already in the store keeps its own tabs. Those in the payload are a copy that the root page's
 * sync made: since then the user may have closed or opened a tab.
 */
function reduceAddWorkspace(state: Servers, { server }: ActionPayloads["palvix/add-workspace"]): Servers {
  const candidate = tryNormalizeServer(server);
  if (!candidate) return state;
  const same = state.find((server) => isSameWorkspaceServer(server, candidate));
  const existing = same ?? state.find((server) => isIdentitylessUrlMatch(server, candidate));
  if (!existing) return [...state, candidate];

  const merged = tryNormalizeServer({
    ...existing,
    ...candidate,
    title: same ? (candidate.title ?? same.title) : (existing.title ?? candidate.title),
    tabs: getTabsOn(candidate.url, existing),
  });
  return merged && !areJsonValuesEqual(existing, merged)
    ? state.with(state.indexOf(existing), merged)
    : state;
}

function reduceServersLoaded(
  state: Servers,
  { servers: source = state }: ActionPayloads["servers/loaded"],
): Servers {
  const loaded = source.flatMap((record) => {
    const server = tryNormalizeServer(record);
    if (!server) return [];
    const current = state.find((known) => getServerId(known) === getServerId(server));
    const tabs = record.tabs ? server.tabs : current?.tabs;
    return [omitUndefined({ ...server, tabs })];
  });
  return areJsonValuesEqual(state, loaded) ? state : loaded;
}
