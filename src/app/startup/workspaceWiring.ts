/*
 * Joins the root window to the code for hosted pages, calls, the find bar and the view styling.
 * `attachGuestWebContentsEvents` waits for the window, then hands the view code the functions and
 * paths it depends on, and finally subscribes to window, IPC and store events. The subscriptions
 * are combined into a single undo that runs when the window closes, so the function can be called
 * again for the next window.
 */
import { createAutoPipVisibilitySync } from "../../calls/pictureInPicture/autoPipVisibility.ts";
import { registerPipAuthorizationHandler } from "../../calls/pictureInPicture/pipAuthorization.ts";
import { registerPipIpcHandlers } from "../../calls/pictureInPicture/pipControls.ts";
import { registerWorkspaceIpcHandlers } from "../../hostedPages/channels/workspaceChannels.ts";
import { isSavingDownload } from "../../hostedPages/downloads/workspaceDownloads.ts";
import { createWorkspaceLoginFallback } from "../../hostedPages/navigation/loginFallback.ts";
import { hideViewsForSignIn, installShortcutHandler } from "../../hostedPages/pageInput.ts";
import { reportShownTitle } from "../../hostedPages/shownTitle.ts";
import { registerWorkspaceActionListeners } from "../../hostedPages/sideBarActions.ts";
import {
  installWorkspaceAttachHandling,
  installWorkspaceReadyHandling,
} from "../../hostedPages/workspacePageHooks.ts";
import { combineUndos } from "../../lang/undo.shared.ts";
import { setRootChromeScheme } from "../../rootWindow/chrome.ts";
import { followPageFocus } from "../../rootWindow/pageFocus.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";
import { isWindowInForeground } from "../../rootWindow/visibility.ts";
import { setFindBarShortcutInstaller } from "../../serverView/findBar/findInPage.ts";
import { followHistoryCommands } from "../../serverView/input/historyCommands.ts";
import {
  resolveBridgeScriptPath,
  setWebContentsViewBridgeScriptPath,
} from "../../serverView/views/bridgeScript.ts";
import { followChromeScheme, subscribeChromeScheme } from "../../serverView/views/chromeScheme.ts";
import { unmountViewsOfClosedTabs } from "../../serverView/views/orphanedViews.ts";
import { syncWorkspaceViewPaintPolicyFor } from "../../serverView/views/paintPolicy.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { registerRootWindowIpcHandlers } from "../../ui/rootWindowChannels.ts";
import { setDownloadDisruptionProbe } from "../../workspaceContents/disruptionRisk.ts";
import { subscribeWorkspaceMediaStateChange } from "../../workspaceContents/mediaOwnership.ts";
import { forgetGesturesWhenUserLeaves } from "../../workspaceContents/userGestures.ts";
import { subscribeActiveWorkspaceChange } from "../../workspaceContents/workspaceContents.ts";

/** Sets up the root window to host the workspace views. No view is mounted before this has run. */
export async function attachGuestWebContentsEvents(): Promise<void> {
  const window = await getRootWindow();
  // The attach and the ready handling get the same fallback object, so whatever it keeps for this
  // window is shared between them.
  const wiring = { rootWindow: window, loginFallback: createWorkspaceLoginFallback(window) };
  installShortcutHandler(window.webContents);
  // Passes the installer itself, so the find bar code can apply it to other contents than those of
  // the root window.
  setFindBarShortcutInstaller(installShortcutHandler);
  // Set while no view is mounted yet, so the path is known before the first one needs it.
  setWebContentsViewBridgeScriptPath(resolveBridgeScriptPath());
  setDownloadDisruptionProbe(isSavingDownload);
  const pipVisibility = createAutoPipVisibilitySync(window);
  // Only the attach handling needs the picture-in-picture sync. Its `stop` joins the undo below.
  installWorkspaceAttachHandling({ ...wiring, pipVisibility });
  installWorkspaceReadyHandling(wiring);

  // Anything here that holds on to the window or a channel must return its undo to this list. A
  // subscription left out would outlive the window, and wiring the next one would add a second.
  const unsubscribe = combineUndos(
    followPageFocus(window),
    followHistoryCommands(window),
    registerRootWindowIpcHandlers(window),
    forgetGesturesWhenUserLeaves(window),
    subscribeWorkspaceMediaStateChange(syncWorkspaceViewPaintPolicyFor),
    subscribeActiveWorkspaceChange(reportShownTitle),
    subscribeChromeScheme(setRootChromeScheme),
    followChromeScheme(),
    registerWorkspaceIpcHandlers(window, () => isWindowInForeground(window)),
    registerWorkspaceActionListeners(window),
    pipVisibility.stop,
    registerPipAuthorizationHandler(),
    registerPipIpcHandlers(),
    unmountViewsOfClosedTabs(),
    desktopStore.sub(currentViewAtom, hideViewsForSignIn),
  );
  window.once("closed", unsubscribe);
  // The store subscription above reports only later changes, so the view that is current now has
  // to be handled by a direct call.
  hideViewsForSignIn();
}
