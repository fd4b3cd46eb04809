import { type BrowserWindow, dialog, type MessageBoxOptions } from "electron";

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
  revealDialogParent(parent);
  return (await dialog.showMessageBox(parent, options)).response;
}

/**
 * Restores and shows a window so that a dialog can be attached to it. `isRaised` also brings a visible window to
 * the front.
 */
export function revealDialogParent(window: BrowserWindow, { isRaised = false } = {}): void {
  if (window.isMinimized()) window.restore();
  if (isRaised || !window.isVisible()) window.show();
}
