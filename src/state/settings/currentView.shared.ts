import { atom } from "jotai/vanilla";
import { memoizeByObject } from "../../lang/memoize.shared.ts";
import { combineUndos } from "../../lang/undo.shared.ts";
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import {
  getServerId,
  normalizeServerReference,
  resolveSelectedServer,
} from "../../servers/serverIdentity.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { isSameWorkspaceServer } from "../../store/servers/serversReducer.shared.ts";
import { desktopStore, listen, rootStateAtom, watch } from "../../store/store.shared.ts";
import { createPersistedAtom } from "./persistedAtom.shared.ts";

const logger = createLogger("state/currentView");

/** The root window's content: the sign-in and add-workspace view, or a workspace by server id or URL. */
export type CurrentView = "add-new-server" | { readonly url: string };

type Servers = readonly Server[];

const MAX_CURRENT_VIEW_URL_LENGTH = 8192;

const currentView = createPersistedAtom<CurrentView>("currentView", "add-new-server", (value) => {
  if (value === "add-new-server") return value;
  const url = isRecord(value) ? value.url : undefined;
  return isBoundedString(url, MAX_CURRENT_VIEW_URL_LENGTH, false) ? { url } : undefined;
});
export const currentViewAtom = currentView.atom;

/** The workspace that the window shows. */
export const currentServerAtom = atom((get) => {
  const view = get(currentViewAtom);
  return view === "add-new-server"
    ? undefined
    : resolveSelectedServer(get(rootStateAtom).servers, view.url)?.server;
});

/** The workspace that the user selected last, or "". The fallback when the current workspace is missing. */
export const { atom: lastSelectedServerUrlAtom, set: setLastSelectedServerUrl } = createPersistedAtom<string>(
  "lastSelectedServerUrl",
  "",
  (value) => (isBoundedString(value, MAX_CURRENT_VIEW_URL_LENGTH) ? value : undefined),
);

export function selectLastServer(reference: string): void {
  setLastSelectedServerUrl(normalizeServerReference(reference));
}

export function setCurrentViewState(view: CurrentView, set = currentView.set): void {
  const current = desktopStore.get(currentViewAtom);
  const isSame =
    typeof view === "string" || typeof current === "string"
      ? view === current
      : referencesMatch(view.url, current.url);
  if (!isSame) set(view);
}

/** Two different invalid references do not match, although both normalize to "". */
export function referencesMatch(left: string, right: string): boolean {
  if (!left || !right) return false;
  if (left === right) return true;
  const normalized = normalizeServerReference(left);
  return normalized !== "" && normalized === normalizeServerReference(right);
}

/** Memoized because this runs for the whole list whenever any one server changes. */
const normalizedReferencesOf = memoizeByObject((server: Server) =>
  [getServerId(server), server.url, server.displayUrl].flatMap((reference) =>
    reference ? [reference, normalizeServerReference(reference)] : [],
  ),
);

export function findMatchingServer(servers: Servers | undefined, reference: string): Server | undefined {
  const wanted = [reference, normalizeServerReference(reference)].filter(Boolean);
  return servers?.find((server) => {
    const references = normalizedReferencesOf(server);
    return wanted.some((candidate) => references.includes(candidate));
  });
}

function toView(reference: string): CurrentView | undefined {
  const url = normalizeServerReference(reference);
  return url ? { url } : undefined;
}

function getFallbackWorkspaceView(servers: Servers, lastSelectedServerUrl: string): CurrentView {
  const server = findMatchingServer(servers, lastSelectedServerUrl) ?? servers[0];
  return (server && toView(getServerId(server))) ?? "add-new-server";
}

/**
 * If the current workspace was removed, returns the next remaining one in side bar order, or else the
 * previous one. If it only got another address, and so another id, returns the workspace itself.
 */
function findReplacement(previousServers: Servers | undefined, servers: Servers): Server | undefined {
  const view = desktopStore.get(currentViewAtom);
  if (view === "add-new-server" || findMatchingServer(servers, view.url)) return undefined;
  const removed = findMatchingServer(previousServers, view.url);
  if (!previousServers || !removed) return undefined;
  const moved = servers.find((server) => isSameWorkspaceServer(server, removed));
  if (moved) return moved;

  const remainingIds = new Set(servers.map(getServerId));
  const isRemaining = (server: Server) => remainingIds.has(getServerId(server));
  const position = previousServers.indexOf(removed);
  return (
    previousServers.slice(position + 1).find(isRemaining) ??
    previousServers.slice(0, position).findLast(isRemaining)
  );
}

function findNextView({ type, payload }: actions.DesktopAction): CurrentView | undefined {
  switch (type) {
    case actions.SIDE_BAR_SERVER_SELECTED:
    case actions.MENU_BAR_SELECT_SERVER_CLICKED:
      return toView(payload);
    case actions.WORKSPACE_VIEW_FOCUS_REQUESTED:
      return toView(payload.url);
    case actions.SERVERS_LOADED:
      return payload.selected ? toView(payload.selected) : "add-new-server";
    case actions.MENU_BAR_ADD_NEW_SERVER_CLICKED:
    case actions.SIDE_BAR_ADD_NEW_SERVER_CLICKED:
    case actions.PALVIX_LOGOUT_ALL:
      return "add-new-server";
    default:
      return undefined;
  }
}

/** Switches to the view that the action asks for, if any. */
export function switchViewFor(action: actions.DesktopAction, set = currentView.set): void {
  const view = findNextView(action);
  if (view) setCurrentViewState(view, set);
}

export const currentViewActions = {
  selectServer(reference: string): void {
    setCurrentViewState({ url: normalizeServerReference(reference) });
  },

  /** Applies `incomingView` (default: the current view), or a fallback if its workspace does not exist. */
  applySettings(
    incomingView: CurrentView | undefined,
    servers: Servers,
    lastSelectedServerUrl: string,
  ): void {
    const view = incomingView ?? desktopStore.get(currentViewAtom);
    if (view === "add-new-server") setCurrentViewState(view);
    else if (findMatchingServer(servers, view.url)) currentViewActions.selectServer(view.url);
    else setCurrentViewState(getFallbackWorkspaceView(servers, lastSelectedServerUrl));
  },
};

function followServers(servers: Servers, previousServers: Servers | undefined): void {
  if (servers.length === 0) {
    setCurrentViewState("add-new-server");
    return;
  }
  const replacement = findReplacement(previousServers, servers);
  if (replacement) selectLastServer(getServerId(replacement));
  currentViewActions.applySettings(undefined, servers, desktopStore.get(lastSelectedServerUrlAtom));
}

/**
 * Keeps the current view in sync with user selections and the workspace list. Returns an uninstall function.
 */
export function installCurrentViewWiring(): () => void {
  return combineUndos(
    listen(actions.SIDE_BAR_SERVER_SELECTED, ({ payload }) => selectLastServer(payload)),
    listen(actions.MENU_BAR_SELECT_SERVER_CLICKED, ({ payload }) => selectLastServer(payload)),
    listen(actions.WORKSPACE_VIEW_FOCUS_REQUESTED, ({ payload }) => selectLastServer(payload.url)),
    listen(
      () => true,
      (action) => switchViewFor(action),
    ),
    watch(
      (state) => state.servers,
      (servers, previousServers) => {
        try {
          followServers(servers, previousServers);
        } catch (error) {
          // Rethrowing would stop the action from reaching its `listen` subscribers.
          logger.error("The current view could not follow the workspaces:", error);
        }
      },
    ),
  );
}
