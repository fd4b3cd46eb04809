import { useRef, useSyncExternalStore } from "react";
import type { RootState } from "../../store/rootState.shared.ts";
import { desktopStore, rootStateAtom } from "../../store/store.shared.ts";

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
