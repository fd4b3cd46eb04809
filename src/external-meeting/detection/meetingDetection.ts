import type {
  ActiveInputProcess,
  CalendarOccurrence,
  DetectedMeeting,
  MeetingDetectionStatus,
} from "./detectedMeeting.ts";

interface Detector<Found> {
  /** Calls `onFound` for each new meeting. Does nothing if the detector is running. */
  start(onFound: (found: Found) => void): void;
  stop(): void;
  pollNow(): void;
  suppressFor(milliseconds: number): void;
}

/** Reports applications that begin to use the microphone. */
export interface AppDetector extends Detector<DetectedMeeting> {
  /** Also ends the helper that watches the microphone. */
  dispose(): void;
  /** Does not report the application again for this long, nor while it keeps using the microphone. */
  retainSource(source: ActiveInputProcess | undefined, milliseconds: number): void;
  /** Retains the applications that use the microphone at the next poll, instead of reporting them. */
  retainActiveSourcesOnNextPoll(milliseconds: number): void;
  forgetSource(source: ActiveInputProcess | undefined): void;
  describeSource(source: ActiveInputProcess): { readonly key: string; readonly sessionStartedAt: number };
}

/** Reports meetings of the workspace's calendar that are about to start. */
export interface CalendarDetector extends Detector<CalendarOccurrence> {
  /** Switches to another workspace's calendar, which stops the detector. */
  setContext(workspaceKey: string | null): void;
  /** Treats the meetings that start now as answered. */
  consumeCurrentFireWindow(): void;
  markEventNotified(eventId: string): void;
  forgetEvent(eventId: string, workspaceKey?: string | null): void;
  getCurrentEvent(platform: string): CalendarOccurrence | null;
  getOnlyCurrentEvent(platforms: ReadonlySet<string>): CalendarOccurrence | null;
}

/** What the orchestrator needs to know about meetings on this computer. */
export interface MeetingDetection {
  readonly appDetector: AppDetector;
  readonly calendarDetector: CalendarDetector;
  /**
   * Finds the meeting application that is using the microphone, or with `expected` looks for that one only.
   * "unavailable" where the OS does not report it.
   */
  detectExternalMeetingStatus(
    expected?: ActiveInputProcess,
    includeUnknownWindowsApps?: boolean,
  ): Promise<MeetingDetectionStatus>;
  /** Returns the name of the Mac's own microphone if the default one is a Bluetooth headset. */
  getBuiltInMicrophoneInsteadOfBluetooth(): Promise<string | null>;
  /** Returns null if the answer takes too long. */
  waitForBuiltInMicrophoneChoice(choice: Promise<string | null>): Promise<string | null>;
}

const NOTHING = {
  start() {},
  stop() {},
  pollNow() {},
  suppressFor() {},
};

/** Does not detect any meetings yet. Takes are started by hand, and end on request or after an hour's question. */
export function createMeetingDetection(): MeetingDetection {
  return {
    appDetector: {
      ...NOTHING,
      dispose() {},
      retainSource() {},
      retainActiveSourcesOnNextPoll() {},
      forgetSource() {},
      describeSource: ({ name }) => ({ key: name, sessionStartedAt: 0 }),
    },
    calendarDetector: {
      ...NOTHING,
      setContext() {},
      consumeCurrentFireWindow() {},
      markEventNotified() {},
      forgetEvent() {},
      getCurrentEvent: () => null,
      getOnlyCurrentEvent: () => null,
    },
    detectExternalMeetingStatus: async () => ({ availability: "unavailable" }),
    getBuiltInMicrophoneInsteadOfBluetooth: async () => null,
    waitForBuiltInMicrophoneChoice: (choice) => choice,
  };
}
