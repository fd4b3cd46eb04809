/*
 * Turns the application's dialogs, a page's JavaScript dialogs and download prompts into entries
 * of one message box registry. The asynchronous paths open a box there and wait for its answer,
 * while the synchronous one asks the registry for an answer at once.
 */
import { basename, dirname, join } from "node:path";
import type { BaseWindow, Dialog, MessageBoxOptions } from "electron";
import type { PageDialog, PageDialogAnswer, SaveDialog } from "../../engine/applicationHooks.ts";
import { getPath } from "../application/paths.ts";
import { isReady } from "../application/readiness.ts";
import { unbuilt } from "../unbuilt.ts";
import { answerMessageBoxSync, openMessageBox } from "./messageBoxRegistry.ts";

function requireReadyDialog(): void {
  if (!isReady()) throw new Error("dialog module can only be used after app is ready");
}

export const dialog: Dialog = {
  async showMessageBox(windowOrOptions: BaseWindow | MessageBoxOptions | null, options?: MessageBoxOptions) {
    // Inside an async method this becomes a rejected promise, whereas `showMessageBoxSync` throws
    // directly.
    requireReadyDialog();
    // A second argument means that the first is the window; null there opens a box without one.
    if (options) return openMessageBox(options, (windowOrOptions as BaseWindow | null) ?? undefined);
    return openMessageBox(windowOrOptions as MessageBoxOptions);
  },

  showMessageBoxSync(windowOrOptions: BaseWindow | MessageBoxOptions, options?: MessageBoxOptions) {
    requireReadyDialog();
    return answerMessageBoxSync(options ?? (windowOrOptions as MessageBoxOptions));
  },

  /** Blocks in Electron. Here it returns immediately, because blocking would hang an unattended run. */
  showErrorBox(title: string, content: string) {
    console.error(`${title}\n${content}`);
    // Before 'ready' the console line is all there is. Afterwards the box opens too, and nobody
    // waits for its answer.
    if (isReady()) void openMessageBox({ type: "error", message: title, detail: content });
  },

  ...unbuilt("dialog", [
    "showCertificateTrustDialog",
    "showOpenDialog",
    "showOpenDialogSync",
    "showSaveDialog",
    "showSaveDialogSync",
  ]),
};

/** Shows a page's JavaScript dialog. */
export async function showPageDialog(
  window: BaseWindow | null,
  { type, message, checkboxLabel }: PageDialog,
): Promise<PageDialogAnswer> {
  // The last button doubles as the cancel button. For an alert that is OK at index 0, so
  // dismissing it still counts as accepted; otherwise it is Cancel at index 1, which does not.
  const buttons = type === "alert" ? ["OK"] : ["OK", "Cancel"];
  const { response, checkboxChecked } = await openMessageBox(
    { message, buttons, checkboxLabel, cancelId: buttons.length - 1 },
    window ?? undefined,
  );
  return { accept: response === 0, checkboxChecked };
}

/** A download's save dialog, reduced to a message box that offers one path. */
export async function showDownloadDialog(
  window: BaseWindow | null | undefined,
  { title, fileName, defaultPath = join(getPath("downloads"), fileName) }: SaveDialog,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { response } = await openMessageBox(
    {
      title,
      message: basename(defaultPath),
      detail: `Save in ${dirname(defaultPath)}`,
      buttons: ["Save", "Cancel"],
      signal,
    },
    window ?? undefined,
    { isFileDialog: true },
  );
  // Only the chosen path is returned; nothing is written here, and `undefined` means that Save was
  // not chosen.
  return response === 0 ? defaultPath : undefined;
}
