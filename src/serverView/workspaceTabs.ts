/*
 * Carries out what a person asks of workspace tabs: closing one or several, reloading, copying the
 * address, and the context menu that offers these. Tabs are read from the store and their pages
 * looked up by identity. Closing or reloading a live page goes through `leavePage`, so unsaved
 * work can hold it up, and the tab is removed only once its page is destroyed.
 */
import { clipboard, Menu, type MenuItemConstructorOptions } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { getHostWindow } from "../rootWindow/hostWindow.ts";
import { findServerById } from "../servers/serverIdentity.shared.ts";
import { toShareableWorkspaceUrl } from "../servers/urlPersistence.shared.ts";
import { isWorkspaceTab } from "../servers/workspaceTabs.shared.ts";
import { SERVER_TAB_ACTIVATED, SERVER_TAB_REMOVED } from "../store/actions.shared.ts";
import { dispatch, getState } from "../store/store.shared.ts";
import { isLeavingPageFor, leavePage } from "./unsavedWork.ts";
import type { ViewIdentity } from "./viewKey.shared.ts";
import {
  getServerTabContents,
  reloadServerWebContentsView,
  unmountServerWebContentsView,
} from "./workspaceViews.ts";

function getTabs(serverId: string) {
  return findServerById(getState().servers, serverId)?.tabs ?? [];
}

function removeTab({ serverId, tabId }: ViewIdentity): void {
  unmountServerWebContentsView({ serverId, tabId });
  dispatch({ type: SERVER_TAB_REMOVED, payload: { serverUrl: serverId, tabId } });
}

/** False for a tab that isn't there. A page with unsaved work keeps its tab until the person lets it go. */
export function requestWorkspaceTabClose(identity: ViewIdentity): boolean {
  const tab = getTabs(identity.serverId).find(({ id }) => id === identity.tabId);
  if (!tab || !isWorkspaceTab(tab)) return false;
  // A tab may have no page, for instance after an idle view was discarded. Then there is nobody to
  // ask, and the tab goes at once.
  const contents = getServerTabContents(identity);
  if (!contents) {
    removeTab(identity);
    return true;
  }
  // Pages are destroyed for other reasons too, such as a discard, and those must not cost the
  // person the tab. True is returned before the outcome is known.
  contents.once("destroyed", () => {
    if (isLeavingPageFor(contents, "closeTab")) removeTab(identity);
  });
  leavePage(contents, "closeTab", () => contents.close({ waitForBeforeUnload: true }));
  return true;
}

/** The active tab goes last: otherwise each of the others would be shown for a moment on the way. */
export function requestWorkspaceTabsClose(serverId: string, keepTabId?: string): boolean {
  if (!findServerById(getState().servers, serverId)) return false;
  // The kept tab is activated first, so closing the others doesn't change what is shown.
  if (keepTabId) {
    dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: serverId, tabId: keepTabId } });
  }
  const tabs = getTabs(serverId).filter(({ id }) => id !== keepTabId);
  // False sorts as 0 and true as 1, and the sort is stable: with A active, the tabs A, B, C close
  // as B, C, A.
  for (const { id } of tabs.toSorted((left, right) => Number(left.active) - Number(right.active))) {
    requestWorkspaceTabClose({ serverId, tabId: id });
  }
  return true;
}

/**
 * Does nothing for a tab without a page.
 */
export function requestReload(identity: ViewIdentity, ignoreCache?: boolean): void {
  const contents = getServerTabContents(identity);
  if (contents) leavePage(contents, "reload", () => reloadServerWebContentsView(identity, ignoreCache));
}

/**
 * False if there is no address to share, in which case the clipboard keeps its content.
 */
export async function copyTabUrl(identity: ViewIdentity): Promise<boolean> {
  const url = toShareableWorkspaceUrl(getServerTabContents(identity)?.getURL() ?? "");
  if (!url) return false;
  await clipboard.writeText(url);
  return true;
}

export function popupTabContextMenu(identity: ViewIdentity): void {
  const window = getHostWindow();
  if (!window) return;
  const { serverId, tabId } = identity;
  const items: MenuItemConstructorOptions[] = [
    { label: t("sidebar.item.reload"), click: () => requestReload(identity) },
    { type: "separator" },
    { label: t("sidebar.item.closeTab"), click: () => requestWorkspaceTabClose(identity) },
    {
      label: t("sidebar.item.closeOtherTabs"),
      enabled: getTabs(serverId).length > 1,
      // The tab whose menu was opened is the one kept, and it becomes the active one.
      click: () => requestWorkspaceTabsClose(serverId, tabId),
    },
    { label: t("sidebar.item.closeAllTabs"), click: () => requestWorkspaceTabsClose(serverId) },
  ];
  Menu.buildFromTemplate(items).popup({ window });
}
