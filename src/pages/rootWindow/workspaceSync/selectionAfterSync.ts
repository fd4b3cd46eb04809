import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import {
  currentViewAtom,
  findMatchingServer,
  lastSelectedServerUrlAtom,
  referencesMatch,
} from "../../../state/settings/currentView.shared.ts";
import type { WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { desktopStore, getState } from "../../../store/store.shared.ts";
import { listAccounts } from "./accountCalls.ts";
import type { FreshLogin } from "./accountSync.ts";
import type { SyncSnapshot } from "./syncSnapshot.ts";

/* Each `choose` function returns the id of the server to select, or undefined to leave the view as it is. */

type Entries = readonly WorkspaceEntry[];

/** Leaves the sign-in screen if the user was sent there by a workspace that is now signed in again. */
export function chooseRestoredSelection(
  snapshot: SyncSnapshot,
  restoredIds: ReadonlySet<string>,
): string | undefined {
  const reference = desktopStore.get(lastSelectedServerUrlAtom);
  const { servers } = getState();
  const before = findMatchingServer(snapshot.servers, reference);
  const wasSignedOut = before?.userLoggedIn === false;
  const server = wasSignedOut ? before : findMatchingServer(servers, reference);
  if (!server) return undefined;
  const id = getServerId(server);
  if (!(wasSignedOut || restoredIds.has(id)) || snapshot.isHidden(id)) return undefined;
  return servers.some((live) => getServerId(live) === id && live.userLoggedIn) ? id : undefined;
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

/**
 * True if a workspace of the account that signed in, or of a linked one, is shown already. A link that waited
 * for the sign-in opens as soon as its workspace is added, and the user must not be taken away from it.
 */
export function isShowingWorkspaceOf({ accountsResponse }: FreshLogin): boolean {
  const view = desktopStore.get(currentViewAtom);
  const shown = view === "add-new-server" ? undefined : findMatchingServer(getState().servers, view.url);
  return listAccounts(accountsResponse).some((account) => account.user_hash === shown?.accountUserHash);
}

/** `newAccountEntries` is undefined if the account that signed in could not be synced. */
export function chooseSelectionAfterLogin(
  newAccountEntries: Entries | undefined,
  visible: Entries,
): string | undefined {
  if (newAccountEntries?.length === 0) return undefined;
  return (newAccountEntries?.find((entry) => visible.includes(entry)) ?? visible[0])?.serverId;
}

function findEntry(entries: Entries, reference: string): WorkspaceEntry | undefined {
  return entries.find(({ serverId, chatUrl, displayUrl }) =>
    [serverId, chatUrl, displayUrl].some((own) => referencesMatch(own, reference)),
  );
}
