/*
 * Turns side bar actions into work on a workspace's pages. An action's payload is resolved to a
 * server record, the handler picks a page (the shown one, the active tab's or the home page), and
 * anything that could disrupt a page goes through the disruption guard first. Where no page
 * exists, the handler may select the workspace so that one gets mounted. Removal has two stages:
 * the menu action asks the user, then dispatches a second action, and the listener for that one
 * unmounts the views.
 */
import { type BrowserWindow, clipboard, type WebContents } from "electron";
import { sleep } from "../lang/time.shared.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { revealWindow } from "../rootWindow/visibility.ts";
import type { Server } from "../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../servers/serverIdentity.shared.ts";
import { toShareableWorkspaceUrl } from "../servers/urlPersistence.shared.ts";
import { getActiveTabId } from "../servers/workspaceTabs.shared.ts";
import {
  reloadFailedWorkspace,
  reloadServerWebContentsViewById,
} from "../serverView/views/loading/reload.ts";
import { getServerTabContents } from "../serverView/views/registry.ts";
import { unmountAllForServer } from "../serverView/views/unmount.ts";
import { isDeveloperModeEnabledAtom } from "../state/settings/settings.shared.ts";
import {
  CLEAR_CACHE_TRIGGERED,
  LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED,
  SIDE_BAR_REMOVE_SERVER_CLICKED,
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_FORCE_RELOAD,
  SIDE_BAR_SERVER_OPEN_DEV_TOOLS,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
  SIDE_BAR_SERVER_SELECTED,
} from "../store/actions.shared.ts";
import { desktopStore, dispatch, getState, listen } from "../store/store.shared.ts";
import {
  confirmDisruptionOfPages,
  confirmWorkspaceDocumentDisruption,
} from "../workspaceContents/disruptionGuard.ts";
import {
  getActiveWorkspaceTabContents,
  getServerReferenceByWebContentsId,
  getWebContentsByServerReference,
  listWebContentsByServerReference,
} from "../workspaceContents/workspaceContents.ts";

const logger = createLogger("serverView/workspaceActions");

const PAGE_WAIT_INTERVAL_MS = 25;
/**
 * 80 tries of 25 ms make a wait of about two seconds.
 */
const PAGE_WAIT_TRIES = 80;

/** Carries out the side bar's workspace menu and the load error screen's reload button. */
export function registerWorkspaceActionListeners(window: BrowserWindow): Undo {
  // Wraps a handler so that a reference without a matching server is ignored and a rejected
  // promise ends in the log instead of as an unhandled rejection.
  const onAction = (type: string, level: "warn" | "error", failure: string, act: WorkspaceAction) =>
    listen(type, ({ payload }) => {
      // Looked up when the action arrives, so the handler gets the record as it is at that moment.
      // It keeps this snapshot across its awaits.
      const server = findServer(payload);
      if (server) act(server, window).catch((error) => logger[level](failure, error));
    });
  return combineUndos(
    listen(LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED, ({ payload }) => reloadFailedWorkspace(payload.url)),
    onAction(SIDE_BAR_SERVER_RELOAD, "error", "Failed to reload guestWebContents:", reloadWorkspace),
    onAction(SIDE_BAR_SERVER_COPY_URL, "warn", "Failed to copy workspace URL:", copyWorkspaceUrl),
    onAction(SIDE_BAR_SERVER_OPEN_DEV_TOOLS, "warn", "Failed to open workspace DevTools:", openDevTools),
    onAction(SIDE_BAR_SERVER_FORCE_RELOAD, "warn", "Failed to force reload workspace:", offerForceReload),
    onAction(SIDE_BAR_SERVER_REMOVE, "warn", "Failed to remove workspace:", removeWorkspace),
    // The payload is a server id. The store no longer has its record, and would find another account's instead.
    listen(SIDE_BAR_REMOVE_SERVER_CLICKED, ({ payload }) => unmountAllForServer(payload)),
  );
}

type WorkspaceAction = (server: Server, window: BrowserWindow) => Promise<void>;

const findServer = (reference: string) => findServerByReference(getState().servers, reference);

/**
 * Returns the page in front only if it belongs to this server. The comparison uses server ids, so
 * a page of another account with the same workspace URL does not count.
 */
function getShownContents(server: Server): WebContents | undefined {
  const shown = getActiveWorkspaceTabContents();
  return shown && getServerReferenceByWebContentsId(shown.id) === getServerId(server) ? shown : undefined;
}

/** Returns the workspace's home page, falling back to any of its live pages. */
function getContentsForServer(server: Server): WebContents | undefined {
  return getWebContentsByServerReference(getServerId(server));
}

