import { getCapturePermissionSettingsUrl } from "../../../calls/capturePermissions.ts";
import { t } from "../../../i18n/translate.shared.ts";

/*
 * Turns an error's text into what the user is told. The errors come from the capture page, the service and our
 * own code, so they are recognised by their words, and the order of the rules matters.
 */

/** Why a meeting cannot be transcribed at all, so that trying again is useless. */
export type MeetingRefusal = "meetingEnded" | "meetingNotFound" | "notAttendee";

export function isMeetingAlreadyEndedSignal(error: string): boolean {
  return /meeting has ended/i.test(error) || error.includes("MEETING_ENDED");
}

export function getMeetingRefusal(error: string): MeetingRefusal | undefined {
  if (isMeetingAlreadyEndedSignal(error)) return "meetingEnded";
  if (error.includes("(MEETING_NOT_FOUND)")) return "meetingNotFound";
  return error.includes("(FORBIDDEN)") ? "notAttendee" : undefined;
}

const CONNECTION_ERROR_MARKERS =
  /http|fetch|network|websocket|socket|drain|acknowledg|token|authorization|unauthorized|forbidden|service|timed out|timeout|meeting creation/i;
const SYSTEM_AUDIO_ERROR = /\bsystem:|system audio|system-audio|loopback/i;
const PERMISSION_DENIAL = /notallowederror|permission|denied|not permitted/i;
const MICROPHONE_PERMISSION_ERROR = /microphone permission|microphone access|notallowederror/i;

/** Returns one sentence for the user. */
export function getUserFacingTranscriptionFailureDetail(error: string): string {
  if (/server rejected transcription meeting creation/i.test(error)) {
    const [, code] = /http (\d{3})/i.exec(error) ?? [];
    return t("externalMeeting.failure.serverRejected", { status: code ? ` (HTTP ${code})` : "" });
  }
  return t(`externalMeeting.failure.${classifyFailure(error)}`);
}

function classifyFailure(error: string) {
  const has = (pattern: RegExp) => pattern.test(error);
  if (has(/audio capture/i) && has(/timed out/i)) return "captureTimeout";
  if (has(/screen recording/i)) return "screenPermission";
  if (has(/unlock your computer/i)) return "locked";
  const refusal = getMeetingRefusal(error);
  if (refusal) return refusal;
  if (has(/zorbel account|account identity|credential|sign-out/i)) return "workspace";
  if (has(CONNECTION_ERROR_MARKERS)) return "connection";
  if (has(SYSTEM_AUDIO_ERROR)) {
    return process.platform === "darwin" && has(PERMISSION_DENIAL) ? "systemPermission" : "systemCapture";
  }
  if (has(MICROPHONE_PERMISSION_ERROR)) return "microphonePermission";
  if (has(/notfounderror|overconstrainederror/i)) return "noMicrophone";
  if (has(/workspace|sign in/i)) return "workspace";
  if (has(/notreadableerror/i)) {
    return process.platform === "win32" ? "microphoneBlockedWindows" : "microphoneBusy";
  }
  return has(/capture|pcm|audio track|screen source|aborterror/i) ? "capture" : "unknown";
}

/** Returns the OS's settings page on which the user can allow what was denied. */
export function getPermissionSettingsUrl(error: string): string | undefined {
  const isMac = process.platform === "darwin";
  if (SYSTEM_AUDIO_ERROR.test(error)) {
    return isMac && PERMISSION_DENIAL.test(error) ? getCapturePermissionSettingsUrl("system") : undefined;
  }
  if (/screen recording/i.test(error)) {
    return isMac ? getCapturePermissionSettingsUrl("system") : undefined;
  }
  const isBlockedByWindows = process.platform === "win32" && /notreadableerror/i.test(error);
  return isBlockedByWindows || MICROPHONE_PERMISSION_ERROR.test(error)
    ? getCapturePermissionSettingsUrl("microphone")
    : undefined;
}
