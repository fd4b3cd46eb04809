/*
 * Shows the camera's picture in the bubble and reports to the main process when it is ready or has
 * failed. showCamera passes through named stages, and the current one goes into the log and into a
 * failure's message, together with the time since the page started. Both a failure and the page
 * going away set isClosed through close, after which fail stays silent, so at most one failure is
 * reported. A failure can still follow readiness if the camera is disconnected.
 */
import { screenSharing } from "../../i18n/en/screenSharing.shared.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  CAMERA_PREVIEW_LOG_SCOPE,
  type CameraBubbleApi,
} from "../../screenSharing/clips/camera/cameraBubbleProtocol.shared.ts";
import { openCamera, stopCamera } from "./openCamera.ts";
import "../kit/theme.css";
import "./clipCamera.css";

declare global {
  const clipCameraOverlay: CameraBubbleApi;
}

const logger = createLogger(CAMERA_PREVIEW_LOG_SCOPE);
const texts = screenSharing.overlay.clip;

const FIRST_FRAME_TIMEOUT_MS = 5000;

const bubble = document.querySelector("main")!;
const video = document.querySelector("video")!;
const pausedBadge = document.querySelector("p")!;

const startedAt = performance.now();
const getElapsedMs = () => Math.round(performance.now() - startedAt);
let stage = "start";
let stream: MediaStream | undefined;
/** True once the page goes away, which ends the preview without a failure. */
let isClosed = false;

function enterStage(next: string): void {
  stage = next;
  const { readyState, videoWidth: width, videoHeight: height } = video;
  logger.info(JSON.stringify({ stage, elapsedMs: getElapsedMs(), readyState, width, height }));
}

function fail(message: string): void {
  if (isClosed) return;
  // Closing comes before the report, so the camera is released and later errors are ignored.
  close();
  clipCameraOverlay.failed(`${message} (${stage}, ${getElapsedMs()} ms)`);
}

function close(): void {
  isClosed = true;
  // There is no stream yet while the camera is being opened. showCamera then stops it itself once
  // it arrives.
  if (stream) stopCamera(stream);
}

function waitForFrame(): Promise<void> {
  return new Promise((resolve, reject) => {
    // The first frame may have arrived already, and its event would not fire again. Resolving a
    // second time has no effect.
    if (video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) resolve();
    video.addEventListener("loadeddata", () => resolve(), { once: true });
    video.addEventListener("error", () => reject(new Error("Camera preview could not be rendered")));
  });
}

async function showCamera(): Promise<void> {
  if (!navigator.mediaDevices) {
    throw new Error("Camera preview is unavailable: this window is not a secure context");
  }
  enterStage("camera-access");
  const label = new URLSearchParams(location.search).get("camera")?.trim() ?? "";
  stream = await openCamera(label, () => enterStage("device-selection"));
  // The page can go away during the wait above, when close had no stream to stop. Without this
  // check the camera would stay on.
  if (isClosed) return stopCamera(stream);

  enterStage("first-frame");
  video.srcObject = stream;
  // One limit of five seconds covers both the first frame and the start of playback, and an error
  // from either rejects at once.
  await withPromiseTimeout(
    Promise.all([waitForFrame(), video.play()]),
    FIRST_FRAME_TIMEOUT_MS,
    "Camera did not produce a preview frame",
  );

  enterStage("ready");
  for (const track of stream.getVideoTracks()) {
    // Stopping a track from the page doesn't fire "ended", so close doesn't cause this failure.
    track.addEventListener("ended", () => fail("Camera disconnected during recording"));
  }
  clipCameraOverlay.ready();
}

document.title = texts.cameraWindowTitle;
document.querySelector("h1")!.textContent = texts.cameraWindowTitle;
video.ariaLabel = texts.cameraPreview;
addEventListener("pagehide", close);
clipCameraOverlay.onStateChange(({ paused }) => {
  bubble.toggleAttribute("data-paused", paused);
  pausedBadge.hidden = !paused;
  pausedBadge.textContent = paused ? texts.paused : "";
});
showCamera().catch((error) => fail(getErrorMessage(error, "Camera preview failed")));
