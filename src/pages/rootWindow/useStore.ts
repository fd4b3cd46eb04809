import { useCallback, useSyncExternalStore } from "react";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { currentServerAtom } from "../../state/settings/currentView.shared.ts";
import type { RootState } from "../../store/rootState.shared.ts";
import { desktopStore, rootStateAtom } from "../../store/store.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";

/** The selector must return the same reference while the state that it reads is unchanged. */
export function useSelector<Selected>(selector: (state: RootState) => Selected): Selected {
  const subscribe = useCallback((onChange: () => void) => desktopStore.sub(rootStateAtom, onChange), []);
  return useSyncExternalStore(subscribe, () => selector(desktopStore.get(rootStateAtom)));
}

const selectServers = ({ servers }: RootState) => servers;

export function useServers(): readonly Server[] {
  return useSelector(selectServers);
}

/** Returns the selected workspace's id, or undefined while the add-workspace screen is shown. */
export function useSelectedServerId(): string | undefined {
  const selected = useAtomValue(currentServerAtom);
  return selected && getServerId(selected);
}
