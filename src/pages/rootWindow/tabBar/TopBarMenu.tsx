import { type MouseEvent, memo, useRef } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { truncateByCodePoint } from "../../../lang/text.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { supportsExternalMeetingTranscription } from "../../../platform/meetingSupport.shared.ts";
import type { StoredAccount } from "../../../store/accounts/accounts.shared.ts";
import {
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  MENU_BAR_ABOUT_CLICKED,
} from "../../../store/actions.shared.ts";
import { MoreIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../invokeMain.ts";
import { pageDispatch, showAccountScreen } from "../pageDispatch.ts";
import { useAccountActions } from "../signIn/accountActions.ts";
import { useKnownAccounts } from "../signIn/knownAccounts.ts";
import { ChromeButton } from "./ChromeButton.tsx";

const logger = createLogger("ui/TopBarMenu");

const DISCONNECT_PREFIX = "disconnect:";
const MAX_LABEL_LENGTH = 200;
const SEPARATOR = { type: "separator" } as const;

/** Cuts the label to fit, because the main process refuses the whole menu if one label is too long. */
function item(id: string, label: string) {
  return { type: "item" as const, id, label: truncateByCodePoint(label, MAX_LABEL_LENGTH) };
}

function getItems(accounts: readonly StoredAccount[]) {
  const disconnectItems = accounts
    .filter(({ email }) => email)
    .map(({ userHash, email }) =>
      item(DISCONNECT_PREFIX + userHash, t("sidebar.disconnectAccount", { email })),
    );
  return [
    item("about", t("menus.aboutShort")),
    SEPARATOR,
    item("add-account", t("sidebar.addAnotherAccount")),
    ...(supportsExternalMeetingTranscription(desktopProcess.platform)
      ? [item("meeting-detection-settings", t("menus.meetingDetectionSettings"))]
      : []),
    ...(disconnectItems.length > 0
      ? [SEPARATOR, { type: "header" as const, label: t("sidebar.accounts") }, ...disconnectItems]
      : []),
    SEPARATOR,
    { ...item("logout-all", t("sidebar.logoutAll")), danger: true },
  ];
}

export const TopBarMenu = memo(function TopBarMenu() {
  const accounts = useKnownAccounts();
  const { handleLogoutAll, handleDisconnectAccount } = useAccountActions(accounts);
  const isOpen = useRef(false);

  const choose = (id: string) => {
    if (id === "about") pageDispatch({ type: MENU_BAR_ABOUT_CLICKED });
    else if (id === "add-account") showAccountScreen();
    else if (id === "meeting-detection-settings")
      pageDispatch({ type: EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED });
    else if (id === "logout-all") handleLogoutAll();
    else if (id.startsWith(DISCONNECT_PREFIX)) handleDisconnectAccount(id.slice(DISCONNECT_PREFIX.length));
  };
  const open = async ({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
    if (isOpen.current) return;
    isOpen.current = true;
    const { left, bottom } = currentTarget.getBoundingClientRect();
    try {
      const chosen = await invokeMain("chrome-bar/show-popup-menu", {
        items: getItems(accounts),
        anchor: { x: Math.round(left), y: Math.round(bottom) },
      });
      if (chosen) choose(chosen);
    } catch (error) {
      logger.warn("Failed to show top-bar menu:", error);
    } finally {
      isOpen.current = false;
    }
  };
  return (
    <ChromeButton label={t("sidebar.menuTitle")} opensMenu onClick={open}>
      <MoreIcon />
    </ChromeButton>
  );
});
