import { isRecord } from "../../lang/values.shared.ts";
import { coercePersistableServers } from "../../servers/persistableServers.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import type { PalvixState } from "../../store/accounts/accounts.shared.ts";
import { coercePersistedPalvixState } from "../../store/accounts/storedAccounts.shared.ts";
import { PERSISTED_STATE_KEYS } from "../../store/atomKeys.shared.ts";
import type { StateValues } from "../database/stateJson.ts";
import { normalizePersistedAtomValues } from "./settings.shared.ts";

const PERSISTED_SETTING_KEYS: ReadonlySet<string> = new Set(PERSISTED_STATE_KEYS);

export interface SettingsSource extends StateValues {
  readonly servers?: readonly Server[];
  readonly palvix?: Partial<PalvixState>;
}

/** Validates saved or overridden values for the store, dropping unknown keys and invalid values. */
export function normalizeSettingsSource(source: StateValues): SettingsSource {
  const { servers, palvix, ...settings } = Object.fromEntries(
    Object.entries(source).filter(([key]) => PERSISTED_SETTING_KEYS.has(key)),
  );
  return {
    ...normalizePersistedAtomValues(settings).values,
    ...(Array.isArray(servers) && { servers: coercePersistableServers(servers) }),
    ...(isRecord(palvix) && { palvix: coerceNamedFields(palvix) }),
  };
}

/**
 * Keeps only the fields present in the source. `coercePersistedPalvixState` fills in missing lists as empty,
 * so a source that sets only `rootDomain` would otherwise sign out every account.
 */
function coerceNamedFields(palvix: Record<string, unknown>): Partial<PalvixState> {
  const fields = Object.entries(coercePersistedPalvixState(palvix).value);
  return Object.fromEntries(fields.filter(([field]) => Object.hasOwn(palvix, field)));
}

/** True if normalization changes the saved state, which must then be rewritten. */
export function settingsContainMalformedState(stored: StateValues): boolean {
  const { servers, palvix } = stored;
  return (
    Object.keys(stored).some((key) => !PERSISTED_SETTING_KEYS.has(key)) ||
    (servers !== undefined && coercePersistableServers(servers) !== servers) ||
    (!isPreferencesOnly(palvix) && coercePersistedPalvixState(palvix).changed) ||
    normalizePersistedAtomValues(stored).changedValue
  );
}

/** True if the slice holds only the preferences that are stored in plaintext next to the encrypted copy. */
function isPreferencesOnly(palvix: unknown): boolean {
  if (!isRecord(palvix)) return false;
  const keys = Object.keys(palvix);
  return keys.length > 0 && keys.every((key) => key === "rootDomain" || key === "hiddenWorkspaceIds");
}
