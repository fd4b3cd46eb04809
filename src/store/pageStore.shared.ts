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
import { isFSA, isLocallyScoped } from "./actionRecords.shared.ts";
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
 * Joins the page's store to the main process's. `observe` sees each action from there just before the store
 * does. Resolves, once the page has the state, to the function that disconnects it.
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
  // Actions from before the boundary are part of the state that the page asks for, also when the reply with that
  // state overtakes them. Those from after it wait for the state.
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
    if (!isFSA(action) || isLocallyScoped(action)) return;
    try {
      bridge.send(ACTION_BUS_FORWARD_CHANNEL, action);
    } catch {
      // The page goes on with its own copy of the state.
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

/** Changes this page's copy alone, at once: for what the main process has already done on its behalf. */
export function dispatchLocal<Type extends string>(action: ActionOf<Type>): void {
  internalDispatch({ ...action, ipcMeta: { ...action.ipcMeta, scope: "local" } });
}
