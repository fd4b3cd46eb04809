import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { recordDismissedExternalMeetingSource } from "../../state/settings/externalMeetingSettings.shared.ts";
import { getWorkspaceIdentityKey, type WorkspaceIdentity } from "../api/workspaceIdentity.ts";
import type { DetectedMeeting } from "../detection/detectedMeeting.ts";
import type { MeetingDetection } from "../detection/meetingDetection.ts";

/** How long an application is not offered again after its meeting was answered or transcribed. */
export const ANSWERED_SOURCE_RETAIN_MS = 5 * MS_PER_MINUTE;
const REMIND_LATER_MS = 5 * MS_PER_MINUTE;

/** Remembers what the user has said about meetings, so that they are not asked twice. */
export class AnsweredSources {
  readonly #detection: MeetingDetection;
  readonly #remindLaterTimers = new Set<NodeJS.Timeout>();

  constructor(detection: MeetingDetection) {
    this.#detection = detection;
  }

  /** Also covers the calendar's reminder of the same meeting. */
  markMeetingSourceAnswered({ source, processIdentity }: DetectedMeeting): void {
    const { appDetector, calendarDetector } = this.#detection;
    calendarDetector.consumeCurrentFireWindow();
    if (source !== "calendar") appDetector.retainSource(processIdentity, ANSWERED_SOURCE_RETAIN_MS);
  }

  /** Keeps the application's present use of the microphone quiet, also after a restart. */
  rememberDismissedSource({ processIdentity }: DetectedMeeting): void {
    if (!processIdentity) return;
    const { key, sessionStartedAt } = this.#detection.appDetector.describeSource(processIdentity);
    recordDismissedExternalMeetingSource(key, sessionStartedAt);
  }

  /** Offers the meeting again after a while, if it is still taking place. */
  scheduleRemindLater(
    { calendarEventId, processIdentity }: DetectedMeeting,
    identity: WorkspaceIdentity,
  ): void {
    const { appDetector, calendarDetector } = this.#detection;
    const reminder = setTimeout(() => {
      this.#remindLaterTimers.delete(reminder);
      if (calendarEventId) calendarDetector.forgetEvent(calendarEventId, getWorkspaceIdentityKey(identity));
      appDetector.forgetSource(processIdentity);
      appDetector.pollNow();
      calendarDetector.pollNow();
    }, REMIND_LATER_MS).unref();
    this.#remindLaterTimers.add(reminder);
  }

  clearRemindLater(): void {
    for (const reminder of this.#remindLaterTimers) clearTimeout(reminder);
    this.#remindLaterTimers.clear();
  }
}
