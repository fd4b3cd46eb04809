import { ensureMicrophoneCaptureAccess } from "../../../calls/permissions/osMediaAccess.ts";
import { ensureScreenCaptureAccess } from "../../../calls/permissions/screenCaptureAccess.ts";
import { supportsScreenlessSystemAudioCapture } from "../../../platform/meetingSupport.shared.ts";
import { isSystemSessionLocked } from "../../../platform/sessionLock.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import type { Take } from "./take.ts";

/** The user has just been offered the system settings, so the failure's message must not do it again. */
export class ScreenRecordingRefusedError extends Error {
  override readonly message =
    "Screen Recording permission is required for system audio on this macOS version";
}

/** Asks the OS for what it has not decided yet. Throws if the take may not record both sides. */
export async function acquireStartCapturePermissions(take: Take): Promise<void> {
  if (isSystemSessionLocked()) {
    throw new Error("Unlock your computer before starting system-audio transcription.");
  }
  const parent = getLiveRootWindow();
  const hasMicrophone = await take.whileCurrent(
    ensureMicrophoneCaptureAccess(parent, { showsRecovery: false }),
  );
  if (!hasMicrophone) throw new Error("Microphone permission is required to start transcription");

  if (supportsScreenlessSystemAudioCapture(process.platform, process.getSystemVersion())) return;
  if (!(await take.whileCurrent(ensureScreenCaptureAccess(parent)))) throw new ScreenRecordingRefusedError();
}
