/*
 * Asks the user whether to restart or quit after repeated renderer crashes, and quits if the
 * restart does not come about.
 */
import { app, type BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { relaunchApp } from "../app/relaunch.ts";
import { t } from "../i18n/translate.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isRootWindowInTerminalDrain } from "./visibility.ts";

const logger = createLogger("rootWindow");

/** The shell keeps dying: reloading it once more helps nobody, a fresh process may. */
export async function offerRestartAfterCrashLoop(window: BrowserWindow): Promise<void> {
  // A quit already in progress needs no question.
  if (isRootWindowInTerminalDrain()) return;
  const options: MessageBoxOptions = {
    type: "error",
    title: t("dialog.rootRendererCrashLoop.title"),
    message: t("dialog.rootRendererCrashLoop.message"),
    detail: t("dialog.rootRendererCrashLoop.detail"),
    buttons: [
      t("dialog.rootRendererCrashLoop.restart"),
      t(
        process.platform === "win32"
          ? "dialog.rootRendererCrashLoop.exit"
          : "dialog.rootRendererCrashLoop.quit",
      ),
    ],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  };
  // A destroyed window cannot be a parent, and a hidden one would be shown by its dialog, so the
  // dialog then stands alone.
  const { response } = await (window.isDestroyed() || !window.isVisible()
    ? dialog.showMessageBox(options)
    : dialog.showMessageBox(window, options));
  // Checked again because a quit may have begun while the dialog was open.
  if (isRootWindowInTerminalDrain()) return;
  // Response 0 is the restart button. A failed relaunch falls through to the quit below, as does
  // response 1, which also stands for a dismissed dialog.
  if (response === 0 && (await relaunchApp())) return;
  if (response === 0) logger.error("[RootWindow] relaunch failed after renderer crash loop");
  app.quit();
}
