/*
 * Lets a React component read an atom from `desktopStore` and render again when it changes.
 */
import type { Atom } from "jotai/vanilla";
import { useCallback, useSyncExternalStore } from "react";
import { desktopStore } from "../../store/store.shared.ts";

export function useAtomValue<Value>(atom: Atom<Value>): Value {
  // A new function on every render would make React resubscribe each time.
  const subscribe = useCallback((onChange: () => void) => desktopStore.sub(atom, onChange), [atom]);
  return useSyncExternalStore(subscribe, () => desktopStore.get(atom));
}
