import { currentViewActions } from "../../state/settings/currentView.shared.ts";
import { SIDE_BAR_SERVER_SELECTED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";

/** Switches the view locally without waiting. The main process derives the same view from the action. */
export function selectWorkspace(serverId: string): void {
  currentViewActions.selectServer(serverId);
  dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverId });
}
