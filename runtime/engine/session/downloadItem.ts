import { copyFileSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { SaveDialogOptions } from "electron";
import { createEvent, emitSafely, emitVetoable } from "../../shell/shellEvents.ts";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import { getApplication } from "../applicationHooks.ts";
import { onConnectionsClosed } from "../network/netState.ts";
import type { WebContents } from "../pages/webContents.ts";
import type { WebFrameMain } from "../pages/webFrameMain.ts";
import type { Session } from "./session.ts";

type State = "progressing" | "completed" | "cancelled" | "interrupted";

/** The network side of a download. It writes to a staging file, without waiting for a path. */
export interface Transfer {
  /** The page and frame that started the download. `session.downloadURL` has neither. */
  readonly contents: WebContents | undefined;
  readonly frame: WebFrameMain | undefined;
  /** The URLs from the first request to the one that returned the file. */
  readonly urlChain: readonly string[];
  readonly fileName: string;
  readonly stagingPath: string;
  readonly totalBytes: number;
  abort(): void;
  /** Requests the file of an interrupted `item` again. Returns a function that aborts the new request. */
  restart(item: DownloadItem): () => void;
}

/** A "broken" transfer may succeed when it is restarted. A "refused" one will not. */
export type TransferOutcome = "completed" | "broken" | "refused";

const NOT_BUILT = [
  "getContentDisposition",
  "getCurrentBytesPerSecond",
  "getETag",
  "getEndTime",
  "getLastModifiedTime",
  "getMimeType",
  "getPercentComplete",
  "getStartTime",
  "hasUserGesture",
  "isPaused",
  "pause",
] as const;

export class DownloadItem extends emitterWith(unbuilt("downloadItem", NOT_BUILT)) {
  readonly #transfer: Transfer;
  #abort: () => void;
  readonly #saveDialog = new AbortController();
  #state: State = "progressing";
  #isDone = false;
  #acceptsChoices = true;
  #savePath = "";
  #saveDialogOptions: SaveDialogOptions = {};
  #receivedBytes = 0;
  #totalBytes: number;
  /** How the transfer ended. Not reported until there is a save path. */
  #outcome: TransferOutcome | undefined;

  readonly #unwatchNetwork = onConnectionsClosed(() => {
    if (this.#state === "progressing" && !this.#outcome) this.#abort();
  });

  /** Emits 'will-download', and then asks for a save path unless a listener set one. */
  constructor(session: Session, transfer: Transfer) {
    super();
    const { contents, frame = null } = transfer;
    this.#transfer = transfer;
    this.#abort = transfer.abort;
    this.#totalBytes = transfer.totalBytes;
    const isPrevented = emitVetoable(session, "will-download", this, contents, frame);
    this.#acceptsChoices = false;
    if (isPrevented) this.cancel();
    else if (this.#savePath) this.#createFile();
    else if (!this.#isDone) void this.#askForSavePath(contents);
  }

  getURL = () => this.#transfer.urlChain.at(-1)!;
  getURLChain = () => [...this.#transfer.urlChain];
  getFilename = () => this.#transfer.fileName;
  getState = () => this.#state;
  getSavePath = () => this.#savePath;
  getReceivedBytes = () => this.#receivedBytes;
  getTotalBytes = () => this.#totalBytes;

  /** As in Electron, this has no effect outside the 'will-download' event. */
  setSavePath(path: string): void {
    if (this.#acceptsChoices) this.#savePath = path;
  }

  getSaveDialogOptions = () => this.#saveDialogOptions;

  /** As in Electron, this has no effect outside the 'will-download' event. */
  setSaveDialogOptions(options: SaveDialogOptions): void {
    if (this.#acceptsChoices) this.#saveDialogOptions = options;
  }

  cancel(): void {
    if (this.#isDone) return;
    this.#abort();
    this.#finish("cancelled");
  }

  canResume = () => this.#state === "interrupted" && !this.#isDone;

  /** Starts over, as Electron does if the server's response had no strong validator. */
  resume(): void {
    if (!this.canResume()) return;
    this.#state = "progressing";
    this.#outcome = undefined;
    this.#receivedBytes = 0;
    this.#createFile();
    this.#abort = this.#transfer.restart(this);
    this.#emitUpdate();
  }

  /** Internal: called by the transfer. */
  advance(receivedBytes: number, totalBytes = this.#totalBytes): void {
    if (this.#state !== "progressing") return;
    this.#receivedBytes = receivedBytes;
    this.#totalBytes = totalBytes;
    this.#emitUpdate();
  }

  /** Internal: called by the transfer. */
  endTransfer(outcome: TransferOutcome): void {
    this.#outcome = outcome;
    if (this.#isDone) this.#removeStagingFile();
    else if (this.#savePath) this.#reportOutcome();
  }

  async #askForSavePath(contents: WebContents | undefined): Promise<void> {
    // Electron's own title is the URL, with its query.
    const { title = this.getURL(), defaultPath } = this.#saveDialogOptions;
    const path = await getApplication().chooseSavePath(
      contents,
      { title, defaultPath, fileName: this.getFilename() },
      this.#saveDialog.signal,
    );
    if (!path || this.#isDone) return this.cancel();
    this.#savePath = path;
    this.#createFile();
    this.#emitUpdate();
    if (this.#outcome && !this.#isDone) this.#reportOutcome();
  }

  /** Electron writes straight to the chosen path, so an incomplete file is there until the download ends. */
  #createFile(): void {
    try {
      mkdirSync(dirname(this.#savePath), { recursive: true });
      writeFileSync(this.#savePath, "");
    } catch {
      // Reported at the end of the transfer.
    }
  }

  #reportOutcome(): void {
    if (this.#outcome === "refused") {
      this.#finish("interrupted");
      return;
    }
    if (this.#outcome === "broken") {
      // Chromium can resume after a network error, so Electron emits 'updated' and no 'done'.
      this.#state = "interrupted";
      rmSync(this.#savePath, { force: true });
      this.#emitUpdate();
      return;
    }
    try {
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
    this.#unwatchNetwork();
    this.#saveDialog.abort();
    this.#removeStagingFile();
    if (state !== "completed" && this.#savePath) rmSync(this.#savePath, { force: true });
    emitSafely(this, "done", createEvent(), state);
  }

  #removeStagingFile(): void {
    rmSync(this.#transfer.stagingPath, { force: true });
  }
}
