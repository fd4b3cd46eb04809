import { atom } from "jotai/vanilla";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import {
  coercePersistableServers,
  MAX_PERSISTED_METADATA_LENGTH,
  MAX_PERSISTED_SERVERS,
  selectPersistableServers,
} from "../../servers/persistableServers.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { getSignedInWorkspaceOwners } from "../../store/accounts/hiddenWorkspaces.shared.ts";
import {
  PALVIX_ADD_WORKSPACE,
  PALVIX_WORKSPACES_LOADED,
  SIDE_BAR_REMOVE_SERVER_CLICKED,
} from "../../store/actions.shared.ts";
import {
  desktopStore,
  getState,
  listen,
  rootStateAtom,
  subscribeBeforeDispatch,
} from "../../store/store.shared.ts";
import {
  currentServerAtom,
  findMatchingServer,
  lastSelectedServerUrlAtom,
  setCurrentViewState,
} from "./currentView.shared.ts";
import { createPersistedAtom } from "./persistedAtom.shared.ts";

/**
 * The tabs and side bar places of workspaces that the user has hidden, or whose account's session the service has
 * ended. The root page's sync gives them back when it adds the workspace again.
 */
interface RemovedWorkspaces {
  /** The latest first. Each has only the fields that `toRemovedWorkspace` keeps. */
  readonly workspaces: readonly Server[];
  /** Server ids in side bar order, of `workspaces` and of those that were next to them. */
  readonly order: readonly string[];
  /** The accounts whose sign-out by the user is not finished, although their sessions are revoked. */
  readonly signedOutUserHashes: readonly string[];
}

const { atom: removedWorkspacesAtom, set: setRemovedWorkspaces } = createPersistedAtom<RemovedWorkspaces>(
  "removedWorkspaces",
  { workspaces: [], order: [], signedOutUserHashes: [] },
  (value) =>
    isRecord(value)
      ? {
          workspaces: coercePersistableServers(value.workspaces),
          order: coerceIds(value.order),
          signedOutUserHashes: coerceIds(value.signedOutUserHashes),
        }
      : undefined,
);

/** The workspace that the user selected last, if the service has ended the session of its account since. */
export const endedSelectionAtom = atom((get) => {
  const { palvix } = get(rootStateAtom);
  const removed = findMatchingServer(get(removedWorkspacesAtom).workspaces, get(lastSelectedServerUrlAtom));
  const owner = removed?.accountUserHash;
  if (!owner || getSignedInWorkspaceOwners(palvix).has(owner)) return undefined;
  return palvix.hiddenWorkspaceIds.includes(getServerId(removed)) ? undefined : removed;
});

function coerceIds(value: unknown): string[] {
  const isId = (id: unknown) => isBoundedString(id, MAX_PERSISTED_METADATA_LENGTH, false);
  return Array.isArray(value) ? value.slice(0, 2 * MAX_PERSISTED_SERVERS).filter(isId) : [];
}

export function findRemovedWorkspace(serverId: string): Server | undefined {
  const { workspaces } = desktopStore.get(removedWorkspacesAtom);
  return workspaces.find((server) => getServerId(server) === serverId);
}

/** Returns the side bar's order with `serverId` back in the place that it had before it was removed. */
export function getOrderWithRestored(serverId: string): string[] {
  const ids = getState().servers.map(getServerId);
  const others = ids.filter((id) => id !== serverId);
  return insertMissing(others, desktopStore.get(removedWorkspacesAtom).order);
}

/** Adds the ids that only `order` has to `ids`, each after the one that precedes it in `order`. */
function insertMissing(ids: readonly string[], order: readonly string[]): string[] {
  const merged = [...ids];
  for (const [index, id] of order.entries()) {
    const previous = order[index - 1];
    if (!merged.includes(id)) merged.splice(previous ? merged.indexOf(previous) + 1 : 0, 0, id);
  }
  return merged;
}

/** Keeps the places of `workspaces` and `sideBar` only, so that no id of a signed-out account is saved. */
function save(changes: Partial<RemovedWorkspaces>, sideBar = getState().servers): void {
  const next = { ...desktopStore.get(removedWorkspacesAtom), ...changes };
  const ids = new Set([...next.workspaces, ...sideBar].map(getServerId));
  setRemovedWorkspaces({ ...next, order: next.order.filter((id) => ids.has(id)) });
}

