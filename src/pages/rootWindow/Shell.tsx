import { useEffect, useState } from "react";
import { t } from "../../i18n/translate.shared.ts";
import { HOME_TAB_ID, type Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { getActiveTabId } from "../../servers/workspaceTabs.shared.ts";
import { isSideBarEnabledAtom } from "../../state/settings.shared.ts";
import { ZorbelMark } from "../icons.tsx";
import { useAtomValue } from "../useAtomValue.ts";
import { answerPaneRequests } from "./paneRequests.ts";
import { SideBar } from "./SideBar.tsx";
import { selectWorkspace } from "./selectWorkspace.ts";
import { TabBar } from "./TabBar.tsx";
import { useSelectedServerId, useServers } from "./useStore.ts";
import { hideWorkspaceViews } from "./useWorkspaceView.ts";
import { WorkspacePane } from "./WorkspacePane.tsx";

export function Shell({ onMounted }: { readonly onMounted: () => void }) {
  const servers = useServers();
  const selectedId = useSelectedServerId();
  const isSideBarShown = useAtomValue(isSideBarEnabledAtom);
  useEffect(onMounted, [onMounted]);

  return (
    <div className="shell">
      {isSideBarShown && servers.length > 0 && <SideBar servers={servers} selectedId={selectedId} />}
      {servers.map((server) => {
        const id = getServerId(server);
        return <Workspace key={id} serverId={id} server={server} isSelected={id === selectedId} />;
      })}
      {selectedId === undefined && <NoWorkspace lastServer={servers[0]} />}
    </div>
  );
}

interface WorkspaceProps {
  readonly serverId: string;
  readonly server: Server;
  readonly isSelected: boolean;
}

/**
 * A page is loaded when it is first looked at, or at once when it was opened in the background, and stays alive
 * from then on: coming back takes no time.
 */
function Workspace({ serverId, server, isSelected }: WorkspaceProps) {
  const tabs = server.tabs ?? [];
  const activeTabId = getActiveTabId(tabs);
  useEffect(() => answerPaneRequests(serverId), [serverId]);
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set());
  const wanted = [activeTabId, ...tabs.filter((tab) => tab.loadInBackground).map((tab) => tab.id)];
  if (isSelected && wanted.some((id) => !opened.has(id))) setOpened(new Set([...opened, ...wanted]));

  const panes = [undefined, ...tabs].filter((tab) => opened.has(tab?.id ?? HOME_TAB_ID));
  return (
    <div className="workspace" hidden={!isSelected}>
      {isSelected && <TabBar serverId={serverId} server={server} />}
      <main className="panes">
        {panes.map((tab) => {
          const tabId = tab?.id ?? HOME_TAB_ID;
          return (
            <WorkspacePane
              key={tabId}
              serverId={serverId}
              server={server}
              tab={tab}
              isActive={isSelected && tabId === activeTabId}
            />
          );
        })}
      </main>
    </div>
  );
}

function NoWorkspace({ lastServer }: { readonly lastServer: Server | undefined }) {
  useEffect(hideWorkspaceViews, []);
  return (
    <main className="notice">
      <ZorbelMark />
      <h1>{t(lastServer ? "sidebar.addAccount" : "workspace.setup.title")}</h1>
      <p>{t("workspace.setup.subtitle")}</p>
      {lastServer && (
        <button type="button" className="button" onClick={() => selectWorkspace(getServerId(lastServer))}>
          {t("login.backToWorkspace")}
        </button>
      )}
    </main>
  );
}
