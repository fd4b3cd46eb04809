/*
 * Turns the update item's data into native menu entries, with the label translated and the click
 * dispatching the action.
 */
import { t } from "../../i18n/translate.shared.ts";
import {
  isUpdateCheckAvailableAtom,
  updateOperationStatusAtom,
} from "../../state/live/updateStatus.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import type { MenuEntry } from "./menuItems.ts";
import { getUpdateMenuItem } from "./updateMenuItem.shared.ts";

/** Returns the one update item, or nothing in a build that does not check for updates. */
export function createUpdateMenuItems(isAllowed: boolean): (MenuEntry & { click(): void })[] {
  if (!desktopStore.get(isUpdateCheckAvailableAtom)) return [];
  const { id, labelKey, enabled, action } = getUpdateMenuItem(desktopStore.get(updateOperationStatusAtom));
  // `isAllowed` can only disable the item: true doesn't enable it while the status is "checking".
  return [{ id, label: t(labelKey), enabled: isAllowed && enabled, click: () => dispatch({ type: action }) }];
}

/**
 * Empty unless an update is ready, and even then if update checks are unavailable, because
 * `createUpdateMenuItems` tests that itself.
 */
export function createRestartToUpdateMenuItems(isAllowed: boolean): MenuEntry[] {
  return desktopStore.get(updateOperationStatusAtom) === "ready" ? createUpdateMenuItems(isAllowed) : [];
}
