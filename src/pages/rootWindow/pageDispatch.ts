import { currentViewAtom, switchViewFor } from "../../state/settings/currentView.shared.ts";
import type { ActionOf } from "../../store/actionPayloads.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";

/**
 * Switches the page's view for an action from the main process. Does not write the view back, because the
 * main process may have switched again by then, for example when shortcuts are pressed in quick succession.
 */
export function applyActionToCurrentView(action: actions.DesktopAction): void {
  switchViewFor(action, (view) => desktopStore.set(currentViewAtom, view));
}

/** Applies the action to the page's view and store, and forwards it to the main process. */
export function pageDispatch<Type extends string>(action: ActionOf<Type>): void {
  switchViewFor(action);
  dispatch(action);
}

export function selectWorkspace(serverId: string): void {
  pageDispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: serverId });
}

/** Shows the sign-in screen, or the set-up screen if the active account has no workspace. */
export function showAccountScreen(): void {
  pageDispatch({ type: actions.SIDE_BAR_ADD_NEW_SERVER_CLICKED });
}
