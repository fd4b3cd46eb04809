/*
 * Holds the persisted settings for external meetings: the detection switches, the microphone, the
 * muted applications and the dismissed prompts. Each value lives in an atom made by
 * `createPersistedAtom`, whose normalizer returns undefined to reject a value. The functions for
 * muted applications and dismissals read the whole current value from `desktopStore`, build a new
 * one and pass it to the setter, so stored objects are not mutated.
 */
import { MS_PER_HOUR } from "../../lang/time.shared.ts";
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { createPersistedAtom } from "./persistedAtom.shared.ts";
import { isFiniteNumber, keepEntries } from "./storedValues.shared.ts";

/**
 * With no normalizer argument, `createPersistedAtom` accepts only booleans for this and the next
 * two settings.
 */
export const { atom: isExternalMeetingDetectionEnabledAtom, set: setIsExternalMeetingDetectionEnabled } =
  createPersistedAtom("isExternalMeetingDetectionEnabled", true);
export const {
  atom: isExternalMeetingUnknownAppDetectionEnabledAtom,
  set: setIsExternalMeetingUnknownAppDetectionEnabled,
} = createPersistedAtom("isExternalMeetingUnknownAppDetectionEnabled", false);
export const { atom: isCalendarReminderLinkOnlyAtom, set: setIsCalendarReminderLinkOnly } =
  createPersistedAtom("isCalendarReminderLinkOnly", true);

const MAX_DEVICE_TEXT_LENGTH = 1024;

/** The microphone that meetings are transcribed from. */
export interface ExternalMeetingMicDevice {
  readonly deviceId: string;
  readonly label: string;
}

export const { atom: externalMeetingMicDeviceAtom, set: setExternalMeetingMicDevice } =
  createPersistedAtom<ExternalMeetingMicDevice | null>("externalMeetingMicDevice", null, normalizeMicDevice);

function normalizeMicDevice(value: unknown): ExternalMeetingMicDevice | null | undefined {
  // Null is a valid stored value, meaning that no microphone is set, whereas undefined marks the
  // value as rejected.
  if (value === null) return null;
  if (!isRecord(value)) return undefined;
  const { deviceId, label } = value;
  // Builds a new object so that other properties of the stored record are dropped.
  return isBoundedString(deviceId, MAX_DEVICE_TEXT_LENGTH) && isBoundedString(label, MAX_DEVICE_TEXT_LENGTH)
    ? { deviceId, label }
    : undefined;
}

export function getExternalMeetingMicDevice(): ExternalMeetingMicDevice | null {
  return desktopStore.get(externalMeetingMicDeviceAtom);
}

const MAX_MUTED_APPS = 256;
const MAX_APP_NAME_LENGTH = 512;

const mutedAppsSetting = createPersistedAtom<readonly string[]>(
  "externalMeetingMutedApps",
  [],
  normalizeMutedApps,
);
/** Names of the applications for which no meeting prompt is shown. */
export const externalMeetingMutedAppsAtom = mutedAppsSetting.atom;

/**
 * Rejects the whole list if one entry is invalid. The length is checked before duplicates are
 * merged, so 257 entries are rejected even if some are equal.
 */
function normalizeMutedApps(value: unknown): readonly string[] | undefined {
  const isValid =
    Array.isArray(value) &&
    value.length <= MAX_MUTED_APPS &&
    value.every((app) => isBoundedString(app, MAX_APP_NAME_LENGTH));
  if (!isValid) return undefined;
  // Trimming comes before the set, so [" B", "A", "B"] gives ["A", "B"].
  const names = new Set(value.map((app: string) => app.trim()));
  names.delete("");
  // A fixed order makes lists with the same names equal, whatever order they were added in.
  return [...names].sort((left, right) => left.localeCompare(right));
}

export function addExternalMeetingMutedApp(app: string): void {
  mutedAppsSetting.set([...desktopStore.get(externalMeetingMutedAppsAtom), app.trim()]);
}

export function removeExternalMeetingMutedApp(app: string): void {
  const mutedApps = desktopStore.get(externalMeetingMutedAppsAtom);
  mutedAppsSetting.set(mutedApps.filter((muted) => muted.trim() !== app.trim()));
}

/**
 * Ignores surrounding spaces but not case: "App " matches "App", "app" does not.
 */
export function isExternalMeetingAppMuted(mutedApps: readonly string[], app: string): boolean {
  return mutedApps.some((muted) => muted.trim() === app.trim());
}

interface DismissedExternalMeetingSource {
  /** 0 if the detector did not report a start time. */
  readonly sessionStartedAt: number;
  readonly dismissedAt: number;
}

const MAX_DISMISSED_SOURCES = 32;
const MAX_SOURCE_KEY_LENGTH = 512;
const DISMISSED_SOURCE_TTL_MS = 4 * MS_PER_HOUR;

const dismissedSourcesSetting = createPersistedAtom<Readonly<Record<string, DismissedExternalMeetingSource>>>(
  "externalMeetingDismissedSources",
  {},
  (value) => keepEntries(value, MAX_DISMISSED_SOURCES, normalizeDismissedSource),
);
/** Meeting prompts that the user dismissed, by source key. Entries expire after `DISMISSED_SOURCE_TTL_MS`. */
export const dismissedExternalMeetingSourcesAtom = dismissedSourcesSetting.atom;

function normalizeDismissedSource(value: unknown, key: string): DismissedExternalMeetingSource | undefined {
  if (!isBoundedString(key, MAX_SOURCE_KEY_LENGTH, false) || !isRecord(value)) return undefined;
  const { sessionStartedAt, dismissedAt } = value;
  return isFiniteNumber(sessionStartedAt) && isFiniteNumber(dismissedAt)
    ? { sessionStartedAt, dismissedAt }
    : undefined;
}

/**
 * The limit is exclusive: a prompt dismissed at 12:00 counts as dismissed until just before 16:00.
 */
function isStillDismissed({ dismissedAt }: DismissedExternalMeetingSource): boolean {
  return Date.now() - dismissedAt < DISMISSED_SOURCE_TTL_MS;
}

export function recordDismissedExternalMeetingSource(sourceKey: string, sessionStartedAt: number): void {
  // Drops expired entries and keeps the 31 latest, so that the new one brings the record to at
  // most 32.
  const latestOthers = Object.entries(desktopStore.get(dismissedExternalMeetingSourcesAtom))
    .filter(([, source]) => isStillDismissed(source))
    .sort(([, left], [, right]) => right.dismissedAt - left.dismissedAt)
    .slice(0, MAX_DISMISSED_SOURCES - 1);
  // The new entry comes last so that it replaces an older dismissal of the same source.
  dismissedSourcesSetting.set({
    ...Object.fromEntries(latestOthers),
    [sourceKey]: { sessionStartedAt, dismissedAt: Date.now() },
  });
}

/** A dismissal does not apply to a session of the same source that started later. */
export function isExternalMeetingSourceDismissed(sourceKey: string, sessionStartedAt: number): boolean {
  const sources = desktopStore.get(dismissedExternalMeetingSourcesAtom);
  // Without the own-property check, a key such as "constructor" would find an inherited member of
  // the object.
  const source = Object.hasOwn(sources, sourceKey) ? sources[sourceKey] : undefined;
  if (!source || !isStillDismissed(source)) return false;
  // With a stored start of 1000, a session from 1000 is still dismissed and one from 1500 is not.
  // An unknown start (0) matches until the entry expires. If the stored start is 0, a session with
  // a known positive start prompts again.
  return sessionStartedAt === 0 || sessionStartedAt <= source.sessionStartedAt;
}
