import { useEffect } from "react";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { isTransparentWindowEnabledAtom } from "../../state/settings/settings.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { isWindowSeeThrough, useGlobalStyleSheet } from "./globalStyleSheet.ts";
import { ServerPane } from "./panes/ServerPane.tsx";
import { SideBar } from "./sideBar/SideBar.tsx";
import { useSideBarVisibility } from "./sideBar/useSideBarVisibility.ts";
import { AccountScreen } from "./signIn/AccountScreen.tsx";
import { useSelectedServerId, useServers } from "./useStore.ts";
import { useAccountUpkeep } from "./workspaceSync/useAccountUpkeep.ts";

export function Shell({ onMounted }: { readonly onMounted: () => void }) {
  const servers = useServers();
  const selectedId = useSelectedServerId();
  const { isOccupyingLeftEdge, isAuthChromeActive } = useSideBarVisibility();
  useGlobalStyleSheet(isWindowSeeThrough(useAtomValue(isTransparentWindowEnabledAtom)));
  useAccountUpkeep();
  useEffect(onMounted, [onMounted]);

  return (
    <div className="shell">
      {isOccupyingLeftEdge && <SideBar servers={servers} selectedId={selectedId} />}
      {servers.map((server) => {
        const id = getServerId(server);
        return <ServerPane key={id} server={server} isSelected={id === selectedId} />;
      })}
      {isAuthChromeActive && <AccountScreen />}
    </div>
  );
}
