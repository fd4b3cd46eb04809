/*
 * Carries a start through its steps in order: find the meeting, fix the workspace, get
 * permissions, prepare the microphone, fetch a token, resolve the meeting on the service, open its
 * tab, start the capture and begin streaming. Results are stored on the take as they become known,
 * and each stage is reported through the shared state actions. Because the take can be stopped
 * during a wait, steps are followed by a check that it is still current, and a failure leaves as a
 * thrown error for the caller to clean up.
 */
import { session } from "electron";
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { waitAtMost } from "../../../lang/waitAtMost.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { getAccessTokenWorkspaceUser } from "../../../palvix/api/accessTokenUser.shared.ts";
import {
  getExternalMeetingCanonicalWorkspaceOrigin,
  getExternalMeetingWorkspaceApiOrigin,
  toWebSocketOrigin,
} from "../../../palvix/api/workspaceApiOrigin.shared.ts";
import { revealRootWindowForUserActivation } from "../../../rootWindow/visibility.ts";
import { getExternalMeetingMicDevice } from "../../../state/settings/externalMeetingSettings.shared.ts";
import { SERVER_TAB_REMOVED } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { fetchFreshAccountToken } from "../../api/accountToken.ts";
import { resolveCurrentWorkspaceTarget } from "../../api/currentWorkspace.ts";
import type {
  AudioCapturePrepareConfig,
  AudioCaptureStartConfig,
} from "../../capture/audioCapture.shared.ts";
import type { DetectedMeeting } from "../../detection/detectedMeeting.ts";
import type { MeetingDetection } from "../../detection/meetingDetection.ts";
import { externalMeetingActions } from "../meetingStateActions.ts";
import { GENERIC_MEETING } from "../notices/meetingNames.ts";
import { showMicrophoneFallbackCard, showPauseDrainFailedCard } from "../notices/takeCards.ts";
import { acquireStartCapturePermissions } from "./capturePermissions.ts";
import { openMeetingTab } from "./meetingTab.ts";
import type { RunningTake, TakeServices } from "./runningTake.ts";
import type { Take, TakeWorkspace } from "./take.ts";
import { resolveTakeMeeting } from "./takeMeetings.ts";

const logger = createLogger("external-meeting");

/** How long a start waits for the name of the Mac's own microphone. */
const ANSWER_WAIT_MS = 300;

/**
 * Brings a take from its admission to streaming. Throws if it fails, or ends meanwhile. The error's text decides
 * what the user is told.
 */
