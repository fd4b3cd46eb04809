import { type TextKey, t } from "../../i18n/translate.shared.ts";
import {
  isUpdateCheckAvailableAtom,
  type UpdateOperationStatus,
  updateOperationStatusAtom,
} from "../../state/live/updateStatus.shared.ts";
import {
  UPDATES_CHECK_FOR_UPDATES_REQUESTED,
  UPDATES_RESTART_TO_UPDATE_REQUESTED,
} from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import type { MenuEntry } from "./menuItems.ts";

const UPDATE_MENU_LABEL_KEYS: Partial<Record<UpdateOperationStatus, TextKey>> = {
  checking: "menus.checkingForUpdates",
  downloading: "menus.viewUpdateDownload",
  unavailable: "menus.updatesUnavailable",
};

function getUpdateMenuItem(status: UpdateOperationStatus) {
  if (status === "ready") {
    return {
      id: "restartToUpdate",
      labelKey: "menus.restartToUpdate",
      enabled: true,
      action: UPDATES_RESTART_TO_UPDATE_REQUESTED,
    } as const;
  }
  return {
    id: "checkForUpdates",
    labelKey: UPDATE_MENU_LABEL_KEYS[status] ?? "menus.checkForUpdates",
    enabled: status !== "checking" && status !== "unavailable",
    action: UPDATES_CHECK_FOR_UPDATES_REQUESTED,
  } as const;
}

/** Returns the one update item, or nothing in a build that does not check for updates. */
export function createUpdateMenuItems(isAllowed: boolean): (MenuEntry & { click(): void })[] {
  if (!desktopStore.get(isUpdateCheckAvailableAtom)) return [];
  const { id, labelKey, enabled, action } = getUpdateMenuItem(desktopStore.get(updateOperationStatusAtom));
  return [{ id, label: t(labelKey), enabled: isAllowed && enabled, click: () => dispatch({ type: action }) }];
}

export function createRestartToUpdateMenuItems(isAllowed: boolean): MenuEntry[] {
  return desktopStore.get(updateOperationStatusAtom) === "ready" ? createUpdateMenuItems(isAllowed) : [];
}
