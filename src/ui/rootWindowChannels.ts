/*
 * Connects the root page's IPC channels to the functions that manage workspace views, chrome-bar
 * menus, tab menus and microphone access. Each registration goes through handleRootOnly, which
 * attaches the root-window check and drops the sender, so handlers see only the request's own
 * arguments. The given window is captured by the handlers that need one, which ties the
 * registration to that window. The registrations are combined into one Undo, which the caller must
 * keep to remove them.
 */
import type { BrowserWindow } from "electron";
import { getDeviceAccessStatus, openCapturePermissionSettings } from "../calls/capturePermissions.ts";
import { createMicrophoneLister } from "../external-meeting/microphoneLister.ts";
import type { DesktopIpcArgs, DesktopIpcChannel } from "../ipc/contracts.shared.ts";
import type { IpcHandler } from "../ipc/gate.ts";
import { handle } from "../ipc/handle.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { buildReportAiContentUrl } from "../palvix/supportMail.ts";
import { warnAboutChromeBarFailure } from "../rootWindow/messageBoxes.ts";
import { rootWindowOnly } from "../rootWindow/rootWindowSender.ts";
import { requestWorkspaceTabClose, requestWorkspaceTabsClose } from "../serverView/routing/closeTabs.ts";
import {
  activateSelectedView,
  copyViewUrl,
  focusSelectedView,
  listLiveViews,
  mountView,
  navigateView,
  preconnectUnlessMounted,
  reloadView,
} from "../serverView/viewRequestHandlers.ts";
import { hideAllServerWebContentsViews } from "../serverView/views/activation.ts";
import { setServerWebContentsViewBounds } from "../serverView/views/placement/bounds.ts";
import { discardServerWebContentsViewIfSafe } from "../serverView/views/safeDiscard.ts";
import { unmountServerWebContentsView } from "../serverView/views/unmount.ts";
import { openExternal } from "../state/settings/externalProtocols.ts";
import { popupChromeBarMenu } from "./menus/chromeBarMenu.ts";
import { menuBar } from "./menus/menuBar.ts";
import { popupTabContextMenu } from "./menus/tabContextMenu.ts";
// Imported for its side effect: the root page reads this atom at start-up, so its channel must exist.
import "../state/live/servedWorkspaces.shared.ts";

/**
 * The channel name fixes the types of both the arguments and the result, so a handler that does
 * not fit its contract fails to compile.
 */
function handleRootOnly<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: (...args: DesktopIpcArgs<Channel>) => ReturnType<IpcHandler<Channel>>,
): Undo {
  // The check is passed to `handle` instead of being made in the handlers. A channel registered
  // through `handle` directly would have to pass `rootWindowOnly` itself.
  return handle(channel, (_sender, ...args) => handler(...args), rootWindowOnly);
}

/** Registers the IPC channels that only the root page may invoke. */
export function registerRootWindowIpcHandlers(window: BrowserWindow): Undo {
  // Shared by the close-tabs channel and the tab context menu, so both close tabs in the same way
  // and for the same window. `keepTabId` may be left out, and is then passed on as undefined.
  const closeTabs = (serverId: string, keepTabId?: string) =>
    requestWorkspaceTabsClose(serverId, keepTabId, window);
  // The arguments are evaluated from top to bottom, so every channel is registered before
  // combineUndos is called. Functions whose parameters match the request are passed as they are;
  // the others are wrapped to pick out fields or add the window. createMicrophoneLister runs once
  // for each registration, not for each request, so one lister answers all requests.
  return combineUndos(
    handleRootOnly("wcv/mount", mountView),
    handleRootOnly("wcv/list-views", listLiveViews),
    handleRootOnly("wcv/unmount", unmountServerWebContentsView),
    handleRootOnly("wcv/discard-if-safe", discardServerWebContentsViewIfSafe),
    handleRootOnly("wcv/preconnect", ({ serverId }) => preconnectUnlessMounted(serverId)),
    handleRootOnly("wcv/set-bounds", setServerWebContentsViewBounds),
    handleRootOnly("wcv/hide-all", hideAllServerWebContentsViews),
    handleRootOnly("wcv/set-active", activateSelectedView),
    handleRootOnly("wcv/focus", focusSelectedView),
    handleRootOnly("wcv/close-tab", ({ serverId, tabId }) =>
      requestWorkspaceTabClose(serverId, tabId, window),
    ),
    handleRootOnly("wcv/close-tabs", ({ serverId, keepTabId }) => closeTabs(serverId, keepTabId)),
    handleRootOnly("wcv/reload", (request) => reloadView(request, window)),
    handleRootOnly("wcv/navigate", (request) => navigateView(request, window)),
    handleRootOnly("wcv/copy-url", copyViewUrl),

    handleRootOnly("chrome-bar/show-popup-menu", (menu) => popupChromeBarMenu(window, menu)),
    handleRootOnly("chrome-bar/show-application-menu", (point) =>
      menuBar.popupApplicationMenu(window, point),
    ),
    handleRootOnly("chrome-bar/report-ai-content", () => openExternal(buildReportAiContentUrl())),
    handleRootOnly("chrome-bar/show-error", ({ title, message }) =>
      warnAboutChromeBarFailure(window, title, message),
    ),
    handleRootOnly("server-view/show-tab-context-menu", ({ serverId, tabId }, anchor) =>
      popupTabContextMenu(
        window,
        serverId,
        tabId,
        anchor,
        (keepTabId) => void closeTabs(serverId, keepTabId),
      ),
    ),

    handleRootOnly("external-meeting/list-microphones", createMicrophoneLister()),
    handleRootOnly("external-meeting/microphone-access-status", () => getDeviceAccessStatus("microphone")),
    handleRootOnly("external-meeting/open-microphone-settings", async () => {
      // Awaited in a block body, so that the page gets no result but a failure still rejects the
      // request.
      await openCapturePermissionSettings("microphone");
    }),
  );
}
