import { getUiLanguage, t } from "../../../i18n/translate.shared.ts";
import type { DetectedMeeting } from "../../detection/detectedMeeting.ts";
import { isBrowserExternalMeetingApp } from "../../meetingApps.shared.ts";

/** The meeting of a take that the user started by hand, if nothing more is known. */
export const GENERIC_MEETING: DetectedMeeting = { platform: "External Meeting", processName: "manual" };

/** Returns the meeting's title or its application, or "" if neither says anything about the meeting. */
export function getMeetingLabel({ title, platform, processName }: DetectedMeeting): string {
  if (title?.trim()) return title.trim();
  const app = platform.trim();
  const isTelling =
    processName !== "manual" && app !== GENERIC_MEETING.platform && !isBrowserExternalMeetingApp(app);
  return isTelling ? app : "";
}

/** Returns the name of the meeting that is created for a take. */
export function buildExternalMeetingName(meeting: DetectedMeeting): string {
  const label = getMeetingLabel(meeting);
  if (meeting.title?.trim()) return label;
  const timestamp = formatMeetingTimestamp(new Date());
  return label
    ? t("externalMeeting.defaultName.app", { app: label, timestamp })
    : t("externalMeeting.defaultName.generic", { timestamp });
}

function formatMeetingTimestamp(time: Date): string {
  // Undefined, the system's locale, if the UI language has no date format.
  const [locale] = Intl.DateTimeFormat.supportedLocalesOf(getUiLanguage());
  return new Intl.DateTimeFormat(locale, {
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  }).format(time);
}
