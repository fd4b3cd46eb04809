/*
 * Turns key presses in the window's own page and in workspace views into actions on tabs and
 * workspaces. A press is read into a shortcut and aimed at the view it came from, or at the shown
 * one if it came from the window's page. It is then carried out through the store or through the
 * view functions. The boolean that comes back decides whether the key is swallowed or goes on to
 * the page.
 */
import type { BrowserWindow, Input, WebContents } from "electron";
import { createRandomId } from "../lang/randomId.shared.ts";
import { HOME_TAB_ID, type Server, type ServerTab } from "../servers/server.shared.ts";
import { findServerById, getServerId } from "../servers/serverIdentity.shared.ts";
import { getActiveTabId, isWorkspaceTab } from "../servers/workspaceTabs.shared.ts";
import { currentServerAtom } from "../state/currentView.shared.ts";
import {
  MENU_BAR_SELECT_SERVER_CLICKED,
  SERVER_TAB_ACTIVATED,
  SERVER_TAB_ACTIVATED_BY_INDEX,
  SERVER_TAB_ADDED,
} from "../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../store/store.shared.ts";
import { isModalOverlayBlockingInput } from "../ui/overlay/overlayView.ts";
import { readShortcut, type Shortcut, type TabDirection } from "./shortcutKeys.ts";
import type { ViewIdentity } from "./viewKey.shared.ts";
import { requestReload, requestWorkspaceTabClose } from "./workspaceTabs.ts";
import { getServerTabContents, onWorkspaceViewAdded } from "./workspaceViews.ts";
import { getWorkspaceZoomLevel, setWorkspaceZoomLevel } from "./zoom.ts";

/** Workspaces and tabs are switched by keys wherever in the window the focus is. Returns the undo. */
export function installTabShortcuts(window: BrowserWindow): () => void {
  // For the window's own page `view` stays undefined, and the target is looked up at each press
  // instead of being fixed here.
  const listenTo = (contents: WebContents, view?: ViewIdentity) => {
    contents.on("before-input-event", (event, input) => {
      // Under a blocking modal overlay the press is left untouched, so the overlay can use the key
      // itself.
      if (!isModalOverlayBlockingInput()) handleTabShortcutInput(event, input, view);
    });
  };
  listenTo(window.webContents);
  return onWorkspaceViewAdded(listenTo);
}

/** Held down, these keys would go on to the next page. */
const ACTS_ONCE: readonly Shortcut["action"][] = ["reload", "closeTab", "newTab"];

/** Without a view, the key was pressed in the window's own page. */
export function handleTabShortcutInput(event: Electron.Event, input: Input, view?: ViewIdentity): void {
  const shortcut = readShortcut(input);
  if (!shortcut) return;
  // A repeat of these keys is swallowed without being carried out: holding the close key closes
  // one tab, not the next ones too. Zooming and cycling do repeat.
  const isSpent = input.isAutoRepeat && ACTS_ONCE.includes(shortcut.action);
  if (isSpent || carryOut(shortcut, view ?? getShownView())) event.preventDefault();
}

function getShownView(): ViewIdentity | undefined {
  const server = desktopStore.get(currentServerAtom);
  return server && { serverId: getServerId(server), tabId: getActiveTabId(server.tabs) };
}

/** False leaves the key to the page, and after it to the menu. */
function carryOut(shortcut: Shortcut, view: ViewIdentity | undefined): boolean {
  // Looked up at each press, as the view may name a server that has since left the state. The tab
  // actions then return false.
  const server = view && findServerById(getState().servers, view.serverId);
  switch (shortcut.action) {
    case "reload":
      // The key is swallowed even without a view to reload, so it never reaches the page or the
      // menu.
      if (view) requestReload(view, shortcut.ignoreCache);
      return true;
    case "zoom":
      return view !== undefined && zoom(view, shortcut.change);
    case "showWorkspace":
      return showWorkspace(shortcut.number);
    case "closeTab":
      return closeActiveTab(server);
    case "newTab":
      return server !== undefined && openTab(server);
    case "showTab":
      return server !== undefined && showTab(server, shortcut.number);
    case "cycleTabs":
      return server !== undefined && cycleTabs(server, shortcut.direction);
  }
}

function zoom(view: ViewIdentity, change: "in" | "out" | "reset"): boolean {
  const contents = getServerTabContents(view);
  if (!contents) return false;
  const level = getWorkspaceZoomLevel(contents);
  // From level 2 the choices are 3, 1 and 0, and `change` picks one of them.
  setWorkspaceZoomLevel(contents, { in: level + 1, out: level - 1, reset: 0 }[change]);
  return true;
}

function showWorkspace(number: number): boolean {
  // Numbers count from 1. With three servers, 4 reads `servers[3]`, which is undefined, and the
  // key goes on to the page.
  const server = getState().servers[number - 1];
  if (!server) return false;
  dispatch({ type: MENU_BAR_SELECT_SERVER_CLICKED, payload: getServerId(server) });
  return true;
}

function closeActiveTab(server: Server | undefined): boolean {
  const tabId = getActiveTabId(server?.tabs);
  // On macOS the key goes on to the menu, which closes the window.
  if (!server || tabId === HOME_TAB_ID) return process.platform !== "darwin";
  return requestWorkspaceTabClose({ serverId: getServerId(server), tabId });
}

function openTab(server: Server): boolean {
  // The action's `serverUrl` carries the server's id, while `tabUrl` is its address. A fresh id
  // keeps two tabs opened at the same address apart.
  const payload = { serverUrl: getServerId(server), tabUrl: server.url, tabId: createRandomId() };
  dispatch({ type: SERVER_TAB_ADDED, payload });
  return true;
}

/** 1 is the home tab, 9 the last one however many there are. */
function showTab(server: Server, number: number): boolean {
  const count = server.tabs?.length ?? 0;
  // The index counts `server.tabs`, where the home tab is -1. With three tabs, 2 gives 0, 4 gives
  // 2, 9 also gives 2, and 5 gives 3, which is refused below. With no tabs, 9 gives -1, the home
  // tab.
  const index = number === 9 ? count - 1 : number - 2;
  if (index >= count) return false;
  dispatch({ type: SERVER_TAB_ACTIVATED_BY_INDEX, payload: { serverUrl: getServerId(server), index } });
  return true;
}

function cycleTabs(server: Server, direction: TabDirection): boolean {
  const tabId = getRelativeTabTargetId(server.tabs ?? [], direction);
  if (!tabId) return false;
  dispatch({ type: SERVER_TAB_ACTIVATED, payload: { serverUrl: getServerId(server), tabId } });
  return true;
}

/** Goes round through the home tab; null when there is no other. */
export function getRelativeTabTargetId(tabs: readonly ServerTab[], direction: TabDirection): string | null {
  const ids = [HOME_TAB_ID, ...tabs.filter(isWorkspaceTab).map(({ id }) => id)];
  if (ids.length === 1) return null;
  // The sum may fall one outside the list at either end. With home, a and b, next from b gives 3,
  // and 3 % 3 is 0, home. Previous from home gives -1, which `at` reads from the end as b.
  const index = ids.indexOf(getActiveTabId(tabs)) + (direction === "next" ? 1 : -1);
  return ids.at(index % ids.length)!;
}
