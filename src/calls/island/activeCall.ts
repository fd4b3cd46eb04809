/*
 * Turns the unknown value that a page reports into an `ActiveCallState`. `meetingHash` and
 * `joinedAt` have no fallback, so a fault in either fails the whole parse, while the other fields
 * sit in `z.catch` and fall back on their own.
 */
import * as z from "zod/mini";
import { once } from "../../ipc/schemas.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import type { ActiveCallState } from "./islandProtocol.shared.ts";

const MAX_TITLE_LENGTH = 200;
const MAX_NAME_LENGTH = 80;
/**
 * A longer URL becomes null instead of being cut, and `abort` keeps it from being parsed at all.
 */
const MAX_URL_LENGTH = 2048;
const MAX_SPEAKERS = 4;
/**
 * Bounds the search for records: later entries are ignored even if fewer than four speakers were
 * found.
 */
const MAX_EXAMINED_SPEAKERS = 1000;
const MAX_PARTICIPANTS = 100_000;

const flag = () => z.catch(z.boolean(), false);

/**
 * Trims before cutting, so leading spaces do not use up the limit.
 */
const shortText = (maxLength: number) =>
  z.catch(
    z.pipe(
      z.string(),
      z.transform((text) => text.trim().slice(0, maxLength)),
    ),
    "",
  );

const isSecureUrl = (url: string) => tryParseUrl(url)?.protocol === "https:";

const speaker = once(() =>
  z.object({
    name: shortText(MAX_NAME_LENGTH),
    avatarUrl: z.catch(
      z.nullable(z.string().check(z.maxLength(MAX_URL_LENGTH, { abort: true }), z.refine(isSecureUrl))),
      null,
    ),
  }),
);

/**
 * Counts are truncated, then clamped: 2.7 gives 2, and -3 gives 0. Entries that are not records
 * are dropped before the cut to four, so they take no speaker's place.
 */
const activeCall = once(() =>
  z.object({
    meetingHash: z.string().check(z.regex(/^[A-Za-z0-9_-]{1,31}$/)),
    joinedAt: z.number().check(z.positive()),
    title: shortText(MAX_TITLE_LENGTH),
    isMicMuted: flag(),
    isCameraOff: flag(),
    isMicDisabled: flag(),
    isCameraDisabled: flag(),
    isMicPending: flag(),
    isCameraPending: flag(),
    isScreenSharing: flag(),
    isLocalSpeaking: flag(),
    participantCount: z.catch(
      z.pipe(
        z.number(),
        z.transform((count) => Math.min(Math.max(0, Math.trunc(count)), MAX_PARTICIPANTS)),
      ),
      0,
    ),
    activeSpeakers: z.catch(
      z.pipe(
        // Not `z.array`, which would visit every index of a sparse array of any length.
        z.custom<unknown[]>(Array.isArray),
        z.transform((entries) =>
          entries
            .slice(0, MAX_EXAMINED_SPEAKERS)
            .filter(isRecord)
            .slice(0, MAX_SPEAKERS)
            .map((entry) => speaker().parse(entry)),
        ),
      ),
      [],
    ),
  }),
);

/** Returns undefined if the page has not said which call it is, or since when. Other faults are repaired. */
export function sanitizeActiveCall(report: unknown): ActiveCallState | undefined {
  return activeCall().safeParse(report).data;
}
