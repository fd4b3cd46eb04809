/*
 * Moves workspaces between the visible and the hidden list of the account state. Hiding records
 * both the id, which makes later loads leave the workspace out, and the entry itself, which a
 * restore puts back. The `apply` functions build a new state; when a removal or restore does not
 * apply, they return the state they were given. Menu and restore share one rule: the account that
 * owns the workspace must be signed in.
 */
import { memoizeByObject } from "../../lang/memoize.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import type { ActionPayloads } from "../actionPayloads.shared.ts";
import type { RootState } from "../rootState.shared.ts";
import type { PalvixState, WorkspaceEntry } from "./accounts.shared.ts";
import { dedupeWorkspaces, MAX_PERSISTED_WORKSPACES } from "./storedAccounts.shared.ts";

type Workspaces = readonly WorkspaceEntry[];

export function getSignedInWorkspaceOwners(state: PalvixState): ReadonlySet<string> {
  // Adding `state.userHash` covers a current user who is not in `accounts`. Null and empty hashes
  // are dropped, so a workspace with an empty owner is not restorable.
  const owners = [...state.accounts.map((account) => account.userHash), state.userHash];
  return new Set(owners.filter((userHash): userHash is string => Boolean(userHash)));
}

/**
 * Cached per state object, which relies on states being replaced rather than mutated. `sort` works
 * in place, but on the array that `filter` has just made, so the state's own list keeps its order.
 */
const findRestorableWorkspaces = memoizeByObject((state: PalvixState): Workspaces => {
  const owners = getSignedInWorkspaceOwners(state);
  return state.hiddenWorkspaces
    .filter(({ serverId }) => state.hiddenWorkspaceIds.includes(serverId))
    .filter(({ accountUserHash }) => owners.has(accountUserHash))
    .sort((left, right) => left.workspaceName.localeCompare(right.workspaceName));
});

/** Returns the hidden workspaces of signed-in accounts, sorted by name, for a menu to offer. */
export function selectRestorableWorkspaces({ palvix }: Pick<RootState, "palvix">): Workspaces {
  return findRestorableWorkspaces(palvix);
}

export function applyWorkspacesLoaded(
  state: PalvixState,
  payload: ActionPayloads["palvix/workspaces-loaded"],
): PalvixState {
  const hiddenIds = new Set(state.hiddenWorkspaceIds);
  const isHidden = ({ serverId }: WorkspaceEntry) => hiddenIds.has(serverId);
  // A workspace that is loaded as visible but has a hidden id is dropped, not moved to the hidden
  // list. If the payload has no `hiddenWorkspaces`, the stored entries stay.
  return {
    ...state,
    workspaces: payload.workspaces.filter((workspace) => !isHidden(workspace)),
    hiddenWorkspaces: payload.hiddenWorkspaces
      ? keepNewest(payload.hiddenWorkspaces.filter(isHidden))
      : state.hiddenWorkspaces,
  };
}

function keepNewest(hiddenWorkspaces: Workspaces): Workspaces {
  // Deduplicating first keeps repeats from using up places. Hiding appends, so the cut is made at
  // the front: of 1001 distinct entries, the first is lost.
  return dedupeWorkspaces(hiddenWorkspaces).slice(-MAX_PERSISTED_WORKSPACES);
}

/**
 * Gives URLs one spelling, so that a host with and without its trailing slash compare equal. Text
 * that does not parse as a URL, such as a plain id, stays as it is.
 */
const serializeReference = (reference: string) => tryParseUrl(reference)?.href ?? reference;

function matchesWorkspaceReference(workspace: WorkspaceEntry, reference: string): boolean {
  const { serverId, serverUrl, chatUrl, displayUrl } = workspace;
  return (
    serverId === reference || [serverUrl, chatUrl, displayUrl].map(serializeReference).includes(reference)
  );
}

/** Hides a workspace that was removed from the side bar, so that the next sync does not add it again. */
export function applyServerRemoved(state: PalvixState, serverReference: string): PalvixState {
  const reference = serializeReference(serverReference);
  // An empty reference has to stop here, because it would match a workspace whose `serverUrl` is
  // empty.
  const hidden =
    reference && state.workspaces.find((workspace) => matchesWorkspaceReference(workspace, reference));
  if (!hidden) return state;
  const { serverId } = hidden;
  return {
    ...state,
    hiddenWorkspaceIds: [...new Set([...state.hiddenWorkspaceIds, serverId])],
    workspaces: withoutWorkspace(state.workspaces, serverId),
    hiddenWorkspaces: keepNewest([...state.hiddenWorkspaces, hidden]),
  };
}

function withoutWorkspace(workspaces: Workspaces, serverId: string): Workspaces {
  return workspaces.filter((workspace) => workspace.serverId !== serverId);
}

/** Unhides a workspace. The next sync adds it back to the `servers` slice. */
export function applyServerRestored(state: PalvixState, serverId: string): PalvixState {
  const restored = state.hiddenWorkspaces.find((workspace) => workspace.serverId === serverId);
  if (!restored || !state.hiddenWorkspaceIds.includes(serverId)) return state;
  if (!getSignedInWorkspaceOwners(state).has(restored.accountUserHash)) return state;
  // Id and entry are removed together. Filtering `workspaces` before appending avoids a duplicate
  // if a load has already listed the workspace.
  return {
    ...state,
    hiddenWorkspaceIds: state.hiddenWorkspaceIds.filter((id) => id !== serverId),
    hiddenWorkspaces: withoutWorkspace(state.hiddenWorkspaces, serverId),
    workspaces: [...withoutWorkspace(state.workspaces, serverId), restored],
  };
}
