/*
 * Carries out the menu commands that act on the selected workspace, its tabs and the app's
 * windows. Page commands turn the workspace reference into a server and then into live web
 * contents at the moment of the click, so they don't depend on the state from which the menu was
 * built. Without a matching workspace or page they do nothing. After a wait for the user's answer,
 * a page or window may be gone, so it is checked or fetched again.
 */
import { BrowserWindow, type KeyboardEvent, type WebContents } from "electron";
import type { Server } from "../../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../../servers/serverIdentity.shared.ts";
import { getActiveTabId } from "../../servers/workspaceTabs.shared.ts";
import { stepHistory } from "../../serverView/input/historyCommands.ts";
import { buildNewWorkspaceTabAction } from "../../serverView/input/shortcuts.ts";
import { requestWorkspaceTabClose, requestWorkspaceTabsClose } from "../../serverView/routing/closeTabs.ts";
import { routeInternalWorkspaceUrl } from "../../serverView/routing/workspaceRouting.ts";
import {
  getWorkspaceReference,
  resolveServerReferenceToActualUrl,
} from "../../serverView/serverReferences.ts";
import { reloadServerWebContentsViewById } from "../../serverView/views/loading/reload.ts";
import { getServerTabContents, getServerWebContents } from "../../serverView/views/registry.ts";
import { CLEAR_CACHE_TRIGGERED } from "../../store/actions.shared.ts";
import { dispatch, getState } from "../../store/store.shared.ts";
import { confirmWorkspaceDocumentDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { leaveDocument } from "../../workspaceContents/pageConsent.ts";
import {
  getWebContentsByServerReference,
  getWebContentsByServerUrl,
} from "../../workspaceContents/workspaceContents.ts";
import { findPopup, getRootWindowForMenuAction, getUsableRootWindow, isMac, logger } from "./menuItems.ts";

/**
 * Undefined without a selection, and also when the reference matches no server in the list.
 */
export function getSelectedServer(): Server | undefined {
  const reference = getWorkspaceReference();
  return reference ? findServerByReference(getState().servers, reference) : undefined;
}

export function getActiveTabContents(server: Server): WebContents | undefined {
  return getServerTabContents({ serverId: getServerId(server), tabId: getActiveTabId(server.tabs) });
}

/** Returns the hosted page that menu commands act on: the selected workspace's active tab, if it is live. */
export function getSelectedWorkspacePage(): WebContents | undefined {
  const reference = getWorkspaceReference();
  if (!reference) return undefined;
  const server = getSelectedServer();
  // The active tab comes first. The lookup by reference steps in if the server is not in the list
  // or its active tab has no contents.
  const page = (server && getActiveTabContents(server)) ?? getWebContentsByServerReference(reference);
  // Don't look up by URL when given an id: that could find another account's page.
  return page ?? (!server || server.url === reference ? getWebContentsByServerUrl(reference) : undefined);
}

export async function reloadActivePage(window: BrowserWindow): Promise<void> {
  const page = getSelectedWorkspacePage();
  if (!page || !(await confirmWorkspaceDocumentDisruption("reload", page, window))) return;
  // The page can be destroyed while the question is open. A true result means that the reload by
  // id has dealt with it, so the plain reload below is only the fallback.
  if (page.isDestroyed() || reloadServerWebContentsViewById({ webContentsId: page.id })) return;
  leaveDocument(page, "reload", () => page.reload());
}

export function offerForceReload(): void {
  const page = getSelectedWorkspacePage();
  // Reloads nothing itself: it only announces the page's id to the store.
  if (page) dispatch({ type: CLEAR_CACHE_TRIGGERED, payload: page.id });
}

/** Also leaves a page that has failed to load, which an error screen has replaced. */
export function stepActiveHistory(window: BrowserWindow, direction: "Back" | "Forward"): Promise<void> {
  // Passes the lookup function, not a page, so `stepHistory` resolves the page itself.
  return stepHistory(window, direction, getSelectedWorkspacePage);
}

export function openNewTab(): void {
  const server = getSelectedServer();
  if (server) dispatch(buildNewWorkspaceTabAction(server));
}

export async function closeAllTabs(window: BrowserWindow): Promise<void> {
  const reference = getWorkspaceReference();
  if (reference) await requestWorkspaceTabsClose(reference, undefined, window);
}

/** Closes the active tab. If the home tab is active, closes the window, but outside macOS not for Ctrl+W. */
export async function closeTabOrWindow(
  focusedWindow: Electron.BaseWindow | undefined,
  { triggeredByAccelerator, ctrlKey }: KeyboardEvent,
): Promise<void> {
  // The macOS menu bar serves every window of the app, so the command may be meant for another one.
  if (isMac() && focusedWindow !== getUsableRootWindow()) {
    // Closes a focused popup. With any other window in focus, or none, the command ends here and
    // the workspace's tabs stay as they are.
    findPopup(focusedWindow)?.close();
    return;
  }
  const window = getRootWindowForMenuAction();
  if (!window) return;
  const reference = getWorkspaceReference();
  // A true result ends the command with the window left open. Otherwise, on Windows, Ctrl+W sets
  // both event flags and the window stays, while a mouse click leaves `triggeredByAccelerator`
  // false and closes it.
  if (reference && (await requestWorkspaceTabClose(reference, undefined, window))) return;
  // Electron also sets `triggeredByAccelerator` when Enter picks the item in the open menu.
  if (isMac() || !triggeredByAccelerator || !ctrlKey) getUsableRootWindow()?.close();
}

export function openActiveWorkspaceSettings(window: BrowserWindow): void {
  const reference = getWorkspaceReference();
  const workspaceUrl = resolveServerReferenceToActualUrl(reference);
  if (!workspaceUrl) return;
  // The leading slash replaces the whole path: a workspace at the path `/team/home` gives
  // `/settings`, not `/team/settings`.
  const isOpened = routeInternalWorkspaceUrl(window, new URL("/settings", workspaceUrl).href, {
    fallbackServerUrl: workspaceUrl,
    preferredServerReference: reference,
    reason: "menu-settings",
  });
  if (!isOpened) logger.warn("Could not open the workspace settings");
}

export function openAllDevTools(): void {
  // These are only the windows' own pages. Workspace tabs have separate web contents, so they are
  // collected from the server list below.
  const windowPages = BrowserWindow.getAllWindows().map(({ webContents }) => webContents);
  const hostedPages = getState().servers.flatMap((server) => {
    const serverId = getServerId(server);
    const tabPages = (server.tabs ?? []).map(({ id }) => getServerTabContents({ serverId, tabId: id }));
    return [getServerWebContents(serverId), ...tabPages];
  });
  // The set keeps a page found by more than one lookup from being handled twice. Tabs without live
  // contents are undefined here and are skipped.
  for (const page of new Set([...windowPages, ...hostedPages])) {
    if (page && !page.isDestroyed()) page.openDevTools({ mode: "detach" });
  }
}
