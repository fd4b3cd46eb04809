import type { BrowserWindow } from "electron";
import type { ServerTab } from "../../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../../servers/serverIdentity.shared.ts";
import { isWorkspaceTab } from "../../servers/workspaceTabs.shared.ts";
import { SERVER_TAB_ACTIVATED, SERVER_TAB_REMOVED } from "../../store/actions.shared.ts";
import { dispatch, getState } from "../../store/store.shared.ts";
import { confirmWorkspaceDocumentDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { getServerTabContents } from "../views/registry.ts";

/** The tabs that can be closed: all but the home tab. */
function findTabs(reference: string): { serverId: string; tabs: ServerTab[] } | undefined {
  const server = findServerByReference(getState().servers, reference);
  return server && { serverId: getServerId(server), tabs: server.tabs?.filter(isWorkspaceTab) ?? [] };
}

/** Finds the active tab if `tabId` is undefined. */
function findTab(reference: string, tabId: string | undefined) {
  const workspace = findTabs(reference);
  const tab = workspace?.tabs.find(({ id, active }) => (tabId === undefined ? active : id === tabId));
  return workspace && tab && { serverId: workspace.serverId, tabId: tab.id };
}

/**
 * Closes a tab (the active one if `tabId` is undefined), unless the user declines the confirmation. Returns
 * false only if there is no such tab. The root page unmounts the view afterwards.
 */
export async function requestWorkspaceTabClose(
  reference: string,
  tabId: string | undefined,
  parentWindow?: BrowserWindow,
): Promise<boolean> {
  const tab = findTab(reference, tabId);
  if (!tab) return false;
  const contents = getServerTabContents(tab);
  if (contents) {
    if (!(await confirmWorkspaceDocumentDisruption("close-tab", contents, parentWindow))) return true;
    if (!findTab(tab.serverId, tab.tabId) || getServerTabContents(tab) !== contents) return true;
  }
  dispatch({ type: SERVER_TAB_REMOVED, payload: { serverUrl: tab.serverId, tabId: tab.tabId } });
  return true;
}

/**
 * Closes a workspace's tabs one by one, confirming each separately. The active tab is closed last, or each of
 * the others would briefly become active. Returns false if there is no such workspace.
 */
export async function requestWorkspaceTabsClose(
  reference: string,
  keepTabId: string | undefined,
  parentWindow?: BrowserWindow,
): Promise<boolean> {
  const workspace = findTabs(reference);
  if (!workspace) return false;
  const { serverId, tabs } = workspace;
  const kept = tabs.find(({ id }) => id === keepTabId);
  if (kept) dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: serverId, tabId: kept.id } });
  const others = tabs.filter((tab) => tab !== kept);
  for (const { id } of [
    ...others.filter(({ active }) => !active),
    ...others.filter(({ active }) => active),
  ]) {
    await requestWorkspaceTabClose(serverId, id, parentWindow);
  }
  return true;
}
