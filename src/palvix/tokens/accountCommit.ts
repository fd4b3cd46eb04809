import type { WebContents } from "electron";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import {
  markPalvixActionDurablyPrecommitted,
  persistPalvixActionDurably,
} from "../../state/accountActions.ts";
import type { PalvixState } from "../../store/accounts/accounts.shared.ts";
import type { ActionOf } from "../../store/actionPayloads.shared.ts";
import type { DesktopAction } from "../../store/actions.shared.ts";
import { dispatch, getState } from "../../store/store.shared.ts";
import { queuePalvixRevocationsDurably } from "./revocationQueue.ts";
import { sessionsToRevoke } from "./sessionRevocation.ts";

const logger = createLogger("palvix/ipc");

/** The page that asked for a change. It applies the change itself, so the action is not sent back to it. */
export type RequestingPage = Pick<WebContents, "id">;

/**
 * Saves an account action to disk and then dispatches it. Throws without dispatching if it can't be saved. The
 * revocation of the sessions that it drops is saved in the same transaction. Saved later, it could be lost in a crash;
 * saved earlier, it would make the next start sign out an account that is still in use.
 */
export function commitAccountAction<Type extends string>(
  action: ActionOf<Type>,
  page?: RequestingPage,
): void {
  const routed: DesktopAction = page ? { ...action, ipcMeta: { webContentsId: page.id } } : action;
  const before = getState().palvix;
  persistPalvixActionDurably(routed, (after) => revokeDroppedSessions(routed, before, after));
  markPalvixActionDurablyPrecommitted(routed);
  dispatch(routed);
}

function revokeDroppedSessions(action: DesktopAction, before: PalvixState, after: PalvixState): void {
  const sessions = sessionsToRevoke.afterAction(action, before, after);
  if (sessions.length === 0) return;
  try {
    queuePalvixRevocationsDurably(sessions, getZorbelAuthRootDomainForProductRoot(before.rootDomain));
  } catch (error) {
    logger.warn("Could not queue the revocation of unused sessions", errorLogFields(error));
  }
}

/** Like `commitAccountAction`, but logs a failure and returns false. */
export function persistAndBroadcastMainAuthAction<Type extends string>(
  action: ActionOf<Type>,
  page: RequestingPage,
): boolean {
  try {
    commitAccountAction(action, page);
    return true;
  } catch (error) {
    logger.error("Main auth action commit failed", { actionType: action.type, ...errorLogFields(error) });
    return false;
  }
}
