import { type BrowserWindow, dialog, type MessageBoxOptions, type MessageBoxReturnValue } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { revealDialogParent } from "../platform/messageBoxInFront.ts";
import { isWindowOnScreen } from "../platform/windowPresence.ts";
import { getRootWindow } from "./rootWindow.ts";

type Parent = BrowserWindow | undefined;

/** Resolves to undefined during shutdown. Callers then skip the dialog and return their default result. */
async function getDialogParent(given: Parent, show: boolean): Promise<BrowserWindow | undefined> {
  if (isRootWindowInTerminalDrain()) return undefined;
  let parent: BrowserWindow;
  try {
    parent = given && !given.isDestroyed() ? given : await getRootWindow();
  } catch (error) {
    if (isRootWindowInTerminalDrain()) return undefined;
    throw error;
  }
  if (parent.isDestroyed() || isRootWindowInTerminalDrain()) return undefined;
  if (!show && process.platform !== "darwin") return parent;
  revealDialogParent(parent, { isRaised: show });
  return parent;
}

interface DialogOptions extends MessageBoxOptions {
  readonly parent?: Parent;
  /** Restores and shows the parent first, for dialogs that the user must see. */
  readonly revealsParent?: boolean;
}

/**
 * Shows a message box on `parent` or the root window. Unlike `showMessageBoxInFront`, this reveals the window only
 * if `revealsParent` is set or on macOS, and does nothing during shutdown: it then resolves to undefined.
 */
export async function showDialog({
  parent,
  revealsParent = false,
  ...dialogOptions
}: DialogOptions): Promise<MessageBoxReturnValue | undefined> {
  const window = await getDialogParent(parent, revealsParent);
  if (!window) return undefined;
  const options = { noLink: true, ...dialogOptions };
  // `getDialogParent` has shown the window on macOS, where a dialog without a parent blocks the main process.
  const isAttached = process.platform === "darwin" || isWindowOnScreen(window);
  return isAttached ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options);
}

/** Resolves to true if the user chooses the first button. */
export async function showConfirmation(dialogOptions: DialogOptions): Promise<boolean> {
  return (await showDialog(dialogOptions))?.response === 0;
}

/** Shows a dialog whose only button is "OK". */
export async function showNotice(dialogOptions: Omit<DialogOptions, "buttons">): Promise<void> {
  await showDialog({ defaultId: 0, ...dialogOptions, buttons: [t("common.ok")] });
}
