import type { WebContents } from "electron";
import { listenTo } from "../../../lang/listenTo.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { onMainFrameDocumentCommitted } from "../../../workspaceContents/documentLifetimes.ts";
import { type ClipMeta, LiveTake } from "./liveTake.ts";
import { deleteTake, readHeader } from "./takeFiles.ts";
import { getTakeWorkspace, isTakeOf, type TakeWorkspace } from "./takeWorkspace.ts";

const logger = createLogger("screenSharing/clipSpool");

const MAX_LIVE_TAKES_PER_TAB = 3;

/** The clips that hosted pages are recording or uploading, and those that only their page has. */
export class LiveTakes {
  readonly #takes = new Map<string, LiveTake>();
  /** The released clips whose files are not deleted yet. */
  readonly #releasedTakeIds = new Set<string>();
  /** Maps the id of each clip that is not safe on disk to its page's `WebContents` id. */
  readonly #unspooledTakeOwners = new Map<string, number>();
  /**
   * The ids of all clips that each page's document has recorded, by `WebContents` id. If there are still files
   * after such a clip was released, they belong to an earlier one.
   */
  readonly #recordedTakeIds = new Map<number, Set<string>>();
  readonly #watchedContents = new WeakSet<WebContents>();
  readonly #offerRecovery: () => Promise<void>;

  /** `offerRecovery` is called when a page that had clips has loaded again. */
  constructor(offerRecovery: () => Promise<void>) {
    this.#offerRecovery = offerRecovery;
  }

  isLive(takeId: string): boolean {
    return this.#takes.has(takeId) || this.#releasedTakeIds.has(takeId);
  }

  /** True until the pages have released all clips and these are deleted. */
  hasLiveTake(): boolean {
    return this.#takes.size > 0 || this.#releasedTakeIds.size > 0;
  }

  hasUnspooledTake(): boolean {
    return this.#unspooledTakeOwners.size > 0;
  }

  ownsTakes(pageId: number): boolean {
    return this.#takes.values().some(({ ownerId }) => ownerId === pageId);
  }

  /** Resolves to true once the chunk is on disk. */
  async appendChunk(
    page: WebContents,
    takeId: string,
    index: number,
    bytes: Uint8Array,
    meta: ClipMeta,
  ): Promise<boolean> {
    const { id } = page;
    const take = this.#takes.get(takeId) ?? (index === 0 ? this.#start(page, takeId, meta) : undefined);
    if (take?.ownerId !== id || take.isRetired) return false;
    const isWritten = await take.append(index, bytes, meta);
    if (!isWritten && take.isWanted) {
      this.#unspooledTakeOwners.set(takeId, id);
      if (take.isDisplaced) this.#forget(take);
    }
    return isWritten;
  }

  /** Deletes a clip that its page has uploaded or thrown away. */
  async releaseTake(page: WebContents, takeId: string): Promise<void> {
    try {
      const take = this.#takes.get(takeId);
      if (this.#unspooledTakeOwners.get(takeId) === page.id) this.#unspooledTakeOwners.delete(takeId);
      if (!take) {
        if (this.#recordedTakeIds.get(page.id)?.has(takeId)) return;
        await deleteLeftover(takeId, getTakeWorkspace(page));
      } else if (take.ownerId === page.id) {
        this.#forget(take);
        this.#releasedTakeIds.add(takeId);
        await take.delete().finally(() => this.#releasedTakeIds.delete(takeId));
      }
    } catch (error) {
      logger.warn("Could not delete a released clip from disk", error);
    }
  }

  #start(page: WebContents, takeId: string, meta: ClipMeta): LiveTake | undefined {
    const workspace = getTakeWorkspace(page);
    if (!workspace) return undefined;
    this.#watchTakeOwner(page);
    const recordedTakeIds = this.#recordedTakeIds.get(page.id) ?? new Set();
    this.#recordedTakeIds.set(page.id, recordedTakeIds.add(takeId));
    const isLiveHere = ({ ownerId, isRetired }: LiveTake) => ownerId === page.id && !isRetired;
    if (this.#takes.values().filter(isLiveHere).toArray().length >= MAX_LIVE_TAKES_PER_TAB) {
      this.#unspooledTakeOwners.set(takeId, page.id);
      return undefined;
    }
    const take = new LiveTake(takeId, page.id, workspace, meta);
    this.#takes.set(takeId, take);
    return take;
  }

  #forget(take: LiveTake): void {
    if (this.#takes.get(take.takeId) === take) this.#takes.delete(take.takeId);
  }

  #watchTakeOwner(page: WebContents): void {
    if (this.#watchedContents.has(page)) return;
    this.#watchedContents.add(page);
    const { id } = page;
    let hasCrashedWithTakes = false;
    const events = listenTo(page);
    events.on("render-process-gone", () => {
      hasCrashedWithTakes ||= this.ownsTakes(id);
      void this.#retireTakesOf(id);
    });
    events.once("destroyed", () => void this.#retireTakesOf(id));
    onMainFrameDocumentCommitted(page, () => {
      const hadTakes = hasCrashedWithTakes || this.ownsTakes(id);
      hasCrashedWithTakes = false;
      const retired = this.#retireTakesOf(id);
      if (!hadTakes) return;
      retired
        .then(this.#offerRecovery)
        .catch((error) => logger.warn("Could not offer a clip left by a reloaded page", error));
    });
  }

  /** Ends the page's clips. Resolves when their files are complete and can be offered to the user. */
  async #retireTakesOf(pageId: number): Promise<void> {
    this.#recordedTakeIds.delete(pageId);
    for (const [takeId, ownerId] of this.#unspooledTakeOwners) {
      if (ownerId === pageId) this.#unspooledTakeOwners.delete(takeId);
    }
    const takes = this.#takes.values().filter(({ ownerId }) => ownerId === pageId);
    await Promise.all(
      takes.map(async (take) => {
        await take.retire();
        this.#forget(take);
      }),
    );
  }
}

/** Deletes a recovered clip, if it belongs to this workspace. */
async function deleteLeftover(takeId: string, workspace: TakeWorkspace | undefined): Promise<void> {
  const header = await readHeader(takeId);
  if (header && workspace && isTakeOf(header, workspace)) await deleteTake(takeId);
}
