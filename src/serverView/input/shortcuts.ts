/*
 * Turns a key press into a reload, a zoom step or a change of tab or workspace, and consumes the
 * key if it was acted on. `readShortcut` names the action, then `runShortcut` finds the page and
 * workspace that it applies to and hands over to a helper. The helper's boolean travels back to
 * the event, where false leaves the key to the page and the menu. That answer must be ready
 * synchronously, so work that waits for a confirmation is only started here.
 */
import { BrowserWindow, type Input, type WebContents, webContents } from "electron";
import { createRandomId } from "../../lang/randomId.shared.ts";
import { HOME_TAB_ID, type Server, type ServerTab } from "../../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../../servers/serverIdentity.shared.ts";
import { getActiveTabId, hasActiveWorkspaceTab, isWorkspaceTab } from "../../servers/workspaceTabs.shared.ts";
import {
  MENU_BAR_SELECT_SERVER_CLICKED,
  SERVER_TAB_ACTIVATED,
  SERVER_TAB_ACTIVATED_BY_INDEX,
  SERVER_TAB_ADDED,
} from "../../store/actions.shared.ts";
import { dispatch, getState } from "../../store/store.shared.ts";
import { confirmWorkspaceDocumentDisruption } from "../../workspaceContents/disruptionGuard.ts";
import {
  getServerReferenceByWebContentsId,
  isServerTabContents,
} from "../../workspaceContents/workspaceContents.ts";
import { requestWorkspaceTabClose } from "../routing/closeTabs.ts";
import { getWorkspaceReference } from "../serverReferences.ts";
import { reloadView } from "../viewRequestHandlers.ts";
import { reloadServerWebContentsViewById } from "../views/loading/reload.ts";
import { readShortcut, type Shortcut, type TabDirection } from "./shortcutKeys.ts";
import { zoomPage } from "./zoom.ts";

/** Auto-repeat is ignored for these, or holding the key would reload, close or open tab after tab. */
const NON_REPEATING_ACTIONS: readonly Shortcut["action"][] = ["reload", "reloadShown", "closeTab", "newTab"];

/** Handles window shortcuts on 'before-input-event'. `contentsId` is omitted for the root page. */
export function handleTabShortcutInput(event: Electron.Event, input: Input, contentsId?: number): void {
  const shortcut = readShortcut(input);
  if (!shortcut) return;
  const isIgnoredRepeat = input.isAutoRepeat && NON_REPEATING_ACTIONS.includes(shortcut.action);
  // An ignored repeat is still consumed, or the page or the menu could act on the held key
  // instead. The short circuit keeps `runShortcut` from running for it.
  if (isIgnoredRepeat || runShortcut(shortcut, contentsId)) event.preventDefault();
}

/** Returns false to let the key through to the page, and then to the menu. */
function runShortcut(shortcut: Shortcut, contentsId: number | undefined): boolean {
  const page = contentsId === undefined ? undefined : webContents.fromId(contentsId);
  const reference = findWorkspaceReference(contentsId);
  const server = reference === undefined ? undefined : findServerByReference(getState().servers, reference);
  switch (shortcut.action) {
    case "reloadShown":
      // The result of `reload` is dropped, because this key is consumed even when there is nothing
      // to reload.
      if (page) reload(page, shortcut.ignoreCache);
      else if (server) reloadActiveTab(server, shortcut.ignoreCache);
      return true;
    case "reload":
      // Unlike "reloadShown", this has no fallback to the active tab, so a press in the root page
      // is passed on.
      return page !== undefined && reload(page, false);
    case "zoom":
      if (!page || !isServerTabContents(page)) return false;
      zoomPage(page, shortcut.change);
      return true;
    case "showWorkspace":
      return showWorkspace(shortcut.number);
    case "closeTab":
      return closeActiveTab(server);
    case "newTab":
      return server !== undefined && openTab(server);
    case "showTab":
      // Passes the reference as well, since the home tab can be activated even if no server
      // matches it.
      return reference !== undefined && showTab(reference, server, shortcut.number);
    case "cycleTabs":
      return server !== undefined && cycleTabs(server, shortcut.direction);
  }
}

