import type { PalvixState } from "../store/accounts/accounts.shared.ts";
import { palvix } from "../store/accounts/accountsReducer.shared.ts";
import {
  type DesktopAction,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_LOGOUT,
  PALVIX_LOGOUT_ALL,
  PALVIX_PENDING_LOGIN_CANCELLED,
} from "../store/actions.shared.ts";
import { servers } from "../store/servers/serversReducer.shared.ts";
import { getState, subscribeBeforeDispatch } from "../store/store.shared.ts";
import { isCredentialStoreUsable } from "./credentials/protectedValues.ts";
import { settleWal } from "./database/database.ts";
import { getPersistableSnapshot } from "./persistableState.ts";
import { invalidatePersistedPalvixCredentials, persistValuesDurably } from "./persistence.ts";

const SIGN_OUT_TYPES: readonly string[] = [
  PALVIX_LOGOUT,
  PALVIX_LOGOUT_ALL,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_PENDING_LOGIN_CANCELLED,
];

/** All accounts share one ciphertext, so removing one of them needs the credential store. */
export function assertAccountCanBeRemoved(): void {
  if (isCredentialStoreUsable()) return;
  throw new Error("Zorbel cannot remove an account without the OS credential store");
}

/**
 * Saves the state that an account action will produce, before the action is dispatched, so that a crash
 * cannot lose a sign-in or a sign-out. If this throws, the action must not be dispatched. `alongside` gets that
 * state, and what it saves durably is committed in the same transaction.
 */
export function persistPalvixActionDurably(
  action: DesktopAction,
  alongside?: (next: PalvixState) => void,
): void {
  const isSignOut = SIGN_OUT_TYPES.includes(action.type);
  const isFullLogout = action.type === PALVIX_LOGOUT_ALL;
  if (isSignOut && !isFullLogout) assertAccountCanBeRemoved();
  const state = getState();
  const nextPalvix = palvix(state.palvix, action);
  if (nextPalvix === state.palvix && !isFullLogout) return;

  // Save `servers` in the same write, so that a crash cannot leave workspaces without their account.
  const values = getPersistableSnapshot({ palvix: nextPalvix, servers: servers(state.servers, action) });
  if (isFullLogout) invalidatePersistedPalvixCredentials(values);
  else persistValuesDurably(values, { alongside: () => alongside?.(nextPalvix) });
  if (isSignOut) settleWal();
}

const durablyPrecommittedActions = new WeakSet<DesktopAction>();

/** Marks this action object as already saved, so that the guard does not save it again on dispatch. */
export function markPalvixActionDurablyPrecommitted(action: DesktopAction): void {
  durablyPrecommittedActions.add(action);
}

let isGuardInstalled = false;

/** Saves every sign-out action to disk before it is reduced, regardless of who dispatches it. */
export function installCredentialPersistenceGuard(): void {
  if (isGuardInstalled) return;
  isGuardInstalled = true;
  subscribeBeforeDispatch((action) => {
    const isPrecommitted = durablyPrecommittedActions.delete(action);
    if (!isPrecommitted && SIGN_OUT_TYPES.includes(action.type)) persistPalvixActionDurably(action);
  });
}
