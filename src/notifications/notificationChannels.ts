/*
 * Lets hosted pages create notifications and close their own over two IPC channels. A create
 * request is parsed, checked against shutdown and against the workspace of the asking frame, then
 * handed to the engine with the identity of that frame and its document. The page later sends the
 * returned id to the close channel, which looks up the owner in the registry that the engine
 * fills.
 */
import type { IpcMainInvokeEvent } from "electron";
import { parseDesktopIpcArgs } from "../ipc/contracts.shared.ts";
import { handle, handleUnvalidated, mainFrameOnly } from "../ipc/handle.ts";
import { captureDocument } from "../ipc/pageSecurity.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger, limitRepeats } from "../logging/logger.shared.ts";
import { getMatchingServerUrl } from "../servers/workspaceUrls.shared.ts";
import {
  getServerUrlByWebContentsId,
  getTabIdByWebContentsId,
  isServerTabContents,
} from "../workspaceContents/workspaceContents.ts";
import { closeNotificationWithMinimumLifetime, handleCreateEvent } from "./notificationEngine.ts";
import { notificationRegistry } from "./notificationRegistry.ts";
import { isPageSource } from "./notificationSource.ts";

/* The channels on which hosted pages show and withdraw notifications. */

const logger = createLogger("notifications");
const warn = limitRepeats(logger.warn);

const CREATE_CHANNEL = "notifications/create-direct";

function isFrameOfOwnWorkspace({ sender, senderFrame }: IpcMainInvokeEvent): boolean {
  const serverUrl = getServerUrlByWebContentsId(sender.id);
  // Electron gives a null `senderFrame` once the frame has navigated or been destroyed, so such a
  // request is dropped like a foreign one.
  if (!isServerTabContents(sender) || !serverUrl || !senderFrame) return false;
  return getMatchingServerUrl(senderFrame.url, [serverUrl]) !== undefined;
}

async function createDirect(event: IpcMainInvokeEvent, ...args: unknown[]): Promise<string | undefined> {
  const lookup = parseDesktopIpcArgs(CREATE_CHANNEL, args);
  // Malformed arguments reject even during a shutdown, whereas the refusals below resolve to
  // undefined.
  if (!lookup.success) throw new Error(`Invalid IPC arguments: ${CREATE_CHANNEL}`);
  if (notificationRegistry.isNotificationUnavailable()) return undefined;
  if (!isFrameOfOwnWorkspace(event)) {
    warn("Dropped a notification from a frame outside its workspace");
    return undefined;
  }
  // The pair names the asking frame, which may be an embedded one, while `sender.id` names only
  // the page around it.
  const { sender, processId, frameId } = event;
  return handleCreateEvent(lookup.data[0], {
    sourceWebContentsId: sender.id,
    sourceFrame: [processId, frameId],
    tabId: getTabIdByWebContentsId(sender.id),
    isSameDocument: captureDocument(sender),
  });
}

export function registerNotificationChannels(): Undo {
  return combineUndos(
    // A frame of the workspace may ask too, so this channel is not limited to the main frame.
    handleUnvalidated(CREATE_CHANNEL, createDirect),
    handle(
      "notifications/destroy-direct",
      (sender, id) => {
        const source = notificationRegistry.notificationStates.get(id)?.source;
        // An unknown id, or one whose source is not a page, leaves `isOwner` falsy, and the
        // request is ignored without an error.
        const isOwner = source && isPageSource(source) && source.sourceWebContentsId === sender.id;
        if (isOwner) closeNotificationWithMinimumLifetime(id);
      },
      mainFrameOnly,
    ),
  );
}
