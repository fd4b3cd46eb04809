import type { WebContents } from "electron";
import type { ClipRecordingState } from "../../ipc/contracts/captureContracts.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { holdCaptureMark } from "../captureMark.ts";
import type { CaptureSession } from "../captureSession.ts";

const logger = createLogger("screen-sharing/overlay");

/** The longest time between two reports of the clip that the pill shows. */
const CLIP_SAVING_GRACE_MS = 8000;
const CLIP_SAVING_GRACE_CEILING_MS = 10 * MS_PER_MINUTE;

interface SavingClip {
  readonly page: WebContents;
  /** Ends the protection of its page. */
  readonly release: Undo;
}

/**
 * Clips that their pages still save after the capture has ended. Their pages count as capturing meanwhile.
 * The pill shows one of them, until the next capture needs the pill.
 */
export class SavingClips {
  readonly #session: CaptureSession;
  #shown: SavingClip | undefined;
  #clipSavingGraceTimer: NodeJS.Timeout | undefined;
  readonly #retainedSavingClips = new Map<WebContents, SavingClip>();

  constructor(session: CaptureSession) {
    this.#session = session;
  }

  get isEmpty(): boolean {
    return !this.#shown && this.#retainedSavingClips.size === 0;
  }

  has(page: WebContents): boolean {
    return this.#shown?.page === page || this.#retainedSavingClips.has(page);
  }

  /** Does not broadcast. `lastReport` is from before the clip was saved. */
  beginSavingClipGrace(page: WebContents, lastReport: ClipRecordingState | null): void {
    const { elapsedMs = 0, uploadProgress = 0 } = lastReport ?? {};
    this.#shown = this.#protect(page);
    this.#session.clips.savingClipRecording = {
      page,
      state: { status: "saving", elapsedMs, uploadProgress },
    };
    if (this.#session.grant) this.parkSavingClipRetention();
    else this.#armClipSavingGrace();
  }

  #protect(page: WebContents): SavingClip {
    const ceiling = setTimeout(() => {
      logger.debug("Clip take exceeded its saving ceiling; retiring the row.");
      this.#end(clip);
    }, CLIP_SAVING_GRACE_CEILING_MS).unref();
    const release = combineUndos(
      holdCaptureMark(page),
      onDocumentGone(page, () => this.#end(clip)),
      () => clearTimeout(ceiling),
    );
    const clip = { page, release };
    return clip;
  }

  /** Leaves the pill to a new capture. Does not broadcast. */
  parkSavingClipRetention(): void {
    const clip = this.#takeShown();
    if (!clip) return;
    this.#retainedSavingClips.get(clip.page)?.release();
    this.#retainedSavingClips.set(clip.page, clip);
  }

  /** Handles a report about a clip that the pill no longer shows. Returns false if the page has none. */
  settleRetainedSavingClip(page: WebContents, state: ClipRecordingState | null): boolean {
    const clip = this.#retainedSavingClips.get(page);
    if (clip && state?.status !== "saving") this.#end(clip);
    return clip !== undefined;
  }

  /** Handles a report about the clip that the pill shows. Returns false if it is not the page's. */
  refreshSavingClipRow(page: WebContents, state: ClipRecordingState | null): boolean {
    const clip = this.#shown;
    if (clip?.page !== page) return false;
    if (state?.status === "saving") {
      this.#session.clips.savingClipRecording = { page, state };
      this.#armClipSavingGrace();
      this.#session.broadcastOverlayState();
    } else this.#end(clip);
    return true;
  }

  #armClipSavingGrace(): void {
    clearTimeout(this.#clipSavingGraceTimer);
    this.#clipSavingGraceTimer = setTimeout(() => {
      logger.debug("Clip take did not report a finish within its grace window.");
      if (this.#shown) this.#end(this.#shown);
    }, CLIP_SAVING_GRACE_MS).unref();
  }

  #end(clip: SavingClip): void {
    clip.release();
    if (clip === this.#shown) {
      this.#takeShown();
      this.#session.broadcastOverlayState();
    } else if (clip === this.#retainedSavingClips.get(clip.page)) this.#retainedSavingClips.delete(clip.page);
  }

  #takeShown(): SavingClip | undefined {
    const clip = this.#shown;
    clearTimeout(this.#clipSavingGraceTimer);
    this.#shown = undefined;
    this.#session.clips.savingClipRecording = null;
    return clip;
  }

  tearDown(): void {
    this.parkSavingClipRetention();
    for (const { release } of this.#retainedSavingClips.values()) release();
    this.#retainedSavingClips.clear();
  }
}
