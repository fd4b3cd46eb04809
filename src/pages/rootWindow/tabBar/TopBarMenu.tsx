/*
 * Builds the menu behind the `TopBarMenu` button and carries out the chosen entry. `getItems`
 * joins fixed entries with update and computer-control entries read at that moment and with the
 * accounts known at the last render. The chosen id comes back to `choose`, which offers it to the
 * computer-control handler, then checks for logout and disconnect, and last looks it up in
 * `COMMANDS`. An id therefore has to match between the code that builds an entry and the code that
 * handles it.
 */
import { memo } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { supportsExternalMeetingTranscription } from "../../../platform/meetingSupport.shared.ts";
import {
  isUpdateCheckAvailableAtom,
  updateOperationStatusAtom,
} from "../../../state/live/updateStatus.shared.ts";
import {
  doCheckForUpdatesOnStartupAtom,
  isEachUpdatesSettingConfigurableAtom,
  setDoCheckForUpdatesOnStartup,
} from "../../../state/settings/updateSettings.shared.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import * as actions from "../../../store/actions.shared.ts";
import { isAtomPolicyLocked } from "../../../store/atomSync.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { getUpdateMenuItem } from "../../../ui/menus/updateMenuItem.shared.ts";
import { MoreIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../../kit/invokeMain.ts";
import { showAccountScreen } from "../pageDispatch.ts";
import {
  type ChromeBarMenuItem,
  type MenuAnchor,
  menuHeader,
  menuItem,
  SEPARATOR,
  useMenuButton,
} from "../popupMenu.ts";
import { useAccountActions } from "../signIn/accountCommands.ts";
import { useKnownAccounts } from "../signIn/knownAccounts.ts";
import { isAddingAccountAtom } from "../signIn/signInTargets.ts";
import { ChromeButton } from "./ChromeButton.tsx";
import {
  getComputerControlItems,
  handleComputerControlChoice,
  useIsComputerControlActive,
} from "./computerControlMenu.ts";

/**
 * The rest of the id is the account's hash: `disconnect:abc` disconnects the account whose hash is
 * `abc`.
 */
const DISCONNECT_PREFIX = "disconnect:";

const LOG = {
  logger: createLogger("ui/TopBarMenu"),
  showFailed: "Failed to show top-bar menu:",
  actionFailed: "Top-bar menu action failed:",
};

/**
 * Keyed by menu item id; an id without an entry here is ignored. The update entry takes its id
 * from `getUpdateMenuItem`, so an id added there needs a key here before choosing it has an
 * effect.
 */
const COMMANDS: Partial<Record<string, (anchor: MenuAnchor) => unknown>> = {
  about: () => dispatch({ type: actions.MENU_BAR_ABOUT_CLICKED }),
  checkForUpdates: () => dispatch({ type: actions.UPDATES_CHECK_FOR_UPDATES_REQUESTED }),
  restartToUpdate: () => dispatch({ type: actions.UPDATES_RESTART_TO_UPDATE_REQUESTED }),
  checkForUpdatesOnStartup: () =>
    setDoCheckForUpdatesOnStartup(!desktopStore.get(doCheckForUpdatesOnStartupAtom)),
  "application-menu": (anchor) => invokeMain("chrome-bar/show-application-menu", anchor),
  "report-ai-content": () => invokeMain("chrome-bar/report-ai-content"),
  "add-account": () => {
    desktopStore.set(isAddingAccountAtom, true);
    showAccountScreen();
  },
  "meeting-detection-settings": () => dispatch({ type: actions.EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED }),
};

function getUpdateItems(): ChromeBarMenuItem[] {
  if (!desktopStore.get(isUpdateCheckAvailableAtom)) return [];
  const { id, labelKey, enabled } = getUpdateMenuItem(desktopStore.get(updateOperationStatusAtom));
  return [
    menuItem(id, t(labelKey), { enabled }),
    menuItem("checkForUpdatesOnStartup", t("menus.checkForUpdatesAutomatically"), {
      checked: desktopStore.get(doCheckForUpdatesOnStartupAtom),
      enabled:
        desktopStore.get(isEachUpdatesSettingConfigurableAtom) &&
        !isAtomPolicyLocked("doCheckForUpdatesOnStartup"),
    }),
  ];
}

/**
 * Accounts without an email have nothing to show as a name and are dropped. If none remain, the
 * separator and heading go too, so no empty section appears.
 */
function getAccountItems(accounts: readonly StoredAccount[]): ChromeBarMenuItem[] {
  const items = accounts
    .filter(({ email }) => email)
    .map(({ userHash, email }) =>
      menuItem(DISCONNECT_PREFIX + userHash, t("sidebar.disconnectAccount", { email })),
    );
  return items.length > 0 ? [SEPARATOR, menuHeader(t("sidebar.accounts")), ...items] : [];
}

async function getItems(accounts: readonly StoredAccount[]): Promise<ChromeBarMenuItem[]> {
  const { platform } = desktopProcess;
  // Awaited before the list is built, so the update entries below are read from the store after
  // the wait and not before it.
  const computerControlItems = await getComputerControlItems();
  return [
    menuItem("about", t("menus.aboutShort")),
    ...getUpdateItems(),
    SEPARATOR,
    ...(platform === "darwin" ? [] : [menuItem("application-menu", t("menus.applicationMenu"))]),
    menuItem("report-ai-content", t("menus.reportAiContent")),
    menuItem("add-account", t("sidebar.addAnotherAccount")),
    ...(supportsExternalMeetingTranscription(platform)
      ? [menuItem("meeting-detection-settings", t("menus.meetingDetectionSettings"))]
      : []),
    ...computerControlItems,
    ...getAccountItems(accounts),
    SEPARATOR,
    menuItem("logout-all", t("sidebar.logoutAll"), { danger: true }),
  ];
}

export const TopBarMenu = memo(function TopBarMenu() {
  const accounts = useKnownAccounts();
  const { handleLogoutAll, handleDisconnectAccount } = useAccountActions(accounts);
  const isControlled = useIsComputerControlActive();

  // The computer-control handler goes first and reports whether the id was its own, so its entries
  // never reach the lookups below. Logout and disconnect are handled here and not in `COMMANDS`
  // because their handlers come from a hook.
  const choose = async (id: string, anchor: MenuAnchor) => {
    if (await handleComputerControlChoice(id)) return;
    if (id === "logout-all") handleLogoutAll();
    else if (id.startsWith(DISCONNECT_PREFIX)) handleDisconnectAccount(id.slice(DISCONNECT_PREFIX.length));
    else await COMMANDS[id]?.(anchor);
  };
  const open = useMenuButton(async () => ({ items: await getItems(accounts), choose }), LOG);
  // `active` is passed directly, not through `isCurrent`, which would also mark the button as the
  // current page for assistive technology.
  return (
    <ChromeButton
      label={t("sidebar.menuTitle")}
      opensMenu
      active={isControlled}
      tone={isControlled ? "danger" : "default"}
      onClick={open}
    >
      <MoreIcon />
    </ChromeButton>
  );
});
