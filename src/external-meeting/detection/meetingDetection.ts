/*
 * Connects the application and calendar detectors to settings, live state and the idle check, and
 * answers single questions about who is using the microphone now. Unless the caller passes its
 * own, one microphone helper serves the polling detector, the single lookups and the choice of the
 * built-in microphone. Nothing is polled for applications until the returned detector is started.
 */
import { powerMonitor } from "electron";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { setExternalMeetingDetectionAvailability } from "../../state/live/meetingState.shared.ts";
import { isExternalMeetingUnknownAppDetectionEnabledAtom } from "../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { createCalendarFeed } from "./calendar/calendarFeed.ts";
import { CalendarMeetingDetector } from "./calendar/calendarMeetingDetector.ts";
import type { ActiveInputProcess, MeetingDetectionStatus } from "./detectedMeeting.ts";
import { supportsAppDetection } from "./detectionSupport.ts";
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

const SYSTEM_IDLE_THRESHOLD_SECONDS = 120;

export type MeetingDetection = ReturnType<typeof createMeetingDetection>;

/** Creates the detectors that report the meetings on this computer to the orchestrator. */
export function createMeetingDetection(
  micCheck = new MicCheckHelper(),
  microphoneUsers = createMicrophoneUsers(micCheck),
) {
  // Undefined means that the users of the microphone are unknown, while an empty list means that
  // there are none. Callers rely on this difference.
  async function listProcesses(includeUnknownWindowsApps?: boolean) {
    if (!supportsAppDetection()) return undefined;
    try {
      // The await keeps a rejection inside this try block. Returning the bare promise would let it
      // pass the catch.
      return await microphoneUsers.detectActiveInputProcesses(includeUnknownWindowsApps);
    } catch (error) {
      logger.error("Failed to find out who uses the microphone:", errorLogFields(error));
      return undefined;
    }
  }

  return {
    appDetector: new MeetingDetector({
      microphoneUsers,
      // Read again at each poll that brings a list, so a changed setting takes effect without a
      // restart of the detector.
      shouldDetectUnknownApps: () => desktopStore.get(isExternalMeetingUnknownAppDetectionEnabledAtom),
      isUnattended: isSystemUnattended,
      onAvailabilityChanged: setExternalMeetingDetectionAvailability,
    }),
    calendarDetector: new CalendarMeetingDetector({
      fetchUpcomingEvents: createCalendarFeed(),
      isUnattended: isSystemUnattended,
    }),
    /**
     * Finds the meeting application that is using the microphone, or with `expected` looks for that one only.
     * "unavailable" where the OS does not report it. Never rejects.
     */
    async detectExternalMeetingStatus(
      expected?: ActiveInputProcess,
      includeUnknownWindowsApps?: boolean,
    ): Promise<MeetingDetectionStatus> {
      const processes = await listProcesses(includeUnknownWindowsApps);
      // An empty list passes this check and gives "available" without a meeting.
      if (!processes) return { availability: "unavailable" };
      // With an expected process there is no fallback: if it is gone, the result has no meeting,
      // even if another application is using the microphone.
      const process = expected
        ? processes.find((candidate) => isSameInputProcess(candidate, expected))
        : selectBestMeetingProcess(processes);
      return { availability: "available", meeting: process && detectedMeetingFromProcess(process) };
    },
    getBuiltInMicrophoneInsteadOfBluetooth: createBuiltInMicrophoneChoice(micCheck),
  };
}

/** True if nobody is at the computer. */
function isSystemUnattended(): boolean {
  try {
    // The "unknown" state counts as attended, like "active".
    return ["idle", "locked"].includes(powerMonitor.getSystemIdleState(SYSTEM_IDLE_THRESHOLD_SECONDS));
  } catch {
    // If the state cannot be read, somebody is assumed to be there, so detection goes on at its
    // normal pace.
    return false;
  }
}