function remember(removed: readonly Server[]): void {
  if (removed.length === 0) return;
  const { workspaces, order } = desktopStore.get(removedWorkspacesAtom);
  save({
    workspaces: [...removed.map(toRemovedWorkspace), ...workspaces],
    order: insertMissing(getState().servers.map(getServerId), order),
  });
}

function toRemovedWorkspace(server: Server): Server {
  const { id, url, workspaceName, workspaceUserId, accountUserHash, accountEmail } = server;
  const { partition, userLoggedIn, lastPath, tabs } = server;
  const identity = { id, url, workspaceName, workspaceUserId, accountUserHash, accountEmail };
  return { ...identity, partition, userLoggedIn, lastPath, tabs };
}

function forget(isForgotten: (server: Server) => boolean): void {
  const { workspaces } = desktopStore.get(removedWorkspacesAtom);
  if (workspaces.some(isForgotten)) save({ workspaces: workspaces.filter((server) => !isForgotten(server)) });
}

/**
 * Call before removing an account whose session the service has ended. Its workspaces are remembered as signed out,
 * because their Home tabs must start the next session. If one of them is shown, the sign-in screen replaces it:
 * otherwise another account's workspace would, perhaps while the user types.
 */
export function rememberWorkspacesOf(userHash: string): void {
  const { workspaces, signedOutUserHashes } = desktopStore.get(removedWorkspacesAtom);
  if (signedOutUserHashes.includes(userHash)) {
    forgetWorkspacesOf(userHash);
    return;
  }
  remember(
    [...selectPersistableServers(getState()), ...workspaces]
      .filter(({ accountUserHash }) => accountUserHash === userHash)
      .map((server) => ({ ...server, userLoggedIn: false })),
  );
  if (desktopStore.get(currentServerAtom)?.accountUserHash === userHash)
    setCurrentViewState("add-new-server");
}

/**
 * Call when the sessions of a sign-out have been revoked. If the sign-out then fails or is interrupted, the accounts
 * are removed when their next refresh is rejected, which looks as if the service had ended the sessions.
 */
export function noteSignOut(userHashes: readonly string[]): void {
  const { signedOutUserHashes } = desktopStore.get(removedWorkspacesAtom);
  save({ signedOutUserHashes: [...new Set([...signedOutUserHashes, ...userHashes])] });
}

/** Call before signing the user out of this account, or of all accounts. */
export function forgetWorkspacesOf(userHash?: string): void {
  const isOwnerKept = (owner: string | undefined) => userHash !== undefined && owner !== userHash;
  const isKept = ({ accountUserHash }: Server) => isOwnerKept(accountUserHash);
  const { workspaces, signedOutUserHashes } = desktopStore.get(removedWorkspacesAtom);
  save(
    { workspaces: workspaces.filter(isKept), signedOutUserHashes: signedOutUserHashes.filter(isOwnerKept) },
    getState().servers.filter(isKept),
  );
}

/** Remembers each workspace that the user hides, until it is added again or its account has left it. */
export function rememberHiddenWorkspaces(): Undo {
  return combineUndos(
    subscribeBeforeDispatch(({ type, payload }) => {
      if (type !== SIDE_BAR_REMOVE_SERVER_CLICKED) return;
      const hidden = selectPersistableServers(getState()).find((server) => getServerId(server) === payload);
      // A workspace without an account cannot be shown again.
      if (hidden?.accountUserHash) remember([hidden]);
    }),
    listen(PALVIX_ADD_WORKSPACE, ({ payload }) => {
      const addedId = getServerId(payload.server);
      forget((server) => getServerId(server) === addedId);
    }),
    listen(PALVIX_WORKSPACES_LOADED, ({ payload }) => {
      const { workspaces, hiddenWorkspaces } = getState().palvix;
      const ids = new Set([...workspaces, ...hiddenWorkspaces].map(({ serverId }) => serverId));
      const synced = new Set<string | undefined>(payload.syncedUserHashes);
      forget((server) => synced.has(server.accountUserHash) && !ids.has(getServerId(server)));
    }),
  );
}
