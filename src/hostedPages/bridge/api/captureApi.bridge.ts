import { type DesktopIpcArgs, parseDesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { sendReport, subscribeToMain } from "../../../ipc/mainMessages.bridge.ts";
import {
  CLIP_SPOOL_APPEND_CHANNEL,
  CLIP_SPOOL_RELEASE_CHANNEL,
  CLIP_SPOOL_TAKE_RECOVERED_CHANNEL,
} from "../../../ipc/schemas.shared.ts";
import { type FirstArgument, invokeValidated, wasAccepted } from "../../../ipc/workspaceCalls.bridge.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import { supportsNativeClipCameraOverlay } from "../../../platform/captureSupport.shared.ts";
import { readLaunchArgument } from "../launchArguments.bridge.ts";

function supportsClipCameraOverlay(): boolean {
  return supportsNativeClipCameraOverlay(
    process.platform,
    process.getSystemVersion(),
    readLaunchArgument("--zorbel-ozone-platform") === "wayland",
  );
}

const isFraction = (value: unknown): value is number => typeof value === "number" && value >= 0 && value <= 1;

async function appendClipSpoolChunk(
  ...[takeId, index, bytes, meta]: DesktopIpcArgs<typeof CLIP_SPOOL_APPEND_CHANNEL>
): Promise<boolean> {
  return (
    (await invokeValidated(CLIP_SPOOL_APPEND_CHANNEL, takeId, index, bytes, meta).catch(() => false)) === true
  );
}

async function takeRecoveredClip() {
  const answer = await invokeValidated(CLIP_SPOOL_TAKE_RECOVERED_CHANNEL).catch(() => null);
  const lookup = parseDesktopIpcResult(CLIP_SPOOL_TAKE_RECOVERED_CHANNEL, answer);
  return lookup.success ? lookup.data : null;
}

export const captureOutcomeMembers = {
  consumeScreenCaptureFailureReason: () => invokeValidated("screen-share/consume-failure-reason"),
  consumeSystemAudioDeclined: () => invokeValidated("screen-share/consume-system-audio-declined"),
};

export function createClipMembers() {
  const hasCameraOverlay = supportsClipCameraOverlay();
  return {
    setScreenCaptureSourceKind: (kind: "screen" | "window", includesSystemAudio?: boolean) =>
      wasAccepted(invokeValidated("screen-share/set-preferred-source-kind", kind, includesSystemAudio)),
    setScreenCapturePurpose: (purpose: FirstArgument<"screen-share/set-capture-purpose">) =>
      wasAccepted(invokeValidated("screen-share/set-capture-purpose", purpose)),
    setClipRecordingState: (state: FirstArgument<"screen-share/set-clip-recording-state">) =>
      wasAccepted(invokeValidated("screen-share/set-clip-recording-state", state)),
    setClipUnsavedState: (isUnsaved: boolean) => invokeValidated("clip/set-unsaved-state", isUnsaved),
    appendClipSpoolChunk,
    releaseClipSpool: (takeId: string) => sendReport(CLIP_SPOOL_RELEASE_CHANNEL, takeId),
    takeRecoveredClip,
    onClipRecordingCommand: (callback: (command: "pause" | "resume" | "stop") => void) =>
      subscribeToMain("clip-recording/command", (command) => {
        if (command === "pause" || command === "resume" || command === "stop") callback(command);
      }),
    setClipCameraOverlay: (overlay: FirstArgument<"screen-share/set-clip-camera-overlay">) =>
      wasAccepted(invokeValidated("screen-share/set-clip-camera-overlay", overlay)),
    onClipCameraOverlayPosition: (callback: (position: { x: number; y: number }) => void) =>
      subscribeToMain("clip-camera-overlay/position", (position) => {
        const { x, y } = isRecord(position) ? position : {};
        if (isFraction(x) && isFraction(y)) callback({ x, y });
      }),
    supportsClipCameraOverlay: hasCameraOverlay,
    clipCameraOverlayIncludedInCapture: hasCameraOverlay && process.platform !== "win32",
    onOpenClipRecorder: (callback: () => void) =>
      subscribeToMain("clip-recorder/open", () => {
        // Without an acknowledgement, the main process opens the recorder by navigating the page.
        sendReport("clip-recorder/open-ack");
        callback();
      }),
  };
}
