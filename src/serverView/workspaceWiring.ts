import { ipcMain } from "electron";
import { createValidatedIpcListener } from "../ipc/gate.ts";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL } from "../ipc/schemas.shared.ts";
import { listenTo } from "../lang/events.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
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
import {
  followChromeScheme,
  reportWorkspaceColorScheme,
  subscribeChromeScheme,
} from "./views/chromeScheme.ts";
import { syncWorkspaceViewPaintPolicyFor } from "./views/paintPolicy.ts";
import { reloadFailedWorkspace } from "./views/reload.ts";
import { isServerTabContents, subscribeActiveWorkspaceChange } from "./workspaceContents.ts";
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
    listenForColorSchemeReports(),
    registerWorkspaceActionListeners(window),
    listen(LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED, ({ payload }) => reloadFailedWorkspace(payload.url)),
    desktopStore.sub(currentViewAtom, makeRoomForSignIn),
  );
  window.once("closed", unsubscribe);
}

function listenForColorSchemeReports(): Undo {
  const listener = createValidatedIpcListener(
    WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL,
    ({ sender }, scheme) => reportWorkspaceColorScheme(sender, scheme),
    ({ sender, senderFrame }) => isServerTabContents(sender) && isMainFrame(senderFrame, sender),
  );
  const messages = listenTo(ipcMain);
  messages.on(WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL, listener);
  return messages.stop;
}

/** The root window's page draws that view itself, beneath the workspaces. */
function makeRoomForSignIn(): void {
  if (desktopStore.get(currentViewAtom) === "add-new-server") hideAllServerWebContentsViews();
}