/** Returns the page's own workspace, falling back to the selected one. */
function findWorkspaceReference(contentsId: number | undefined): string | undefined {
  // A page's own workspace wins, so a shortcut pressed in it does not act on another workspace
  // that happens to be selected.
  const own = contentsId === undefined ? undefined : getServerReferenceByWebContentsId(contentsId);
  return own ?? getWorkspaceReference();
}

const getParentWindow = () => BrowserWindow.getFocusedWindow() ?? undefined;

function reload(page: WebContents, ignoreCache: boolean): boolean {
  const request = { webContentsId: page.id, ignoreCache };
  // The answer is `true` itself if no question is needed, and otherwise a promise.
  const answer = confirmWorkspaceDocumentDisruption("reload", page, getParentWindow());
  if (answer === true) return reloadServerWebContentsViewById(request);
  void answer.then((isConfirmed) => isConfirmed && reloadServerWebContentsViewById(request));
  // The key is consumed before the user has answered, because `preventDefault` has no effect once
  // the event has been handled.
  return true;
}

/** Finds the page by its tab: while an error screen covers the page, it is not the active contents. */
function reloadActiveTab(server: Server, ignoreCache: boolean): void {
  const tab = { serverId: getServerId(server), tabId: getActiveTabId(server.tabs) };
  void reloadView({ ...tab, ignoreCache }, getParentWindow());
}

function showWorkspace(number: number): boolean {
  // Workspace numbers start at 1, so 1 is `servers[0]`. A number past the end finds nothing and
  // the key is passed on.
  const server = getState().servers[number - 1];
  if (!server) return false;
  dispatch({ type: MENU_BAR_SELECT_SERVER_CLICKED, payload: getServerId(server) });
  return true;
}

/**
 * Elsewhere than on macOS, the key is consumed even if there is no tab to close, so that it does
 * not reach the menu.
 */
function closeActiveTab(server: Server | undefined): boolean {
  // On macOS the key goes on to the menu, which closes the window.
  if (!server || !hasActiveWorkspaceTab(server.tabs ?? [])) return process.platform !== "darwin";
  void requestWorkspaceTabClose(getServerId(server), undefined, getParentWindow());
  return true;
}

/**
 * The random id tells tabs apart that start at the same address, as all tabs built here for one
 * server do.
 */
export function buildNewWorkspaceTabAction(server: Server) {
  const payload = { serverUrl: getServerId(server), tabUrl: server.url, tabId: createRandomId() };
  return { type: SERVER_TAB_ADDED, payload } as const;
}

function openTab(server: Server): boolean {
  dispatch(buildNewWorkspaceTabAction(server));
  return true;
}

/** 1 is the home tab, and 9 is always the last tab. */
function showTab(reference: string, server: Server | undefined, number: number): boolean {
  const count = server?.tabs?.length ?? 0;
  // Index -1 stands for the home tab. Key 1 gives 1 - 2 = -1, and key 9 without tabs gives 0 - 1 =
  // -1. With three tabs, keys 4 and 9 both give 2.
  const index = number === 9 ? count - 1 : number - 2;
  if (index >= count) return false;
  const serverUrl = server ? getServerId(server) : reference;
  dispatch({ type: SERVER_TAB_ACTIVATED_BY_INDEX, payload: { serverUrl, index } });
  return true;
}

function cycleTabs(server: Server, direction: TabDirection): boolean {
  const tabId = getRelativeTabTargetId(server.tabs ?? [], direction);
  if (!tabId) return false;
  dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: getServerId(server), tabId } });
  return true;
}

/** Wraps around, including the home tab. Returns null if there is only the home tab. */
function getRelativeTabTargetId(tabs: readonly ServerTab[], direction: TabDirection): string | null {
  const ids = [HOME_TAB_ID, ...tabs.filter(isWorkspaceTab).map(({ id }) => id)];
  if (ids.length === 1) return null;
  // The home tab is at index 0, so stepping back from it gives -1.
  const index = ids.indexOf(getActiveTabId(tabs)) + (direction === "next" ? 1 : -1);
  // `%` keeps the sign and `at` counts negative indexes from the end, which covers both
  // directions. With home, a and b, next from b is 3 % 3 = 0, home, and previous from home is -1,
  // b. The remainder stays within the list, so the result is never undefined.
  return ids.at(index % ids.length)!;
}
