import { useEffect } from "react";
import { t } from "../../i18n/translate.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { isSideBarEnabledAtom } from "../../state/settings/settings.shared.ts";
import { ZorbelMark } from "../kit/icons.tsx";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { ServerPane } from "./panes/ServerPane.tsx";
import { hideWorkspaceViews } from "./panes/viewRequests.ts";
import { selectWorkspace } from "./selectWorkspace.ts";
import { SideBar } from "./sideBar/SideBar.tsx";
import { useSelectedServerId, useServers } from "./useStore.ts";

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
        return <ServerPane key={id} server={server} isSelected={id === selectedId} />;
      })}
      {selectedId === undefined && <NoWorkspace lastServer={servers[0]} />}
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
