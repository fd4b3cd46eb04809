/*
 * Declares the settings for updates: whether and when to check, which version was skipped or
 * staged, and when to remind. Values that can be damaged in storage pass through a validator that
 * returns undefined to refuse them, while null is a valid "nothing recorded".
 */
import { createPersistedAtom } from "./persistedAtom.shared.ts";
import { nullOrText, oneOf } from "./storedValues.shared.ts";

/** Only an administrator can turn it off. */
export const { atom: isUpdatingEnabledAtom } = createPersistedAtom("isUpdatingEnabled", true);
export const { atom: isEachUpdatesSettingConfigurableAtom, set: setIsEachUpdatesSettingConfigurable } =
  createPersistedAtom("isEachUpdatesSettingConfigurable", true);
export const { atom: doCheckForUpdatesOnStartupAtom, set: setDoCheckForUpdatesOnStartup } =
  createPersistedAtom("doCheckForUpdatesOnStartup", true);

export const { atom: hasArm64BuildOfferShownAtom, set: setHasArm64BuildOfferShown } = createPersistedAtom(
  "hasArm64BuildOfferShown",
  false,
);

const MAX_VERSION_LENGTH = 128;

export const { atom: skippedUpdateVersionAtom, set: setSkippedUpdateVersion } = createPersistedAtom<
  string | null
>("skippedUpdateVersion", null, nullOrText(MAX_VERSION_LENGTH, true));
/**
 * Unlike the skipped version, a staged version may not be empty: "" is refused here but kept
 * there.
 */
export const { atom: stagedUpdateVersionAtom, set: setStagedUpdateVersion } = createPersistedAtom<
  string | null
>("stagedUpdateVersion", null, nullOrText(MAX_VERSION_LENGTH, false));

export const UPDATE_CHANNELS = ["latest"] as const;

/**
 * The atom is typed as any string, so the validator is what limits it to the listed channels. A
 * saved "beta" is refused.
 */
export const { atom: updateChannelAtom, set: setUpdateChannel } = createPersistedAtom<string>(
  "updateChannel",
  "latest",
  oneOf(...UPDATE_CHANNELS),
);

/**
 * Accepts null and whole numbers from 0 up to the largest safe integer. Both -1 and 1.5 are
 * refused rather than adjusted.
 */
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
