import { atom, createStore } from "jotai/vanilla";
import { reportUnhandledError } from "../logging/logger.shared.ts";
import { palvix } from "./accounts/accountsReducer.shared.ts";
import type { ActionOf } from "./actionPayloads.shared.ts";
import type { DesktopAction } from "./actions.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import { servers } from "./servers/serversReducer.shared.ts";

/**
 * This process's store. The main process's copy is authoritative, and trusted pages mirror it. Setting an
 * atom calls its subscribers synchronously, in subscription order. All of them run even if one throws; the
 * errors are then thrown together as an `AggregateError`.
 */
export const desktopStore = createStore();

function reduce(state: RootState | undefined, action: DesktopAction): RootState {
  const next: RootState = {
    palvix: palvix(state?.palvix, action),
    servers: servers(state?.servers, action),
  };
  return next.palvix === state?.palvix && next.servers === state.servers ? state : next;
}

export const INITIAL_STATE: RootState = reduce(undefined, { type: "@@INIT" });

/** Written only by dispatch and, in a page, when the initial state arrives from the main process. */
export const rootStateAtom = atom(INITIAL_STATE);

// Sets, because subscribers may be added or removed during iteration: a removed one is skipped, and an added
// one is still called.
const beforeDispatchSubscribers = new Set<(action: DesktopAction) => void>();
const actionSubscribers = new Set<() => void>();
let dispatchInterceptor: ((action: DesktopAction) => void) | undefined;
let internalLastAction: DesktopAction | undefined;

const MAX_PENDING_ACTIONS = 256;
const pendingActions: DesktopAction[] = [];
let storeReady = false;

export function getState(): RootState {
  return desktopStore.get(rootStateAtom);
}

export function select<Selected>(selector: (state: RootState) => Selected): Selected {
  return selector(getState());
}

/** The action bus uses the interceptor to forward each action before this process reduces it. */
export function setDispatchInterceptor(interceptor: (action: DesktopAction) => void): void {
  dispatchInterceptor = interceptor;
}

/**
 * Dispatches immediately, even if the store is not ready. Subscriber errors propagate to the caller: an error
 * in a before-dispatch subscriber cancels the action, and one in a state subscriber skips the action
 * listeners.
 */
export function internalDispatch(action: DesktopAction): void {
  for (const subscriber of beforeDispatchSubscribers) subscriber(action);

  const outerAction = internalLastAction;
  internalLastAction = action;
  try {
    dispatchInterceptor?.(action);
    const state = getState();
    const next = reduce(state, action);
    if (next !== state) desktopStore.set(rootStateAtom, next);
    for (const subscriber of actionSubscribers) subscriber();
  } finally {
    internalLastAction = outerAction;
  }
}

/** Until the store is ready, actions are queued. Only the latest `MAX_PENDING_ACTIONS` are kept. */
export function dispatch<Type extends string>(action: ActionOf<Type>): void {
  if (!storeReady) {
    if (pendingActions.length === MAX_PENDING_ACTIONS) pendingActions.shift();
    pendingActions.push(action);
    return;
  }
  dispatchPendingActions();
  internalDispatch(action);
}

export function dispatchPendingActions(): void {
  for (const action of pendingActions.splice(0)) {
    try {
      internalDispatch(action);
    } catch (error) {
      reportUnhandledError(error);
    }
  }
}

/** Does not flush the queue; that happens on the next `dispatch` or `dispatchPendingActions`. */
export function markStoreReady(): void {
  storeReady = true;
}

function addTo<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The listener is called first on every dispatch, and can cancel the action by throwing. */
export function subscribeBeforeDispatch(listener: (action: DesktopAction) => void): () => void {
  return addTo(beforeDispatchSubscribers, listener);
}

/** Called after each action, whether it changed the state or not. */
export function subscribe(listener: () => void): () => void {
  return addTo(actionSubscribers, listener);
}

export function subscribeState(listener: () => void): () => void {
  return desktopStore.sub(rootStateAtom, () => listener());
}

/** Calls `watcher` immediately with the selected value, and again whenever that value changes. */
export function watch<Value>(
  selector: (state: RootState) => Value,
  watcher: (value: Value, previous?: Value) => void,
): () => void {
  const initial = select(selector);
  let current = initial;
  const unsubscribe = subscribeState(() => {
    const next = select(selector);
    if (Object.is(next, current)) return;
    const previous = current;
    current = next;
    watcher(next, previous);
  });
  try {
    watcher(initial);
  } catch (error) {
    unsubscribe();
    throw error;
  }
  return unsubscribe;
}

/** Calls `listener` for each action that matches the type or predicate, after the state has been updated. */
export function listen<Type extends string>(
  type: Type,
  listener: (action: ActionOf<Type>) => void,
): () => void;
export function listen(
  predicate: (action: DesktopAction) => boolean,
  listener: (action: DesktopAction) => void,
): () => void;
export function listen(
  typeOrPredicate: string | ((action: DesktopAction) => boolean),
  listener: (action: DesktopAction) => void,
): () => void {
  const isWanted =
    typeof typeOrPredicate === "string"
      ? (action: DesktopAction) => action.type === typeOrPredicate
      : typeOrPredicate;
  return subscribe(() => {
    if (internalLastAction && isWanted(internalLastAction)) listener(internalLastAction);
  });
}
