import { sleep } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { CaptureGrant } from "./captureGrant.ts";
import type { CaptureSession } from "./captureSession.ts";
import type { ClipRecordings } from "./clips/clipRecordings.ts";
import type { ClipSpool } from "./clips/spool/clipSpool.ts";
import type { ShareStopper } from "./shareStopper.ts";

const logger = createLogger("screen-sharing/overlay");

const CLIP_SHUTDOWN_STOP_POLL_MS = 100;
const CLIP_SHUTDOWN_STOP_GRACE_MS = 3000;
const CLIP_SHUTDOWN_UPLOAD_GRACE_MS = 2000;
/** For a clip that exists only in its page's memory. */
const CLIP_SHUTDOWN_UNSPOOLED_UPLOAD_GRACE_MS = 15_000;
const CLIP_SHUTDOWN_RELEASE_GRACE_MS = 500;

/** Resolves to false if `isOver` is still false after the time that `getGraceMs` allows. */
async function waitUntil(isOver: () => boolean, getGraceMs: () => number): Promise<boolean> {
  for (let waitedMs = 0; !isOver(); waitedMs += CLIP_SHUTDOWN_STOP_POLL_MS) {
    if (waitedMs >= getGraceMs()) return false;
    await sleep(CLIP_SHUTDOWN_STOP_POLL_MS);
  }
  return true;
}

/** Ends every capture. A clip gets some time to finish and save. Resolves when nothing is left to wait for. */
export async function releaseCapturesAtQuit(
  session: CaptureSession,
  stopper: ShareStopper,
  clips: ClipRecordings,
  clipSpool: Pick<ClipSpool, "hasUnspooledTake" | "hasLiveTake">,
): Promise<void> {
  await Promise.all([releaseCameraOnlyClip(session, clips), releaseGrant(session, stopper, clips)]);
  const isSaved = await waitUntil(
    () => !clips.isSaving,
    () =>
      clipSpool.hasUnspooledTake() ? CLIP_SHUTDOWN_UNSPOOLED_UPLOAD_GRACE_MS : CLIP_SHUTDOWN_UPLOAD_GRACE_MS,
  );
  if (!isSaved) {
    logger.warn("Quitting with a clip upload still in flight.");
    return;
  }
  // A page releases its clip only after saving it. Otherwise, the saved clip is offered at the next start.
  await waitUntil(
    () => !clipSpool.hasLiveTake(),
    () => CLIP_SHUTDOWN_RELEASE_GRACE_MS,
  );
}

async function releaseCameraOnlyClip(session: CaptureSession, clips: ClipRecordings): Promise<void> {
  if (!session.clips.grantlessClipRecording) return;
  clips.stopGrantlessClipRecording();
  await waitUntil(
    () => !session.clips.grantlessClipRecording,
    () => CLIP_SHUTDOWN_STOP_GRACE_MS,
  );
}

async function releaseGrant(
  session: CaptureSession,
  stopper: ShareStopper,
  clips: ClipRecordings,
): Promise<void> {
  const { grant } = session;
  if (!grant) {
    session.endGrant();
    return;
  }
  if (!clips.hasClip(grant.owner)) {
    // Not awaited: the pages are closed shortly after.
    stopper.forceStopSharingWorkspace(
      grant,
      "Stopping screen capture before the application shutdown drain.",
    );
    return;
  }
  if (await stopClip(grant, session, clips)) {
    // Ends a screen share beside the clip. A forced stop would reload the page, which still saves the clip.
    stopper.requestStopActiveScreenShare();
  } else {
    stopper.forceStopSharingWorkspace(
      grant,
      "Clip recorder did not finish before the shutdown grace expired.",
      "user-quit",
    );
  }
}

/** Resolves to false if the page goes on recording the screen. */
function stopClip(grant: CaptureGrant, session: CaptureSession, clips: ClipRecordings): Promise<boolean> {
  const isOver = () => session.grant !== grant || grant.purpose !== "clip";
  if (!isOver() && !session.clips.isClipStopRequested) clips.sendClipRecordingCommand("stop");
  return waitUntil(isOver, () => CLIP_SHUTDOWN_STOP_GRACE_MS);
}
