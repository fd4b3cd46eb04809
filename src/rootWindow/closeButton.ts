import { app, type BrowserWindow } from "electron";
import { isRootWindowCloseAllowed, isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { hideWindow } from "../platform/windowPresence.ts";
import { isMinimizeOnCloseEnabledAtom, isTrayIconEnabledAtom } from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { isMeetingDisruptionRisk } from "../workspaceContents/disruptionRisk.ts";
import { isTrayIconAvailable, isTrayIconShown } from "./activeTrayIcon.ts";
import { leaveFullScreenBeforeHide, recordVisibilityIntent } from "./visibility.ts";

const logger = createLogger("rootWindow");

/**
 * The root window closes only when the app quits. The close button hides or minimises it if the user can get
 * it back (dock, taskbar or tray), and otherwise quits.
 */
export async function handleRootWindowClose(window: BrowserWindow, event: Electron.Event): Promise<void> {
  if (isRootWindowCloseAllowed() || window.isDestroyed()) return;
  event.preventDefault();
  const isLatest = recordVisibilityIntent("hide");
  try {
    await leaveFullScreenBeforeHide(window);
    const hasTrayIcon = desktopStore.get(isTrayIconEnabledAtom) && (await isTrayIconShown());
    // If a quit has hidden the window in the meantime, `minimize` would show it again.
    if (!isLatest() || window.isDestroyed() || isRootWindowInTerminalDrain()) return;
    if (process.platform !== "linux") window.blur();
    applyCloseBehavior(window, hasTrayIcon);
  } catch (error) {
    logger.error("Error in close event handler:", error);
    closeWithoutLoss(window);
  }
}

function applyCloseBehavior(window: BrowserWindow, hasTrayIcon: boolean): void {
  if (process.platform === "win32" && desktopStore.get(isMinimizeOnCloseEnabledAtom)) window.minimize();
  else if (process.platform === "darwin" || hasTrayIcon) hideWindow(window);
  else app.quit();
}

/** Fallback for when the close handler throws. Must not end a call or a recording. */
function closeWithoutLoss(window: BrowserWindow): void {
  if (window.isDestroyed()) return;
  if (isMeetingDisruptionRisk()) {
    recordVisibilityIntent("show");
    window.show();
  } else if (process.platform === "darwin" || isTrayIconAvailable()) {
    hideWindow(window);
  } else {
    app.quit();
  }
}
