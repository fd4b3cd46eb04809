import { isTransparentWindowEnabledAtom } from "../../state/settings/settings.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { isWindowSeeThrough, useGlobalStyleSheet } from "./globalStyleSheet.ts";
import { ServerPanes } from "./panes/ServerPane.tsx";
import { SideBar } from "./sideBar/SideBar.tsx";
import { useSideBarVisibility } from "./sideBar/useSideBarVisibility.ts";
import { AccountScreen } from "./signIn/AccountScreen.tsx";
import { useAccountUpkeep } from "./workspaceSync/useAccountUpkeep.ts";

export function Shell() {
  const { isOccupyingLeftEdge, isAuthChromeActive } = useSideBarVisibility();
  useGlobalStyleSheet(isWindowSeeThrough(useAtomValue(isTransparentWindowEnabledAtom)));
  useAccountUpkeep();

  return (
    <div className="shell" data-rail={isOccupyingLeftEdge ? "beside" : "none"}>
      <SideBar />
      <ServerPanes />
      {isAuthChromeActive && <AccountScreen />}
    </div>
  );
}
