/*
 * Builds the entries of the first menu, and the "About", update and live transcription items that
 * other menus can use too. Labels, enabled flags and the choice of items are worked out from the
 * state at the time of the call, so a change shows only after the entries are built again. Most
 * clicks dispatch an action and leave the work to its listeners. `createAppMenu` joins the groups
 * in the order of the platform, and the smaller functions each return a list to spread into it.
 */
import { app } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { supportsExternalMeetingTranscription } from "../../platform/meetingSupport.shared.ts";
import { externalMeetingAtom, isExternalTranscriptionLive } from "../../state/live/meetingState.shared.ts";
import { emitTranscriptionIndicatorCommand } from "../../state/live/transcriptionIndicator.ts";
import {
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED,
  EXTERNAL_TRANSCRIPTION_STOP_CLICKED,
  MENU_BAR_ABOUT_CLICKED,
  MENU_BAR_RECORD_CLIP_CLICKED,
} from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import {
  actionItem,
  isDialogOpen,
  isMac,
  isWindows,
  isWorkspaceSelected,
  isWorkspaceShown,
  type MenuEntry,
  onlyIf,
  revealing,
  SEPARATOR,
} from "./menuItems.ts";
import { openActiveWorkspaceSettings } from "./pageCommands.ts";
import { createUpdateMenuItems } from "./updateMenuItems.ts";
import { createAddAccountItem } from "./workspacesMenu.ts";

/** The first menu: named after the app on macOS, and "File" elsewhere. */
export function createAppMenu(): MenuEntry {
  const appName = app.getName();
  const settings = actionItem({
    id: "settings",
    label: t("menus.settings"),
    accelerator: "CommandOrControl+,",
    enabled: isWorkspaceSelected(),
    click: revealing(openActiveWorkspaceSettings),
  });
  // Built without `actionItem`, so neither an open dialog nor a missing workspace disables it.
  const quit: MenuEntry = {
    id: "quit",
    label: isWindows() ? t("menus.exit") : t("menus.quit", { appName }),
    accelerator: "CommandOrControl+Q",
    click: () => app.quit(),
  };
  if (!isMac()) {
    // No separator stands between the capture items and the settings, because `createCaptureItems`
    // ends with its own.
    return {
      id: "fileMenu",
      label: t("menus.fileMenu"),
      submenu: [createAddAccountItem(), SEPARATOR, ...createCaptureItems(), settings, SEPARATOR, quit],
    };
  }
  return {
    id: "appMenu",
    label: appName,
    submenu: [
      ...createAboutItems(),
      SEPARATOR,
      settings,
      SEPARATOR,
      ...createCaptureItems(),
      { id: "services", label: t("menus.services"), role: "services" },
      SEPARATOR,
      { id: "hide", label: t("menus.hide", { appName }), role: "hide" },
      { id: "hideOthers", label: t("menus.hideOthers"), role: "hideOthers" },
      { id: "unhide", label: t("menus.unhide"), role: "unhide" },
      SEPARATOR,
      quit,
    ],
  };
}

/** "About" and the update item. They are in the app menu on macOS, and in the Help menu elsewhere. */
export function createAboutItems(): MenuEntry[] {
  // The update items are copied with their click wrapped in `revealing`, so that they behave like
  // "About" when picked.
  return [
    actionItem({
      id: "about",
      label: t("menus.about", { appName: app.getName() }),
      click: revealing(() => dispatch({ type: MENU_BAR_ABOUT_CLICKED })),
    }),
    ...createUpdateMenuItems(!isDialogOpen()).map((item) => ({ ...item, click: revealing(item.click) })),
  ];
}

/**
 * Both results end with a separator, so a caller can put its next item straight after the list.
 */
function createCaptureItems(): MenuEntry[] {
  const recordClip = actionItem({
    id: "recordClip",
    label: t("menus.recordClip"),
    accelerator: "CommandOrControl+Shift+C",
    enabled: isWorkspaceShown(),
    click: () => dispatch({ type: MENU_BAR_RECORD_CLIP_CLICKED }),
  });
  // Without support for external meetings, the group shrinks to the clip item. The transcription
  // items and their settings appear together or not at all.
  if (!supportsExternalMeetingTranscription(process.platform)) return [recordClip, SEPARATOR];
  const transcribeSettings = actionItem({
    id: "meetingDetectionSettings",
    label: t("menus.meetingDetectionSettings"),
    click: revealing(() => dispatch({ type: EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED })),
  });
  return [...createTranscriptionItems(), recordClip, transcribeSettings, SEPARATOR];
}

function createTranscriptionItems(): MenuEntry[] {
  // The start and stop items share this shortcut. They replace each other and are never in the
  // menu together, so the same keys start a transcription and then end it.
  const accelerator = isMac() ? "Command+Option+T" : "Ctrl+Shift+Y";
  const transcribeMeeting = actionItem({
    id: "transcribeMeeting",
    label: t("menus.transcribeMeeting"),
    accelerator,
    enabled: isWorkspaceShown(),
    click: () => dispatch({ type: EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED }),
  });
  // `??` works here because "nothing live" is undefined. An empty array would count as a result
  // and leave the menu without the start item.
  return createLiveTranscriptionItems(accelerator) ?? [transcribeMeeting];
}

/**
 * Returns undefined while nothing is transcribed. The items are always enabled: the user must be able to stop or
 * pause a recording whatever else is going on.
 */
export function createLiveTranscriptionItems(stopAccelerator?: string): MenuEntry[] | undefined {
  // A caller that passes no `stopAccelerator` gets the same items without a shortcut.
  const { status, pausedAt } = desktopStore.get(externalMeetingAtom);
  if (!isExternalTranscriptionLive(status)) return undefined;
  // Compared with null rather than tested for truth, so any stored value, even 0, means paused.
  const isPaused = pausedAt !== null;
  // These are plain entries, since `actionItem` would let an open dialog disable them. A
  // transcription can be live before it streams: with the status "accepted" there is a stop item
  // but no pause item.
  return [
    {
      id: "stopTranscribing",
      label: t("menus.stopTranscribing"),
      accelerator: stopAccelerator,
      click: () => dispatch({ type: EXTERNAL_TRANSCRIPTION_STOP_CLICKED }),
    },
    // The transcription dock has this button too, but can't be reached by keyboard.
    ...onlyIf(status === "streaming", {
      id: "pauseTranscribing",
      label: t(isPaused ? "menus.resumeTranscribing" : "menus.pauseTranscribing"),
      // The command is fixed when the item is built, like its label. The menu has to be rebuilt
      // after a pause, or the next click would send "pause" again.
      click: () => emitTranscriptionIndicatorCommand(isPaused ? "resume" : "pause"),
    }),
  ];
}
