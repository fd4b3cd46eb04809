/*
 * Fetches the calendar of the current workspace from its API and turns the answer into meeting
 * occurrences. A read resolves the workspace, gets an access token, requests a bounded time range
 * and hands the raw items to the parser, which drops unusable ones and caps the amount. The user
 * can switch workspaces during an await, so the identity is checked after the token arrives and
 * again after a valid response; a changed one gives an empty list. Between reads the feed keeps
 * one piece of state, a token that the service refused.
 */
import { session } from "electron";
import { MS_PER_HOUR, MS_PER_MINUTE, withPromiseTimeout } from "../../../lang/time.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import { getExternalMeetingWorkspaceApiOrigin } from "../../../palvix/api/workspaceApiOrigin.shared.ts";
import { isCalendarReminderLinkOnlyAtom } from "../../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { fetchFreshAccountToken } from "../../api/accountToken.ts";
import { isWorkspaceIdentityCurrent, resolveCurrentWorkspaceTarget } from "../../api/currentWorkspace.ts";
import type { WorkspaceIdentity } from "../../api/workspaceIdentity.ts";
import { requestWorkspaceJson } from "../../api/workspaceRequests.ts";
import type { CalendarOccurrence } from "../detectedMeeting.ts";
import { buildCalendarOccurrence, readCalendarItem } from "./calendarItems.ts";

const CALENDAR_LOOKBACK_MS = 4 * MS_PER_HOUR;
const CALENDAR_LOOKAHEAD_MS = 30 * MS_PER_MINUTE;
const MAX_CALENDAR_RESULTS = 50;
const MAX_CALENDAR_OCCURRENCES_PER_RESULT = 16;
const MAX_UPCOMING_CALENDAR_EVENTS = 100;
const MAX_CALENDAR_RESPONSE_BYTES = 262_144;
const WORKSPACE_API_FETCH_TIMEOUT_MS = 15_000;
/**
 * One second longer than the request's own timeout, so this one normally acts only if that one has
 * not ended the call.
 */
const WORKSPACE_API_EXECUTION_TIMEOUT_MS = 16_000;

/** Returns a function that reads what the current workspace's calendar has around now. */
export function createCalendarFeed() {
  let rejectedCalendarAccessToken: string | undefined;

  async function fetchItems(identity: WorkspaceIdentity, origin: string): Promise<readonly unknown[]> {
    const accessToken = await fetchFreshAccountToken(
      identity,
      "Calendar token refresh",
      rejectedCalendarAccessToken,
    );
    if (!isWorkspaceIdentityCurrent(identity)) return [];
    // Read once so that both ends of the range refer to the same moment. At 10:00 UTC it covers
    // 06:00 to 10:30.
    const now = Date.now();
    const query = new URLSearchParams({
      start: new Date(now - CALENDAR_LOOKBACK_MS).toISOString(),
      end: new Date(now + CALENDAR_LOOKAHEAD_MS).toISOString(),
      meetingLinkOnly: String(desktopStore.get(isCalendarReminderLinkOnlyAtom)),
      includeZorbelMeetings: "true",
      limit: String(MAX_CALENDAR_RESULTS),
    });
    const api = { session: session.fromPartition(identity.partition), accessToken, origin };
    const { ok, status, payload } = await withPromiseTimeout(
      requestWorkspaceJson(api, `/api/v1/workspace/calendar?${query}`, {
        timeoutMs: WORKSPACE_API_FETCH_TIMEOUT_MS,
        maxResponseBytes: MAX_CALENDAR_RESPONSE_BYTES,
      }),
      WORKSPACE_API_EXECUTION_TIMEOUT_MS,
      "Calendar fetch timed out",
    );
    // The service may refuse a token before its time. The next request must not use it again.
    rejectedCalendarAccessToken = status === 401 ? accessToken : undefined;
    // Comes after the token is recorded, or a 401 would throw before the next read could learn of
    // the refusal.
    if (!ok) throw new Error(`Calendar fetch failed with status ${status}`);
    const data = isRecord(payload) ? payload.data : undefined;
    if (!isRecord(data) || !Array.isArray(data.result)) {
      throw new Error("Calendar response did not contain an event list");
    }
    return isWorkspaceIdentityCurrent(identity) ? data.result : [];
  }

  return async function fetchUpcomingCalendarEvents(): Promise<CalendarOccurrence[]> {
    const target = resolveCurrentWorkspaceTarget();
    const origin = target && getExternalMeetingWorkspaceApiOrigin(target.workspace);
    if (!origin) return [];
    return parseUpcomingCalendarEvents(await fetchItems(target.identity, origin));
  };
}

/**
 * The limits apply in stages: 50 items with 16 times each could give 800 occurrences, of which the
 * first 100 in the service's order remain.
 */
export function parseUpcomingCalendarEvents(items: readonly unknown[]): CalendarOccurrence[] {
  return items
    .slice(0, MAX_CALENDAR_RESULTS)
    .flatMap((item) => {
      const digest = isRecord(item) && item.is_all_day !== true ? readCalendarItem(item) : undefined;
      // Cut before the times are checked, so unusable ones count towards the 16 too. An item
      // without a digest has no times, so the assertion below is not reached for it.
      const times = digest?.times.slice(0, MAX_CALENDAR_OCCURRENCES_PER_RESULT) ?? [];
      return times.flatMap((time) => buildCalendarOccurrence(time, digest!) ?? []);
    })
    .slice(0, MAX_UPCOMING_CALENDAR_EVENTS);
}
