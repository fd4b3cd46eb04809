/*
 * Finds the meeting on the service for a take that is starting. A detected meeting with a hash is
 * joined, and one without is created. Both paths give a `TakeMeeting`, whose `startedByThisTake`
 * later decides whether the take may hold the meeting for a retry. Whether the take is still
 * current is checked only after the request, when the meeting is known and can be closed.
 */
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { createExternalMeeting } from "../../api/meetingCreation.ts";
import { startExistingMeetingForTake } from "../../api/meetingLifecycle.ts";
import type { WorkspaceApi } from "../../api/workspaceRequests.ts";
import type { DetectedMeeting } from "../../detection/detectedMeeting.ts";
import type { HeldMeeting } from "../closing/heldMeeting.ts";
import type { MeetingCloser } from "../closing/meetingCloser.ts";
import { buildExternalMeetingName } from "../notices/meetingNames.ts";
import type { Take, TakeMeeting } from "./take.ts";

const logger = createLogger("external-meeting");

interface MeetingServices {
  readonly heldMeeting: HeldMeeting;
  readonly closer: MeetingCloser;
}

/**
 * Creates the meeting that the take transcribes into, or joins the one that `meeting` names. A meeting that was
 * made for a take which ended meanwhile is closed again.
 */
export async function resolveTakeMeeting(
  take: Take,
  meeting: DetectedMeeting,
  api: WorkspaceApi,
  { heldMeeting, closer }: MeetingServices,
): Promise<TakeMeeting> {
  const takeMeeting = meeting.zorbelMeetingHash
    ? await joinMeeting(take, meeting.zorbelMeetingHash, api, heldMeeting)
    : await createMeeting(meeting, api);
  if (!take.isCurrent()) {
    // Built here because `take.closeContext` needs `take.takeMeeting`, which this function returns
    // but does not set.
    const context = {
      ...takeMeeting,
      accessToken: api.accessToken,
      workspaceOrigin: api.origin,
      workspaceIdentity: take.workspaceIdentity,
    };
    // Not awaited, so the superseded start ends without waiting for the close. The catch keeps a
    // failure from becoming an unhandled rejection.
    closer
      .closeMeetingOnBackend(context)
      .catch((error) => logger.error("Failed to close the superseded take’s meeting:", error));
  }
  take.throwUnlessCurrent();
  return takeMeeting;
}

async function joinMeeting(
  take: Take,
  meetingHash: string,
  api: WorkspaceApi,
  heldMeeting: HeldMeeting,
): Promise<TakeMeeting> {
  logger.info("Transcribing into the existing meeting");
  // True if an interrupted take left this meeting held. It is then still live, and no start
  // request is sent.
  let startedByThisTake = heldMeeting.adoptHeldOwnMeeting(meetingHash, take.workspaceIdentity);
  if (!startedByThisTake) {
    try {
      startedByThisTake = await startExistingMeetingForTake(api, meetingHash);
    } catch (error) {
      // Not fatal: the take still transcribes into the meeting, but with `startedByThisTake` false
      // it is treated as one that others run.
      logger.error("Failed to start the meeting for this take:", error);
    }
  }
  return { meetingHash, meetingId: null, isExistingMeeting: true, startedByThisTake };
}

/**
 * Unlike a failed join, a failure here ends the start, because there is no meeting to transcribe
 * into.
 */
async function createMeeting(meeting: DetectedMeeting, api: WorkspaceApi): Promise<TakeMeeting> {
  try {
    const created = await createExternalMeeting(api, buildExternalMeetingName(meeting));
    logger.info("Meeting created");
    return {
      meetingHash: created.meeting_hash,
      meetingId: created.meeting_id,
      isExistingMeeting: false,
      startedByThisTake: true,
    };
  } catch (error) {
    logger.error("Failed to create meeting:", error);
    // By itself, a request that timed out ("AbortError") would be taken for a failure to capture audio.
    const isNamed = /meeting creat/i.test(getErrorMessage(error));
    // "Request timed out" becomes "Meeting creation failed: Request timed out", while "Meeting
    // creation refused" passes unchanged.
    throw isNamed ? error : new Error(`Meeting creation failed: ${getErrorMessage(error)}`);
  }
}
