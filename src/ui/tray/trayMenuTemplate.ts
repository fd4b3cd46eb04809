/*
 * Turns the current store state into the list of entries for the tray's context menu. Labels,
 * enabled flags and check marks are read once, while the template is built, and stay as they were
 * until the menu is built again. Clicks come later, when that state may have changed. Electron
 * flips a checkbox itself on a click, so the two checkbox entries ask for a rebuild when the
 * setting did not follow.
 */
import { app } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  supportsExternalMeetingAppDetection,
  supportsExternalMeetingTranscription,
} from "../../platform/meetingSupport.shared.ts";
import { toLiteralMenuLabel } from "../../platform/menuLabels.ts";
import {
  getWorkspaceReference,
  resolveServerReferenceToActualUrl,
} from "../../serverView/serverReferences.ts";
import { getNativeScreenSharingState } from "../../state/live/captureState.ts";
import { externalMeetingAtom } from "../../state/live/meetingState.shared.ts";
import {
  isExternalMeetingDetectionEnabledAtom,
  setIsExternalMeetingDetectionEnabled,
} from "../../state/settings/externalMeetingSettings.shared.ts";
import { isComputerControlEnabledAtom } from "../../state/settings/settings.shared.ts";
import {
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED,
  MENU_BAR_RECORD_CLIP_CLICKED,
  TRAY_SHOW_SHARING_CONTROLS_CLICKED,
  TRAY_STOP_SHARING_CLICKED,
} from "../../store/actions.shared.ts";
import { isAtomPolicyLocked } from "../../store/atomSync.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { createLiveTranscriptionItems } from "../menus/appMenu.ts";
import {
  isDialogOpen,
  isWindows,
  isWorkspaceShown,
  type MenuEntry,
  onlyIf,
  SEPARATOR,
} from "../menus/menuItems.ts";
import { createRestartToUpdateMenuItems } from "../menus/updateMenuItems.ts";
import { getClipLabel, getClipStatus, type TrayComputerControl } from "./trayState.ts";
import { revealRootWindowForTrayAction, type TrayWindow } from "./trayWindow.ts";

const logger = createLogger("ui/trayIcon");

/**
 * Evaluated while the template is built, so it greys an entry out for the life of that menu. A
 * dialog that opens afterwards has no effect on the entry until the next rebuild.
 */
const canStartAction = () => !isDialogOpen() && !isTerminalActionActive();

/** The menu may have been built before the shutdown began, so the click must check again. */
function unlessShuttingDown(action: () => void): () => void {
  return () => {
    if (!isTerminalActionActive()) action();
  };
}

/**
 * A selected workspace is not enough: its reference must also resolve to an actual URL, or the
 * clip entry is greyed out.
 */
export function canRecordClipInSelectedWorkspace(): boolean {
  return resolveServerReferenceToActualUrl(getWorkspaceReference()) !== undefined;
}

/** Builds the tray menu from the current state. */
export function createTrayMenuTemplate(
  window: TrayWindow,
  control: TrayComputerControl | undefined,
  rebuildMenu: () => void,
): MenuEntry[] {
  // The getter is read once so that label and click agree. An entry that says "hide" still hides,
  // even if the window loses the focus while the menu is open.
  const { isInFront } = window;
  // This flag filters results, not calls: arguments are evaluated before onlyIf runs, so the
  // meeting builders below run on every platform and must not throw where meetings are
  // unsupported.
  const hasMeetings = supportsExternalMeetingTranscription(process.platform);
  // The order here is the order on screen. The live transcription entries take the place of the
  // single transcribe entry; because ?? tests only for null and undefined, an empty list would
  // also suppress that entry.
  return [
    {
      id: "toggleWindow",
      label: t(isInFront ? "tray.menu.hide" : "tray.menu.show"),
      click: () => window.setRootWindowVisibleFromTray(!isInFront),
    },
    SEPARATOR,
    {
      id: "recordClip",
      label: getClipLabel(),
      enabled: canStartAction() && canRecordClipInSelectedWorkspace() && !getClipStatus(),
      click: () => dispatch({ type: MENU_BAR_RECORD_CLIP_CLICKED }),
    },
    ...onlyIf(hasMeetings, ...(createLiveTranscriptionItems() ?? [createTranscribeItem()])),
    ...createSharingItems(),
    ...onlyIf(hasMeetings, ...createMeetingDetectionItems(rebuildMenu)),
    ...(control ? createComputerControlItems(control, rebuildMenu) : []),
    SEPARATOR,
    ...createRestartToUpdateMenuItems(canStartAction()),
    { id: "quit", label: t(isWindows() ? "tray.menu.exit" : "tray.menu.quit"), click: () => app.quit() },
  ];
}

