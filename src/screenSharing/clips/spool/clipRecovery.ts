import type { WebContents } from "electron";
import type { DesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import type { CLIP_SPOOL_TAKE_RECOVERED_CHANNEL } from "../../../ipc/schemas.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { focusWorkspaceTarget } from "../../../notifications/presentation/workspaceFocus.ts";
import { askToRecoverClipTakes } from "../../../rootWindow/messageBoxes.ts";
import { getRootWindow } from "../../../rootWindow/rootWindow.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { areUrlsEquivalent, workspacePaths } from "../../../servers/tabMatching.shared.ts";
import { withServerOrigin } from "../../../servers/workspaceUrls.shared.ts";
import { reloadView } from "../../../serverView/viewRequestHandlers.ts";
import { getServerTabContents } from "../../../serverView/views/registry.ts";
import {
  captureWorkspaceDocumentLifetime,
  getDocumentUrl,
} from "../../../workspaceContents/documentLifetimes.ts";
import { listLeftoverTakes } from "./leftoverTakes.ts";
import { deleteTake, readVideo } from "./takeFiles.ts";
import type { TakeHeader } from "./takeHeader.ts";
import { findServerOfTake, getTakeWorkspace, isTakeOf } from "./takeWorkspace.ts";

const logger = createLogger("screenSharing/clipSpool");

type RecoveredTake = DesktopIpcResult<typeof CLIP_SPOOL_TAKE_RECOVERED_CHANNEL>;

/** Offers the clips that a crash left behind, and hands them to the workspace that recorded them. */
export class ClipRecovery {
  readonly #isLive: (takeId: string) => boolean;
  /** Clips are offered only once per run, whatever the answer. */
  readonly #offeredTakeIds = new Set<string>();
  /** The clips that no page has taken yet. */
  readonly #recoveryQueue = new Set<TakeHeader>();
  /** Pages that have taken all clips there were, and ask for more only when they are loaded again. */
  readonly #donePages = new WeakMap<WebContents, () => boolean>();
  #lastOffer = Promise.resolve();

  constructor(isLive: (takeId: string) => boolean) {
    this.#isLive = isLive;
  }

  /** Asks the user about the leftover clips, after the offers that are already waiting. */
  offerClipSpoolRecovery(): Promise<void> {
    const offer = this.#lastOffer.then(() => this.#runClipSpoolRecoveryOffer());
    this.#lastOffer = offer.catch(() => {});
    return offer;
  }

  async #runClipSpoolRecoveryOffer(): Promise<void> {
    const headers = await listLeftoverTakes(
      (takeId) => this.#isLive(takeId) || this.#offeredTakeIds.has(takeId),
    );
    if (headers.length === 0) return;
    for (const { takeId } of headers) this.#offeredTakeIds.add(takeId);
    const choice = await askToRecoverClipTakes(headers.length);
    if (choice === "discard") await Promise.all(headers.map(({ takeId }) => deleteTake(takeId)));
    else if (choice === "recover") this.#recover(headers);
  }

  #recover(headers: readonly TakeHeader[]): void {
    for (const header of headers) this.#recoveryQueue.add(header);
    // The clips of a workspace that the user has signed out of stay on disk, and are offered again in the next run.
    for (const server of new Set([...this.#recoveryQueue].map(findServerOfTake))) {
      if (!server) continue;
      this.#openRecorder(server).catch((error) =>
        logger.warn("Could not open the recorder for a recovered clip", error),
      );
    }
  }

  async #openRecorder(server: Server): Promise<void> {
    // This page asks for recovered clips and uploads them.
    const url = new URL(workspacePaths.clipRecorder, server.url).href;
    const tab = focusWorkspaceTarget(getServerId(server), url);
    const page = tab && getServerTabContents(tab);
    // A tab that already shows the recorder, for example for an earlier clip, is not loaded again by itself.
    if (!page || !this.#donePages.get(page)?.()) return;
    const shownUrl = withServerOrigin(server.url, getDocumentUrl(page));
    if (areUrlsEquivalent(shownUrl, url)) await reloadView(tab, await getRootWindow());
  }

  /**
   * Returns the next clip for the page's workspace, or null. The clip stays on disk until the page releases
   * it.
   */
  async takeNext(page: WebContents): Promise<RecoveredTake> {
    const workspace = getTakeWorkspace(page);
    const hasSameDocument = captureWorkspaceDocumentLifetime(page);
    for (const header of this.#recoveryQueue) {
      if (!workspace || !isTakeOf(header, workspace)) continue;
      this.#recoveryQueue.delete(header);
      const { takeId, mimeType, durationMs, source, chunkCount } = header;
      try {
        const bytes = await readVideo(takeId);
        return { takeId, mimeType, durationMs, source, chunkCount, bytes };
      } catch (error) {
        logger.warn("Could not read a recovered clip", error);
      }
    }
    this.#donePages.set(page, hasSameDocument);
    return null;
  }
}
