import { memoizeByObject } from "../lang/memoize.shared.ts";
import { haveSameFields } from "../lang/records.shared.ts";
import { selectPersistableServers } from "../servers/persistableServers.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import type {
  PalvixState,
  PendingLogin,
  StoredAccount,
  WorkspaceEntry,
} from "../store/accounts/accounts.shared.ts";
import { coerceWorkspace } from "../store/accounts/storedAccounts.shared.ts";
import type { RootState } from "../store/rootState.shared.ts";
import { getState } from "../store/store.shared.ts";
import type { StateValues } from "./database/stateJson.ts";
import { getPersistedAtomValues } from "./settings/settings.shared.ts";

export interface PersistableSlices {
  readonly servers: readonly Server[];
  readonly palvix: PalvixState;
}

/** All persisted values: the two reducer slices, plus each setting under its key. */
export type PersistableSnapshot = PersistableSlices & StateValues;

let lastSlices: PersistableSlices | undefined;

/** Returns the same object until a persisted field changes, so callers can detect changes by identity. */
export function selectPersistableValues(state: RootState): PersistableSlices {
  const slices = {
    servers: selectPersistableServers(state),
    palvix: stabilizePersistedPalvix(state.palvix),
  };
  if (!lastSlices || !haveSameFields(slices, lastSlices)) lastSlices = slices;
  return lastSlices;
}

/** Access tokens are not saved: they expire after an hour, and new ones are requested at each start. */
const withoutAccessTokens = memoizeByObject((accounts: readonly StoredAccount[]): readonly StoredAccount[] =>
  accounts.map((account) => ({ ...account, accessToken: "" })),
);
const withoutPendingAccessTokens = memoizeByObject(
  (login: PendingLogin): PendingLogin => ({
    ...login,
    accessToken: "",
    ...(login.accounts && { accounts: withoutAccessTokens(login.accounts) }),
  }),
);

/**
 * Saves workspaces in the form that `coerceWorkspace` returns. The next start would take any other form for
 * damage, and rewrite the whole state.
 */
const withNormalizedUrls = memoizeByObject((workspaces: readonly WorkspaceEntry[]) =>
  workspaces.map(coerceWorkspace).filter((workspace) => workspace !== null),
);

let previousPersistedPalvix: PalvixState | undefined;

function stabilizePersistedPalvix(palvix: PalvixState): PalvixState {
  const persisted = {
    ...palvix,
    accessToken: null,
    accounts: withoutAccessTokens(palvix.accounts),
    workspaces: withNormalizedUrls(palvix.workspaces),
    hiddenWorkspaces: withNormalizedUrls(palvix.hiddenWorkspaces),
    pendingLogin: palvix.pendingLogin && withoutPendingAccessTokens(palvix.pendingLogin),
    isLoading: false,
    isSyncing: false,
    error: null,
  };
  if (!previousPersistedPalvix || !haveSameFields(persisted, previousPersistedPalvix)) {
    previousPersistedPalvix = persisted;
  }
  return previousPersistedPalvix;
}

export function getPersistableSnapshot(state = getState()): PersistableSnapshot {
  return { ...selectPersistableValues(state), ...getPersistedAtomValues() };
}
