import { type BrowserWindow, clipboard, type WebContents } from "electron";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { revealWindow } from "../rootWindow/visibility.ts";
import type { Server } from "../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../servers/serverIdentity.shared.ts";
import { toShareableWorkspaceUrl } from "../servers/urlPersistence.shared.ts";
import { getActiveTabId } from "../servers/workspaceTabs.shared.ts";
import { getServerTabContents } from "../serverView/views/registry.ts";
import { reloadServerWebContentsViewById } from "../serverView/views/reload.ts";
import { unmountAllForServer } from "../serverView/views/unmount.ts";
import {
  SIDE_BAR_REMOVE_SERVER_CLICKED,
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
  SIDE_BAR_SERVER_SELECTED,
} from "../store/actions.shared.ts";
import { dispatch, getState, listen } from "../store/store.shared.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import { captureShownDocument } from "../workspaceContents/documentLifetimes.ts";
import {
  getActiveWorkspaceTabContents,
  getAllWebContents,
  getServerReferenceByWebContentsId,
  getWebContentsByServerReference,
} from "../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView/workspaceActions");

/** Handles the side bar menu's actions: reload, copy URL and remove. */
export function registerWorkspaceActionListeners(window: BrowserWindow): Undo {
  return combineUndos(
    listen(SIDE_BAR_SERVER_RELOAD, ({ payload }) => {
      const server = findServer(payload);
      if (!server) return;
      reloadWorkspace(server, window).catch((error) =>
        logger.error("Failed to reload guestWebContents:", error),
      );
    }),
    listen(SIDE_BAR_SERVER_COPY_URL, ({ payload }) => {
      const server = findServer(payload);
      if (!server) return;
      copyWorkspaceUrl(server).catch((error) => logger.warn("Failed to copy workspace URL:", error));
    }),
    listen(SIDE_BAR_SERVER_REMOVE, ({ payload }) => {
      const server = findServer(payload);
      if (!server) return;
      removeWorkspace(getServerId(server), window).catch((error) =>
        logger.warn("Failed to remove workspace:", error),
      );
    }),
    listen(SIDE_BAR_REMOVE_SERVER_CLICKED, ({ payload }) => {
      const server = findServer(payload);
      unmountAllForServer(server ? getServerId(server) : payload);
    }),
  );
}

const findServer = (reference: string) => findServerByReference(getState().servers, reference);

function getShownContents(serverId: string): WebContents | undefined {
  const shown = getActiveWorkspaceTabContents();
  return shown && getServerReferenceByWebContentsId(shown.id) === serverId ? shown : undefined;
}

async function reloadWorkspace(server: Server, window: BrowserWindow): Promise<void> {
  const serverId = getServerId(server);
  const contents = getShownContents(serverId) ?? getWebContentsByServerReference(serverId);
  // Nothing is mounted. Selecting the workspace mounts and loads it.
  if (!contents) selectWorkspaceInRail(serverId, window);
  else if (await confirmWorkspaceDocumentDisruption("reload", contents, window)) {
    reloadServerWebContentsViewById({ webContentsId: contents.id });
  }
}

function selectWorkspaceInRail(serverId: string, window: BrowserWindow): void {
  revealWindow(window);
  dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverId });
}

async function copyWorkspaceUrl(server: Server): Promise<void> {
  const serverId = getServerId(server);
  const contents =
    getShownContents(serverId) ??
    getServerTabContents({ serverId, tabId: getActiveTabId(server.tabs) }) ??
    getWebContentsByServerReference(serverId);
  const url = contents ? contents.getURL() : getUnmountedWorkspaceUrl(server);
  await clipboard.writeText(toShareableWorkspaceUrl(url) || toShareableWorkspaceUrl(server.url));
}

function getUnmountedWorkspaceUrl({ tabs, lastPath, url }: Server): string {
  const tab = tabs?.find(({ active }) => active);
  if (tab) return tab.currentUrl ?? tab.url;
  return (lastPath && tryParseUrl(lastPath, url)?.href) || url;
}

const pendingWorkspaceRemovals = new Set<string>();

async function removeWorkspace(serverId: string, window: BrowserWindow): Promise<void> {
  if (isTerminalActionActive() || pendingWorkspaceRemovals.has(serverId)) return;
  pendingWorkspaceRemovals.add(serverId);
  try {
    if (await confirmClosingAllPages(serverId, window)) {
      dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: serverId });
    }
  } finally {
    pendingWorkspaceRemovals.delete(serverId);
  }
}

/** Confirms closing each page. Returns false if a page was added, closed or navigated in the meantime. */
async function confirmClosingAllPages(serverId: string, window: BrowserWindow): Promise<boolean> {
  const pages = getLivePages(serverId);
  const checks = pages.map(captureShownDocument);
  for (const page of pages) {
    if (!(await confirmWorkspaceDocumentDisruption("close-tab", page, window))) return false;
  }
  const pagesNow = getLivePages(serverId);
  return (
    !isTerminalActionActive() &&
    pagesNow.length === pages.length &&
    pages.every((page) => pagesNow.includes(page)) &&
    checks.every((isUnchanged) => isUnchanged())
  );
}

function getLivePages(serverId: string): WebContents[] {
  return getAllWebContents().filter(
    (page) => !page.isDestroyed() && getServerReferenceByWebContentsId(page.id) === serverId,
  );
}
