import { atom } from "jotai/vanilla";
import { memoizeByObject } from "../../lang/memoize.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { currentServerAtom, currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { rootStateAtom } from "../../store/store.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";

export type ServerWithSelection = Server & { readonly selected: boolean };

/** True while the sign-in or the set-up screen is shown in place of a workspace. */
export const isAuthChromeActiveAtom = atom((get) => get(currentViewAtom) === "add-new-server");

const asSelected = memoizeByObject((server: Server) => ({ ...server, selected: true }));
const asUnselected = memoizeByObject((server: Server) => ({ ...server, selected: false }));

/** The user hashes of the accounts that are being signed out, or null for all accounts. */
export const leavingAccountsAtom = atom<readonly (string | null)[]>([]);

export function isLeaving(accounts: readonly (string | null)[], userHash: string | null = null): boolean {
  return accounts.includes(null) || accounts.includes(userHash);
}

const serversAtom = atom((get) => {
  const accounts = get(leavingAccountsAtom);
  return get(rootStateAtom).servers.filter(({ accountUserHash }) => !isLeaving(accounts, accountUserHash));
});
const serversWithSelectionAtom = atom((get) => {
  const selected = get(currentServerAtom);
  return get(serversAtom).map((server) => (server === selected ? asSelected(server) : asUnselected(server)));
});

/**
 * Returns the workspaces without those that are being signed out. Each copy keeps its identity until its record or its
 * flag changes.
 */
export function useServersWithSelection(): readonly ServerWithSelection[] {
  return useAtomValue(serversWithSelectionAtom);
}
