/*
 * Lays out the root window's page: the side bar, the server panes, and at most one of the
 * signing-out and account screens, with signing out taking precedence. The panes stay mounted
 * under either screen. The page-wide style sheet and the account upkeep hook are attached here, so
 * they last as long as this component.
 */
import { isTransparentWindowEnabledAtom } from "../../state/settings/settings.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { isWindowSeeThrough, useGlobalStyleSheet } from "./globalStyleSheet.ts";
import { ServerPanes } from "./panes/ServerPane.tsx";
import { SideBar } from "./sideBar/SideBar.tsx";
import { useSideBarVisibility } from "./sideBar/useSideBarVisibility.ts";
import { AccountScreen } from "./signIn/AccountScreen.tsx";
import { isSignOutShownAtom, SigningOutScreen } from "./signIn/SigningOutScreen.tsx";
import { useAccountUpkeep } from "./workspaceSync/useAccountUpkeep.ts";

export function Shell() {
  const { isOccupyingLeftEdge, isAuthChromeActive } = useSideBarVisibility();
  useGlobalStyleSheet(isWindowSeeThrough(useAtomValue(isTransparentWindowEnabledAtom)));
  useAccountUpkeep();
  const isSigningOut = useAtomValue(isSignOutShownAtom);

  return (
    <div className="shell" data-rail={isOccupyingLeftEdge ? "beside" : "none"}>
      <SideBar />
      <ServerPanes />
      {isSigningOut ? <SigningOutScreen /> : isAuthChromeActive && <AccountScreen />}
    </div>
  );
}
