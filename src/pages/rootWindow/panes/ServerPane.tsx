import { memo, useEffect, useState } from "react";
import type { WorkspaceViewEvent } from "../../../ipc/workspaceViewEvent.shared.ts";
import { HOME_TAB_ID, type Server } from "../../../servers/server.shared.ts";
import { getServerId, getServerPartition } from "../../../servers/serverIdentity.shared.ts";
import { hasActiveWorkspaceTab } from "../../../servers/workspaceTabs.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../../servers/workspaceUrls.shared.ts";
import { WORKSPACE_VIEW_DID_NAVIGATE } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { TabBar } from "../tabBar/TabBar.tsx";
import { answerPaneRequests } from "./paneRequests.ts";
import { TabWebView } from "./TabWebView.tsx";
import { WorkspacePane } from "./WorkspacePane.tsx";
import { readNavigatedUrl } from "./workspaceViewEventBus.ts";

interface ServerPaneProps {
  readonly server: Server;
  readonly isSelected: boolean;
}

/**
 * Renders one workspace's tab bar and panes. The home view is mounted when the workspace is first selected
 * and then stays mounted.
 */
export const ServerPane = memo(function ServerPane({ server, isSelected }: ServerPaneProps) {
  const { url: serverUrl, lastPath = serverUrl, tabs = [] } = server;
  const serverId = getServerId(server);
  const workspace = { serverId, serverUrl, partition: server.partition ?? getServerPartition(server) };
  const [isHomeWanted, setHomeWanted] = useState(false);
  if (isSelected && !isHomeWanted) setHomeWanted(true);
  useEffect(() => answerPaneRequests(serverId), [serverId]);

  return (
    <div className="workspace" hidden={!isSelected}>
      {isSelected && <TabBar serverId={serverId} server={server} />}
      <main className="panes">
        {tabs.map((tab) => (
          <TabWebView key={tab.id} {...workspace} tab={tab} isSelected={isSelected} />
        ))}
        {/* Rendered after the tabs, so that an active tab's view is mounted before the hidden home view. */}
        {isHomeWanted && (
          <WorkspacePane
            {...workspace}
            tabId={HOME_TAB_ID}
            url={normalizeWorkspaceNavigationUrl(serverUrl, lastPath)}
            isShown={isSelected && !hasActiveWorkspaceTab(tabs)}
            onEvent={followHome}
          />
        )}
      </main>
    </div>
  );
});

function followHome(event: WorkspaceViewEvent): void {
  const pageUrl = readNavigatedUrl(event);
  if (pageUrl) dispatch({ type: WORKSPACE_VIEW_DID_NAVIGATE, payload: { url: event.serverId, pageUrl } });
}
