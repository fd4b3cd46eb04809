import { isRecord } from "../../lang/values.shared.ts";
import { normalizeServerReference } from "../../servers/serverIdentity.shared.ts";
import {
  type CurrentView,
  currentViewAtom,
  setCurrentViewState,
} from "../../state/settings/currentView.shared.ts";
import type { ActionOf } from "../../store/actionPayloads.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";

function viewOf(reference: string): CurrentView | undefined {
  const url = normalizeServerReference(reference);
  return url ? { url } : undefined;
}

/** Returns the view that the action switches to, if any. The main process derives the same view. */
function findNextView({ type, payload }: actions.DesktopAction): CurrentView | undefined {
  switch (type) {
    case actions.SIDE_BAR_SERVER_SELECTED:
    case actions.MENU_BAR_SELECT_SERVER_CLICKED:
      return typeof payload === "string" ? viewOf(payload) : undefined;
    case actions.WORKSPACE_VIEW_FOCUS_REQUESTED:
      return isRecord(payload) && typeof payload.url === "string" ? viewOf(payload.url) : undefined;
    case actions.SERVERS_LOADED: {
      if (!isRecord(payload)) return undefined;
      const { selected } = payload;
      return typeof selected === "string" && selected ? viewOf(selected) : "add-new-server";
    }
    case actions.MENU_BAR_ADD_NEW_SERVER_CLICKED:
    case actions.SIDE_BAR_ADD_NEW_SERVER_CLICKED:
    case actions.PALVIX_LOGOUT_ALL:
      return "add-new-server";
    default:
      return undefined;
  }
}

/**
 * Switches the page's view for an action from the main process. Does not write the view back, because the
 * main process may have switched again by then, for example when shortcuts are pressed in quick succession.
 */
export function applyActionToCurrentView(action: actions.DesktopAction): void {
  const view = findNextView(action);
  if (view) setCurrentViewState(view, (next) => desktopStore.set(currentViewAtom, next));
}

/** Applies the action to the page's view and store, and forwards it to the main process. */
export function pageDispatch<Type extends string>(action: ActionOf<Type>): void {
  const view = findNextView(action);
  if (view) setCurrentViewState(view);
  dispatch(action);
}

export function selectWorkspace(serverId: string): void {
  pageDispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: serverId });
}

/** Shows the sign-in screen, or the set-up screen if the active account has no workspace. */
export function showAccountScreen(): void {
  pageDispatch({ type: actions.SIDE_BAR_ADD_NEW_SERVER_CLICKED });
}
