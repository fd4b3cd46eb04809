import { waitAtMost } from "../../lang/waitAtMost.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { setExternalMeetingDetectionAvailability } from "../../state/live/meetingState.shared.ts";
import { isExternalMeetingUnknownAppDetectionEnabledAtom } from "../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { isSystemUnattended } from "../systemSession.ts";
import { createCalendarFeed } from "./calendar/calendarFeed.ts";
import { CalendarMeetingDetector } from "./calendar/calendarMeetingDetector.ts";
import type {
  ActiveInputProcess,
  CalendarOccurrence,
  DetectedMeeting,
  MeetingDetectionStatus,
} from "./detectedMeeting.ts";
import { isAppDetectionSupported } from "./detectionSupport.ts";
import { createBuiltInMicrophoneChoice } from "./mac/builtInMicrophone.ts";
import { MicCheckHelper } from "./mac/micCheck.ts";
import { MeetingDetector } from "./meetingDetector.ts";
import {
  detectedMeetingFromProcess,
  isSameInputProcess,
  selectBestMeetingProcess,
} from "./meetingProcesses.ts";
import { createMicrophoneUsers } from "./microphoneUsers.ts";

const logger = createLogger("external-meeting");

/** How long the start of a take waits for the choice of a microphone. */
const BUILT_IN_MICROPHONE_WAIT_MS = 300;

interface Detector {
  stop(): void;
  pollNow(): void;
  suppressFor(milliseconds: number): void;
}

/** Reports applications that begin to use the microphone. */
interface AppDetector extends Detector {
  /**
   * Calls `onFound` for each new meeting, except those for which `isSuppressed` returns true. Does nothing if the
   * detector is running.
   */
  start(onFound: (found: DetectedMeeting) => void, isSuppressed: (meeting: DetectedMeeting) => boolean): void;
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
interface CalendarDetector extends Detector {
  /** Calls `onFound` for each new meeting. Does nothing if the detector is running. */
  start(onFound: (found: CalendarOccurrence) => void): void;
  /** Switches to another workspace's calendar, which stops the detector. */
  setContext(workspaceKey: string | null): void;
  /** Treats the meetings that start now as answered. */
  consumeCurrentFireWindow(): void;
  markEventNotified(eventId: string): void;
  /** Call when a take has ended, so that its meeting is not reported. */
  markTranscribed(takeStartedAt: number): void;
  forgetEvent(eventId: string, workspaceKey?: string | null): void;
  getCurrentEvent(platform: string): CalendarOccurrence | null;
  getOnlyCurrentEvent(platforms: ReadonlySet<string>): CalendarOccurrence | null;
}

/** Reports the meetings on this computer to the orchestrator. */
export interface MeetingDetection {
  readonly appDetector: AppDetector;
  readonly calendarDetector: CalendarDetector;
  /**
   * Finds the meeting application that is using the microphone, which is `preferred` if that is one of several.
   * "unavailable" where the OS does not report it. Never rejects.
   */
  detectExternalMeetingStatus(
    preferred?: ActiveInputProcess,
    includeUnknownWindowsApps?: boolean,
  ): Promise<MeetingDetectionStatus>;
  /** Returns the name of the Mac's own microphone if the default one is a Bluetooth headset. */
  getBuiltInMicrophoneInsteadOfBluetooth(): Promise<string | null>;
  /** Returns null if the answer takes too long. */
  waitForBuiltInMicrophoneChoice(choice: Promise<string | null>): Promise<string | null>;
}

export function createMeetingDetection(
  micCheck = new MicCheckHelper(),
  microphoneUsers = createMicrophoneUsers(micCheck),
): MeetingDetection {
  async function listProcesses(includeUnknownWindowsApps?: boolean) {
    if (!isAppDetectionSupported()) return undefined;
    try {
      return await microphoneUsers.list(includeUnknownWindowsApps);
    } catch (error) {
      logger.error("Failed to find out who uses the microphone:", errorLogFields(error));
      return undefined;
    }
  }

  return {
    appDetector: new MeetingDetector({
      microphoneUsers,
      shouldDetectUnknownApps: () => desktopStore.get(isExternalMeetingUnknownAppDetectionEnabledAtom),
      isUnattended: isSystemUnattended,
      onAvailabilityChanged: setExternalMeetingDetectionAvailability,
    }),
    calendarDetector: new CalendarMeetingDetector({
      fetchUpcomingEvents: createCalendarFeed(),
      isUnattended: isSystemUnattended,
    }),
    async detectExternalMeetingStatus(preferred, includeUnknownWindowsApps) {
      const processes = await listProcesses(includeUnknownWindowsApps);
      if (!processes) return { availability: "unavailable" };
      const process =
        processes.find((candidate) => preferred && isSameInputProcess(candidate, preferred)) ??
        selectBestMeetingProcess(processes);
      return { availability: "available", meeting: process && detectedMeetingFromProcess(process) };
    },
    getBuiltInMicrophoneInsteadOfBluetooth: createBuiltInMicrophoneChoice(micCheck),
    async waitForBuiltInMicrophoneChoice(choice) {
      const known = choice.catch(() => null);
      await waitAtMost(known, BUILT_IN_MICROPHONE_WAIT_MS);
      return Promise.race([known, null]);
    },
  };
}
