import type { Undo } from "../../../lang/undo.shared.ts";

export const CAMERA_BUBBLE_STATE_CHANNEL = "clip-camera-overlay/state";

/** The scope of the page's log lines, which the main process copies to its own log. */
export const CAMERA_PREVIEW_LOG_SCOPE = "clip-camera-preview";

export interface CameraBubbleState {
  /** True while the clip's recording is paused. */
  readonly paused: boolean;
}

/** The page's global `clipCameraOverlay`, which its bridge script provides. */
export interface CameraBubbleApi {
  /** Call once the camera's picture can be seen. */
  ready(): void;
  failed(message: string): void;
  onStateChange(listener: (state: CameraBubbleState) => void): Undo;
}
