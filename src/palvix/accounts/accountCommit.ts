import type { WebContents } from "electron";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import {
  markPalvixActionDurablyPrecommitted,
  persistPalvixActionDurably,
} from "../../state/accountActions.ts";
import type { PalvixState } from "../../store/accounts/accounts.shared.ts";
import type { ActionOf } from "../../store/actionPayloads.shared.ts";
import type { DesktopAction } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";

const logger = createLogger("palvix/ipc");

/** The page that asked for a change. It applies the change itself, so the action is not sent back to it. */
export type RequestingPage = Pick<WebContents, "id">;

/** Saves an account action to disk and then dispatches it. Throws without dispatching if it can't be saved. */
export function commitAccountAction<Type extends string>(
  action: ActionOf<Type>,
  page?: RequestingPage,
  alongside?: (next: PalvixState) => void,
): void {
  const routed: DesktopAction = page ? { ...action, ipcMeta: { webContentsId: page.id } } : action;
  persistPalvixActionDurably(routed, alongside);
  markPalvixActionDurablyPrecommitted(routed);
  dispatch(routed);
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
