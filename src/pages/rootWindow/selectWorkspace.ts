import { currentViewActions } from "../../state/settings/currentView.shared.ts";
import { SIDE_BAR_SERVER_SELECTED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";

/** The window turns to the workspace at once; the main process comes to the same view by itself. */
export function selectWorkspace(serverId: string): void {
  currentViewActions.selectServer(serverId);
  dispatch({ type: SIDE_BAR_SERVER_SELECTED, payload: serverId });
}
