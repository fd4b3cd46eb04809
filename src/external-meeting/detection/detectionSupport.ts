import { supportsExternalMeetingAppDetection } from "../../platform/meetingSupport.shared.ts";

/** False where only the calendar tells that a meeting begins. */
export function isAppDetectionSupported(): boolean {
  return supportsExternalMeetingAppDetection(
    process.platform,
    process.mas === true,
    process.getSystemVersion(),
  );
}
