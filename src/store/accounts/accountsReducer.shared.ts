/*
 * Turns each desktop action into the next account slice. `palvix` is the entry point and wraps
 * `reduce`, which makes small changes itself and leaves sign-in and hidden workspace changes to
 * helpers. Restoring settings and changing the root domain also call `setRootDomain`, so those two
 * actions have an effect outside the slice.
 */
import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { normalizePalvixRootDomain, setRootDomain } from "../../servers/serviceHosts.shared.ts";
import * as actions from "../actions.shared.ts";
import { getKnownAccounts } from "./accountList.shared.ts";
import type { PalvixState } from "./accounts.shared.ts";
import { applyServerRemoved, applyServerRestored, applyWorkspacesLoaded } from "./hiddenWorkspaces.shared.ts";
import {
  applyAccountDisconnected,
  applyAccountsLoaded,
  applyLoginSucceeded,
  applyLogout,
  startPendingLogin,
  updatePendingLogin,
} from "./signInActions.shared.ts";
import { coercePersistedPalvixState } from "./storedAccounts.shared.ts";

const SIGNED_OUT: PalvixState = {
  isAuthenticated: false,
  accessToken: null,
  refreshToken: null,
  userHash: null,
  email: null,
  expiresAt: null,
  isLoading: false,
  isSyncing: false,
  error: null,
  workspaces: [],
  hiddenWorkspaceIds: [],
  hiddenWorkspaces: [],
  accounts: [],
  rootDomain: PRODUCTION_ROOT,
  pendingLogin: null,
};

/**
 * Reducer for accounts, the pending sign-in and workspace memberships. Returns the same object if an action
 * changes nothing, because subscribers compare by identity.
 */
export function palvix(state: PalvixState = SIGNED_OUT, action: actions.DesktopAction): PalvixState {
  const next = reduce(state, action);
  // Lets the handlers build new objects freely: setting `isSyncing` to false on an idle slice
  // makes a copy, which is discarded here.
  return areJsonValuesEqual(state, next) ? state : next;
}

function reduce(state: PalvixState, { type, payload }: actions.DesktopAction): PalvixState {
  switch (type) {
    case actions.APP_SETTINGS_LOADED:
      return payload.palvix === undefined ? state : restorePersistedPalvixState(state, payload.palvix);
    case actions.PALVIX_SET_ROOT_DOMAIN:
      return applyRootDomainChange(state, payload.domain);
    case actions.PALVIX_SET_SYNC_STATE:
      return { ...state, isSyncing: payload.isSyncing };

    case actions.PALVIX_LOGIN_REQUESTED:
      return { ...state, isLoading: true, error: null };
    case actions.PALVIX_PENDING_LOGIN_STARTED:
      return startPendingLogin(state, payload);
    case actions.PALVIX_PENDING_LOGIN_UPDATED:
      return updatePendingLogin(state, payload);
    case actions.PALVIX_PENDING_LOGIN_CANCELLED:
      // Linked accounts staged in the pending login are dropped with it, while accounts already
      // signed in stay.
      return { ...state, pendingLogin: null };
    case actions.PALVIX_LOGIN_SUCCEEDED:
      return applyLoginSucceeded(state, payload);
    case actions.PALVIX_LOGIN_RESUME_FAILED:
      // While a newer sign-in is loading, the error of a resumed one would be shown against the
      // wrong attempt.
      return state.isLoading ? state : { ...state, error: payload.error };
    case actions.PALVIX_LOGIN_FAILED:
      // Accounts that still have credentials keep the user authenticated, so failing to add a
      // second account does not sign out the first.
      return {
        ...state,
        isAuthenticated: getKnownAccounts(state).length > 0,
        isLoading: false,
        error: payload.error,
      };

    case actions.PALVIX_ACCOUNTS_LOADED:
      return applyAccountsLoaded(state, payload);
    case actions.PALVIX_ACCOUNT_DISCONNECTED:
      return applyAccountDisconnected(state, payload);
    case actions.PALVIX_LOGOUT:
      return applyLogout(state);
    case actions.PALVIX_LOGOUT_ALL:
      // `SIGNED_OUT` alone would put the slice back on the production root while the value given
      // to `setRootDomain` stayed on the other environment.
      return { ...SIGNED_OUT, rootDomain: state.rootDomain };

    case actions.PALVIX_WORKSPACES_LOADED:
      return applyWorkspacesLoaded(state, payload);
    case actions.SIDE_BAR_REMOVE_SERVER_CLICKED:
      return applyServerRemoved(state, payload);
    case actions.SIDE_BAR_RESTORE_SERVER_CLICKED:
      return applyServerRestored(state, payload);
    default:
      return state;
  }
}

function restorePersistedPalvixState({ pendingLogin }: PalvixState, persisted: unknown): PalvixState {
  const { value } = coercePersistedPalvixState(persisted);
  const idle = { isLoading: false, isSyncing: false, error: null };
  // Later spreads win. Saved values replace the defaults, and `idle` comes last so that a saved
  // error or loading flag cannot survive a restart. Of the previous state only the pending login
  // is carried over.
  const restored = { ...SIGNED_OUT, pendingLogin, ...value, ...idle };
  setRootDomain(restored.rootDomain);
  return restored;
}

/**
 * Signs out all accounts, since they belong to one environment. Throws if `domain` is not a known root
 * domain.
 */
function applyRootDomainChange(state: PalvixState, domain: string): PalvixState {
  // Normalizing first means that a different spelling, such as a trailing dot, is not taken for a
  // change and signs nobody out. An unknown domain throws here, before anything has changed.
  const rootDomain = normalizePalvixRootDomain(domain);
  if (rootDomain === state.rootDomain) return state;
  setRootDomain(rootDomain);
  return { ...SIGNED_OUT, rootDomain };
}