export async function runTranscriptionStart(
  running: RunningTake,
  services: TakeServices,
  revealsWindow: boolean,
): Promise<void> {
  const { take, indicator } = running;
  externalMeetingActions.accepted();
  // Shows the dock at once. The workspace's pages learn of the take when its workspace is known.
  indicator.publishIndicator("starting");
  // A meeting already set on the take skips detection. Otherwise the detector is asked, and the
  // generic meeting stands in if it finds nothing.
  const meeting = take.meeting ?? (await take.whileCurrent(findMeeting(services.detection)));
  services.answeredSources.markMeetingSourceAnswered(meeting);

  logger.info("Starting transcription flow");
  take.meeting = meeting;
  externalMeetingActions.labeled(take.label);
  const workspace = findTakeWorkspace(take);
  take.workspace = workspace;
  indicator.publishIndicator("starting");

  // Runs while the user answers the permission prompts.
  const builtInMicrophone = chooseDefaultMicrophoneLabel(meeting, services.detection);
  await acquireStartCapturePermissions(take);
  // Comes before the token and the meeting, so a microphone that cannot be opened fails the start
  // before a meeting has been resolved on the service.
  const microphone = await prepareStartMicrophone(take, services, builtInMicrophone);

  externalMeetingActions.creating();
  const { accessToken, userId } = await take.whileCurrent(fetchStartAccessToken(take));
  const api = {
    session: session.fromPartition(take.workspaceIdentity.partition),
    accessToken,
    origin: workspace.apiOrigin,
  };
  const takeMeeting = await resolveTakeMeeting(take, meeting, api, services);
  const { meetingHash, meetingId, isExistingMeeting } = takeMeeting;
  // Stored before the tab and the capture, so that code holding just the take can reach the
  // meeting if a later step fails.
  take.accessToken = accessToken;
  take.takeMeeting = takeMeeting;
  externalMeetingActions.created(meetingHash, meetingId);

  const tabId = openTakeMeetingTab(take, workspace, meetingHash, revealsWindow);
  take.throwUnlessCurrent();
  try {
    const wsBaseUrl = toWebSocketOrigin(workspace.apiOrigin);
    await startCapture(running, services, { wsBaseUrl, meetingHash, accessToken, userId, ...microphone });
  } catch (error) {
    // If the take has ended, this throws first. A capture that broke off because of a stop is then
    // not reported as an audio failure, and the tab stays open.
    take.throwUnlessCurrent();
    logger.error("Audio capture failed:", error);
    // Nothing was recorded in the new meeting, so its page is of no use.
    if (tabId && !isExistingMeeting) {
      dispatch({ type: SERVER_TAB_REMOVED, payload: { serverUrl: workspace.serverId, tabId } });
    }
    throw new Error(`Audio capture failed: ${error}`);
  }
  take.throwUnlessCurrent();
  // Reached only once the capture runs, so a failed retry does not clear the earlier problem.
  services.problems.forgetProblem();
  beginStreaming(running);
}

/** Returns the meeting whose application is using the microphone, if the user has named none. */
async function findMeeting(detection: MeetingDetection): Promise<DetectedMeeting> {
  const { meeting } = await detection.detectExternalMeetingStatus();
  logger.info("Meeting detection completed", { found: meeting !== undefined });
  return meeting ?? GENERIC_MEETING;
}

/** The workspace needs no open page, since the user may be in another one. */
function findTakeWorkspace({ workspaceIdentity }: Take): TakeWorkspace {
  const target = resolveCurrentWorkspaceTarget(workspaceIdentity);
  const origin = target && getExternalMeetingCanonicalWorkspaceOrigin(target.workspace);
  if (!origin) throw new Error("No Zorbel workspace is available");
  // Falls back to the origin of the pages when the workspace has no API origin of its own. Tabs
  // use `origin`, while requests and the audio socket use `apiOrigin`.
  const apiOrigin = getExternalMeetingWorkspaceApiOrigin(target.workspace) ?? origin;
  return { serverId: target.serverId, origin, apiOrigin };
}

/**
 * Opening the microphone of a Bluetooth headset lowers the quality of its sound. That is avoided, unless an
 * application is using it already.
 */
async function chooseDefaultMicrophoneLabel(
  { processIdentity }: DetectedMeeting,
  detection: MeetingDetection,
): Promise<string | null> {
  // Null means no preference for the built-in microphone: either an application is known for the
  // meeting, or the user has picked a device, which must win.
  if (processIdentity || getExternalMeetingMicDevice()) return null;
  return detection.getBuiltInMicrophoneInsteadOfBluetooth();
}

/** Resolves to null if the choice takes too long. */
async function waitForBuiltInMicrophoneChoice(choice: Promise<string | null>): Promise<string | null> {
  await waitAtMost(choice, ANSWER_WAIT_MS);
  // The race takes the first settled entry in array order. A choice that is ready therefore wins
  // over the plain null, and one still pending loses to it at once, so this line adds no further
  // wait.
  return Promise.race([choice, null]);
}

