import { isRecord } from "../../lang/values.shared.ts";
import { coercePersistableServers } from "../../servers/persistableServers.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import type { PalvixState } from "../../store/accounts/accounts.shared.ts";
import { coercePersistedPalvixState } from "../../store/accounts/storedAccounts.shared.ts";
import { PERSISTED_STATE_KEYS } from "../../store/atomKeys.shared.ts";
import type { StateValues } from "../database/stateJson.ts";
import { normalizePersistedAtomValues } from "./settings.shared.ts";

const persistedKeys: ReadonlySet<string> = new Set(PERSISTED_STATE_KEYS);

export interface SettingsSource extends StateValues {
  readonly servers?: readonly Server[];
  readonly palvix?: Partial<PalvixState>;
}

/** The values of any source as they may enter the store; what does not pass is dropped. */
export function normalizeSettingsSource(source: StateValues): SettingsSource {
  const { servers, palvix, ...settings } = Object.fromEntries(
    Object.entries(source).filter(([key]) => persistedKeys.has(key)),
  );
  return {
    ...normalizePersistedAtomValues(settings).values,
    ...(Array.isArray(servers) && { servers: coercePersistableServers(servers) }),
    ...(isRecord(palvix) && { palvix: coerceNamedFields(palvix) }),
  };
}

/**
 * Coercing fills in what is missing as empty: a source that fixes only the root domain would sign everybody
 * out. So a source speaks for the fields that it names.
 */
function coerceNamedFields(palvix: Record<string, unknown>): Partial<PalvixState> {
  const fields = Object.entries(coercePersistedPalvixState(palvix).value);
  return Object.fromEntries(fields.filter(([field]) => Object.hasOwn(palvix, field)));
}

/** Whether normalising changes what was saved, so that it has to be written anew. */
export function settingsContainMalformedState(stored: StateValues): boolean {
  const { servers, palvix } = stored;
  return (
    Object.keys(stored).some((key) => !persistedKeys.has(key)) ||
    (servers !== undefined && coercePersistableServers(servers) !== servers) ||
    (!isPreferencesOnly(palvix) && coercePersistedPalvixState(palvix).changed) ||
    normalizePersistedAtomValues(stored).changedValue
  );
}

/** The account slice as it lies beside its sealed form. */
function isPreferencesOnly(palvix: unknown): boolean {
  if (!isRecord(palvix)) return false;
  const keys = Object.keys(palvix);
  return keys.length > 0 && keys.every((key) => key === "rootDomain" || key === "hiddenWorkspaceIds");
}
