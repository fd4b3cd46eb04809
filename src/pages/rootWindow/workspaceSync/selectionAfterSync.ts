import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import {
  currentViewAtom,
  findMatchingServer,
  lastSelectedServerUrlAtom,
  referencesMatch,
} from "../../../state/settings/currentView.shared.ts";
import type { WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { isSameWorkspaceServer } from "../../../store/servers/serversReducer.shared.ts";
import { desktopStore, getState } from "../../../store/store.shared.ts";
import { returnServerIdAtom } from "../signIn/signInTargets.ts";
import type { SyncSnapshot } from "./syncSnapshot.ts";

/* Each `choose` function returns the id of the server to select, or undefined to leave the view as it is. */

type Entries = readonly WorkspaceEntry[];

/**
 * Leaves the sign-in screen if the user was sent there by a workspace that is now signed in again, or that the account
 * is no longer a member of. `reconnectTarget` is that workspace as it was before the sync changed the list.
 */
export function chooseRestoredSelection(
  snapshot: SyncSnapshot,
  restoredIds: ReadonlySet<string>,
  reconnectTarget: Server | undefined,
): string | undefined {
  const reference = desktopStore.get(lastSelectedServerUrlAtom);
  const { palvix, servers } = getState();
  const before = reconnectTarget ?? findMatchingServer(snapshot.servers, reference);
  const wasSignedOut = before?.userLoggedIn === false;
  const server = wasSignedOut ? before : findMatchingServer(servers, reference);
  if (!server) return undefined;
  const id = getServerId(server);
  if (!(wasSignedOut || restoredIds.has(id)) || snapshot.isHidden(id)) return undefined;
  const live = servers.find((candidate) => isSameWorkspaceServer(candidate, server));
  if (live) return live.userLoggedIn ? getServerId(live) : undefined;
  // Leaving the screen would cancel a sign-in.
  return palvix.isLoading ? undefined : desktopStore.get(returnServerIdAtom);
}

export function chooseSelectionAfterSync(snapshot: SyncSnapshot, visible: Entries): string | undefined {
  const view = desktopStore.get(currentViewAtom);
  const reference = snapshot.view === "add-new-server" ? "" : snapshot.view.url;
  // The user picked another workspace while the sync ran.
  const hasMovedOn = view !== "add-new-server" && view.url !== reference;
  if (hasMovedOn && findMatchingServer(getState().servers, view.url)) return undefined;

  const shown = findEntry(visible, reference);
  if (shown) return shown.serverId === reference ? undefined : shown.serverId;
  if (findMatchingServer(snapshot.servers, reference)) return undefined;
  return (findEntry(visible, desktopStore.get(lastSelectedServerUrlAtom)) ?? visible[0])?.serverId;
}

function findEntry(entries: Entries, reference: string): WorkspaceEntry | undefined {
  return entries.find(({ serverId, chatUrl, displayUrl }) =>
    [serverId, chatUrl, displayUrl].some((own) => referencesMatch(own, reference)),
  );
}
