import { type MouseEvent, memo, useRef } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { supportsExternalMeetingTranscription } from "../../../platform/meetingSupport.shared.ts";
import {
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  MENU_BAR_ABOUT_CLICKED,
  SIDE_BAR_ADD_NEW_SERVER_CLICKED,
} from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { MoreIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../invokeMain.ts";
import { ChromeButton } from "./ChromeButton.tsx";

const logger = createLogger("ui/TopBarMenu");

const ACTIONS = {
  about: MENU_BAR_ABOUT_CLICKED,
  "add-account": SIDE_BAR_ADD_NEW_SERVER_CLICKED,
  "meeting-detection-settings": EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
} as const;

function getItems() {
  const item = (id: keyof typeof ACTIONS, label: string) => ({ type: "item" as const, id, label });
  return [
    item("about", t("menus.aboutShort")),
    { type: "separator" as const },
    item("add-account", t("sidebar.addAnotherAccount")),
    ...(supportsExternalMeetingTranscription(desktopProcess.platform)
      ? [item("meeting-detection-settings", t("menus.meetingDetectionSettings"))]
      : []),
  ];
}

export const TopBarMenu = memo(function TopBarMenu() {
  const isOpen = useRef(false);
  const open = async ({ currentTarget }: MouseEvent<HTMLButtonElement>) => {
    if (isOpen.current) return;
    isOpen.current = true;
    const { left, bottom } = currentTarget.getBoundingClientRect();
    try {
      const chosen = await invokeMain("chrome-bar/show-popup-menu", {
        items: getItems(),
        anchor: { x: Math.round(left), y: Math.round(bottom) },
      });
      const type = ACTIONS[chosen as keyof typeof ACTIONS];
      if (type) dispatch({ type });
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
