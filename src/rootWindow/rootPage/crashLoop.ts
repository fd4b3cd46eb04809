import { app, type BrowserWindow } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { showDialog } from "../showDialog.ts";

const logger = createLogger("rootWindow");

/** Resolves to true if the relaunch goes ahead. */
export type Relaunch = () => Promise<boolean>;

/**
 * Offers to restart or quit after repeated root renderer crashes, when another reload is unlikely to help.
 * The workspace views are still running, so a restart during a call needs confirmation.
 */
export async function offerRestartAfterCrashLoop(
  window: BrowserWindow,
  relaunchApp: Relaunch,
): Promise<void> {
  const wantsRestart = await askForRestart(window);
  if (isRootWindowInTerminalDrain()) return;
  if (wantsRestart) {
    const isConfirmed = await confirmMeetingDisruption("restart", { parentWindow: window });
    if (!isConfirmed || isRootWindowInTerminalDrain() || (await relaunchApp())) return;
    logger.error("[RootWindow] relaunch failed after renderer crash loop");
  }
  app.quit();
}

async function askForRestart(window: BrowserWindow): Promise<boolean> {
  const leave = process.platform === "win32" ? "exit" : "quit";
  const answer = await showDialog({
    parent: window,
    type: "error",
    title: t("dialog.rootRendererCrashLoop.title"),
    message: t("dialog.rootRendererCrashLoop.message"),
    detail: t("dialog.rootRendererCrashLoop.detail"),
    buttons: [t("dialog.rootRendererCrashLoop.restart"), t(`dialog.rootRendererCrashLoop.${leave}`)],
    defaultId: 0,
    cancelId: 1,
  });
  return answer?.response === 0;
}
