import { createLogger } from "../../../logging/logger.shared.ts";
import {
  type DesktopAction,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_LOGOUT,
} from "../../../store/actions.shared.ts";
import { dispatchLocal } from "../../../store/pageStore.shared.ts";
import { getState } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";

const logger = createLogger("palvix/durableRendererAuth");

/**
 * Has the main process save an account action, and only then applies it to the page. Resolves to false, with
 * the page unchanged, if it was not saved.
 */
export async function commitAuthActionDurably(
  action: Pick<DesktopAction, "type" | "payload">,
): Promise<boolean> {
  try {
    const { success, committedType, disconnectedUserHash } = await invokeMain(
      "palvix/commit-auth-action",
      action,
    );
    if (!success) return false;
    // The main process commits a logout as a disconnect of the active account, if it has one.
    const isDisconnect = action.type === PALVIX_LOGOUT && committedType !== PALVIX_LOGOUT;
    const userHash = isDisconnect && (disconnectedUserHash ?? getState().palvix.userHash);
    dispatchLocal(userHash ? { type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash } } : action);
    return true;
  } catch (error) {
    logger.error("Durable auth commit failed:", error);
    return false;
  }
}
