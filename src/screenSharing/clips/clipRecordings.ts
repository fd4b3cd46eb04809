import type { WebFrameMain } from "electron";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { CaptureSession } from "../captureSession.ts";
import type { ShareStopper } from "../shareStopper.ts";

const logger = createLogger("screen-sharing/overlay");

const CLIP_RECORDING_COMMAND_CHANNEL = "clip-recording/command";

type ClipCommand = DesktopIpcArgs<"screen-sharing-overlay/clip-command">[0];

interface ClipRecordingsOptions {
  readonly onPausedChange: (isPaused: boolean) => void;
}

/** Hosted pages record and upload clips themselves. This follows their reports and sends them commands. */
export class ClipRecordings {
  readonly #session: CaptureSession;
  readonly #stopper: ShareStopper;

  constructor(session: CaptureSession, stopper: ShareStopper, _options: ClipRecordingsOptions) {
    this.#session = session;
    this.#stopper = stopper;
  }

  /** A page may leave Stop to clip commands only if this class follows its recording. */
  readonly canFollow: boolean = false;

  /** True while a clip is being saved, whether the pill shows it or not. */
  get isSaving(): boolean {
    return this.#session.clips.saving !== null;
  }

  /** Returns false if the report is refused. */
  setClipRecordingStateForFrame(
    _frame: WebFrameMain,
    _report: DesktopIpcArgs<"screen-share/set-clip-recording-state">[0],
  ): boolean {
    return false;
  }

  /** Sends a command to the page that records a clip under the grant. */
  sendClipRecordingCommand(command: ClipCommand): void {
    try {
      this.#session.grant?.frame.send(CLIP_RECORDING_COMMAND_CHANNEL, command);
    } catch (error) {
      logger.warn("Failed to deliver a clip recording command", error);
      if (command === "stop") this.#stopper.requestStop();
    }
  }

  stopGrantlessClipRecording(): void {
    try {
      this.#session.cameraOnlyClip?.frame.send(CLIP_RECORDING_COMMAND_CHANNEL, "stop");
    } catch (error) {
      logger.warn("Failed to stop the camera-only clip", error);
    }
  }

  tearDown(): void {}
}
