import { registerWorkspaceActionListeners } from "../../hostedPages/sideBarActions.ts";
import { registerWorkspaceIpcHandlers } from "../../hostedPages/workspaceChannels.ts";
import {
  installShortcutHandler,
  installWorkspaceAttachHandling,
  installWorkspaceReadyHandling,
  reportShownTitle,
} from "../../hostedPages/workspacePageHooks.ts";
import { combineUndos } from "../../lang/undo.shared.ts";
import { setRootChromeScheme } from "../../rootWindow/chrome.ts";
import { setWebContentsViewHostWindow } from "../../rootWindow/hostWindow.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";
import { followHistoryCommands } from "../../serverView/input/historyCommands.ts";
import { hideAllServerWebContentsViews } from "../../serverView/views/activation.ts";
import {
  resolveBridgeScriptPath,
  setWebContentsViewBridgeScriptPath,
} from "../../serverView/views/bridgeScript.ts";
import { followChromeScheme, subscribeChromeScheme } from "../../serverView/views/chromeScheme.ts";
import { unmountViewsOfClosedTabs } from "../../serverView/views/orphanedViews.ts";
import { syncWorkspaceViewPaintPolicyFor } from "../../serverView/views/paintPolicy.ts";
import { reloadFailedWorkspace } from "../../serverView/views/reload.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED } from "../../store/actions.shared.ts";
import { desktopStore, listen } from "../../store/store.shared.ts";
import { registerRootWindowIpcHandlers } from "../../ui/rootWindowChannels.ts";
import { subscribeWorkspaceMediaStateChange } from "../../workspaceContents/mediaOwnership.ts";
import { subscribeActiveWorkspaceChange } from "../../workspaceContents/workspaceContents.ts";

/** Sets up the root window as the host of the workspace views. No view can be mounted before this has run. */
export async function attachGuestWebContentsEvents(): Promise<void> {
  const window = await getRootWindow();
  installShortcutHandler(window.webContents);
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
    desktopStore.sub(currentViewAtom, hideViewsForSignIn),
  );
  window.once("closed", unsubscribe);
  hideViewsForSignIn();
}

/** The root page renders the sign-in screen itself, so the workspace views would cover it. */
function hideViewsForSignIn(): void {
  if (desktopStore.get(currentViewAtom) === "add-new-server") hideAllServerWebContentsViews();
}
