import { memo, useState } from "react";
import type { WorkspaceViewEvent } from "../../../ipc/workspaceViewEvent.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { isWorkspaceAuthSurfaceNavigation } from "../../../servers/authSurfaces.shared.ts";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { toTabTitle } from "../../../servers/workspaceTabs.shared.ts";
import { SERVER_TAB_TITLE_UPDATED, SERVER_TAB_URL_UPDATED } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { hasSurvived } from "./survivingViews.ts";
import { useInactiveViewDiscard } from "./useInactiveViewDiscard.ts";
import { WorkspacePane } from "./WorkspacePane.tsx";
import { readNavigatedUrl } from "./workspaceViewEventBus.ts";

const logger = createLogger("ui/TabWebView");

interface TabWebViewProps {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly partition: string;
  readonly tab: ServerTab;
  /** True if the tab's workspace is selected. */
  readonly isSelected: boolean;
}

/**
 * Mounts a tab's view when the tab is first shown or is opened in the background, and keeps it until it is
 * discarded. The tab records its page's URL, so it reopens at the same URL, also after a restart.
 */
export const TabWebView = memo(function TabWebView({ tab, isSelected, ...workspace }: TabWebViewProps) {
  const { serverId } = workspace;
  const isShown = isSelected && tab.active === true;
  const [isWanted, setWanted] = useState(
    () => (isSelected && tab.loadInBackground === true) || hasSurvived({ serverId, tabId: tab.id }),
  );
  if (isShown && !isWanted) setWanted(true);

  const onDiscarded = () => setWanted(false);
  useInactiveViewDiscard({ serverId, tabId: tab.id, isMounted: isWanted, isActive: isShown, onDiscarded });

  const [followPage] = useState(() => createPageFollower(tab));
  const onEvent = (event: WorkspaceViewEvent) => {
    if (event.event === "discarded") onDiscarded();
    else followPage(event);
  };
  return (
    isWanted && (
      <WorkspacePane
        {...workspace}
        tabId={tab.id}
        url={getUrlToOpen(tab)}
        isShown={isShown}
        onEvent={onEvent}
      />
    )
  );
});

/** Earlier versions stored the sign-in page as `currentUrl` if the tab's session was lost there. */
function getUrlToOpen({ currentUrl, url }: ServerTab): string {
  return currentUrl && !isWorkspaceAuthSurfaceNavigation(currentUrl) ? currentUrl : url;
}

/**
 * Returns an event handler that syncs the tab's URL and title with its page, skipping repeated values. On a sign-in
 * page, the tab keeps the URL that it returns to afterwards.
 */
function createPageFollower({ title, currentUrl }: ServerTab): (event: WorkspaceViewEvent) => void {
  let lastUrl = currentUrl;
  let lastTitle = title;
  return (event) => {
    const tab = { serverUrl: event.serverId, tabId: event.tabId };
    const url = readNavigatedUrl(event);
    if (url && url !== lastUrl && !isWorkspaceAuthSurfaceNavigation(url)) {
      lastUrl = url;
      try {
        dispatch({ type: SERVER_TAB_URL_UPDATED, payload: { ...tab, url } });
      } catch (error) {
        logger.error("Error dispatching tab url:", error);
      }
    }
    const title = event.event === "page-title-updated" && toTabTitle(String(event.data.title ?? ""));
    if (title && title !== lastTitle) {
      lastTitle = title;
      try {
        dispatch({ type: SERVER_TAB_TITLE_UPDATED, payload: { ...tab, title } });
      } catch (error) {
        logger.error("Error dispatching tab title:", error);
      }
    }
  };
}
