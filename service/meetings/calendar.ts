import { randomUUID } from "node:crypto";

/** An entry of a workspace's calendar, in the form that the API returns. */
export interface CalendarItem {
  readonly event_id: string;
  readonly name: string;
  /** "zorbel" for a meeting of the workspace itself. */
  readonly integration_type: "zorbel" | "google" | "microsoft";
  readonly meeting_type: "meeting" | "booking" | "event";
  readonly meeting_hash?: string;
  readonly status: string;
  readonly is_all_day: boolean;
  readonly location: { readonly location_key: string; readonly value: string } | null;
  readonly times: readonly { readonly start: string; readonly end: string }[];
}

export interface CalendarEntry {
  /** The workspace's label. */
  readonly label: string;
  readonly item: CalendarItem;
}

const DEFAULT_LENGTH_MS = 30 * 60_000;

/** Creates an entry for a half-hour Zoom call. */
export function createCalendarItem(startMs: number, details: Partial<CalendarItem> = {}): CalendarItem {
  const [start, end] = [startMs, startMs + DEFAULT_LENGTH_MS].map((time) => new Date(time).toISOString());
  return {
    event_id: randomUUID(),
    name: "Harbour Museum: signs on the pier",
    integration_type: "google",
    meeting_type: "event",
    status: "SCHEDULED",
    is_all_day: false,
    location: { location_key: "zoom", value: "https://zoom.example/j/81723" },
    times: [{ start: start!, end: end! }],
    ...details,
  };
}
