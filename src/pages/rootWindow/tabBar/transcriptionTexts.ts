/*
 * Chooses the label, action and status texts of the transcription button from the meeting's state.
 * It reads no clock: the caller passes `now`, and has to call again for the elapsed time to
 * advance.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { formatClockDuration } from "../../../lang/clockDuration.shared.ts";
import { MS_PER_SECOND } from "../../../lang/time.shared.ts";
import {
  type ExternalMeetingState,
  isExternalTranscriptionLive,
} from "../../../state/live/meetingState.shared.ts";

export type TranscriptionState = Pick<ExternalMeetingState, "status" | "platform" | "startedAt" | "pausedAt">;

export function getTranscriptionButtonTexts(
  { status, platform, startedAt, pausedAt }: TranscriptionState,
  now: number,
  isDetectionBlocked: boolean,
): { label: string; action: string; status?: string } {
  if (status === "streaming") {
    // A pause stops the count: started at 10,000, paused at 70,000 and read at 100,000, it stays
    // at 60 seconds. Without a start or a pause, it is 0.
    const seconds = ((pausedAt ?? now) - (startedAt ?? now)) / MS_PER_SECOND;
    const elapsed = formatClockDuration(seconds, { rollHours: false });
    const text = t("toolbar.transcribingTitle", { label: platform || t("toolbar.thisMeeting"), elapsed });
    return {
      label: elapsed,
      action: t("toolbar.stopTranscription"),
      status: pausedAt === null ? text : t("toolbar.transcriptionPausedStatus", { status: text }),
    };
  }
  if (isExternalTranscriptionLive(status)) {
    return {
      label: t("toolbar.startingTranscriptionShort"),
      action: t("toolbar.cancelTranscription"),
      status: t("toolbar.startingTranscription"),
    };
  }
  // Blocked detection is mentioned only here, when no transcription is streaming or starting.
  return {
    label: t("toolbar.externalTranscriptionShort"),
    action: t("toolbar.externalTranscription"),
    status: isDetectionBlocked ? t("dialog.externalMeetingSettings.detectionUnavailable") : undefined,
  };
}
