import { app, type BrowserWindow } from "electron";
import { isRootWindowCloseAllowed, isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isMinimizeOnCloseEnabledAtom, isTrayIconEnabledAtom } from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { isMeetingDisruptionRisk } from "../workspaceContents/disruptionRisk.ts";
import { isTrayIconAvailable } from "./activeTrayIcon.ts";
import { leaveFullScreenBeforeHide, recordVisibilityIntent } from "./visibility.ts";

const logger = createLogger("rootWindow");

/** The window only ever closes with the application. Its button hides it where there is a way back, and quits elsewhere. */
export async function handleRootWindowClose(window: BrowserWindow, event: Electron.Event): Promise<void> {
  if (isRootWindowCloseAllowed() || window.isDestroyed()) return;
  event.preventDefault();
  const isLatest = recordVisibilityIntent("hide");
  try {
    await leaveFullScreenBeforeHide(window);
    // Minimising would bring a window back that the quit has just hidden.
    if (!isLatest() || window.isDestroyed() || isRootWindowInTerminalDrain()) return;
    if (process.platform !== "linux") window.blur();
    applyCloseBehavior(window);
  } catch (error) {
    logger.error("Error in close event handler:", error);
    closeWithoutLoss(window);
  }
}

function applyCloseBehavior(window: BrowserWindow): void {
  const hasTrayIcon = desktopStore.get(isTrayIconEnabledAtom) && isTrayIconAvailable();
  if (process.platform === "win32" && desktopStore.get(isMinimizeOnCloseEnabledAtom)) window.minimize();
  else if (process.platform === "darwin" || hasTrayIcon) window.hide();
  else app.quit();
}

/** A failure of ours must not end a call or a recording. */
function closeWithoutLoss(window: BrowserWindow): void {
  if (window.isDestroyed()) return;
  if (isMeetingDisruptionRisk()) {
    recordVisibilityIntent("show");
    window.show();
  } else if (process.platform === "darwin" || isTrayIconAvailable()) {
    window.hide();
  } else {
    app.quit();
  }
}
