/*
 * Renders a pane for each server, with a tab bar, a view for each tab and a view for the
 * workspace's home. The home is mounted only once the startup gate lets it through and
 * `useLazyHome` doesn't hold it back. Its events return to `followHome`, which settles the gate,
 * reports a discarded view and records the page's URL in the store.
 */
import { memo, useEffect, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import type { WorkspaceViewEvent } from "../../../ipc/workspaceViewEvent.shared.ts";
import { memoizeByObject } from "../../../lang/memoize.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "../../../servers/server.shared.ts";
import { getServerId, getServerPartition } from "../../../servers/serverIdentity.shared.ts";
import { hasActiveWorkspaceTab } from "../../../servers/workspaceTabs.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../../servers/workspaceUrls.shared.ts";
import { WORKSPACE_VIEW_DID_NAVIGATE } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { type ServerWithSelection, useServersWithSelection } from "../serverSelection.ts";
import { TabBar } from "../tabBar/TabBar.tsx";
import { useLazyHome } from "./lazyHome.ts";
import { answerPaneRequests } from "./paneRequests.ts";
import { settleStartupGate, settleStartupGateOnOutcome, useStartupGate } from "./startupGate.ts";
import { TabWebView } from "./TabWebView.tsx";
import { WorkspacePane } from "./WorkspacePane.tsx";
import { readNavigatedUrl } from "./workspaceViewEventBus.ts";

/**
 * One shared array, because a new one at each render would defeat `memo` for a server without
 * tabs.
 */
const NO_TABS: readonly ServerTab[] = [];

export function ServerPanes() {
  const servers = useServersWithSelection();
  // The gate is otherwise settled by the selected workspace's home. If there are servers but none
  // is selected, no home can do that, so the effect below does. An empty list doesn't count.
  const isNoneSelected = servers.length > 0 && !servers.some(({ selected }) => selected);
  useEffect(() => {
    if (isNoneSelected) settleStartupGate();
  }, [isNoneSelected]);
  return servers.map(renderPane);
}

/** React skips an element that it has seen before, so unchanged workspaces cost nothing. */
const renderPane = memoizeByObject((server: ServerWithSelection) => (
  <ServerPane
    key={getServerId(server)}
    serverId={getServerId(server)}
    serverUrl={server.url}
    partition={server.partition ?? getServerPartition(server)}
    lastPath={server.lastPath ?? server.url}
    tabs={server.tabs ?? NO_TABS}
    isSelected={server.selected}
    isReconnecting={server.userLoggedIn === false}
  />
));

interface ServerPaneProps {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly partition: string;
  /**
   * The server's own URL if no last path is stored.
   */
  readonly lastPath: string;
  readonly tabs: readonly ServerTab[];
  readonly isSelected: boolean;
  /**
   * True only if `userLoggedIn` is exactly false, so a server whose login state is not known yet
   * shows no notice.
   */
  readonly isReconnecting: boolean;
}

/** Renders one workspace's tab bar and panes, and decides whether its home view exists. */
const ServerPane = memo(function ServerPane(props: ServerPaneProps) {
  // What remains in `workspace` is the id, URL and partition, which the tab views and the home
  // both receive.
  const { lastPath, tabs, isSelected, isReconnecting, ...workspace } = props;
  const { serverId, serverUrl } = workspace;
  useEffect(() => answerPaneRequests(serverId), [serverId]);

  // A home that has started loading is kept if the user switches away before the gate settles.
  const [wasSelected, setWasSelected] = useState(isSelected);
  // Setting state while rendering makes React render this component again at once, before its
  // children. The flag never goes back to false.
  if (isSelected && !wasSelected) setWasSelected(true);
  // The selected workspace doesn't wait for the gate, because its own home is what settles it. The
  // others start their homes when the gate opens, unless they have been selected before.
  const isPastGate = useStartupGate() || wasSelected;
  const lazyHome = useLazyHome({ serverId, isSelected });
  // Set by the home pane. A failed home hides the reconnecting notice in the tab bar.
  const [hasHomeFailed, setHomeFailed] = useState(false);

  const followHome = (event: WorkspaceViewEvent) => {
    // Events from a hidden home must not settle the gate, which waits for the page that the user
    // is looking at.
    if (isSelected) settleStartupGateOnOutcome(event);
    if (event.event === "discarded") lazyHome.onDiscarded();
    const pageUrl = readNavigatedUrl(event);
    // The `url` field carries the server's id, and `pageUrl` the address. Events without a
    // navigated URL record nothing.
    if (pageUrl) dispatch({ type: WORKSPACE_VIEW_DID_NAVIGATE, payload: { url: serverId, pageUrl } });
  };

  return (
    <div className="workspace" hidden={!isSelected}>
      {isSelected && (
        <TabBar serverId={serverId} serverUrl={serverUrl} tabs={tabs}>
          {isReconnecting && !hasHomeFailed && <ReconnectingNotice />}
        </TabBar>
      )}
      <main className="panes">
        {tabs.map((tab) => (
          <TabWebView key={tab.id} {...workspace} tab={tab} isSelected={isSelected} />
        ))}
        {/* Rendered after the tabs, so that an active tab's view is mounted before the hidden home view. */}
        {isPastGate && !lazyHome.isHeldBack && (
          <WorkspacePane
            {...workspace}
            tabId={HOME_TAB_ID}
            url={normalizeWorkspaceNavigationUrl(serverUrl, lastPath)}
            isShown={isSelected && !hasActiveWorkspaceTab(tabs)}
            onEvent={followHome}
            onMountError={settleStartupGate}
            onFailedChange={setHomeFailed}
          />
        )}
      </main>
    </div>
  );
});

/** Shown in the tab bar, because the workspace's view covers everything below that. */
function ReconnectingNotice() {
  // Used twice: as a tooltip for the mouse, and as hidden text so that screen readers get the full
  // message along with the short title.
  const message = t("workspace.reconnecting.message");
  return (
    <div className="reconnecting" role="status" title={message}>
      <span className="spinner" />
      <span className="roomy-label">{t("workspace.reconnecting.title")}</span>
      <span className="visually-hidden">{message}</span>
    </div>
  );
}
