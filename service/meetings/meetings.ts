import { createSessionId } from "../authority/secrets.ts";
import type { Frame } from "../notifier/frames.ts";
import type { Member } from "../notifier/member.ts";
import { WORKSPACES } from "../workspaces.ts";
import { type CalendarEntry, type CalendarItem, createCalendarItem } from "./calendar.ts";

/** One line of a transcript, in the form that the API returns. */
export interface TranscriptLine {
  readonly meeting_transcription_id: number;
  readonly text: string;
  readonly status: "completed";
  /** `OTHER_SPEAKER` for the sound of the computer, in which the other participants speak. */
  readonly speaker_name: string;
  readonly user: { readonly user_hash: string };
}

export interface Meeting {
  readonly meeting_hash: string;
  readonly meeting_id: number;
  readonly name: string;
  /** The workspace's label. */
  readonly label: string;
  /** Identifies the request that created the meeting, so that a client can find it after a lost answer. */
  readonly clientRequestId?: string;
  status: "SCHEDULED" | "DELAYED" | "LIVE" | "ENDED";
  /** The lifecycle requests that were carried out: "start", "control", "left" and "close". */
  readonly steps: string[];
  readonly lines: TranscriptLine[];
}

export const OTHER_SPEAKER = "OTHER_SPEAKER";
export const SAMPLE_MEETING_HASH = "weekly-round";

export const createSampleMeetings = (): Meeting[] =>
  WORKSPACES.map(({ label, workspaceId }) => ({
    meeting_hash: SAMPLE_MEETING_HASH,
    meeting_id: workspaceId,
    name: "Weekly round",
    label,
    status: "SCHEDULED",
    steps: [],
    lines: [],
  }));

/** Tells the workspace's page that a meeting has changed. The notifier's clients ignore frames of this type. */
export const createMeetingFrame = ({ meeting_hash }: Meeting): Frame => ({
  type: "meeting:updated",
  data: { meeting_hash },
});

/** The workspaces' meetings and calendars. */
export class Meetings {
  readonly #records: Meeting[];
  readonly #calendar: CalendarEntry[];

  constructor({ meetings, calendar }: { meetings: Meeting[]; calendar: CalendarEntry[] }) {
    this.#records = meetings;
    this.#calendar = calendar;
  }

  list(label: string): readonly Meeting[] {
    return this.#records.filter((meeting) => meeting.label === label);
  }

  find(label: string, hash: string): Meeting | undefined {
    return this.list(label).find(({ meeting_hash }) => meeting_hash === hash);
  }

  findRequested(label: string, clientRequestId: string): Meeting | undefined {
    return this.list(label).find((meeting) => meeting.clientRequestId === clientRequestId);
  }

  /** Adds a meeting. It is live from the start unless `details` says otherwise. */
  add(label: string, details: Partial<Meeting> = {}): Meeting {
    const meeting: Meeting = {
      meeting_hash: createSessionId(),
      meeting_id: Math.max(0, ...this.#records.map(({ meeting_id }) => meeting_id)) + 1,
      name: "Meeting",
      label,
      status: "LIVE",
      steps: [],
      lines: [],
      ...details,
    };
    this.#records.push(meeting);
    return meeting;
  }

  listCalendar(label: string): readonly CalendarItem[] {
    return this.#calendar.filter((entry) => entry.label === label).map(({ item }) => item);
  }

  /** Adds an entry to a workspace's calendar, by default for a half-hour Zoom call. */
  schedule(label: string, startMs: number, details: Partial<CalendarItem> = {}): CalendarItem {
    const item = createCalendarItem(startMs, details);
    this.#calendar.push({ label, item });
    return item;
  }

  /** Adds what a member, or another speaker on the member's computer, was heard to say. */
  addLine(meeting: Meeting, member: Member, isOtherSpeaker: boolean, text: string): void {
    const { name, userHash } = member.user;
    meeting.lines.push({
      meeting_transcription_id: meeting.lines.length + 1,
      text,
      status: "completed",
      speaker_name: isOtherSpeaker ? OTHER_SPEAKER : name,
      user: { user_hash: userHash },
    });
    member.send(createMeetingFrame(meeting));
  }
}
