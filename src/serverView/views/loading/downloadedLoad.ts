import type { WebContents } from "electron";
import { ABORTED_LOAD } from "../../../ipc/workspaceViewEvent.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { SERVER_TAB_ACTIVATED } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { isBlank } from "../../../workspaceContents/pageState.ts";
import { requestWorkspaceTabClose } from "../../routing/closeTabs.ts";
import { findLiveEntryByContentsId, isActiveEntry, isLiveEntry } from "../registry.ts";
import { reportLoadRecoveryExhausted, startInitialLoad } from "./initialLoad.ts";

/**
 * Call on 'will-download'. If the load of a blank page has become a download, its tab has nothing to show. An
 * initial load then fails like an aborted one, and each retry would download the file again.
 */
export function replaceDownloadedLoad(contents: WebContents): void {
  const entry = findLiveEntryByContentsId(contents.id);
  if (!entry || !isBlank(contents)) return;
  const { serverId, serverUrl, tabId, lastSeenUrl, replacedView } = entry;
  entry.stopLoadRecovery?.();
  if (tabId !== HOME_TAB_ID) {
    // Return to the page with the link. Otherwise the closed tab's neighbour would be shown.
    if (isActiveEntry(entry) && replacedView?.serverId === serverId) {
      dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: serverId, tabId: replacedView.tabId } });
    }
    void requestWorkspaceTabClose(serverId, tabId);
  } else if (lastSeenUrl === serverUrl) {
    reportLoadRecoveryExhausted(entry, ABORTED_LOAD);
  } else {
    entry.lastSeenUrl = serverUrl;
    // Deferred: Chromium is still turning the navigation into a download.
    setImmediate(() => isLiveEntry(entry) && startInitialLoad(entry));
  }
}
