import { isRecord } from "../../lang/values.shared.ts";
import { currentViewActions } from "../../state/settings/currentView.shared.ts";
import type { ActionOf } from "../../store/actionPayloads.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";

/** Switches the page's view without waiting for the main process, which derives the same view. */
export function applyActionToCurrentView({ type, payload }: actions.DesktopAction): void {
  switch (type) {
    case actions.SIDE_BAR_SERVER_SELECTED:
    case actions.MENU_BAR_SELECT_SERVER_CLICKED:
      if (typeof payload === "string") currentViewActions.selectServer(payload);
      break;
    case actions.WORKSPACE_VIEW_FOCUS_REQUESTED:
      if (isRecord(payload) && typeof payload.url === "string") currentViewActions.selectServer(payload.url);
      break;
    case actions.SERVERS_LOADED:
      if (!isRecord(payload)) break;
      currentViewActions.serversLoaded(typeof payload.selected === "string" ? payload.selected : undefined);
      break;
    case actions.MENU_BAR_ADD_NEW_SERVER_CLICKED:
    case actions.SIDE_BAR_ADD_NEW_SERVER_CLICKED:
    case actions.PALVIX_LOGOUT_ALL:
      currentViewActions.addNewServer();
      break;
  }
}

/** Applies the action to the page's view and store, and forwards it to the main process. */
export function pageDispatch<Type extends string>(action: ActionOf<Type>): void {
  applyActionToCurrentView(action);
  dispatch(action);
}

export function selectWorkspace(serverId: string): void {
  pageDispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: serverId });
}

/** Shows the sign-in screen, or the set-up screen if the active account has no workspace. */
export function showAccountScreen(): void {
  pageDispatch({ type: actions.SIDE_BAR_ADD_NEW_SERVER_CLICKED });
}
