/*
 * Maps the update status to one menu item as plain data, with a text key and an action type in
 * place of a label and a click handler.
 */
import type { TextKey } from "../../i18n/translate.shared.ts";
import type { UpdateOperationStatus } from "../../state/live/updateStatus.shared.ts";
import {
  UPDATES_CHECK_FOR_UPDATES_REQUESTED,
  UPDATES_RESTART_TO_UPDATE_REQUESTED,
} from "../../store/actions.shared.ts";

/**
 * A status without an entry here falls back to "menus.checkForUpdates".
 */
const UPDATE_MENU_LABEL_KEYS: Partial<Record<UpdateOperationStatus, TextKey>> = {
  checking: "menus.checkingForUpdates",
  downloading: "menus.viewUpdateDownload",
  unavailable: "menus.updatesUnavailable",
};

export function getUpdateMenuItem(status: UpdateOperationStatus) {
  if (status === "ready") {
    return {
      id: "restartToUpdate",
      labelKey: "menus.restartToUpdate",
      enabled: true,
      action: UPDATES_RESTART_TO_UPDATE_REQUESTED,
    } as const;
  }
  // While "downloading", the item stays enabled and sends the same action as a check, under a
  // different label.
  return {
    id: "checkForUpdates",
    labelKey: UPDATE_MENU_LABEL_KEYS[status] ?? "menus.checkForUpdates",
    enabled: status !== "checking" && status !== "unavailable",
    action: UPDATES_CHECK_FOR_UPDATES_REQUESTED,
  } as const;
}
