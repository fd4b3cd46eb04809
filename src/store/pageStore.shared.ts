import type { DesktopIpc } from "../ipc/desktopBridge.shared.ts";
import { isRecord } from "../lang/values.shared.ts";
import { reportUnhandledError } from "../logging/logger.shared.ts";
import { setRootDomain } from "../servers/serviceHosts.shared.ts";
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
  isInitialStateBoundary,
} from "./actionBusProtocol.shared.ts";
import type { ActionOf } from "./actionPayloads.shared.ts";
import { isLocallyScoped } from "./actionRecords.shared.ts";
import type { DesktopAction } from "./actions.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import {
  desktopStore,
  dispatchPendingActions,
  internalDispatch,
  markStoreReady,
  rootStateAtom,
  setDispatchInterceptor,
} from "./store.shared.ts";

/**
 * Connects the page's store to the main process's. `observe` is called with each incoming action just before
 * it is dispatched. Resolves to a disconnect function once the initial state has arrived.
 */
export async function connectRendererStore(
  bridge: Pick<DesktopIpc, "invoke" | "send" | "on">,
  observe?: (action: DesktopAction) => void,
): Promise<() => void> {
  const receive = (action: DesktopAction) => {
    try {
      observe?.(action);
      internalDispatch(action);
    } catch (error) {
      reportUnhandledError(error);
    }
  };
  // Actions sent before the boundary are already in the initial state and are dropped, even if they arrive
  // after it. Actions sent after the boundary are held until the initial state arrives.
  const held: DesktopAction[] = [];
  let isPastBoundary = false;
  let hasState = false;
  const stopListening = bridge.on(ACTION_BUS_FORWARD_CHANNEL, (message) => {
    if (isInitialStateBoundary(message)) {
      isPastBoundary = true;
      held.length = 0;
    } else if (isPastBoundary) {
      if (hasState) receive(message as DesktopAction);
      else held.push(message as DesktopAction);
    }
  });

  setDispatchInterceptor((action) => {
    if (isLocallyScoped(action)) return;
    try {
      bridge.send(ACTION_BUS_FORWARD_CHANNEL, action);
    } catch {
      // Ignored: the action is still applied to the page's own copy of the state.
    }
  });

  try {
    adoptInitialState(await bridge.invoke(ACTION_BUS_INITIAL_STATE_CHANNEL));
  } catch (error) {
    stopListening();
    throw error;
  }
  hasState = true;
  held.splice(0).forEach(receive);

  markStoreReady();
  dispatchPendingActions();
  return stopListening;
}

function adoptInitialState(reply: unknown): void {
  if (!isRecord(reply)) return;
  const state = reply as unknown as RootState;
  desktopStore.set(rootStateAtom, state);
  if (state.palvix?.rootDomain) setRootDomain(state.palvix.rootDomain);
}

/** Dispatches immediately, in this page only. For changes that the main process has already applied. */
export function dispatchLocal<Type extends string>(action: ActionOf<Type>): void {
  internalDispatch({ ...action, ipcMeta: { ...action.ipcMeta, scope: "local" } });
}
