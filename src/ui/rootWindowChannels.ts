import type { BrowserWindow } from "electron";
import { getMicrophoneAccessStatus, openCapturePermissionSettings } from "../calls/captureSettings.ts";
import type { DesktopIpcArgs, DesktopIpcChannel } from "../ipc/contracts.shared.ts";
import type { IpcHandler } from "../ipc/gate.ts";
import { handle } from "../ipc/handle.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { buildReportAiContentUrl } from "../palvix/supportMail.ts";
import { warnAboutChromeBarFailure } from "../rootWindow/messageBoxes.ts";
import { rootWindowOnly } from "../rootWindow/rootWindowSender.ts";
import { requestWorkspaceTabClose, requestWorkspaceTabsClose } from "../serverView/routing/workspaceTabs.ts";
import {
  activateSelectedView,
  copyViewUrl,
  focusSelectedView,
  mountView,
  navigateView,
  preconnectUnlessMounted,
  reloadView,
} from "../serverView/viewRequestHandlers.ts";
import { hideAllServerWebContentsViews } from "../serverView/views/activation.ts";
import { setServerWebContentsViewBounds } from "../serverView/views/bounds.ts";
import { discardServerWebContentsViewIfSafe } from "../serverView/views/safeDiscard.ts";
import { unmountServerWebContentsView } from "../serverView/views/unmount.ts";
import { openExternal } from "../state/settings/externalProtocols.ts";
import { popupChromeBarMenu } from "./menus/chromeBarMenu.ts";
import { popupTabContextMenu } from "./menus/tabContextMenu.ts";

function answer<Channel extends DesktopIpcChannel>(
  channel: Channel,
  handler: (...args: DesktopIpcArgs<Channel>) => ReturnType<IpcHandler<Channel>>,
): Undo {
  return handle(channel, (_sender, ...args) => handler(...args), rootWindowOnly);
}

/** What the root window's page, and no other, may ask for. */
export function registerRootWindowIpcHandlers(window: BrowserWindow): Undo {
  const closeTabs = (serverId: string, keepTabId?: string) =>
    requestWorkspaceTabsClose(serverId, keepTabId, window);
  return combineUndos(
    answer("wcv/mount", mountView),
    answer("wcv/unmount", unmountServerWebContentsView),
    answer("wcv/discard-if-safe", discardServerWebContentsViewIfSafe),
    answer("wcv/preconnect", ({ serverId }) => preconnectUnlessMounted(serverId)),
    answer("wcv/set-bounds", setServerWebContentsViewBounds),
    answer("wcv/hide-all", hideAllServerWebContentsViews),
    answer("wcv/set-active", activateSelectedView),
    answer("wcv/focus", focusSelectedView),
    answer("wcv/close-tab", ({ serverId, tabId }) => requestWorkspaceTabClose(serverId, tabId, window)),
    answer("wcv/close-tabs", ({ serverId, keepTabId }) => closeTabs(serverId, keepTabId)),
    answer("wcv/reload", (request) => reloadView(request, window)),
    answer("wcv/navigate", (request) => navigateView(request, window)),
    answer("wcv/copy-url", copyViewUrl),

    answer("chrome-bar/show-popup-menu", (menu) => popupChromeBarMenu(window, menu)),
    answer("chrome-bar/report-ai-content", () => openExternal(buildReportAiContentUrl())),
    answer("chrome-bar/show-error", ({ title, message }) =>
      warnAboutChromeBarFailure(window, title, message),
    ),
    answer("server-view/show-tab-context-menu", ({ serverId, tabId }) =>
      popupTabContextMenu(window, serverId, tabId, (keepTabId) => void closeTabs(serverId, keepTabId)),
    ),

    answer("external-meeting/microphone-access-status", getMicrophoneAccessStatus),
    answer("external-meeting/open-microphone-settings", async () => {
      await openCapturePermissionSettings("microphone");
    }),
  );
}
