import { isDeepStrictEqual } from "node:util";
import type { WebContents } from "electron";
import type { ClipRecordingState } from "../../ipc/contracts/captureContracts.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import type { CaptureSession } from "../captureSession.ts";
import type { SavingClips } from "./savingClips.ts";

/** Follows the clip that a page records of the camera alone. */
export class CameraOnlyClip {
  readonly #session: CaptureSession;
  readonly #savingClips: SavingClips;
  #unwatchPage: Undo = () => {};

  constructor(session: CaptureSession, savingClips: SavingClips) {
    this.#session = session;
    this.#savingClips = savingClips;
  }

  setGrantlessClipRecording(page: WebContents, state: ClipRecordingState | null): void {
    const { clips } = this.#session;
    const current = clips.grantlessClipRecording;
    if (current?.page === page && isDeepStrictEqual(state, current.state)) return;
    this.forget();
    if (state?.status === "saving") this.#savingClips.beginSavingClipGrace(page, state);
    else if (state) {
      clips.grantlessClipRecording = { page, state };
      this.#unwatchPage = onDocumentGone(page, () => this.setGrantlessClipRecording(page, null));
    }
    this.#session.broadcastOverlayState();
  }

  /** Does not broadcast. */
  forget(): void {
    this.#unwatchPage();
    this.#session.clips.grantlessClipRecording = null;
  }
}
