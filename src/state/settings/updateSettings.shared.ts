import { isRecord } from "../../lang/values.shared.ts";
import { createPersistedAtom } from "./persistedAtom.shared.ts";
import { nullOrText, oneOf } from "./storedValues.shared.ts";

/** Only an administrator can turn it off. */
export const { atom: isUpdatingEnabledAtom } = createPersistedAtom("isUpdatingEnabled", true);
export const { atom: isEachUpdatesSettingConfigurableAtom, set: setIsEachUpdatesSettingConfigurable } =
  createPersistedAtom("isEachUpdatesSettingConfigurable", true);
export const { atom: doCheckForUpdatesOnStartupAtom, set: setDoCheckForUpdatesOnStartup } =
  createPersistedAtom("doCheckForUpdatesOnStartup", true);

interface AutomaticUpdateChecksOverride {
  /** The value that an update.json has given to `doCheckForUpdatesOnStartup`. */
  readonly applied: boolean;
  /** The user's value before that. Null once the user has changed the setting since. */
  readonly own: boolean | null;
}

/** Null unless an update.json decided on automatic checks at the last start. */
export const { atom: automaticUpdateChecksOverrideAtom, set: setAutomaticUpdateChecksOverride } =
  createPersistedAtom<AutomaticUpdateChecksOverride | null>(
    "automaticUpdateChecksOverride",
    null,
    (value) => {
      if (value === null) return null;
      if (!isRecord(value)) return undefined;
      const { applied, own } = value;
      const isOwnValid = own === null || typeof own === "boolean";
      return typeof applied === "boolean" && isOwnValid ? { applied, own } : undefined;
    },
  );

export const { atom: hasArm64BuildOfferShownAtom, set: setHasArm64BuildOfferShown } = createPersistedAtom(
  "hasArm64BuildOfferShown",
  false,
);

const MAX_VERSION_LENGTH = 128;

export const { atom: skippedUpdateVersionAtom, set: setSkippedUpdateVersion } = createPersistedAtom<
  string | null
>("skippedUpdateVersion", null, nullOrText(MAX_VERSION_LENGTH, true));
export const { atom: stagedUpdateVersionAtom, set: setStagedUpdateVersion } = createPersistedAtom<
  string | null
>("stagedUpdateVersion", null, nullOrText(MAX_VERSION_LENGTH, false));

export const UPDATE_CHANNELS = ["latest"] as const;

export const { atom: updateChannelAtom, set: setUpdateChannel } = createPersistedAtom<string>(
  "updateChannel",
  "latest",
  oneOf(...UPDATE_CHANNELS),
);

function normalizeTimestamp(value: unknown): number | null | undefined {
  return value === null || (Number.isSafeInteger(value) && (value as number) >= 0)
    ? (value as number | null)
    : undefined;
}

export const { atom: updateReminderDeadlineAtom, set: setUpdateReminderDeadline } = createPersistedAtom<
  number | null
>("updateReminderDeadline", null, normalizeTimestamp);
export const { atom: updateReminderNextAttemptAtAtom, set: setUpdateReminderNextAttemptAt } =
  createPersistedAtom<number | null>("updateReminderNextAttemptAt", null, normalizeTimestamp);
