/*
 * Opens a popup menu for one sidebar workspace and turns the chosen entry into a store action. The
 * items are built anew on each call, so the labels and the developer entry follow the state at
 * that moment. The id that the popup resolves to is looked up in a table, and the matching action
 * goes out with the server id as its payload.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { isDeveloperModeEnabledAtom } from "../../../state/settings/settings.shared.ts";
import {
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_FORCE_RELOAD,
  SIDE_BAR_SERVER_OPEN_DEV_TOOLS,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
} from "../../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { type MenuAnchor, menuHeader, menuItem, SEPARATOR, showPopupMenu } from "../popupMenu.ts";

const MENU_ACTIONS = {
  reload: SIDE_BAR_SERVER_RELOAD,
  "copy-url": SIDE_BAR_SERVER_COPY_URL,
  "open-dev-tools": SIDE_BAR_SERVER_OPEN_DEV_TOOLS,
  "force-reload": SIDE_BAR_SERVER_FORCE_RELOAD,
  remove: SIDE_BAR_SERVER_REMOVE,
} as const;

export async function showServerMenu(serverId: string, title: string, anchor: MenuAnchor): Promise<void> {
  const isDeveloperMode = desktopStore.get(isDeveloperModeEnabledAtom);
  const items = [
    menuHeader(title),
    menuItem("reload", t("sidebar.item.reload")),
    menuItem("copy-url", t("sidebar.item.copyCurrentUrl")),
    ...(isDeveloperMode ? [menuItem("open-dev-tools", t("sidebar.item.openDevTools"))] : []),
    menuItem("force-reload", t("sidebar.item.reloadClearingCache")),
    SEPARATOR,
    menuItem("remove", t("sidebar.item.remove"), { danger: true }),
  ];
  // A result that matches no key, such as undefined, gives no type, so nothing is dispatched.
  const type = MENU_ACTIONS[(await showPopupMenu(items, anchor)) as keyof typeof MENU_ACTIONS];
  if (type) dispatch({ type, payload: serverId });
}
