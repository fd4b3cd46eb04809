/*
 * Ends a running take in a fixed order. `stopTake` ends the take, drains its last audio, closes
 * its meeting or holds it for a retry, and then reports the result. A failure to drain or to close
 * is caught, so the later steps still run. `classifyStopOutcome` turns the stop reason and the
 * drain error into one outcome, which decides both whether the meeting is held and what the user
 * sees.
 */
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { type MeetingCloseContext, refreshMeetingCloseContext } from "../closing/meetingCloser.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { BACKEND_SILENCE_CLOSE_MINUTES, showEndedCard } from "../notices/endedCard.ts";
import { GENERIC_MEETING } from "../notices/meetingNames.ts";
import type { RunningTake, TakeServices } from "./runningTake.ts";
import {
  classifyStopOutcome,
  getStopReasonCategory,
  isSelfEndedReason,
  isSystemInterruptionReason,
  type StopOutcome,
  type StopReason,
} from "./stopReasons.ts";
import type { Take } from "./take.ts";

const logger = createLogger("external-meeting");

/**
 * Only a quit passes this limit. Other stops pass none and leave the waiting time to the capture
 * window.
 */
const QUIT_CAPTURE_DRAIN_TIMEOUT_MS = 20_000;
/** A minute less than the silence after which the service closes a meeting, because it measures that itself. */
const SILENCE_CLOSE_MS = (BACKEND_SILENCE_CLOSE_MINUTES - 1) * MS_PER_MINUTE;

/** Sends the take's last audio, closes its meeting or holds it for a retry, and tells the user if necessary. */
export async function stopTake(
  { take, indicator, audio }: RunningTake,
  services: TakeServices,
  reason: StopReason,
): Promise<void> {
  const { captureWindow, closer, heldMeeting } = services;
  // Aborts `take.ended` before the first wait, so that a start still in progress gives up and
  // `isCurrent()` is false from here on.
  take.end();
  const wasSilenceClose = take.startedAt !== null && audio.quietMs >= SILENCE_CLOSE_MS;
  const context = take.closeContext;
  logger.info("Stopping transcription", { reason: getStopReasonCategory(reason), mode: take.startMode });
  if (context) indicator.publishIndicator("finishing");
  externalMeetingActions.ended();

  const isQuitting = reason === "app-quit";
  // Fetches a token while the audio is being sent.
  const closing = context && prepareTerminalCloseContext(context);
  let captureError: unknown;
  // Lets `TokenRefresh` go on although the take has ended. Without it a token refused during the
  // drain would not be replaced.
  take.isDraining = true;
  await captureWindow.stop(isQuitting ? QUIT_CAPTURE_DRAIN_TIMEOUT_MS : undefined).catch((error) => {
    captureError = error;
    logger.error("Audio capture tail failed to drain:", error);
  });
  take.isDraining = false;

  // A failed drain after "toolbar-stop-click" is an interruption, but the meeting is not held.
  // That takes a "capture-error: " reason as well.
  const outcome = classifyStopOutcome(reason, captureError, context);
  if (context && outcome.shouldHoldOwnMeeting) {
    heldMeeting.holdOwnMeetingForRetry(context);
  } else if (closing) {
    // Undefined if the take never got its meeting, and then there is nothing to close.
    const prepared = await closing;
    await closer
      .closeMeetingOnBackend(prepared.context, { skipTokenRefresh: prepared.isFresh, isQuitting })
      .catch((error) => logger.error("Failed to close the meeting after the take:", error));
  }
  if (!isQuitting) reportStopOutcome(take, services, reason, outcome, wasSilenceClose);
}

/**
 * Runs beside the drain and is awaited only later, so it catches its own failure. The close then
 * goes ahead with the old context, and `isFresh` false leaves the token refresh to the closer.
 */
async function prepareTerminalCloseContext(context: MeetingCloseContext) {
  // The meeting of others stays open, so no token is needed.
  if (!context.startedByThisTake) return { context, isFresh: false };
  try {
    return { context: await refreshMeetingCloseContext(context), isFresh: true };
  } catch (error) {
    logger.error("Terminal meeting close preparation failed", errorLogFields(error));
    return { context, isFresh: false };
  }
}

function reportStopOutcome(
  take: Take,
  { problems, manualStart }: TakeServices,
  reason: StopReason,
  outcome: StopOutcome,
  wasSilenceClose: boolean,
): void {
  const { meetingAlreadyEnded, isInterruption, interruptionDetail, shouldHoldOwnMeeting, canRetry } = outcome;
  const { meeting, takeMeeting } = take;
  if (isInterruption) {
    // `resolveTakeMeeting` joins a meeting that carries a hash, so a retry continues in the held
    // meeting instead of creating another.
    void problems.showTranscriptionProblem({
      kind: "interrupted",
      error: interruptionDetail,
      canRetry,
      retryMeeting: shouldHoldOwnMeeting
        ? { ...(meeting ?? GENERIC_MEETING), zorbelMeetingHash: takeMeeting?.meetingHash }
        : meeting,
      retryStartMode: take.startMode,
      retryWorkspaceIdentity: take.workspaceIdentity,
    });
  } else if (!isSystemInterruptionReason(reason)) {
    // A stop that the user asked for needs no card: "pill-stop-click" returns here, while
    // "duration-limit" goes on to the card.
    if (!meetingAlreadyEnded && !wasSilenceClose && !isSelfEndedReason(reason)) return;
    showEndedCard(take, { reason, meetingAlreadyEnded, wasSilenceClose }, manualStart);
  }
}
