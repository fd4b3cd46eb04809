import { PRODUCTION_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";
import * as actions from "./actions.shared.ts";
import type { RootState } from "./rootState.shared.ts";
import { INITIAL_STATE } from "./store.shared.ts";

/** The only action types that the overlay may dispatch. */
export const OVERLAY_ORIGINATED_ACTIONS: ReadonlySet<string> = new Set([
  actions.ABOUT_DIALOG_DISMISSED,
  actions.CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED,
  actions.CLEAR_CACHE_DIALOG_DISMISSED,
  actions.CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
  actions.EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED,
  actions.OVERLAY_DIALOG_UNAVAILABLE,
  actions.SCREEN_SHARING_DIALOG_DISMISSED,
  actions.UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED,
  actions.UPDATE_DIALOG_DISMISSED,
  actions.UPDATE_DIALOG_INSTALL_BUTTON_CLICKED,
  actions.UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED,
  actions.UPDATE_DIALOG_SKIP_UPDATE_CLICKED,
  actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
]);

/** Returns a signed-out state with no workspaces. The overlay needs only `rootDomain`. */
export function createRestrictedOverlayState({ palvix }: RootState): RootState {
  const { hiddenWorkspaces: _, pendingLogin: __, ...signedOut } = INITIAL_STATE.palvix;
  const rootDomain = typeof palvix?.rootDomain === "string" ? palvix.rootDomain : PRODUCTION_ROOT;
  return { palvix: { ...signedOut, rootDomain } as RootState["palvix"], servers: [] };
}

/** The overlay receives no actions; it relies on synced atoms. */
export function projectOverlayAction(): undefined {
  return undefined;
}
