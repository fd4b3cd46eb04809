import type { WebContents } from "electron";
import { listenTo } from "../../../lang/listenTo.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { onMainFrameDocumentCommitted } from "../../../workspaceContents/pageState.ts";
import { type ClipMeta, LiveTake } from "./liveTake.ts";
import { deleteTake, readHeader } from "./takeFiles.ts";
import { getTakeWorkspace, isTakeOf, type TakeWorkspace } from "./takeWorkspace.ts";

const logger = createLogger("screenSharing/clipSpool");

const MAX_LIVE_TAKES_PER_TAB = 3;

/** The clips that hosted pages are recording or uploading, and those that only their page has. */
export class LiveTakes {
  /** Also contains ended clips until their files are complete or deleted. */
  readonly #takes = new Map<string, LiveTake>();
  /** Maps the id of each clip that is not safe on disk to its page's `WebContents` id. */
  readonly #unspooledTakeOwners = new Map<string, number>();
  readonly #watchedContents = new WeakSet<WebContents>();
  readonly #offerRecovery: () => Promise<void>;

  /** `offerRecovery` is called when a page that had clips has loaded again. */
  constructor(offerRecovery: () => Promise<void>) {
    this.#offerRecovery = offerRecovery;
  }

  isLive(takeId: string): boolean {
    return this.#takes.has(takeId);
  }

  /** True until the pages have released all clips and these are deleted. */
  hasLiveTake(): boolean {
    return this.#takes.size > 0;
  }

  hasUnspooledTake(): boolean {
    return this.#unspooledTakeOwners.size > 0;
  }

  ownsTakes(pageId: number): boolean {
    return this.#listTakesOf(pageId).length > 0;
  }

  #listTakesOf(pageId: number): LiveTake[] {
    return [...this.#takes.values()].filter(({ ownerId, isWanted }) => ownerId === pageId && isWanted);
  }

  /** Resolves to true once the chunk is on disk. */
  async appendChunk(
    page: WebContents,
    takeId: string,
    index: number,
    bytes: Uint8Array,
    meta: ClipMeta,
  ): Promise<boolean> {
    const take = this.#takes.get(takeId) ?? (index === 0 ? this.#start(page, takeId, meta) : undefined);
    if (take?.ownerId !== page.id || !take.isWanted) return false;
    const isWritten = await take.append(index, bytes, meta);
    if (!isWritten && take.isWanted) this.#unspooledTakeOwners.set(takeId, page.id);
    return isWritten;
  }

  /** Deletes a clip that its page has uploaded or thrown away. */
  async releaseTake(page: WebContents, takeId: string): Promise<void> {
    if (this.#unspooledTakeOwners.get(takeId) === page.id) this.#unspooledTakeOwners.delete(takeId);
    const take = this.#takes.get(takeId);
    try {
      if (!take) await deleteLeftover(takeId, getTakeWorkspace(page));
      else if (take.ownerId === page.id) await take.delete().finally(() => this.#takes.delete(takeId));
    } catch (error) {
      logger.warn("Could not delete a released clip from disk", error);
    }
  }

  #start(page: WebContents, takeId: string, meta: ClipMeta): LiveTake | undefined {
    const workspace = getTakeWorkspace(page);
    if (!workspace) return undefined;
    this.#watchTakeOwner(page);
    if (this.#listTakesOf(page.id).length >= MAX_LIVE_TAKES_PER_TAB) {
      this.#unspooledTakeOwners.set(takeId, page.id);
      return undefined;
    }
    const take = new LiveTake(takeId, page.id, workspace, meta);
    this.#takes.set(takeId, take);
    return take;
  }

  #watchTakeOwner(page: WebContents): void {
    if (this.#watchedContents.has(page)) return;
    this.#watchedContents.add(page);
    const { id } = page;
    let retiredByCrash: Promise<unknown> | undefined;
    const events = listenTo(page);
    events.on("render-process-gone", () => {
      retiredByCrash ??= this.#retireTakesOf(id);
    });
    events.once("destroyed", () => void this.#retireTakesOf(id));
    onMainFrameDocumentCommitted(page, () => {
      const retired = this.#retireTakesOf(id) ?? retiredByCrash;
      retiredByCrash = undefined;
      retired
        ?.then(this.#offerRecovery)
        .catch((error) => logger.warn("Could not offer a clip left by a reloaded page", error));
    });
  }

  /**
   * Ends the page's clips. The promise resolves when their files are complete and can be offered to the user, and is
   * undefined if there are none.
   */
  #retireTakesOf(pageId: number): Promise<unknown> | undefined {
    for (const [takeId, ownerId] of this.#unspooledTakeOwners) {
      if (ownerId === pageId) this.#unspooledTakeOwners.delete(takeId);
    }
    const takes = this.#listTakesOf(pageId);
    if (takes.length === 0) return undefined;
    return Promise.all(
      takes.map(async (take) => {
        await take.retire();
        this.#takes.delete(take.takeId);
      }),
    );
  }
}

/** Deletes a recovered clip, if it belongs to this workspace. */
async function deleteLeftover(takeId: string, workspace: TakeWorkspace | undefined): Promise<void> {
  const header = await readHeader(takeId);
  if (header && workspace && isTakeOf(header, workspace)) await deleteTake(takeId);
}
