import type { IpcMainEvent, IpcMainInvokeEvent, WebContents } from "electron";
import { parseDesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import { handleOneWay, handleUnvalidated } from "../../../ipc/handle.ts";
import { isMainFrame } from "../../../ipc/pageSecurity.ts";
import {
  CLIP_SPOOL_APPEND_CHANNEL,
  CLIP_SPOOL_RELEASE_CHANNEL,
  CLIP_SPOOL_TAKE_RECOVERED_CHANNEL,
} from "../../../ipc/schemas.shared.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { isServerTabContents } from "../../../workspaceContents/workspaceContents.ts";
import { ClipRecovery } from "./clipRecovery.ts";
import { LiveTakes } from "./liveTakes.ts";

export type ClipSpool = ReturnType<typeof createClipSpool>;

function isWorkspaceMainFrame({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): boolean {
  return isServerTabContents(sender) && isMainFrame(senderFrame, sender);
}

/**
 * Keeps the video of a clip that is being recorded on disk, so that it outlives its page and the application.
 */
export function createClipSpool() {
  const takes: LiveTakes = new LiveTakes(() => recovery.offerClipSpoolRecovery());
  const recovery = new ClipRecovery((takeId) => takes.isLive(takeId));

  return {
    /** Registers the channels on which hosted pages send, release and take back clips. */
    setupClipSpool: (): Undo =>
      combineUndos(
        handleUnvalidated(CLIP_SPOOL_APPEND_CHANNEL, async (event, ...args) => {
          if (!isWorkspaceMainFrame(event)) return false;
          const lookup = parseDesktopIpcArgs(CLIP_SPOOL_APPEND_CHANNEL, args);
          return lookup.success && takes.appendChunk(event.sender, ...lookup.data);
        }),
        handleOneWay(
          CLIP_SPOOL_RELEASE_CHANNEL,
          ({ sender }, takeId) => void takes.releaseTake(sender, takeId),
          isWorkspaceMainFrame,
        ),
        handleUnvalidated(CLIP_SPOOL_TAKE_RECOVERED_CHANNEL, async (event, ...args) => {
          const isValid = parseDesktopIpcArgs(CLIP_SPOOL_TAKE_RECOVERED_CHANNEL, args).success;
          return isValid && isWorkspaceMainFrame(event) ? recovery.takeNext(event.sender) : null;
        }),
      ),

    /** Offers the clips that a crash left behind, after the offers that are already waiting. */
    offerClipSpoolRecovery: () => recovery.offerClipSpoolRecovery(),

    /** True while a clip exists only in its page's memory, so that quitting would lose it. */
    hasUnspooledTake: () => takes.hasUnspooledTake(),

    /** True while this page has not released all its clips. */
    ownsTakes: (page: WebContents) => takes.ownsTakes(page.id),

    /** True while a page has not released its clip, or the clip is still being deleted. */
    hasLiveTake: () => takes.hasLiveTake(),
  };
}
