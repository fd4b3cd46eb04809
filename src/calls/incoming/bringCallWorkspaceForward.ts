import { createLogger } from "../../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { SERVER_TAB_ACTIVATED, SIDE_BAR_SERVER_SELECTED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import {
  getServerReferenceByWebContentsId,
  getTabIdByWebContentsId,
} from "../../workspaceContents/workspaceContents.ts";

const logger = createLogger("notifications/incoming-call");

/** Selects the workspace and tab of a page that has a call, and reveals the root window. */
export function bringCallWorkspaceForward(pageId: number): void {
  const serverReference = getServerReferenceByWebContentsId(pageId);
  if (!serverReference) return;
  dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverReference });
  const tabId = getTabIdByWebContentsId(pageId);
  if (tabId) dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: serverReference, tabId } });
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Failed to reveal Zorbel for the accepted call", error),
  );
}