/**
 * Tries the page in front, then the page of the tab marked active in the record, then the home
 * page. The second step matters when another workspace is in front.
 */
function getActiveTabContentsForServer(server: Server): WebContents | undefined {
  return (
    getShownContents(server) ??
    getServerTabContents({ serverId: getServerId(server), tabId: getActiveTabId(server.tabs) }) ??
    getContentsForServer(server)
  );
}

/** Selecting a workspace makes the root page mount and load it. */
function selectWorkspaceInRail(server: Server, window: BrowserWindow): void {
  revealWindow(window);
  dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: getServerId(server) });
}

/** If the workspace has no page yet, selects it and waits a moment for its view to be mounted. */
async function findOrMountContents(
  server: Server,
  window: BrowserWindow,
  find: (server: Server) => WebContents | undefined,
): Promise<WebContents | undefined> {
  let contents = find(server);
  if (!contents) selectWorkspaceInRail(server, window);
  // Looks again after each sleep and stops at the first hit. If a page existed from the start, the
  // loop does not run. After the last try the result is undefined, and callers then do nothing.
  for (let tries = 0; !contents && tries < PAGE_WAIT_TRIES; tries += 1) {
    await sleep(PAGE_WAIT_INTERVAL_MS);
    contents = find(server);
  }
  return contents;
}

async function reloadWorkspace(server: Server, window: BrowserWindow): Promise<void> {
  // Leaves out the active tab's page: if this workspace is not in front, its home page is reloaded
  // instead.
  const contents = getShownContents(server) ?? getContentsForServer(server);
  // Selecting the workspace already loads it, so there is nothing to confirm or reload.
  if (!contents) selectWorkspaceInRail(server, window);
  else if (await confirmWorkspaceDocumentDisruption("reload", contents, window)) {
    reloadServerWebContentsViewById({ webContentsId: contents.id });
  }
}

async function openDevTools(server: Server, window: BrowserWindow): Promise<void> {
  // Checked before looking for a page, because the search may reveal the window and switch
  // workspaces.
  if (!desktopStore.get(isDeveloperModeEnabledAtom)) return;
  (await findOrMountContents(server, window, getContentsForServer))?.openDevTools({ mode: "detach" });
}

/** Only opens the dialog. Its buttons clear the cache and reload. */
async function offerForceReload(server: Server, window: BrowserWindow): Promise<void> {
  const contents = await findOrMountContents(server, window, getActiveTabContentsForServer);
  if (contents) dispatch({ type: CLEAR_CACHE_TRIGGERED, payload: contents.id });
}

async function copyWorkspaceUrl(server: Server): Promise<void> {
  // Needs `||`, since `getURL()` returns an empty string for a page that has not committed a load,
  // and `??` would keep that.
  const url = getActiveTabContentsForServer(server)?.getURL() || getStoredWorkspaceUrl(server);
  // If the page's URL has no shareable form, the workspace's own URL is copied.
  await clipboard.writeText(toShareableWorkspaceUrl(url) || toShareableWorkspaceUrl(server.url));
}

/** For a workspace without a page, or whose first page is still loading. */
function getStoredWorkspaceUrl({ tabs, lastPath, url }: Server): string {
  const tab = tabs?.find(({ active }) => active);
  if (tab) return tab.currentUrl ?? tab.url;
  return (lastPath && tryParseUrl(lastPath, url)?.href) || url;
}

/**
 * Server ids whose removal is still being confirmed. It keeps a repeated click from opening a
 * second set of prompts.
 */
const pendingWorkspaceRemovals = new Set<string>();

async function removeWorkspace(server: Server, window: BrowserWindow): Promise<void> {
  const serverId = getServerId(server);
  // This check and the `add` below run before the first await, so two actions in a row can't both
  // get past it.
  if (isTerminalActionActive() || pendingWorkspaceRemovals.has(serverId)) return;
  pendingWorkspaceRemovals.add(serverId);
  try {
    // Passed as a function so that the pages can be listed afresh after the prompts, not just
    // before them.
    const listPages = () => listWebContentsByServerReference(serverId);
    const isUnchanged = await confirmDisruptionOfPages("close-tab", listPages, window);
    // There is no function to call if the user declined. Otherwise it is called right before the
    // dispatch, with no await between, so a page that opened, closed or navigated during the
    // prompts cancels the removal.
    if (isUnchanged?.()) {
      dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: serverId });
    }
  } finally {
    // Runs after a refusal or an error too. Otherwise the workspace could not be removed until the
    // next start.
    pendingWorkspaceRemovals.delete(serverId);
  }
}
