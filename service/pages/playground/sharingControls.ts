/*
 * Captures a screen or window into a small preview and floats the camera beside it. Sharing works
 * without the desktop bridge, which adds the preferred kind of source and the reasons for a
 * refusal. One preview element holds the current stream, and a new share stops the previous one.
 * The last control blocks the page on purpose.
 */
import type { DesktopApi } from "../desktopApi.ts";
import { element } from "../element.ts";
import type { Report, Section } from "./controls.ts";

/* Controls that capture the screen, as a meeting does. */

const HANG_MS = 10_000;

/**
 * Kept at module level and appended to the body, so the share outlives a new rendering of the
 * view.
 */
const preview = element("video", { class: "share-preview", hidden: true });
// The page would otherwise play the captured sound back.
preview.muted = true;

/**
 * Prefers the application's reason and falls back to the error's name, as in “Refused:
 * NotAllowedError”.
 */
async function explainRefusal(desktop: DesktopApi | undefined, error: unknown): Promise<string> {
  const reason = await desktop?.consumeScreenCaptureFailureReason();
  return reason ?? `Refused: ${(error as DOMException).name}`;
}

async function share(kind: "screen" | "window", report: Report): Promise<string> {
  const desktop = window.Zorbel;
  // Must be settled before `getDisplayMedia` asks for a source. The second argument is true for
  // windows only.
  await desktop?.setScreenCaptureSourceKind(kind, kind === "window");
  let stream: MediaStream;
  try {
    stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
  } catch (error) {
    return explainRefusal(desktop, error);
  }
  // Runs only after a new stream was granted, so a cancelled picker leaves the current share
  // alone.
  stopSharing();
  // Fires when the source ends by itself or is stopped from outside, but not when the page calls
  // `stop()`. `stopSharing` therefore never triggers this report.
  stream.getVideoTracks()[0]?.addEventListener("ended", () => {
    preview.hidden = true;
    // The sound of the computer goes on when a shared window is closed.
    for (const track of stream.getTracks()) track.stop();
    report("The share was stopped");
  });
  preview.srcObject = stream;
  preview.hidden = false;
  document.body.append(preview);
  await preview.play();
  const isDeclined = await desktop?.consumeSystemAudioDeclined();
  const sound = stream.getAudioTracks().length > 0 ? "with sound" : "without sound";
  return `Live: ${preview.videoWidth} × ${preview.videoHeight}, ${isDeclined ? "sound declined" : sound}`;
}

/**
 * Does nothing harmful when no share is live: `srcObject` is then null and the loop has no tracks.
 */
function stopSharing(): void {
  preview.hidden = true;
  for (const track of (preview.srcObject as MediaStream | null)?.getTracks() ?? []) track.stop();
  preview.srcObject = null;
}

let stopFollowingCamera: (() => void) | undefined;

async function floatCamera(report: Report): Promise<string | undefined> {
  const desktop = window.Zorbel;
  if (!desktop) return "No bridge";
  // Ends the previous subscription, so that one movement is reported once.
  stopFollowingCamera?.();
  // Positions are fractions: 0.9 and 0.8 are reported as 90%, 80%.
  stopFollowingCamera = desktop.onClipCameraOverlayPosition(({ x, y }) =>
    report(`Centred at ${Math.round(x * 100)}%, ${Math.round(y * 100)}%`),
  );
  const isShown = await desktop.setClipCameraOverlay({
    allowCapturedPreview: desktop.clipCameraOverlayIncludedInCapture,
    position: { x: 0.9, y: 0.8 },
  });
  // `undefined` leaves the last reported position standing as the result.
  return isShown ? undefined : "Refused";
}

/**
 * Spins instead of using a timer, because only a busy main thread keeps the page from answering.
 */
function hang(): void {
  const end = performance.now() + HANG_MS;
  while (performance.now() < end);
}

export const SHARING_SECTION: Section = {
  title: "Screen sharing",
  controls: [
    {
      id: "share-screen",
      label: "Share a screen",
      expected:
        "A picker, then a picture here and controls that float above all windows, unless they would be shared too",
      run: (report) => share("screen", report),
    },
    {
      id: "share-window",
      label: "Share a window",
      expected: "The picker lists windows first, with sound preselected where it is offered",
      run: (report) => share("window", report),
    },
    {
      id: "share-camera",
      label: "Float the camera",
      expected: "While something is shared: a round picture of the camera that can be dragged",
      run: floatCamera,
    },
    {
      id: "share-stop",
      label: "Stop sharing",
      expected: "The floating controls go",
      run() {
        stopSharing();
        return "Stopped by the page";
      },
    },
    {
      id: "share-hang",
      label: "Hang for ten seconds",
      expected: "Meanwhile the floating Stop fails, and says so",
      run: hang,
    },
  ],
};
