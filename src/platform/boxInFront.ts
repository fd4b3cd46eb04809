import { type BrowserWindow, dialog, type MessageBoxOptions } from "electron";

/** For a question that must not be missed: its window is brought back first. Without one it stands alone. */
export async function showBoxInFront(options: MessageBoxOptions, parent?: BrowserWindow): Promise<number> {
  if (!parent || parent.isDestroyed()) return (await dialog.showMessageBox(options)).response;
  if (parent.isMinimized()) parent.restore();
  if (!parent.isVisible()) parent.show();
  return (await dialog.showMessageBox(parent, options)).response;
}
