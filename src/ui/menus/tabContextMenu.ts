import { type BrowserWindow, Menu, type Point } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { CLOSE_TAB_CHANNEL, RELOAD_TAB_CHANNEL } from "../../ipc/paneMessages.shared.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";

/**
 * Resolves when the menu has closed. `anchor` is a point in the window. `closeMany` closes all of the workspace's
 * tabs except `keepTabId`.
 */
export async function popupTabContextMenu(
  window: BrowserWindow,
  serverId: string,
  tabId: string,
  anchor: Point,
  closeMany: (keepTabId?: string) => void,
): Promise<void> {
  if (window.isDestroyed() || isModalOverlayBlockingInput()) return;
  // Reload and close go through the root page, because a failed or discarded tab may have no view.
  const sendToRootPage = (channel: string) => {
    if (window.isDestroyed() || window.webContents.isDestroyed()) return;
    window.webContents.send(channel, serverId, tabId);
  };
  const menu = Menu.buildFromTemplate([
    { label: t("sidebar.item.reload"), click: () => sendToRootPage(RELOAD_TAB_CHANNEL) },
    { type: "separator" },
    { label: t("sidebar.item.closeTab"), click: () => sendToRootPage(CLOSE_TAB_CHANNEL) },
    { label: t("sidebar.item.closeOtherTabs"), click: () => closeMany(tabId) },
    { label: t("sidebar.item.closeAllTabs"), click: () => closeMany() },
  ]);
  const place = { x: Math.round(anchor.x), y: Math.round(anchor.y) };
  await new Promise<void>((resolve) => menu.popup({ window, ...place, callback: resolve }));
}
