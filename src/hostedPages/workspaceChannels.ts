/*
 * Connects two messages from hosted pages to their handlers: color scheme reports, which get no
 * reply, and the unsaved state of a clip. Both accept main frames only, and the returned undo
 * covers both registrations.
 */
import { handle, handleOneWay, mainFrameOnly } from "../ipc/handle.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL } from "../ipc/schemas.shared.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { reportWorkspaceColorScheme } from "../serverView/views/chromeScheme.ts";
import { setServerWebContentsUnsavedClip } from "../workspaceContents/mediaOwnership.ts";
import { isServerTabContents } from "../workspaceContents/workspaceContents.ts";

/** Registers the IPC channels that hosted pages use through their bridge script. */
export function registerWorkspaceIpcHandlers(): Undo {
  return combineUndos(
    listenForColorSchemeReports(),
    handle("clip/set-unsaved-state", setServerWebContentsUnsavedClip, mainFrameOnly),
  );
}

function listenForColorSchemeReports(): Undo {
  return handleOneWay(
    WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL,
    ({ sender }, scheme) => reportWorkspaceColorScheme(sender, scheme),
    ({ sender, senderFrame }) => isServerTabContents(sender) && isMainFrame(senderFrame, sender),
  );
}
