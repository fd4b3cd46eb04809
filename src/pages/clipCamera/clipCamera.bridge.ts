/*
 * Exposes the camera preview's API to its page: readiness and failures go to the main process, and
 * the paused state comes back. Values are narrowed at run time in both directions.
 */
import { contextBridge } from "electron";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";
import { isRecord } from "../../lang/values.shared.ts";
import {
  CAMERA_BUBBLE_STATE_CHANNEL,
  type CameraBubbleApi,
} from "../../screenSharing/clips/camera/cameraBubbleProtocol.shared.ts";

const MAX_MESSAGE_LENGTH = 1000;

const clipCameraOverlay: CameraBubbleApi = {
  ready: () => sendReport("clip-camera-overlay/ready"),
  failed(message: unknown) {
    const text = typeof message === "string" ? message : "Camera preview failed";
    sendReport("clip-camera-overlay/failed", text.slice(0, MAX_MESSAGE_LENGTH));
  },
  // Anything other than a record whose `paused` is exactly true counts as not paused.
  onStateChange: (listener) =>
    subscribeToMain(CAMERA_BUBBLE_STATE_CHANNEL, (state) =>
      listener({ paused: isRecord(state) && state.paused === true }),
    ),
};

contextBridge.exposeInMainWorld("clipCameraOverlay", clipCameraOverlay);
