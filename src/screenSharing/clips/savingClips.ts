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
 * The pill shows the latest one, until the next capture needs the pill.
 */
export class SavingClips {
  readonly #session: CaptureSession;
  #shown: SavingClip | undefined;
  #graceTimer: NodeJS.Timeout | undefined;
  readonly #hidden = new Map<WebContents, SavingClip>();

  constructor(session: CaptureSession) {
    this.#session = session;
  }

  get isEmpty(): boolean {
    return !this.#shown && this.#hidden.size === 0;
  }

  has(page: WebContents): boolean {
    return this.#shown?.page === page || this.#hidden.has(page);
  }

  /** Does not publish. `lastReport` is from before the clip was saved. */
  begin(page: WebContents, lastReport: ClipRecordingState | null): void {
    if (this.#shown?.page === page) this.#takeShown()?.release();
    this.hide();
    const { elapsedMs = 0, uploadProgress = 0 } = lastReport ?? {};
    this.#shown = this.#protect(page);
    this.#session.clips.saving = { page, state: { status: "saving", elapsedMs, uploadProgress } };
    if (this.#session.grant) this.hide();
    else this.#expectReport();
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

  /** Leaves the pill to a new capture. Does not publish. */
  hide(): void {
    const clip = this.#takeShown();
    if (!clip) return;
    this.#hidden.get(clip.page)?.release();
    this.#hidden.set(clip.page, clip);
  }

  /** Returns false if the page saves no clip. Null means that it has finished one. */
  handleReport(page: WebContents, state: ClipRecordingState | null): boolean {
    const shown = this.#shown?.page === page ? this.#shown : undefined;
    const clip = this.#hidden.get(page) ?? shown;
    if (!clip) return false;
    if (!state) this.#end(clip);
    else if (shown) {
      this.#session.clips.saving = { page, state };
      this.#expectReport();
      this.#session.publish();
    }
    return true;
  }

  #expectReport(): void {
    clearTimeout(this.#graceTimer);
    this.#graceTimer = setTimeout(() => {
      logger.debug("Clip take did not report a finish within its grace window.");
      if (this.#shown) this.#end(this.#shown);
    }, CLIP_SAVING_GRACE_MS).unref();
  }

  #end(clip: SavingClip): void {
    clip.release();
    if (clip === this.#shown) {
      this.#takeShown();
      this.#session.publish();
    } else if (clip === this.#hidden.get(clip.page)) this.#hidden.delete(clip.page);
  }

  #takeShown(): SavingClip | undefined {
    const clip = this.#shown;
    clearTimeout(this.#graceTimer);
    this.#shown = undefined;
    this.#session.clips.saving = null;
    return clip;
  }

  tearDown(): void {
    this.hide();
    for (const { release } of this.#hidden.values()) release();
    this.#hidden.clear();
  }
}
