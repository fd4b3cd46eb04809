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

const serversAtom = atom((get) => get(rootStateAtom).servers);
const serversWithSelectionAtom = atom((get) => {
  const selected = get(currentServerAtom);
  return get(serversAtom).map((server) => (server === selected ? asSelected(server) : asUnselected(server)));
});

/** Each copy keeps its identity until its record or its flag changes. */
export function useServersWithSelection(): readonly ServerWithSelection[] {
  return useAtomValue(serversWithSelectionAtom);
}
