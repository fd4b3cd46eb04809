/*
 * Compares microphone processes by their source key, picks the one to report, and turns it into a
 * detected meeting.
 */
import { isKnownExternalMeetingApp, normalizeExternalMeetingAppName } from "../meetingApps.shared.ts";
import type { ActiveInputProcess, DetectedMeeting } from "./detectedMeeting.ts";
import { sourceKey } from "./sourceSessions.ts";

export function isSameInputProcess(left: ActiveInputProcess, right: ActiveInputProcess): boolean {
  return sourceKey(left) === sourceKey(right);
}

export function detectedMeetingFromProcess(process: ActiveInputProcess): DetectedMeeting {
  // A name without a normalized form is kept as it is, so unknown applications can be reported
  // too.
  const name = normalizeExternalMeetingAppName(process.name) ?? process.name;
  return { platform: name, processName: name, processIdentity: { ...process } };
}

const isKnown = ({ name }: ActiveInputProcess) =>
  isKnownExternalMeetingApp(normalizeExternalMeetingAppName(name) ?? "");

/** Prefers known meeting applications. Among them, the choice is only stable. */
export function selectBestMeetingProcess(
  processes: readonly ActiveInputProcess[],
): ActiveInputProcess | undefined {
  // Processes with the same source key become one entry, and the last of them is kept.
  const bySource = new Map(processes.map((process) => [sourceKey(process), process]));
  // Known applications sort first, then names ignoring case and accents. An empty list gives
  // undefined.
  return [...bySource.values()].sort(
    (left, right) =>
      Number(isKnown(right)) - Number(isKnown(left)) ||
      left.name.localeCompare(right.name, undefined, { sensitivity: "base" }),
  )[0];
}
