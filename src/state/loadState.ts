import { coercePersistableServers } from "../servers/persistableServers.shared.ts";
import { APP_SETTINGS_LOADED } from "../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../store/store.shared.ts";
import { installCredentialPersistenceGuard } from "./accountActions.ts";
import { noteCredentialStoreAtLaunch } from "./credentials/protectedValues.ts";
import { hasOpenSignIn } from "./credentials/signInRows.ts";
import { getPalvixPreferences, hasPlaintextCredentials } from "./credentials/signInSealing.ts";
import { consumePersistedStateRepairRequired } from "./database/database.ts";
import type { StateValues } from "./database/stateJson.ts";
import { hasUnreadableSignIns } from "./database/stateRow.ts";
import {
  getPersistableSnapshot,
  type PersistableSlices,
  selectPersistableValues,
} from "./persistableState.ts";
import { getPersistedValues, persistValuesAndSanitizeStorage } from "./persistence.ts";
import { saveEveryChange } from "./saveChanges.ts";
import {
  currentViewActions,
  currentViewAtom,
  installCurrentViewWiring,
  lastSelectedServerUrlAtom,
  setLastSelectedServerUrl,
} from "./settings/currentView.shared.ts";
import { getPackagedSettings, loadUserDataOverriddenSettings } from "./settings/overriddenSettings.ts";
import { rootWindowStateAtom, seedPersistedAtoms, setRootWindowState } from "./settings/settings.shared.ts";
import { keepOneBarVisible, lockOverriddenSettings } from "./settings/settingsPolicy.ts";
import {
  normalizeSettingsSource,
  type SettingsSource,
  settingsContainMalformedState,
} from "./settings/settingsSources.ts";
import {
  containsUrlCredentials,
  normalizePersistedSelectionReference,
  type RestoredWorkspace,
  restoreWorkspaces,
  withoutRepeatedWorkspaces,
} from "./storedWorkspaces.ts";

/**
 * Loads the saved state, the administrator's overrides and the packaged overrides into the store, in
 * increasing order of precedence. If the saved state may be intact but cannot be read right now, throws after
 * applying the overridden settings.
 */
export async function mergePersistableValues(): Promise<{ didRepairCorruptState: boolean }> {
  installCredentialPersistenceGuard();
  noteCredentialStoreAtLaunch();
  const administered = normalizeSettingsSource(await loadUserDataOverriddenSettings());

  // No `await` below this line, so that no action is dispatched between restoring the settings and the
  // slices.
  const packaged = normalizeSettingsSource(getPackagedSettings());
  const overrides = { ...administered, ...packaged };
  const saved = getSavedValues(overrides);
  const didRepairCorruptState = consumePersistedStateRepairRequired();
  const stored = normalizeSettingsSource(saved);
  applySettings(stored, overrides);
  normalizeSeededRootWindowState();
  restoreSlices(mergeSlices(stored, packaged));

  if (didRepairCorruptState || settingsContainMalformedState(saved) || containsUrlCredentials(stored)) {
    persistValuesAndSanitizeStorage(getPersistableSnapshot());
  }
  return { didRepairCorruptState };
}

function getSavedValues(overrides: SettingsSource): StateValues {
  try {
    return getPersistedValues();
  } catch (error) {
    // The application then runs with the default settings, but never without the overrides.
    applySettings({}, overrides);
    throw error;
  }
}

function applySettings(stored: SettingsSource, overrides: SettingsSource): void {
  seedPersistedAtoms({ ...stored, ...overrides });
  lockOverriddenSettings(overrides, stored);
  keepOneBarVisible();
}

/** The window always starts focused and never in full screen, regardless of the saved state. */
function normalizeSeededRootWindowState(): void {
  const { visible, maximized, minimized, bounds } = desktopStore.get(rootWindowStateAtom);
  setRootWindowState({
    focused: true,
    visible,
    maximized,
    minimized,
    fullscreen: false,
    normal: !maximized && !minimized,
    bounds,
  });
}

/**
 * Appends packaged workspaces to the user's own. Packaged accounts are ignored, because they would reappear
 * after every sign-out. A packaged root domain applies only while no account or open sign-in is stored, because
 * their tokens must never be sent to another environment.
 */
function mergeSlices(stored: SettingsSource, packaged: SettingsSource): PersistableSlices {
  const { palvix, servers } = getState();
  const own = { ...palvix, ...stored.palvix };
  const preferences = getPalvixPreferences(packaged.palvix);
  const keepsRootDomain =
    preferences?.rootDomain !== undefined &&
    (hasPlaintextCredentials(own) || hasUnreadableSignIns() || hasOpenSignIn());
  return selectPersistableValues({
    palvix: {
      ...own,
      ...preferences,
      ...(keepsRootDomain && { rootDomain: own.rootDomain }),
    },
    servers: coercePersistableServers([...(stored.servers ?? servers), ...(packaged.servers ?? [])]),
  });
}

function restoreSlices({ palvix, servers }: PersistableSlices): void {
  const workspaces = restoreWorkspaces(servers, palvix.rootDomain);
  restoreSelection(workspaces);
  const moved = withoutRepeatedWorkspaces(workspaces).map((workspace) => workspace.moved);
  dispatch({ type: APP_SETTINGS_LOADED, payload: { palvix, servers: moved } });
}

function restoreSelection(workspaces: readonly RestoredWorkspace[]): void {
  const view = desktopStore.get(currentViewAtom);
  const url =
    view === "add-new-server" ? undefined : normalizePersistedSelectionReference(workspaces, view.url);
  const lastSelected =
    normalizePersistedSelectionReference(workspaces, desktopStore.get(lastSelectedServerUrlAtom)) ?? "";
  const servers = workspaces.map(({ server }) => server);
  setLastSelectedServerUrl(lastSelected);
  currentViewActions.applySettings(url ? { url } : undefined, servers, lastSelected);
}

interface SavingOptions {
  readonly allowWrites: boolean;
  /** Called once per run, when several saves in a row have failed. */
  readonly onRepeatedFailure: () => void;
}

/**
 * Call after loading. Keeps the current view in sync with the workspaces and, if `allowWrites`, saves
 * changes.
 */
export function watchAndPersistChanges({ allowWrites, onRepeatedFailure }: SavingOptions): void {
  installCurrentViewWiring();
  if (allowWrites) saveEveryChange(onRepeatedFailure);
}