async function prepareStartMicrophone(
  take: Take,
  { captureWindow }: TakeServices,
  builtInMicrophone: Promise<string | null>,
): Promise<AudioCapturePrepareConfig> {
  const chosen = getExternalMeetingMicDevice();
  const builtInLabel = chosen
    ? null
    : await take.whileCurrent(waitForBuiltInMicrophoneChoice(builtInMicrophone));
  // An empty id or label counts as not set. With a chosen device `builtInLabel` is null, so its
  // label can never be paired with the id of another device.
  const microphone = {
    micDeviceId: chosen?.deviceId || null,
    micLabel: chosen?.label || builtInLabel,
  };
  try {
    const { label, fallback } = await take.whileCurrent(captureWindow.prepare(microphone));
    // The label that the capture window reports takes precedence over the requested one, since a
    // fallback may have opened another device.
    take.micLabel = label ?? microphone.micLabel;
    if (fallback) showMicrophoneFallbackCard(fallback, take.micLabel);
    // Returns the request and not the reported label. The caller spreads it into the start
    // configuration, so both calls ask for the same microphone.
    return microphone;
  } catch (error) {
    take.throwUnlessCurrent();
    logger.error("Audio capture preparation failed:", error);
    throw new Error(`Audio capture failed: ${getErrorMessage(error)}`);
  }
}

/**
 * Reading the user from the token is inside the `try` as well, so a token that does not yield one
 * fails with the same "Token refresh failed" text as a failed fetch.
 */
async function fetchStartAccessToken({ workspaceIdentity }: Take) {
  try {
    const accessToken = await fetchFreshAccountToken(workspaceIdentity, "Token refresh");
    return { accessToken, ...getAccessTokenWorkspaceUser(accessToken, workspaceIdentity) };
  } catch (error) {
    logger.error("Token refresh failed:", error);
    throw new Error(`Token refresh failed: ${error}`);
  }
}

/** Returns the id of a tab that was added. */
function openTakeMeetingTab(
  take: Take,
  { serverId, origin }: TakeWorkspace,
  meetingHash: string,
  revealsWindow: boolean,
): string | undefined {
  // Not awaited: the start goes on while the window is being shown, and a failure to show it is
  // only logged.
  if (revealsWindow) {
    revealRootWindowForUserActivation().catch((error) =>
      logger.warn("Failed to reveal Zorbel for the transcription tab:", error),
    );
  }
  // The user is on the meeting's page already. Without a tab id, a later capture failure has no
  // tab to remove.
  if (take.meeting?.isStartedOnMeetingPage) return undefined;
  return openMeetingTab({ serverId, origin, meetingHash }, { isLiveMeeting: take.isMeetingLiveForThisTake });
}

/**
 * The capture window is shared by all takes, so each callback first checks that its own take has
 * not ended. Without that, a late error from this capture could stop the take that follows.
 */
function startCapture(
  { take, audio }: RunningTake,
  { captureWindow, stopTranscription }: TakeServices,
  config: AudioCaptureStartConfig,
): Promise<void> {
  return captureWindow.start(config, {
    onError(message) {
      if (take.ended.aborted) return;
      logger.error("Capture error:", message);
      stopTranscription(`capture-error: ${message}`).catch((error) =>
        logger.error("Failed to stop after capture error:", error),
      );
    },
    onAudioLevel(source, level) {
      if (!take.ended.aborted) audio.noteAudioLevel(source, level);
    },
    onStatus(source, status) {
      if (take.ended.aborted) return;
      // Statuses of a single source feed the audio watch. Those for "all" concern the capture as a
      // whole, and only a failed drain on pause is shown to the user.
      if (source !== "all") audio.noteTransportStatus(source, status);
      else if (status === "pause-drain-failed") showPauseDrainFailedCard();
    },
  });
}

/**
 * Runs without a wait right after the last check, so no stop can come between its steps. End
 * detection starts its clock here, which keeps the time spent on prompts and preparation out of
 * the take's running time.
 */
function beginStreaming({ take, indicator, audio, tokens, endDetection }: RunningTake): void {
  tokens.scheduleTranscriptionTokenRefresh();
  externalMeetingActions.streaming();
  take.startedAt = Date.now();
  indicator.publishIndicator("streaming");
  audio.start();
  endDetection.startEndDetection();
  logger.info("Transcription flow complete — streaming");
}
