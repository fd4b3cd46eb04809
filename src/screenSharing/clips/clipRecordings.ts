import { isDeepStrictEqual } from "node:util";
import { webContents as allContents, type WebContents, type WebFrameMain } from "electron";
import type { ClipRecordingState } from "../../ipc/contracts/captureContracts.shared.ts";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { holdBackgroundThrottlingOff } from "../../serverView/views/throttling.ts";
import type { CaptureGrant } from "../captureGrant.ts";
import type { CaptureSession } from "../captureSession.ts";
import type { ShareStopper } from "../shareStopper.ts";
import { CameraOnlyClip } from "./cameraOnlyClip.ts";
import { SavingClips } from "./savingClips.ts";

const logger = createLogger("screen-sharing/overlay");

const CLIP_RECORDING_COMMAND_CHANNEL = "clip-recording/command";
/** How long a page has to give up the capture after a stop, or to report that it saves the clip. */
const CLIP_STOP_SAVING_REPORT_TIMEOUT = 8000;
/** How long a page that saves the clip has to give up the capture. */
const CLIP_STOP_FALLBACK_DELAY = 4000;

type ClipCommand = DesktopIpcArgs<"screen-sharing-overlay/clip-command">[0];

interface ClipRecordingsOptions {
  readonly onPausedChange: (isPaused: boolean) => void;
}

/** Hosted pages record and upload clips themselves. This follows their reports and sends them commands. */
export class ClipRecordings {
  readonly #session: CaptureSession;
  readonly #stopper: ShareStopper;
  readonly #options: ClipRecordingsOptions;
  readonly #savingClips: SavingClips;
  readonly #cameraOnlyClip: CameraOnlyClip;
  #clipStopFallbackTimer: NodeJS.Timeout | undefined;
  /** The page has reported that it has no clip, but still captures. */
  #isOver = false;
  #releaseClipOwnerThrottlingHold: Undo = () => {};

  constructor(session: CaptureSession, stopper: ShareStopper, options: ClipRecordingsOptions) {
    this.#session = session;
    this.#stopper = stopper;
    this.#options = options;
    this.#savingClips = new SavingClips(session);
    this.#cameraOnlyClip = new CameraOnlyClip(session, this.#savingClips);
    session.onGrantChange((change, grant) => {
      this.#releaseClipOwnerThrottlingHold();
      if (change === "purpose-changed") {
        // The page draws the clip's frames itself, usually while another window covers it.
        if (grant.purpose === "clip")
          this.#releaseClipOwnerThrottlingHold = holdBackgroundThrottlingOff(grant.owner);
        return;
      }
      const clip = this.#takeRecording();
      if (change !== "ended") this.#savingClips.parkSavingClipRetention();
      else if (clip.isFinishing && grant.purpose === "clip" && grant.isAlive) {
        this.#savingClips.beginSavingClipGrace(grant.owner, clip.lastReport);
      }
    });
  }

  /** Forgets the clip that was recorded under the grant. */
  #takeRecording() {
    const { clips } = this.#session;
    const { activeClipRecording: lastReport, isClipStopRequested } = clips;
    const hasContent = lastReport !== null && lastReport.status !== "countdown";
    const isFinishing = hasContent || (isClipStopRequested && !this.#isOver);
    clips.activeClipRecording = null;
    this.#isOver = false;
    this.#clearClipStopFallbackTimer();
    return { lastReport, isFinishing };
  }

  /** True while a clip is being saved, whether the pill shows it or not. */
  get isSaving(): boolean {
    return !this.#savingClips.isEmpty;
  }

  /** True while the page records or saves a clip. */
  hasClip(page: WebContents): boolean {
    const { grant, clips } = this.#session;
    const isRecordingScreen = grant?.owner === page && grant.purpose === "clip";
    return isRecordingScreen || clips.grantlessClipRecording?.page === page || this.#savingClips.has(page);
  }

  /** Returns false if the report is refused, because another page captures the screen. */
  setClipRecordingStateForFrame(
    frame: WebFrameMain,
    report: DesktopIpcArgs<"screen-share/set-clip-recording-state">[0],
  ): boolean {
    const page = allContents.fromFrame(frame);
    return page !== undefined && this.#handleReport(page, ...splitReport(report));
  }

