import { useRef, useSyncExternalStore } from "react";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { currentServerAtom } from "../../state/settings/currentView.shared.ts";
import type { RootState } from "../../store/rootState.shared.ts";
import { desktopStore, rootStateAtom } from "../../store/store.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";

const subscribeToRootState = (onChange: () => void) => desktopStore.sub(rootStateAtom, onChange);

/** Keeps returning the previous value, and so does not re-render, while `isEqual` holds for the next one. */
export function useRootStateSelector<Selected>(
  selector: (state: RootState) => Selected,
  isEqual: (previous: Selected, next: Selected) => boolean = Object.is,
): Selected {
  const last = useRef<{ readonly value: Selected }>(undefined);
  return useSyncExternalStore(subscribeToRootState, () => {
    const value = selector(desktopStore.get(rootStateAtom));
    if (!last.current || !isEqual(last.current.value, value)) last.current = { value };
    return last.current.value;
  });
}

const selectServers = ({ servers }: RootState) => servers;

export function useServers(): readonly Server[] {
  return useRootStateSelector(selectServers);
}

/** Returns the selected workspace's id, or undefined while the add-workspace screen is shown. */
export function useSelectedServerId(): string | undefined {
  const selected = useAtomValue(currentServerAtom);
  return selected && getServerId(selected);
}
