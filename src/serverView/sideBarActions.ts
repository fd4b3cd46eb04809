/*
 * Listens for the side bar menu's reload, copy and remove actions, and turns the server reference
 * in each into a view to act on. Reloading and copying concern the server's active tab, removing
 * concerns all its views.
 */
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { findServerByReference, getServerId } from "../servers/serverIdentity.shared.ts";
import { getActiveTabId } from "../servers/workspaceTabs.shared.ts";
import {
  SIDE_BAR_REMOVE_SERVER_CLICKED,
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
} from "../store/actions.shared.ts";
import { dispatch, getState, listen } from "../store/store.shared.ts";
import type { ViewIdentity } from "./viewKey.shared.ts";
import { copyTabUrl, requestReload } from "./workspaceTabs.ts";
import { unmountAllForServer } from "./workspaceViews.ts";

function getActiveView(reference: string): ViewIdentity {
  const server = findServerByReference(getState().servers, reference);
  // An unknown reference is used as the id itself, with the home tab, so callers get a view to
  // name in every case.
  return server
    ? { serverId: getServerId(server), tabId: getActiveTabId(server.tabs) }
    : { serverId: reference, tabId: HOME_TAB_ID };
}

/** Carries out what the side bar's menu asks for. Returns the undo. */
export function carryOutSideBarActions(): () => void {
  const undos = [
    listen(SIDE_BAR_SERVER_RELOAD, ({ payload }) => requestReload(getActiveView(payload))),
    listen(SIDE_BAR_SERVER_COPY_URL, ({ payload }) => void copyTabUrl(getActiveView(payload))),
    listen(SIDE_BAR_SERVER_REMOVE, ({ payload }) => {
      // The id is resolved before the dispatch, since the server may no longer be found in the
      // state afterwards.
      const { serverId } = getActiveView(payload);
      dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: serverId });
      unmountAllForServer(serverId);
    }),
  ];
  return () => {
    for (const undo of undos) undo();
  };
}
