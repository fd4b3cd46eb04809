/*
 * Turns a thrown start failure into cleanup and a notice. The failure's text picks the path: it
 * tells an already ended meeting and a refusal from other errors, and so decides what happens to
 * the meeting and whether a retry is offered. Capture is stopped before the meeting is held or
 * closed, then the take is ended and the problem shown. Errors during cleanup are only logged, so
 * they cannot keep the take from ending.
 */
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { getMeetingRefusal, isMeetingAlreadyEndedSignal } from "../notices/failureDetails.ts";
import { ScreenRecordingRefusedError } from "./capturePermissions.ts";
import type { RunningTake, TakeServices } from "./runningTake.ts";

const logger = createLogger("external-meeting");

/** Undoes a start that has failed, and tells the user why. Does nothing more once the take is being stopped. */
export async function failAndReset(
  { take }: RunningTake,
  { captureWindow, closer, heldMeeting, problems }: TakeServices,
  failure: unknown,
): Promise<void> {
  const error = getErrorMessage(failure);
  const hasEnded = isMeetingAlreadyEndedSignal(error);
  if (hasEnded) logger.debug("Transcription not started: meeting has already ended");
  else logger.error("Transcription not started:", error);
  externalMeetingActions.error(error);

  const context = take.closeContext;
  const isExistingMeeting = context?.isExistingMeeting ?? false;
  const isRefused = getMeetingRefusal(error) !== undefined;
  if (context) {
    await captureWindow
      .stop()
      .catch((reason) => logger.error("Failed to drain capture after startup failure:", reason));
    // The take can be ended by a stop while this waits. That stop then owns the rest, and going on
    // would close the meeting or show a problem a second time.
    if (take.ended.aborted) return;
    // For example, an existing meeting that this take started is kept for the retry after an audio
    // failure, but closed after a refusal.
    if (isExistingMeeting && context.startedByThisTake && !isRefused) {
      heldMeeting.holdOwnMeetingForRetry(context);
    } else {
      await closer
        .closeMeetingOnBackend(context)
        .catch((reason) => logger.error("Failed to close meeting after startup failure:", reason));
      if (take.ended.aborted) return;
    }
  }
  take.end();
  externalMeetingActions.ended();
  // Closes the window with the microphone, which may be open already.
  captureWindow
    .stop()
    .catch((reason) => logger.error("Failed to drain audio capture during cleanup:", reason));
  if (hasEnded && !isExistingMeeting) return;
  void problems.showTranscriptionProblem({
    kind: "failed-to-start",
    error,
    canRetry: !isRefused,
    retryMeeting: isRefused ? undefined : take.meeting,
    retryStartMode: take.startMode,
    retryWorkspaceIdentity: take.workspaceIdentity,
    permissionRecoveryAlreadyShown: failure instanceof ScreenRecordingRefusedError,
  });
}
