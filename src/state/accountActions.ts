import { palvix } from "../store/accounts/accountsReducer.shared.ts";
import {
  type DesktopAction,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_LOGOUT,
  PALVIX_LOGOUT_ALL,
} from "../store/actions.shared.ts";
import { servers } from "../store/servers/serversReducer.shared.ts";
import { getState, subscribeBeforeDispatch } from "../store/store.shared.ts";
import { getPersistableSnapshot } from "./persistableState.ts";
import { invalidatePersistedPalvixCredentials, persistValuesDurably } from "./persistence.ts";

/**
 * Writes what an account action will lead to, before it is dispatched: a crash in between loses neither a
 * new sign-in nor a sign-out. When this throws, the action must not be dispatched.
 */
export function persistPalvixActionDurably(action: DesktopAction): void {
  const state = getState();
  const isFullLogout = action.type === PALVIX_LOGOUT_ALL;
  const nextPalvix = palvix(state.palvix, action);
  if (nextPalvix === state.palvix && !isFullLogout) return;

  // The workspaces of an account go in the same write: a start after a crash must not find them without it.
  const values = getPersistableSnapshot({ palvix: nextPalvix, servers: servers(state.servers, action) });
  if (isFullLogout) invalidatePersistedPalvixCredentials(values);
  else persistValuesDurably(values);
}

const durablyPrecommittedActions = new WeakSet<DesktopAction>();

/** For the very object that is dispatched next: it has been written and need not be written again. */
export function markPalvixActionDurablyPrecommitted(action: DesktopAction): void {
  durablyPrecommittedActions.add(action);
}

const SIGN_OUT_TYPES: readonly string[] = [PALVIX_LOGOUT, PALVIX_LOGOUT_ALL, PALVIX_ACCOUNT_DISCONNECTED];

let isGuardInstalled = false;

/** No sign-out is applied before it is on the disk, whoever dispatches it. */
export function installCredentialPersistenceGuard(): void {
  if (isGuardInstalled) return;
  isGuardInstalled = true;
  subscribeBeforeDispatch((action) => {
    const isPrecommitted = durablyPrecommittedActions.delete(action);
    if (!isPrecommitted && SIGN_OUT_TYPES.includes(action.type)) persistPalvixActionDurably(action);
  });
}
