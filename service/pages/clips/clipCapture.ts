import { drawCameraOnto } from "./cameraOnScreen.ts";

/** The names that the desktop application and the service also use. */
export type ClipSource = "screen" | "screen_camera" | "camera";

/** The devices and screens that a clip records. */
export interface ClipCapture {
  readonly stream: MediaStream;
  /** The camera, if the user sees it nowhere else. */
  readonly preview?: MediaStream;
  /** Calls the listener when the user or the OS ends the capture. */
  onEnded(listener: () => void): void;
  end(): void;
}

/** Where the camera's centre is in the picture at first. */
const CAMERA_POSITION = { x: 0.12, y: 0.84 };

/** Must be called by a click, for which the desktop application lets the page capture. */
async function captureScreen(): Promise<MediaStream> {
  const screen = await navigator.mediaDevices.getDisplayMedia({ video: true });
  await window.Zorbel?.setScreenCapturePurpose?.("clip");
  return screen;
}

/**
 * Asks the desktop application to float the camera above the desktop. The bubble stays out of the clip where
 * the OS allows that. Where it does not, the bubble can be the clip's picture of the camera.
 */
async function showCameraBubble(cameraLabel: string): Promise<"beside the clip" | "in the clip" | "nowhere"> {
  const desktop = window.Zorbel;
  if (!desktop?.supportsClipCameraOverlay) return "nowhere";
  const request = { cameraLabel, position: CAMERA_POSITION };
  if (await desktop.setClipCameraOverlay(request)) return "beside the clip";
  const canBeInClip = desktop.clipCameraOverlayIncludedInCapture;
  const isInClip =
    canBeInClip && (await desktop.setClipCameraOverlay({ ...request, allowCapturedPreview: true }));
  return isInClip ? "in the clip" : "nowhere";
}

export async function captureClip(source: ClipSource): Promise<ClipCapture> {
  const { mediaDevices } = navigator;
  const undos: (() => void)[] = [];
  const end = () => {
    for (const undo of undos.splice(0)) undo();
  };
  const endLater = (stream: MediaStream) => {
    undos.push(() => {
      for (const track of stream.getTracks()) track.stop();
    });
    return stream;
  };

  try {
    const screen = source !== "camera" && endLater(await captureScreen());
    // Both at once, because the click counts for 5 s, and the first device can take longer to start.
    const [microphoneAnswer, cameraAnswer] = await Promise.allSettled([
      mediaDevices.getUserMedia({ audio: true }).then(endLater),
      source !== "screen" && mediaDevices.getUserMedia({ video: true }).then(endLater),
    ]);
    // The user may have no microphone. The clip is silent then.
    const voice = microphoneAnswer.status === "fulfilled" ? microphoneAnswer.value : undefined;
    if (cameraAnswer.status === "rejected") throw cameraAnswer.reason;
    const camera = cameraAnswer.value;

    const [main] = (screen || camera || new MediaStream()).getVideoTracks();
    let picture = main!;
    let preview = camera || undefined;
    if (screen && camera) {
      const bubble = await showCameraBubble(camera.getVideoTracks()[0]!.label);
      if (bubble !== "nowhere") preview = undefined;
      if (bubble !== "in the clip") {
        const drawing = await drawCameraOnto(screen, camera, CAMERA_POSITION);
        undos.push(drawing.end);
        const stopFollowing = window.Zorbel?.onClipCameraOverlayPosition(drawing.moveCamera);
        if (stopFollowing) undos.push(stopFollowing);
        picture = drawing.track;
      }
    }
    return {
      stream: new MediaStream([picture, ...(voice?.getAudioTracks() ?? [])]),
      preview,
      onEnded: (listener) => main!.addEventListener("ended", listener),
      end,
    };
  } catch (error) {
    end();
    throw error;
  }
}
