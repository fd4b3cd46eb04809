/*
 * Tells a component whether the browser reports a connection, following both window events.
 */
import { useSyncExternalStore } from "react";
import { combineUndos } from "../../lang/undo.shared.ts";
import { listenToWindow } from "./windowEvents.ts";

/**
 * Defined outside the hook so that its identity is stable and React does not resubscribe.
 */
const subscribe = (onChange: () => void) =>
  combineUndos(listenToWindow("online", onChange), listenToWindow("offline", onChange));

export function useIsOnline(): boolean {
  return useSyncExternalStore(subscribe, () => navigator.onLine);
}
