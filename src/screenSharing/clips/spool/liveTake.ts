import type { FileHandle } from "node:fs/promises";
import { sleep } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  appendToVideo,
  createSpoolFolder,
  createVideo,
  deleteTake,
  readFreeSpoolBytes,
  writeHeader,
} from "./takeFiles.ts";
import type { TakeHeader } from "./takeHeader.ts";
import type { TakeWorkspace } from "./takeWorkspace.ts";

const logger = createLogger("screenSharing/clipSpool");

const MIB = 1_048_576;
const MAX_SPOOL_BYTES = 544 * MIB;
const MIN_FREE_DISK_BYTES = 1024 * MIB;
const HEADER_WRITE_INTERVAL_MS = 5000;
const HEADER_WRITE_ATTEMPTS = 3;
const HEADER_RETRY_DELAY_MS = 100;

/** Metadata that the page sends with each chunk of a clip. */
export type ClipMeta = Pick<TakeHeader, "mimeType" | "durationMs" | "source">;

/** Writes one clip to disk while it is being recorded. Its writes run one after another. */
export class LiveTake {
  readonly takeId: string;
  /** The id of the `WebContents` that records the clip. */
  readonly ownerId: number;
  #header: TakeHeader;
  #headerDirty = false;
  #headerWrittenAt = Number.NEGATIVE_INFINITY;
  #headerTimer: NodeJS.Timeout | undefined;
  /** Resolves to false once a write has failed. Everything after a gap would be unplayable. */
  #tail = Promise.resolve(true);
  #isClosed = false;
  #isRetired = false;
  /** Kept open, because opening it for each chunk would take as long as writing one. */
  #video: FileHandle | undefined;

  constructor(takeId: string, ownerId: number, workspace: TakeWorkspace, meta: ClipMeta) {
    this.takeId = takeId;
    this.ownerId = ownerId;
    this.#header = {
      version: 1,
      takeId,
      ...workspace,
      ...meta,
      chunkCount: 0,
      byteLength: 0,
      updatedAt: Date.now(),
    };
  }

  /** True while the page still counts on the clip being saved here. */
  get isWanted(): boolean {
    return !this.#isClosed && !this.#isRetired;
  }

  /** Resolves to true once the chunk is on disk. */
  append(index: number, bytes: Uint8Array, meta: ClipMeta): Promise<boolean> {
    this.#tail = this.#tail
      .then((isIntact) => isIntact && this.#writeChunk(index, bytes, meta))
      .catch((error) => {
        logger.warn("Could not write a clip chunk to disk", error);
        return false;
      });
    return this.#tail;
  }

  /** Resolves when the clip is complete on disk, as far as the page has sent it. */
  async retire(): Promise<void> {
    this.#isRetired = true;
    await this.#flushHeaderInTurn();
    await this.#video?.close().catch(() => {});
  }

  async delete(): Promise<void> {
    this.#isClosed = true;
    clearTimeout(this.#headerTimer);
    await this.#tail;
    await this.#video?.close().catch(() => {});
    await deleteTake(this.takeId);
  }

  async #writeChunk(index: number, bytes: Uint8Array, meta: ClipMeta): Promise<boolean> {
    const { takeId } = this;
    if (this.#isClosed || index !== this.#header.chunkCount) return false;
    const byteLength = this.#header.byteLength + bytes.byteLength;
    if (byteLength > MAX_SPOOL_BYTES) {
      logger.warn("This clip is past the spool size limit and is no longer protected", { takeId });
      return false;
    }
    if (index === 0) await createSpoolFolder();
    const freeBytes = await readFreeSpoolBytes();
    if (freeBytes !== undefined && freeBytes < MIN_FREE_DISK_BYTES) {
      const freeMiB = Math.floor(freeBytes / MIB);
      logger.warn("Not enough free disk space to protect this clip", { takeId, freeMiB });
      return false;
    }
    this.#video ??= await createVideo(takeId);
    // The header goes first, so that after a crash the clip is never taken for another workspace's.
    await this.#replaceHeader({
      ...this.#header,
      ...meta,
      chunkCount: index + 1,
      byteLength,
      updatedAt: Date.now(),
    });
    await appendToVideo(this.#video, bytes);
    return true;
  }

  async #replaceHeader(header: TakeHeader): Promise<void> {
    this.#header = header;
    this.#headerDirty = true;
    const waitMs = this.#headerWrittenAt + HEADER_WRITE_INTERVAL_MS - Date.now();
    if (waitMs <= 0) await this.#flushHeader();
    else this.#headerTimer ??= setTimeout(() => this.#flushHeaderInTurn(), waitMs).unref();
  }

  #flushHeaderInTurn(): Promise<boolean> {
    this.#tail = this.#tail.then(async (isIntact) => {
      await this.#flushHeader();
      return isIntact;
    });
    return this.#tail;
  }

  /** Never throws: without a header, or with an old one, the clip can still be recovered. */
  async #flushHeader(): Promise<void> {
    clearTimeout(this.#headerTimer);
    this.#headerTimer = undefined;
    if (this.#isClosed || !this.#headerDirty) return;
    for (let attempt = 1; attempt <= HEADER_WRITE_ATTEMPTS; attempt += 1) {
      try {
        await writeHeader(this.#header);
        this.#headerDirty = false;
        this.#headerWrittenAt = Date.now();
        return;
      } catch (error) {
        if (attempt < HEADER_WRITE_ATTEMPTS) await sleep(HEADER_RETRY_DELAY_MS);
        else logger.warn("Could not update a clip header on disk", error);
      }
    }
  }
}
