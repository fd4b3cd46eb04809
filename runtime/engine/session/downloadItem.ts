import { copyFileSync, mkdirSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { createEvent, emitSafely, emitVetoable } from "../../shell/shellEvents.ts";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import { getApplication } from "../applicationHooks.ts";
import type { WebContents } from "../pages/webContents.ts";
import type { Session } from "./session.ts";

type State = "progressing" | "completed" | "cancelled" | "interrupted";

/** The network side of a download. It writes to a staging file, without waiting for a path. */
export interface Transfer {
  readonly url: string;
  readonly fileName: string;
  readonly stagingPath: string;
  readonly totalBytes: number;
  abort(): void;
}

const NOT_BUILT = [
  "canResume",
  "getContentDisposition",
  "getCurrentBytesPerSecond",
  "getETag",
  "getEndTime",
  "getLastModifiedTime",
  "getMimeType",
  "getPercentComplete",
  "getSaveDialogOptions",
  "getStartTime",
  "getURLChain",
  "hasUserGesture",
  "isPaused",
  "pause",
  "resume",
  "setSaveDialogOptions",
] as const;

export class DownloadItem extends emitterWith(unbuilt("downloadItem", NOT_BUILT)) {
  readonly #transfer: Transfer;
  readonly #saveDialog = new AbortController();
  #state: State = "progressing";
  #isDone = false;
  #acceptsSavePath = true;
  #savePath = "";
  #receivedBytes = 0;
  #totalBytes: number;
  /** How the transfer ended. Not reported until there is a save path. */
  #outcome: "completed" | "interrupted" | undefined;

  /** Emits 'will-download', and then asks for a save path unless a listener set one. */
  constructor(session: Session, contents: WebContents | undefined, transfer: Transfer) {
    super();
    this.#transfer = transfer;
    this.#totalBytes = transfer.totalBytes;
    const isPrevented = emitVetoable(session, "will-download", this, contents);
    this.#acceptsSavePath = false;
    if (isPrevented) this.cancel();
    else if (!this.#savePath && !this.#isDone) void this.#askForSavePath(contents);
  }

  getURL = () => this.#transfer.url;
  getFilename = () => this.#transfer.fileName;
  getState = () => this.#state;
  getSavePath = () => this.#savePath;
  getReceivedBytes = () => this.#receivedBytes;
  getTotalBytes = () => this.#totalBytes;

  /** As in Electron, this has no effect outside the 'will-download' event. */
  setSavePath(path: string): void {
    if (this.#acceptsSavePath) this.#savePath = path;
  }

  cancel(): void {
    if (this.#isDone) return;
    this.#transfer.abort();
    this.#finish("cancelled");
  }

  /** Internal: called by the transfer. */
  advance(receivedBytes: number, totalBytes = this.#totalBytes): void {
    if (this.#state !== "progressing") return;
    this.#receivedBytes = receivedBytes;
    this.#totalBytes = totalBytes;
    this.#emitUpdate();
  }

  /** Internal: called by the transfer. */
  endTransfer(outcome: "completed" | "interrupted"): void {
    this.#outcome = outcome;
    if (this.#isDone) this.#removeStagingFile();
    else if (this.#savePath) this.#reportOutcome();
  }

  async #askForSavePath(contents: WebContents | undefined): Promise<void> {
    const path = await getApplication().chooseSavePath(contents, this.getFilename(), this.#saveDialog.signal);
    if (!path || this.#isDone) return this.cancel();
    this.#savePath = path;
    this.#emitUpdate();
    if (this.#outcome && !this.#isDone) this.#reportOutcome();
  }

  #reportOutcome(): void {
    if (this.#outcome === "interrupted") {
      // Chromium can resume after a network error, so Electron emits 'updated' and no 'done'.
      this.#state = "interrupted";
      this.#emitUpdate();
      return;
    }
    try {
      mkdirSync(dirname(this.#savePath), { recursive: true });
      copyFileSync(this.#transfer.stagingPath, this.#savePath);
    } catch {
      this.#finish("interrupted");
      return;
    }
    this.#finish("completed");
  }

  #emitUpdate(): void {
    emitSafely(this, "updated", createEvent(), this.#state);
  }

  #finish(state: State): void {
    this.#state = state;
    this.#isDone = true;
    this.#saveDialog.abort();
    this.#removeStagingFile();
    emitSafely(this, "done", createEvent(), state);
  }

  #removeStagingFile(): void {
    rmSync(this.#transfer.stagingPath, { force: true });
  }
}
