/*
 * Runs the menu commands that can end in a relaunch. Each one gets the meeting confirmation before
 * `relaunchApp`, so declining leaves the app running. The work happens inside `runMenuAction`,
 * which logs failures, so a menu item can ignore the returned promise.
 */
import { isMainErrorReportingRestartRequired } from "../../errorReporting/errorReporting.ts";
import { relaunchApp } from "../../lifecycle/relaunch.ts";
import { askForAppDataReset, askForErrorReportingRestart } from "../../rootWindow/messageBoxes.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { setIsReportEnabled, setIsTransparentWindowEnabled } from "../../state/settings/settings.shared.ts";
import { SETTINGS_SET_REPORT_OPT_IN_CHANGED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { runMenuAction } from "./menuItems.ts";

/**
 * A function, so that the parent window is looked up when the question is asked.
 */
const confirmRestart = () => confirmMeetingDisruption("restart", { parentWindow: getLiveRootWindow() });

async function relaunchAfterMeetingConfirmation(...launchArguments: string[]): Promise<void> {
  if (await confirmRestart()) await relaunchApp(...launchArguments);
}

export function restartWithoutGpu(): Promise<void> {
  return runMenuAction(
    () => relaunchAfterMeetingConfirmation("--disable-gpu"),
    "Could not relaunch with the GPU disabled",
  );
}

export function resetAppData(): Promise<void> {
  return runMenuAction(async () => {
    // Asks two questions in turn, first about the reset and then about the meeting. Nothing is
    // deleted here: the reset is only requested through the launch argument.
    if (await askForAppDataReset()) await relaunchAfterMeetingConfirmation("--reset-app-data");
  }, "Could not relaunch to reset app data");
}

/** Electron has already toggled the checkbox, so `refreshMenu` must put it back if the user declines. */
export function applyTransparentWindowAndRelaunch(
  isEnabled: boolean,
  refreshMenu: () => void,
): Promise<void> {
  return runMenuAction(async () => {
    // The setting is stored only after consent, so declining has just the check mark to undo.
    if (!(await confirmRestart())) return refreshMenu();
    setIsTransparentWindowEnabled(isEnabled);
    await relaunchApp();
  }, "Could not relaunch after changing transparency");
}

export function shareErrorReports(isEnabled: boolean): Promise<void> {
  return runMenuAction(async () => {
    // The action decides whether a restart is needed. It goes first, so that the rebuild caused by the
    // setting already has the right label.
    dispatch({ type: SETTINGS_SET_REPORT_OPT_IN_CHANGED, payload: isEnabled });
    setIsReportEnabled(isEnabled);
    if (!isEnabled || !isMainErrorReportingRestartRequired()) return;
    // Declining either question still leaves reporting switched on in the settings. Switching it
    // off never gets this far.
    if (await askForErrorReportingRestart()) await relaunchAfterMeetingConfirmation();
  }, "Could not relaunch after enabling error reporting");
}
