import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { MS_PER_HOUR } from "../../../lang/time.shared.ts";
import type { MeetingCloseContext } from "../closing/meetingCloser.ts";
import { getMeetingRefusal, isMeetingAlreadyEndedSignal } from "../notices/failureDetails.ts";

/** Pauses do not count. */
export const MAX_TAKE_MS = 4 * MS_PER_HOUR;

/** After these, the take is offered again once the user is back. */
export type SystemInterruption = "system-suspend" | "system-lock";

const SELF_ENDED_STOP_REASONS = [
  "paused-too-long",
  "duration-limit",
  "detector-mic-idle",
  "idle-prompt-expired",
] as const;

const CAPTURE_ERROR = "capture-error: ";

export type StopReason =
  | "toolbar-stop-click"
  | "pill-stop-click"
  | "workspace-stop-click"
  | "idle-prompt-stop"
  | "workspace-identity-changed"
  | "app-quit"
  | SystemInterruption
  | (typeof SELF_ENDED_STOP_REASONS)[number]
  | `${typeof CAPTURE_ERROR}${string}`;

export function isSystemInterruptionReason(reason: StopReason): reason is SystemInterruption {
  return reason === "system-suspend" || reason === "system-lock";
}

export function isSelfEndedReason(reason: StopReason): boolean {
  return (SELF_ENDED_STOP_REASONS as readonly StopReason[]).includes(reason);
}

/** Leaves out the error of a capture, which may name devices. */
export function getStopReasonCategory(reason: StopReason): string {
  return reason.startsWith(CAPTURE_ERROR) ? "capture-error" : reason;
}

export interface StopOutcome {
  readonly meetingAlreadyEnded: boolean;
  /** Something failed, so that the user must be told. */
  readonly isInterruption: boolean;
  readonly interruptionDetail: string;
  /** The interrupted meeting stays live, so that "Try again" can continue in it. */
  readonly shouldHoldOwnMeeting: boolean;
  readonly canRetry: boolean;
}

/** `captureError` is what kept the last audio from reaching the service. */
export function classifyStopOutcome(
  reason: StopReason,
  captureError: unknown,
  context: MeetingCloseContext | undefined,
): StopOutcome {
  const captureMessage = captureError === undefined ? "" : getErrorMessage(captureError);
  const isCaptureError = reason.startsWith(CAPTURE_ERROR);
  const meetingAlreadyEnded = [reason, captureMessage].some(isMeetingAlreadyEndedSignal);
  const isInterruption =
    !meetingAlreadyEnded &&
    !isSystemInterruptionReason(reason) &&
    (isCaptureError || captureError !== undefined);
  const interruptionDetail = captureMessage || reason.replace(CAPTURE_ERROR, "");
  const isRefused = getMeetingRefusal(interruptionDetail) !== undefined;
  const shouldHoldOwnMeeting =
    isInterruption && isCaptureError && context?.startedByThisTake === true && !isRefused;
  // A meeting that existed before the take has been closed, so it could not be continued.
  const isOwnMeetingClosed =
    context?.isExistingMeeting === true && context.startedByThisTake && !shouldHoldOwnMeeting;
  return {
    meetingAlreadyEnded,
    isInterruption,
    interruptionDetail,
    shouldHoldOwnMeeting,
    canRetry: !isRefused && !isOwnMeetingClosed,
  };
}
