import type { WebFrameMain } from "electron";
import type { DesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import type { CaptureSession } from "../../captureSession.ts";

export type CameraBubbleRequest = DesktopIpcArgs<"screen-share/set-clip-camera-overlay">[0];

interface CameraBubbleOptions {
  /** Stops the clip whose camera picture was the bubble, because that was lost. */
  readonly stopClip: () => void;
}

/** Floats the user's camera above everything on the desktop while a page records a clip with it. */
export class CameraBubble {
  constructor(_session: CaptureSession, _options: CameraBubbleOptions) {}

  /** Resolves to false if the bubble is not shown. */
  async setForFrame(_frame: WebFrameMain, _request: CameraBubbleRequest): Promise<boolean> {
    return false;
  }

  setPaused(_isPaused: boolean): void {}

  tearDown(): void {}
}
