import { type BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { listenTo } from "../lang/listenTo.ts";

/**
 * Shows a message box that the user must not miss, restoring and showing `parent` first. Without a live
 * parent the dialog is standalone, which on macOS blocks the main process until it is answered. Returns the
 * index of the chosen button.
 */
export async function showMessageBoxInFront(
  options: MessageBoxOptions,
  parent?: BrowserWindow,
): Promise<number> {
  if (!parent || parent.isDestroyed()) return (await dialog.showMessageBox(options)).response;
  await revealDialogParent(parent);
  if (parent.isDestroyed()) return options.cancelId ?? 0;
  return (await dialog.showMessageBox(parent, options)).response;
}

/**
 * Restores and shows a window so that a dialog can be attached to it. `isRaised` also brings a visible window to
 * the front.
 *
 * On macOS, a message box blocks the main process if its parent's `isVisible()` is false. So this waits until the
 * OS reports that the user can see the window. If other applications cover it, that is when the user returns.
 */
export async function revealDialogParent(window: BrowserWindow, { isRaised = false } = {}): Promise<void> {
  if (window.isMinimized()) window.restore();
  if (isRaised || !window.isVisible()) window.show();
  if (process.platform !== "darwin" || window.isVisible()) return;
  const { promise: visible, resolve } = Promise.withResolvers<void>();
  const events = listenTo(window);
  const check = () => window.isVisible() && resolve();
  events.on("show", check);
  events.on("restore", check);
  events.on("closed", resolve);
  await visible;
  events.stop();
}
