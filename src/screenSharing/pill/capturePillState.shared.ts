import type { ClipRecordingState } from "../../ipc/contracts/captureContracts.shared.ts";

export type ScreenCapturePurpose = "screen-share" | "clip";

/** What the capture pill shows. Fields that do not apply are missing. */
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
