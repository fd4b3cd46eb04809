import { readFileSync } from "node:fs";
import path from "node:path";
import { app, type BrowserWindow } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { relaunchApp, requestManualRestart } from "../../lifecycle/relaunch.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isBundleMoved } from "../../platform/movedBundle.ts";
import { isWindowOnScreen } from "../../platform/windowPresence.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { showDialog } from "../../rootWindow/showDialog.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";

const logger = createLogger("app");

/**
 * macOS: asks for a restart, once, if a page crashes after the app's bundle was moved, or replaced by another user's
 * update or an administrator. Chromium starts new renderers from that bundle, which then fail.
 */
export function watchForReplacedBundle(): void {
  if (process.platform !== "darwin" || !app.isPackaged) return;
  let wasAsked = false;
  app.on("render-process-gone", (_event, contents, { reason }) => {
    const window = getLiveRootWindow();
    // The root page's own recovery offers a restart if reloading does not help.
    if (wasAsked || reason === "clean-exit" || !window || contents === window.webContents) return;
    if (!isWindowOnScreen(window)) return;
    const isMoved = isBundleMoved();
    if (!isMoved && !isBundleReplaced()) return;
    wasAsked = true;
    if (isMoved) void requestManualRestart();
    else
      offerRestart(window).catch((error) => logger.warn("Could not offer a restart after an update", error));
  });
}

function isBundleReplaced(): boolean {
  try {
    const file = path.join(path.dirname(process.execPath), "..", "Info.plist");
    const [, version] = /<key>CFBundleShortVersionString<\/key>\s*<string>(.+?)</.exec(
      readFileSync(file, "utf8"),
    )!;
    return version !== app.getVersion();
  } catch {
    return false;
  }
}

async function offerRestart(parent: BrowserWindow): Promise<void> {
  const answer = await showDialog({
    parent,
    type: "warning",
    message: t("dialog.replacedBundle.message"),
    detail: t("dialog.replacedBundle.detail"),
    buttons: [t("dialog.replacedBundle.restart"), t("dialog.replacedBundle.later")],
    defaultId: 0,
    cancelId: 1,
  });
  if (answer?.response !== 0) return;
  if (await confirmMeetingDisruption("restart", { parentWindow: parent })) await relaunchApp();
}
