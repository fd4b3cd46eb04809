/** An application that is using the microphone. */
export interface ActiveInputProcess {
  /** 0 on Windows, which reports applications instead of processes. */
  readonly pid: number;
  readonly name: string;
  /** On Windows, the application's key in the consent store. */
  readonly bundleIdentifier?: string | undefined;
  /** When the application began to use the microphone. Known on Windows only. */
  readonly startedAtMs?: number | undefined;
}

/** A meeting that can be transcribed, however it was found. */
export interface DetectedMeeting {
  /** Display name of the application or of the calendar entry's call service. May be empty. */
  readonly platform: string;
  /** The application's name, "calendar" for a calendar entry, or "manual" if the user started by hand. */
  readonly processName: string;
  readonly source?: "calendar" | undefined;
  readonly processIdentity?: ActiveInputProcess | undefined;
  readonly title?: string | undefined;
  readonly calendarEventId?: string | undefined;
  /** Set if the meeting exists in the workspace already. */
  readonly zorbelMeetingHash?: string | undefined;
  /** Set if the user started on the meeting's own page, which then need not be opened. */
  readonly isStartedOnMeetingPage?: boolean | undefined;
}

/** Whether a meeting application is using the microphone now. "unavailable" if the OS cannot report it. */
export interface MeetingDetectionStatus {
  readonly availability: "available" | "unavailable";
  readonly meeting?: DetectedMeeting | undefined;
}

/** One date of an entry in the workspace's calendar. */
export interface CalendarOccurrence {
  readonly id: string;
  readonly title: string;
  readonly startMs: number;
  readonly endMs?: number | undefined;
  readonly platform?: string | undefined;
  readonly zorbelMeetingHash?: string | undefined;
}
