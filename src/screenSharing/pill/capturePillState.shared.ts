import type { ClipRecordingState } from "../../ipc/contracts/captureContracts.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";

export type ScreenCapturePurpose = "screen-share" | "clip";

/** The capture pill's content. Fields that do not apply are missing. */
export interface CapturePillState {
  readonly isSharing: boolean;
  readonly isStopPending: boolean;
  readonly stopFailed: boolean;
  readonly isCollapsed: boolean;
  readonly purpose: ScreenCapturePurpose;
  readonly isClipSaving?: true;
  readonly isClipStopPending?: true;
  readonly clip?: Omit<ClipRecordingState, "cameraOnly">;
  /** Set for a camera-only clip, which needs no share grant. */
  readonly isClipRecordingWithoutGrant?: true;
  readonly sourceName?: string;
  readonly sharingSinceMs?: number;
}

export const CAPTURE_PILL_STATE_CHANNEL = "screen-sharing-overlay/state";

export type ClipCommand = "pause" | "resume" | "stop";

/** The page's global `screenSharingOverlay`, which its bridge script provides. */
export interface CapturePillApi {
  ready(): void;
  requestState(): void;
  onStateChange(listener: (state: CapturePillState) => void): Undo;
  toggleCollapsed(): void;
  sendClipCommand(command: ClipCommand): void;
  /** Stops the share, or stops and saves the clip. */
  stopSharing(): void;
}
