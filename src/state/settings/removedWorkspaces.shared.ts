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
import { PALVIX_ADD_WORKSPACE, SIDE_BAR_REMOVE_SERVER_CLICKED } from "../../store/actions.shared.ts";
import { desktopStore, getState, listen, subscribeBeforeDispatch } from "../../store/store.shared.ts";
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
}

const { atom: removedWorkspacesAtom, set: setRemovedWorkspaces } = createPersistedAtom<RemovedWorkspaces>(
  "removedWorkspaces",
  { workspaces: [], order: [] },
  (value) => {
    if (!isRecord(value) || !Array.isArray(value.order)) return undefined;
    const isId = (id: unknown) => isBoundedString(id, MAX_PERSISTED_METADATA_LENGTH, false);
    const order = value.order.slice(0, 2 * MAX_PERSISTED_SERVERS).filter(isId);
    return { workspaces: coercePersistableServers(value.workspaces), order };
  },
);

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
function save({ workspaces, order }: RemovedWorkspaces, sideBar = getState().servers): void {
  const ids = new Set([...workspaces, ...sideBar].map(getServerId));
  setRemovedWorkspaces({ workspaces, order: order.filter((id) => ids.has(id)) });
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
  const { id, url, workspaceUserId, accountUserHash, partition, userLoggedIn, lastPath, tabs } = server;
  return { id, url, workspaceUserId, accountUserHash, partition, userLoggedIn, lastPath, tabs };
}

/**
 * Call before removing an account whose session the service has ended. Its workspaces are remembered as signed out,
 * because their Home tabs must start the next session.
 */
export function rememberWorkspacesOf(userHash: string): void {
  const { workspaces } = desktopStore.get(removedWorkspacesAtom);
  remember(
    [...selectPersistableServers(getState()), ...workspaces]
      .filter(({ accountUserHash }) => accountUserHash === userHash)
      .map((server) => ({ ...server, userLoggedIn: false })),
  );
}

/** Call before signing the user out of this account, or of all accounts. */
export function forgetWorkspacesOf(userHash?: string): void {
  const isKept = ({ accountUserHash }: Server) => userHash !== undefined && accountUserHash !== userHash;
  const { workspaces, order } = desktopStore.get(removedWorkspacesAtom);
  save({ workspaces: workspaces.filter(isKept), order }, getState().servers.filter(isKept));
}

/** Remembers each workspace that the user hides, until it is added again. */
export function rememberHiddenWorkspaces(): Undo {
  return combineUndos(
    subscribeBeforeDispatch(({ type, payload }) => {
      if (type !== SIDE_BAR_REMOVE_SERVER_CLICKED) return;
      const hidden = selectPersistableServers(getState()).find((server) => getServerId(server) === payload);
      // A workspace without an account cannot be shown again.
      if (hidden?.accountUserHash) remember([hidden]);
    }),
    listen(PALVIX_ADD_WORKSPACE, ({ payload }) => {
      const { workspaces, order } = desktopStore.get(removedWorkspacesAtom);
      const addedId = getServerId(payload.server);
      const remaining = workspaces.filter((server) => getServerId(server) !== addedId);
      if (remaining.length < workspaces.length) save({ workspaces: remaining, order });
    }),
  );
}