  /**
   * Reports do not name their clip, and a page can record one while it saves others. A report is about the first of the
   * page's clips that it fits.
   */
  #handleReport(page: WebContents, state: ClipRecordingState | null, isCameraOnly: boolean): boolean {
    const { grant, clips } = this.#session;
    const isCapturing = grant?.owner === page && !isCameraOnly;
    const isNewCameraClip = isCameraOnly && state?.status !== "saving";
    const isRecordingCamera = clips.grantlessClipRecording?.page === page;
    // The end of a clip does not say whether it was one of the camera alone.
    const isAboutCamera = isRecordingCamera && (isCameraOnly || state === null);
    // While nothing is captured, a page that records can only record its camera.
    const canBeAboutCamera = isRecordingCamera || isCameraOnly || !grant;
    if (isCapturing && this.#handleCaptureReport(grant, state)) return true;
    if (this.#savingClips.settleRetainedSavingClip(page, state) && !isNewCameraClip) return true;
    if (!isAboutCamera && this.#savingClips.refreshSavingClipRow(page, state)) return true;
    if (canBeAboutCamera && this.#cameraOnlyClip.setGrantlessClipRecording(page, state)) return true;
    if (isCapturing && state === null) this.#isOver = true;
    return isCapturing;
  }

  #handleCaptureReport(grant: CaptureGrant, state: ClipRecordingState | null): boolean {
    if (!this.#session.clips.activeClipRecording) {
      // The page may still save a clip that it recorded beside the screen that it shares.
      const isOfEarlierClip = state === null || (state.status === "saving" && grant.purpose !== "clip");
      if (isOfEarlierClip) return false;
    }
    if (!this.#returnToShare(grant, state)) this.#applyGrantClipReport(state);
    return true;
  }

  /** Lets a screen share go on that the page had begun before the clip. Returns false if there is none. */
  #returnToShare(grant: CaptureGrant, state: ClipRecordingState | null): boolean {
    const isOver = state === null || state.status === "saving";
    if (!isOver || this.#session.stopState === "pending" || !grant.returnToShare()) return false;
    if (state) this.#savingClips.beginSavingClipGrace(grant.owner, state);
    this.#session.notifyGrantChange("source-replaced");
    this.#session.broadcastOverlayState();
    return true;
  }

  #applyGrantClipReport(state: ClipRecordingState | null): void {
    const { clips } = this.#session;
    const previous = clips.activeClipRecording;
    if (isDeepStrictEqual(state, previous)) return;
    clips.activeClipRecording = state;
    this.#isOver = state === null;
    const isPaused = state?.status === "paused";
    if (isPaused !== (previous?.status === "paused")) this.#options.onPausedChange(isPaused);
    const beginsToSave = state?.status === "saving" && previous?.status !== "saving";
    if (beginsToSave && clips.isClipStopRequested) this.#armClipStopFallback(CLIP_STOP_FALLBACK_DELAY);
    this.#session.broadcastOverlayState();
  }

  /** Sends a command to the page that records a clip under the grant. */
  sendClipRecordingCommand(command: ClipCommand): void {
    const { grant, clips } = this.#session;
    if (!grant) return;
    try {
      grant.owner.send(CLIP_RECORDING_COMMAND_CHANNEL, command);
    } catch (error) {
      logger.warn("Failed to deliver a clip recording command", error);
      if (command === "stop") this.#stopper.requestStopActiveScreenShare();
    }
    if (command !== "stop" || clips.isClipStopRequested || this.#session.grant !== grant) return;
    clips.isClipStopRequested = true;
    this.#armClipStopFallback(CLIP_STOP_SAVING_REPORT_TIMEOUT);
    this.#session.broadcastOverlayState();
  }

  #armClipStopFallback(delayMs: number): void {
    clearTimeout(this.#clipStopFallbackTimer);
    this.#clipStopFallbackTimer = setTimeout(() => {
      this.#clearClipStopFallbackTimer();
      logger.warn("Clip recorder did not release the capture; stopping it.");
      this.#stopper.requestStopActiveScreenShare({ forceOnFailure: true });
    }, delayMs).unref();
  }

  #clearClipStopFallbackTimer(): void {
    clearTimeout(this.#clipStopFallbackTimer);
    this.#session.clips.isClipStopRequested = false;
  }

  stopGrantlessClipRecording(): void {
    try {
      this.#session.clips.grantlessClipRecording?.page.send(CLIP_RECORDING_COMMAND_CHANNEL, "stop");
    } catch (error) {
      logger.warn("Failed to stop the camera-only clip", error);
    }
  }

  /** Does not broadcast. */
  tearDown(): void {
    this.#savingClips.tearDown();
    this.#cameraOnlyClip.forget();
  }
}

function splitReport(
  report: ClipRecordingState | null,
): [state: ClipRecordingState | null, isCameraOnly: boolean] {
  if (!report) return [null, false];
  const { cameraOnly = false, ...state } = report;
  return [state, cameraOnly];
}
