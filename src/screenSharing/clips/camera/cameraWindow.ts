import type { Rectangle } from "electron";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  FloatingWindow,
  type FloatingWindowOptions,
} from "../../../rootWindow/floatingWindow/floatingWindow.ts";
import { CLIP_CAMERA_OVERLAY_SIZE } from "./bubblePlacement.ts";
import { CAMERA_PREVIEW_LOG_SCOPE } from "./cameraBubbleProtocol.shared.ts";
import { allowCamera, CAMERA_PAGE, getCameraSession } from "./cameraSession.ts";

const logger = createLogger("screen-sharing/clip-camera");

const CLIP_CAMERA_OVERLAY_READY_TIMEOUT_MS = 8000;

/** A circle, with one rectangle for each row of pixels. */
const ROUND_SHAPE: Rectangle[] = Array.from({ length: CLIP_CAMERA_OVERLAY_SIZE }, (_, y) => {
  const radius = CLIP_CAMERA_OVERLAY_SIZE / 2;
  const halfWidth = Math.round(Math.sqrt(radius ** 2 - (y + 0.5 - radius) ** 2));
  return { x: radius - halfWidth, y, width: 2 * halfWidth, height: 1 };
});

interface CameraWindowOptions
  extends Pick<FloatingWindowOptions, "onReady" | "onFailure" | "onDisplayChange" | "onUserMove"> {
  /** If undefined, the default camera is shown. */
  readonly cameraLabel: string | undefined;
  /** Lets screen captures show the window. */
  readonly isCapturable: boolean;
}

/** Creates the hidden, round window whose page shows the camera. It is ready once there is a picture. */
export function createCameraWindow({
  cameraLabel,
  isCapturable,
  ...listeners
}: CameraWindowOptions): FloatingWindow {
  const session = getCameraSession();
  const floating = new FloatingWindow({
    page: CAMERA_PAGE,
    query: cameraLabel ? { camera: cameraLabel } : {},
    bridge: "clipCamera.bridge.js",
    readyChannel: "clip-camera-overlay/ready",
    readyTimeoutMs: CLIP_CAMERA_OVERLAY_READY_TIMEOUT_MS,
    appearance: {
      width: CLIP_CAMERA_OVERLAY_SIZE,
      height: CLIP_CAMERA_OVERLAY_SIZE,
      movable: true,
      // The colour of the ring, whose smooth outer edge would otherwise have dark specks.
      opaqueColor: "#ffffff",
      isCapturable,
    },
    webPreferences: { session, autoplayPolicy: "no-user-gesture-required" },
    ...listeners,
  });
  const { window } = floating;
  allowCamera(session, window.webContents);
  // The window is opaque on Linux, and would be a square.
  if (process.platform === "linux") window.setShape(ROUND_SHAPE);
  window.webContents.on("console-message", ({ message }) => {
    if (message.startsWith(`[${CAMERA_PREVIEW_LOG_SCOPE}]`)) logger.info(message);
  });
  return floating;
}
