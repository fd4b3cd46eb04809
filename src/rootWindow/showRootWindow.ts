import { app, type BrowserWindow, type Rectangle } from "electron";
import { isRootWindowInTerminalDrain } from "../lifecycle/closeGate.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { wasOpenedAtLogin } from "../platform/loginItemLaunch.ts";
import { hideWindow, isWindowHidden } from "../platform/windowPresence.ts";
import { isTrayIconEnabledAtom, rootWindowStateAtom } from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { applyLaunchSplashChrome, restoreChromeBackgroundAfterSplash } from "./chrome.ts";
import { markLaunchSplashShellReady, showLaunchSplash } from "./launchSplash/launchSplashView.ts";
import { loadRootWindowOwned } from "./rootPage/rootPage.ts";
import { getLiveRootWindow, getRootWindow } from "./rootWindow.ts";
import { correctBoundsAfterMacShow, resolveRootWindowBounds } from "./rootWindowBounds.ts";
import { setupRootWindow } from "./setupRootWindow.ts";
import { getLatestVisibilityIntent, revealWindow } from "./visibility.ts";
import { applyRootWindowState, isInitialRootWindowStateApplied } from "./windowState.ts";

const logger = createLogger("rootWindow");

/** A hidden start is honoured only if the dock or a tray icon lets the user open the window. */
function isBackgroundLaunch(): boolean {
  const isWanted = app.commandLine.hasSwitch("start-hidden") || wasOpenedAtLogin();
  return isWanted && (process.platform === "darwin" || desktopStore.get(isTrayIconEnabledAtom));
}

function resolveStoredBounds(): Rectangle {
  return resolveRootWindowBounds(desktopStore.get(rootWindowStateAtom));
}

/**
 * Shows the window with the splash as soon as its saved bounds are known, before the root page loads. Returns
 * false if the window stays hidden.
 */
export function presentRootWindowUnderLaunchSplash(): boolean {
  const window = getLiveRootWindow();
  if (!window || isInitialRootWindowStateApplied() || isRootWindowInTerminalDrain()) return false;
  if (getLatestVisibilityIntent() === "hide" || isBackgroundLaunch()) return false;

  applyLaunchSplashChrome(window);
  showLaunchSplash(window, { version: app.getVersion(), onHidden: restoreChromeBackgroundAfterSplash });
  const intendedBounds = resolveStoredBounds();
  applyRootWindowState(window, { restoreVisibility: true, intendedBounds });
  showAsIntended(window);
  correctBoundsAfterMacShow(window, intendedBounds);
  return true;
}

/**
 * Loads the root page and shows the window. The user may hide or reveal the window in the meantime, so each
 * step checks the latest visibility intent.
 */
export async function showRootWindow(): Promise<void> {
  const window = await getRootWindow();
  const isPresentedUnderSplash = isInitialRootWindowStateApplied();
  const isInBackground = isBackgroundLaunch();
  const intendedBounds = resolveStoredBounds();
  const applyStateOnce = (mayShow: boolean) => {
    if (isInitialRootWindowStateApplied()) return;
    const restoreVisibility = mayShow && getLatestVisibilityIntent() !== "hide";
    applyRootWindowState(window, { restoreVisibility, intendedBounds });
  };

  await loadRootWindowOwned(window, () => {
    if (!isInBackground && !isRootWindowInTerminalDrain()) applyStateOnce(true);
  });
  markLaunchSplashShellReady();
  if (isRootWindowInTerminalDrain()) return;

  const startsHidden = isInBackground && getLatestVisibilityIntent() !== "show";
  applyStateOnce(!startsHidden);
  if (startsHidden) {
    logger.debug("Start application in background");
    hideWindow(window);
  } else {
    showAsIntended(window);
    if (!isPresentedUnderSplash) correctBoundsAfterMacShow(window, intendedBounds);
  }
  setupRootWindow(window);
}

function showAsIntended(window: BrowserWindow): void {
  const intent = getLatestVisibilityIntent();
  if (intent === "show") revealWindow(window);
  else if (intent !== "hide" && isWindowHidden(window)) window.show();
}