function createTranscribeItem(): MenuEntry {
  // The label that names the app needs both the status "detected" and a platform. A detected
  // meeting without a platform gets the general label.
  const { status, platform } = desktopStore.get(externalMeetingAtom);
  return {
    id: "transcribeMeeting",
    label:
      status === "detected" && platform
        ? t("menus.transcribeDetected", { appName: toLiteralMenuLabel(platform) })
        : t("menus.transcribeMeeting"),
    enabled: canStartAction() && isWorkspaceShown(),
    click: unlessShuttingDown(() => dispatch({ type: EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED })),
  };
}

function createSharingItems(): MenuEntry[] {
  const state = getNativeScreenSharingState();
  // Matters only when the purpose is a clip. A countdown gives the cancel label; any other status,
  // or no clip details at all, gives the stop label.
  const stopClipKey = state.clip?.status === "countdown" ? "tray.menu.cancelClip" : "tray.menu.stopClip";
  // isClipRecordingWithoutGrant may be undefined, and the comparison turns that into false. The
  // same stop entry serves shares and clips, and stays visible but greyed out while a clip is
  // stopping or being saved.
  return onlyIf(
    state.isSharing || state.isClipRecordingWithoutGrant === true,
    SEPARATOR,
    ...onlyIf(state.areControlsHidden, {
      id: "showSharingControls",
      label: t("tray.menu.showSharingControls"),
      enabled: !isTerminalActionActive(),
      click: unlessShuttingDown(() => dispatch({ type: TRAY_SHOW_SHARING_CONTROLS_CLICKED })),
    }),
    {
      id: "stopSharing",
      label: t(state.purpose === "clip" ? stopClipKey : "tray.menu.stopScreenSharing"),
      enabled: !isTerminalActionActive() && !state.isClipStopPending && !state.isClipSaving,
      click: () => dispatch({ type: TRAY_STOP_SHARING_CLICKED }),
    },
  );
}

function createMeetingDetectionItems(rebuildMenu: () => void): MenuEntry[] {
  // process.mas is set only in Mac App Store builds, hence the Boolean. The answer changes nothing
  // but the label: the checkbox switches the same setting either way.
  const detectsApps = supportsExternalMeetingAppDetection(
    process.platform,
    Boolean(process.mas),
    process.getSystemVersion(),
  );
  return [
    SEPARATOR,
    {
      id: "detectMeetings",
      label: t(detectsApps ? "menus.autoDetectedMeetings" : "menus.calendarMeetingReminders"),
      type: "checkbox",
      checked: desktopStore.get(isExternalMeetingDetectionEnabledAtom),
      enabled: canStartAction() && !isAtomPolicyLocked("isExternalMeetingDetectionEnabled"),
      // checked is the state after the click. If the user ticks the box but the setting stays
      // false, because of a shutdown or because the setter did not apply it, the two differ and
      // the rebuild draws the box from the store again.
      click({ checked }) {
        if (!isTerminalActionActive()) setIsExternalMeetingDetectionEnabled(checked);
        // Electron has already toggled the checkbox.
        if (desktopStore.get(isExternalMeetingDetectionEnabledAtom) !== checked) rebuildMenu();
      },
    },
    {
      id: "meetingDetectionSettings",
      label: t("menus.meetingDetectionSettings"),
      enabled: canStartAction(),
      // The dialog is requested only once the window has been revealed. A failed reveal, or a
      // shutdown that begins during the wait, gives false and drops the request.
      click: async () => {
        if (await revealRootWindowForTrayAction())
          dispatch({ type: EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED });
      },
    },
  ];
}

function createComputerControlItems(control: TrayComputerControl, rebuildMenu: () => void): MenuEntry[] {
  const isEnabled = desktopStore.get(isComputerControlEnabledAtom);
  async function enable(): Promise<void> {
    // Missing OS permissions (false) and a thrown error both end in the rebuild; only true skips
    // it. The error is caught here because Electron does not wait for the promise of a click
    // handler.
    try {
      if (await control.enableComputerControl()) return;
    } catch (error) {
      logger.warn("Failed to enable computer control from the tray", error);
    }
    // Electron has already ticked the checkbox.
    rebuildMenu();
  }
  // With the setting on and locked by policy, the box can still be clicked: the click clears it,
  // control.turnOff() returns false, and the rebuild ticks it again.
  function turnOff(): void {
    // Electron has already cleared the checkbox.
    if (!control.turnOff()) rebuildMenu();
  }
  return [
    SEPARATOR,
    {
      id: "allowComputerControl",
      label: t("menus.allowRemoteControl"),
      type: "checkbox",
      checked: isEnabled,
      // The user must always be able to turn it off.
      enabled: isEnabled || (canStartAction() && !isAtomPolicyLocked("isComputerControlEnabled")),
      click: ({ checked }) => (checked ? enable() : turnOff()),
    },
    ...onlyIf(control.isActive(), {
      id: "stopComputerControl",
      label: t("menus.stopRemoteControl"),
      click: () => control.stop(),
    }),
  ];
}
