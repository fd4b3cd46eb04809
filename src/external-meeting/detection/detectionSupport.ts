import { supportsExternalMeetingAppDetection } from "../../platform/meetingSupport.shared.ts";

/** False where meetings are detected from the calendar only. */
export function supportsAppDetection(): boolean {
  return supportsExternalMeetingAppDetection(
    process.platform,
    process.mas === true,
    process.getSystemVersion(),
  );
}
