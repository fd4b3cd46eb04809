import { atom, createStore } from "jotai/vanilla";
import { createRandomId } from "../lang/randomId.shared.ts";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import { reportUnhandledError } from "../logging/logger.shared.ts";
import { palvix } from "./accounts/accountsReducer.shared.ts";
import type { ActionOf } from "./actionPayloads.shared.ts";
import { hasPayload, isErrored, isResponseTo } from "./actionRecords.shared.ts";
import type { DesktopAction } from "./actions.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import { servers } from "./servers/serversReducer.shared.ts";

/**
 * The state of this process. The main process's copy is the one that counts; a trusted page mirrors what it
 * is sent. Setting a value calls its subscribers at once, in the order in which they subscribed; all of them
 * run although one throws, and then the errors leave the call together.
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

/** Only dispatching writes it, and in a page the initial state that the main process sends. */
export const rootStateAtom = atom(INITIAL_STATE);

// Sets, because a subscriber may remove itself or add others during the walk: a removed one is not called any
// more, an added one still is.
const beforeDispatchSubscribers = new Set<(action: DesktopAction) => void>();
const actionSubscribers = new Set<() => void>();
let dispatchInterceptor: ((action: DesktopAction) => void) | undefined;
let lastAction: DesktopAction | undefined;

const MAX_PENDING_ACTIONS = 256;
const pendingActions: DesktopAction[] = [];
let isReady = false;

export function getState(): RootState {
  return desktopStore.get(rootStateAtom);
}

export function select<Selected>(selector: (state: RootState) => Selected): Selected {
  return selector(getState());
}

/** The action that is being dispatched right now. */
export function getLastAction(): DesktopAction | undefined {
  return lastAction;
}

/** The action bus listens here to pass each action on before this process reduces it. */
export function setDispatchInterceptor(interceptor: (action: DesktopAction) => void): void {
  dispatchInterceptor = interceptor;
}

/**
 * Dispatches at once. An error of a subscriber reaches the caller: one that runs before the dispatch keeps the
 * action from happening; one that watches the state keeps the action's listeners from hearing of it.
 */
export function internalDispatch(action: DesktopAction): void {
  for (const subscriber of beforeDispatchSubscribers) subscriber(action);

  const outerAction = lastAction;
  lastAction = action;
  try {
    dispatchInterceptor?.(action);
    const state = getState();
    const next = reduce(state, action);
    if (next !== state) desktopStore.set(rootStateAtom, next);
    for (const subscriber of actionSubscribers) subscriber();
  } finally {
    lastAction = outerAction;
  }
}

/** Until the store is ready the action waits, and of those that wait the latest 256 are kept. */
export function dispatch<Type extends string>(action: ActionOf<Type>): void {
  if (!isReady) {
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

/** The waiting actions follow with the next one that is dispatched. */
export function markStoreReady(): void {
  isReady = true;
}

function addTo<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Called first on every dispatch; whoever throws here stops the action. */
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

/** Called with the value as it is now, and then with each other value that the selector gives. */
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

/** Called for each action of the type, or that the predicate accepts, once the state holds its outcome. */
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
    if (lastAction && isWanted(lastAction)) listener(lastAction);
  });
}

const DEFAULT_REQUEST_TIMEOUT_MS = 5 * MS_PER_MINUTE;

/** Dispatches the action as a question and settles with the action that answers it. */
export function request<Answer>(action: DesktopAction, ...responseTypes: readonly string[]): Promise<Answer> {
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  const id = createRandomId();
  const stopListening = listen(isResponseTo(id, ...responseTypes), (response) => {
    if (isErrored(response)) reject(response.payload);
    else resolve(hasPayload(response) ? response.payload : undefined);
  });
  const timer = setTimeout(
    () => reject(new Error(`Timed out waiting for ${responseTypes.join(" or ")}`)),
    DEFAULT_REQUEST_TIMEOUT_MS,
  );
  try {
    dispatch({ ...action, meta: { request: true, id } });
  } catch (error) {
    reject(error);
  }
  return promise.finally(() => {
    clearTimeout(timer);
    stopListening();
  });
}
