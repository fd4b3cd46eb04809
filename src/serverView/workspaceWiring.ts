import { combineUndos } from "../lang/undo.shared.ts";
import { setRootChromeScheme } from "../rootWindow/chrome.ts";
import { setWebContentsViewHostWindow } from "../rootWindow/hostWindow.ts";
import { getRootWindow } from "../rootWindow/rootWindow.ts";
import { registerRootWindowIpcHandlers } from "../rootWindow/rootWindowChannels.ts";
import { currentViewAtom } from "../state/currentView.shared.ts";
import { LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED } from "../store/actions.shared.ts";
import { desktopStore, listen } from "../store/store.shared.ts";
import { followHistoryCommands } from "./historyCommands.ts";
import { subscribeWorkspaceMediaStateChange } from "./mediaOwnership.ts";
import { registerWorkspaceActionListeners } from "./sideBarActions.ts";
import { hideAllServerWebContentsViews } from "./views/activation.ts";
import { resolveBridgeScriptPath, setWebContentsViewBridgeScriptPath } from "./views/bridgeScript.ts";
import { followChromeScheme, subscribeChromeScheme } from "./views/chromeScheme.ts";
import { unmountViewsOfClosedTabs } from "./views/orphanedViews.ts";
import { syncWorkspaceViewPaintPolicyFor } from "./views/paintPolicy.ts";
import { reloadFailedWorkspace } from "./views/reload.ts";
import { registerWorkspaceIpcHandlers } from "./workspaceChannels.ts";
import { subscribeActiveWorkspaceChange } from "./workspaceContents.ts";
import {
  installWorkspaceAttachHandling,
  installWorkspaceReadyHandling,
  reportShownTitle,
  takeShortcutsFrom,
} from "./workspacePageHooks.ts";

/** Makes the root window the home of the workspaces, for as long as it lives. Before this, none can be mounted. */
export async function attachGuestWebContentsEvents(): Promise<void> {
  const window = await getRootWindow();
  takeShortcutsFrom(window.webContents);
  followHistoryCommands(window);
  setWebContentsViewHostWindow(window);
  setWebContentsViewBridgeScriptPath(resolveBridgeScriptPath());
  installWorkspaceAttachHandling(window);
  installWorkspaceReadyHandling();
  registerRootWindowIpcHandlers(window);

  const unsubscribe = combineUndos(
    subscribeWorkspaceMediaStateChange(syncWorkspaceViewPaintPolicyFor),
    subscribeActiveWorkspaceChange(reportShownTitle),
    subscribeChromeScheme(setRootChromeScheme),
    followChromeScheme(),
    registerWorkspaceIpcHandlers(),
    registerWorkspaceActionListeners(window),
    listen(LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED, ({ payload }) => reloadFailedWorkspace(payload.url)),
    unmountViewsOfClosedTabs(),
    desktopStore.sub(currentViewAtom, makeRoomForSignIn),
  );
  window.once("closed", unsubscribe);
  makeRoomForSignIn();
}

/** The root window's page draws that view itself, beneath the workspaces. */
function makeRoomForSignIn(): void {
  if (desktopStore.get(currentViewAtom) === "add-new-server") hideAllServerWebContentsViews();
}
