/*
 * Shows the message boxes for screen shares that could not go ahead, with texts looked up by the
 * name of the notice. A box that fails to open is logged and counts as closed, so its failure does
 * not reach callers that do not wait.
 */
import type { MessageBoxOptions } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { showMessageBoxInFront } from "../../platform/messageBoxInFront.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";

const logger = createLogger("screen-sharing/display-media");

/**
 * The names are part of the translation keys, so a new one needs a title, message, detail and `ok`
 * text.
 */
type Notice = "alreadyActive" | "stillStopping" | "sourceGone" | "pickerTimedOut";

/** Resolves to the pressed button. The first one only closes the notice. */
async function showNotice(notice: Notice, ...moreButtons: string[]): Promise<number> {
  const options: MessageBoxOptions = {
    type: "info",
    title: t(`screenSharing.${notice}.title`),
    message: t(`screenSharing.${notice}.message`),
    detail: t(`screenSharing.${notice}.detail`),
    buttons: [t(`screenSharing.${notice}.ok`), ...moreButtons],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  };
  try {
    return await showMessageBoxInFront(options, getLiveRootWindow());
  } catch (error) {
    logger.warn(`[screen-share] Failed to show the "${notice}" notice`, error);
    // The index of the closing button, so a failure never triggers an extra action.
    return 0;
  }
}

export async function showScreenSharingAlreadyActiveDialog(stopOther: () => void): Promise<void> {
  // Index 1 is the extra button, since the closing button comes first.
  if ((await showNotice("alreadyActive", t("screenSharing.alreadyActive.stopOther"))) === 1) stopOther();
}

export const showScreenSharingStillStoppingDialog = () => showNotice("stillStopping");
export const showScreenSharingSourceGoneDialog = () => showNotice("sourceGone");
export const showSourcePickerTimedOutNotice = () => showNotice("pickerTimedOut");
