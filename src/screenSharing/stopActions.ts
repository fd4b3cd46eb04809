import type { CaptureSession } from "./captureSession.ts";
import type { ClipRecordings } from "./clips/clipRecordings.ts";
import type { ShareStopper } from "./shareStopper.ts";

/** The Stop that the pill, the tray and the notices offer. A clip's recorder also saves what it has. */
export function createStopActions(session: CaptureSession, stopper: ShareStopper, clips: ClipRecordings) {
  function stopScreenSharingFromNativeControls(): void {
    if (!session.grant && session.clips.grantlessClipRecording) clips.stopGrantlessClipRecording();
    else if (session.grant?.purpose === "clip") clips.sendClipRecordingCommand("stop");
    else stopper.requestStopActiveScreenShare();
  }

  /** Returns a function that stops what is captured now, but never a later grant or another source. */
  function captureScreenSharingStopAction(): () => void {
    const { grant } = session;
    const sourceCount = grant?.sourceCount;
    return () => {
      if (grant && session.grant === grant && grant.sourceCount === sourceCount)
        stopScreenSharingFromNativeControls();
    };
  }

  return { stopScreenSharingFromNativeControls, captureScreenSharingStopAction };
}
