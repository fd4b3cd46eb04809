/*
 * Converts untyped calendar items from the workspace service into checked occurrences. An item is
 * first digested into the fields that its occurrences share, and each entry of its times is then
 * combined with that digest. Values of the wrong type or outside the accepted range become
 * undefined or a fallback instead of throwing, so one malformed entry does not spoil the others.
 */
import { isRecord } from "../../../lang/values.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { CalendarOccurrence } from "../detectedMeeting.ts";

const logger = createLogger("external-meeting");

/**
 * Also tells seconds from milliseconds in readNumber: even the year 2100 in seconds, about 4.1
 * billion, is far below this bound of about 947 billion.
 */
const MIN_CALENDAR_EPOCH_MS = Date.UTC(2000, 0);
const MAX_CALENDAR_EPOCH_MS = Date.UTC(2100, 0);
const MAX_CALENDAR_EVENT_TITLE_LENGTH = 256;
const MAX_CALENDAR_EVENT_ID_LENGTH = 512;

const PLATFORMS_BY_LOCATION_KEY: Readonly<Record<string, string>> = {
  zoom: "Zoom",
  google_meet: "Google Meet",
  microsoft_teams: "Teams",
  cisco: "Webex",
  skype: "Skype",
};
/**
 * Typed as unknown so that includes accepts unchecked values from the service.
 */
const LINKED_CALL_LOCATION_KEYS: readonly unknown[] = Object.keys(PLATFORMS_BY_LOCATION_KEY);

/** Searched in order, because a host can contain several of these. */
const PLATFORMS_BY_HOST: readonly (readonly [part: string, platform: string])[] = [
  ["zoom.", "Zoom"],
  ["meet.google.", "Google Meet"],
  ["teams.", "Teams"],
  ["webex.", "Webex"],
];

const TRANSCRIBABLE_CALENDAR_MEETING_STATUSES: readonly unknown[] = [
  "SCHEDULED",
  "STARTING_SOON",
  "START",
  "DELAYED",
  "LIVE",
  "EXPIRED",
];

const MEETING_HASH_PATTERN = /^[\w-]{1,31}$/;
const HAS_TIME_OF_DAY = /\d[T ]\d/;
const HAS_UTC_OFFSET = /(?:Z|[+-]\d{2}:?\d{2})$/i;

type Item = Readonly<Record<string, unknown>>;

const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";

/** Accepts seconds, milliseconds and ISO 8601 texts. Returns undefined for anything else. */
export function toEpochMs(value: unknown): number | undefined {
  const epochMs = typeof value === "string" ? parseTime(value.trim()) : readNumber(value);
  // NaN fails both comparisons, so unreadable values end as undefined here as well.
  const isPlausible = epochMs >= MIN_CALENDAR_EPOCH_MS && epochMs <= MAX_CALENDAR_EPOCH_MS;
  return isPlausible ? epochMs : undefined;
}

function readNumber(value: unknown): number {
  if (typeof value !== "number") return Number.NaN;
  return value < MIN_CALENDAR_EPOCH_MS ? value * 1000 : value;
}

function parseTime(text: string): number {
  // Date.parse takes a date with a time but no offset as local time, which would shift the meeting
  // by the computer's time zone. A bare date such as 2026-06-01 means midnight UTC and may pass.
  if (!HAS_TIME_OF_DAY.test(text) || HAS_UTC_OFFSET.test(text)) return Date.parse(text);
  logger.error("Calendar timestamp has no UTC offset; ignoring the occurrence");
  return Number.NaN;
}

/** Returns the hash of the workspace's own meeting, if that can be transcribed. */
function getZorbelCalendarMeetingHash(item: Item): string | undefined {
  const { meeting_hash: hash, meeting_type: type, status, location } = item;
  const isTranscribable =
    typeof hash === "string" &&
    MEETING_HASH_PATTERN.test(hash) &&
    (type === "meeting" || type === "booking") &&
    TRANSCRIBABLE_CALENDAR_MEETING_STATUSES.includes(status) &&
    isRecord(location) &&
    LINKED_CALL_LOCATION_KEYS.includes(location.location_key) &&
    isText(location.value);
  return isTranscribable ? hash : undefined;
}

/** Returns the service that the call is held on. */
export function deriveMeetingPlatform(location: unknown): string | undefined {
  if (!isRecord(location)) return undefined;
  const { location_key: key, value } = location;
  // The own-property check keeps a key such as "constructor" from matching what the object
  // inherits.
  if (typeof key === "string" && Object.hasOwn(PLATFORMS_BY_LOCATION_KEY, key)) {
    return PLATFORMS_BY_LOCATION_KEY[key];
  }
  // URL.parse gives null for text such as "Room 4". It also lowercases the host, so the lowercase
  // parts in the table match.
  const host = typeof value === "string" ? URL.parse(value)?.hostname : undefined;
  return PLATFORMS_BY_HOST.find(([part]) => host?.includes(part))?.[1];
}

/** Fields that all occurrences of a calendar item share. */
export interface CalendarItemDigest {
  readonly idBase: string;
  readonly name: string;
  readonly platform?: string | undefined;
  readonly zorbelMeetingHash?: string | undefined;
  readonly times: readonly unknown[];
}

/** Returns undefined for a meeting of the workspace that can't be transcribed. */
export function readCalendarItem(item: Item): CalendarItemDigest | undefined {
  const name = isText(item.name) ? item.name.trim().slice(0, MAX_CALENDAR_EVENT_TITLE_LENGTH) : "";
  // An unusable name is already empty here and is passed over, and the last entry guarantees a
  // match.
  const idBase = [item.event_id, item.meeting_hash, item.calendar_id, name, "untitled"]
    .find(isText)!
    .trim()
    .slice(0, MAX_CALENDAR_EVENT_ID_LENGTH);
  const zorbelMeetingHash =
    item.integration_type === "zorbel" ? getZorbelCalendarMeetingHash(item) : undefined;
  if (item.integration_type === "zorbel" && !zorbelMeetingHash) return undefined;
  const times = Array.isArray(item.times) ? item.times : [];
  return { idBase, name, platform: deriveMeetingPlatform(item.location), zorbelMeetingHash, times };
}

export function buildCalendarOccurrence(
  time: unknown,
  { idBase, name, platform, zorbelMeetingHash }: CalendarItemDigest,
): CalendarOccurrence | undefined {
  const startMs = isRecord(time) ? toEpochMs(time.start) : undefined;
  if (startMs === undefined) return undefined;
  const endMs = isRecord(time) ? toEpochMs(time.end) : undefined;
  // The start in the id keeps the occurrences of one item apart, and a meeting that is moved
  // counts as a new one. An end that is not after the start is dropped; CalendarContextMemory then
  // allows 30 minutes from the start.
  return {
    id: `${idBase}:${startMs}`,
    title: name,
    startMs,
    endMs: endMs !== undefined && endMs > startMs ? endMs : undefined,
    platform,
    zorbelMeetingHash,
  };
}
