import { type BrowserWindow, Menu } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { CLOSE_TAB_CHANNEL, RELOAD_TAB_CHANNEL } from "../../ipc/paneMessages.shared.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";

/** `closeMany` closes the workspace's tabs, but for the one that it is given. */
export function popupTabContextMenu(
  window: BrowserWindow,
  serverId: string,
  tabId: string,
  closeMany: (keepTabId?: string) => void,
): void {
  if (window.isDestroyed() || isModalOverlayBlockingInput()) return;
  // The page knows the state of its tab: one that failed to load or was put away has no view to ask.
  const tellPage = (channel: string) => {
    if (window.isDestroyed() || window.webContents.isDestroyed()) return;
    window.webContents.send(channel, serverId, tabId);
  };
  Menu.buildFromTemplate([
    { label: t("sidebar.item.reload"), click: () => tellPage(RELOAD_TAB_CHANNEL) },
    { type: "separator" },
    { label: t("sidebar.item.closeTab"), click: () => tellPage(CLOSE_TAB_CHANNEL) },
    { label: t("sidebar.item.closeOtherTabs"), click: () => closeMany(tabId) },
    { label: t("sidebar.item.closeAllTabs"), click: () => closeMany() },
  ]).popup({ window });
}
