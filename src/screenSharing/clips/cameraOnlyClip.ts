/*
 * Keeps the state of a clip that has no capture grant, in `grantlessClipRecording` of the shared
 * session. A report of a clip that goes on replaces that state, and one that it is over or being
 * saved clears it and may hand the clip to `SavingClips`. The clip also ends with the document of
 * its page, which is watched from the first report on.
 */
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

  /** Returns false if the page ends a clip that it did not record. */
  setGrantlessClipRecording(page: WebContents, state: ClipRecordingState | null): boolean {
    const { clips } = this.#session;
    const isKnown = clips.grantlessClipRecording?.page === page;
    if (state && state.status !== "saving") {
      // A repeated report is accepted, but causes no broadcast.
      if (isKnown && isDeepStrictEqual(state, clips.grantlessClipRecording?.state)) return true;
      if (!isKnown) this.#watch(page);
      clips.grantlessClipRecording = { page, state };
    } else {
      // False tells the caller that the report was not about this clip.
      if (!isKnown) return false;
      this.forget();
      if (state && !clips.savingClipRecording) this.#savingClips.beginSavingClipGrace(page, state);
    }
    this.#session.broadcastOverlayState();
    return true;
  }

  #watch(page: WebContents): void {
    // Without this, the end of an earlier page's document would forget the clip of the new page.
    this.#unwatchPage();
    this.#unwatchPage = onDocumentGone(page, () => {
      this.forget();
      this.#session.broadcastOverlayState();
    });
  }

  /** Does not broadcast. */
  forget(): void {
    // The undo is kept after it has run, so the next watch or `forget` calls it again.
    this.#unwatchPage();
    this.#session.clips.grantlessClipRecording = null;
  }
}
