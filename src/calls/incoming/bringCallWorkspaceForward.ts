import { createLogger } from "../../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { selectWorkspaceTab } from "../../serverView/serverReferences.ts";
import {
  getServerReferenceByWebContentsId,
  getTabIdByWebContentsId,
} from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("notifications/incoming-call");

/** Selects the workspace and tab of a page that has a call, and reveals the root window. */
export function bringCallWorkspaceForward(pageId: number): void {
  const serverReference = getServerReferenceByWebContentsId(pageId);
  if (!serverReference) return;
  selectWorkspaceTab(serverReference, getTabIdByWebContentsId(pageId));
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Failed to reveal Zorbel for the accepted call", error),
  );
}
