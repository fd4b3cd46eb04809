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

/**
 * Clips that their pages still save after the capture has ended. Their pages count as capturing meanwhile. The pill
 * shows the latest one, until the next capture needs the pill.
 */
export class SavingClips {
  readonly #session: CaptureSession;
  /** Maps each page to the number of clips that it saves, and to what ends its protection. */
  readonly #pages = new Map<WebContents, { clipCount: number; readonly release: Undo }>();
  #clipSavingGraceTimer: NodeJS.Timeout | undefined;

  constructor(session: CaptureSession) {
    this.#session = session;
  }

  get isEmpty(): boolean {
    return this.#pages.size === 0;
  }

  has(page: WebContents): boolean {
    return this.#pages.has(page);
  }

  /** Does not broadcast. `lastReport` may be from before the clip was saved. */
  beginSavingClipGrace(page: WebContents, lastReport: ClipRecordingState): void {
    const earlier = this.#pages.get(page);
    this.#pages.set(page, { clipCount: (earlier?.clipCount ?? 0) + 1, release: this.#protect(page) });
    earlier?.release();
    this.parkSavingClipRetention();
    if (this.#session.grant) return;
    const { elapsedMs, uploadProgress = 0 } = lastReport;
    this.#show(page, { status: "saving", elapsedMs, uploadProgress });
  }

  #protect(page: WebContents): Undo {
    const ceiling = setTimeout(() => {
      logger.debug("Clip take exceeded its saving ceiling; retiring the row.");
      this.#end(page);
    }, CLIP_SAVING_GRACE_CEILING_MS).unref();
    return combineUndos(
      holdCaptureMark(page),
      onDocumentGone(page, () => this.#end(page)),
      () => clearTimeout(ceiling),
    );
  }

  #show(page: WebContents, state: ClipRecordingState): void {
    this.#session.clips.savingClipRecording = { page, state };
    clearTimeout(this.#clipSavingGraceTimer);
    this.#clipSavingGraceTimer = setTimeout(() => {
      logger.debug("Clip take did not report a finish within its grace window.");
      this.#end(page);
    }, CLIP_SAVING_GRACE_MS).unref();
  }

  /** Leaves the pill to a new capture. Does not broadcast. */
  parkSavingClipRetention(): void {
    clearTimeout(this.#clipSavingGraceTimer);
    this.#session.clips.savingClipRecording = null;
  }

  #isShown(page: WebContents): boolean {
    return this.#session.clips.savingClipRecording?.page === page;
  }

  /**
   * Call only if the page saves a clip. Null means that one is saved. A report that it is being recorded is a late
   * one, and changes nothing.
   */
  handleReport(page: WebContents, state: ClipRecordingState | null): void {
    if (!state) {
      const saving = this.#pages.get(page)!;
      saving.clipCount -= 1;
      if (saving.clipCount === 0) this.#end(page);
    } else if (state.status === "saving" && this.#isShown(page)) {
      this.#show(page, state);
      this.#session.broadcastOverlayState();
    }
  }

  #end(page: WebContents): void {
    this.#pages.get(page)?.release();
    this.#pages.delete(page);
    if (!this.#isShown(page)) return;
    this.parkSavingClipRetention();
    this.#session.broadcastOverlayState();
  }

  tearDown(): void {
    this.parkSavingClipRetention();
    for (const { release } of this.#pages.values()) release();
    this.#pages.clear();
  }
}
