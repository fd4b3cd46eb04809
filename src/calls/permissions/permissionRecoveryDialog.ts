/*
 * Shows a native warning box in a loop to help the user fix a denied OS permission. Each pass
 * builds the box from the current texts, waits for the answer and runs the chosen action. Opening
 * the settings or a refused retry leads to another pass, while a granted retry, a cancel or a
 * restart ends the loop. An action that fails is logged instead of rejecting the dialog's promise.
 */
import { app, type BrowserWindow, dialog, type MessageBoxOptions, shell } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { relaunchApp } from "../../lifecycle/relaunch.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { revealDialogParent } from "../../platform/messageBoxInFront.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";

const logger = createLogger("ui/permissionRecovery");

interface RecoveryTexts {
  readonly message: string;
  readonly detail: string;
}

/** Whether the permission is granted now. The texts of a refusal replace those of the dialog. */
type RetryResult = boolean | (RecoveryTexts & { readonly granted: boolean });

interface PermissionRecovery extends RecoveryTexts {
  readonly parent: BrowserWindow | undefined;
  readonly title: string;
  readonly settingsUrl: string;
  readonly appName?: string;
  /** Adds a "Try again" button. Receives the state of the checkbox. */
  readonly onRetry?: (isConfirmed: boolean) => RetryResult | Promise<RetryResult>;
  readonly confirmationCheckboxLabel?: string;
  readonly confirmationCheckboxChecked?: boolean;
}

type RecoveryAction = "openSettings" | "tryAgain" | "restart" | "cancel";

function getAppName(): string {
  return app.getName() || "Zorbel";
}

/** The name under which macOS lists the app in its privacy settings. */
export function getAppDisplayName(): string {
  const name = getAppName();
  return process.env.ZORBEL_DEV_BUNDLE === "1" && !name.endsWith(" Dev") ? `${name} Dev` : name;
}

/** Stays up until the user has fixed an OS permission (resolves to true), given up or restarted the app. */
export async function showPermissionRecoveryDialog(recovery: PermissionRecovery): Promise<boolean> {
  if (isRootWindowInTerminalDrain()) return false;
  const { title, settingsUrl, onRetry, confirmationCheckboxLabel, appName = getAppName() } = recovery;
  // A parent that is already destroyed is dropped and the box is shown without one. A parent
  // destroyed later ends the loop instead.
  const parent = recovery.parent?.isDestroyed() ? undefined : recovery.parent;

  // The answer's index is looked up in this same array, so its order must match the buttons. On
  // macOS with a retry it holds openSettings, tryAgain, restart and cancel: response 1 means
  // tryAgain, and cancelId is 3.
  const actions: RecoveryAction[] = ["openSettings"];
  if (onRetry) actions.push("tryAgain");
  // macOS applies some permissions only to a new process.
  if (process.platform === "darwin") actions.push("restart");
  actions.push("cancel");

  let texts: RecoveryTexts = recovery;
  let isConfirmed = recovery.confirmationCheckboxChecked ?? false;
  while (!parent?.isDestroyed() && !isRootWindowInTerminalDrain()) {
    if (parent) revealDialogParent(parent);
    const options: MessageBoxOptions = {
      type: "warning",
      title,
      message: texts.message,
      detail: texts.detail,
      buttons: actions.map((action) => t(`dialog.permissionRecovery.${action}`, { appName })),
      defaultId: 0,
      cancelId: actions.length - 1,
      noLink: true,
      ...(confirmationCheckboxLabel && {
        checkboxLabel: confirmationCheckboxLabel,
        checkboxChecked: isConfirmed,
      }),
    };
    const answer = await (parent ? dialog.showMessageBox(parent, options) : dialog.showMessageBox(options));
    // The app may have begun to quit while the box was open. The answer is then dropped, even a
    // retry that would have succeeded.
    if (isRootWindowInTerminalDrain()) return false;
    // Each pass opens a new box, so the tick has to be carried over.
    isConfirmed = answer.checkboxChecked;

    const action = actions[answer.response];
    if (action === "openSettings") {
      await logFailure("Failed to open the privacy settings pane:", () => shell.openExternal(settingsUrl));
    } else if (action === "tryAgain") {
      const result = await logFailure("Permission recovery retry failed:", () => onRetry?.(isConfirmed));
      // A retry that threw gives undefined, which is neither an object nor true, so the next pass
      // shows the same texts again.
      if (typeof result === "object" ? result.granted : result) return true;
      if (typeof result === "object") texts = result;
    } else {
      // Restart ends the dialog with false even if the user declines it in the meeting
      // confirmation or the relaunch fails.
      if (action === "restart")
        await logFailure("Permission recovery restart failed:", () => restart(parent));
      return false;
    }
  }
  return false;
}

async function restart(parentWindow: BrowserWindow | undefined): Promise<void> {
  if (await confirmMeetingDisruption("restart", { parentWindow })) await relaunchApp();
}

async function logFailure<T>(message: string, run: () => T | Promise<T>): Promise<T | undefined> {
  try {
    // Awaited inside the try, so that a rejected promise is caught as well as a synchronous throw.
    return await run();
  } catch (error) {
    logger.warn(message, error);
    return undefined;
  }
}
