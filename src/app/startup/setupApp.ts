/*
 * Puts the app-wide behaviour in place: guards and user agents for pages, and the responses to
 * activation and to the last window closing. `setupApp` itself runs synchronously, while the work
 * that needs a ready Electron is attached to `whenReady` and does not delay the caller.
 */
import { app, BrowserWindow } from "electron";
import { preserveLaunchIntentDuringQuit } from "../../lifecycle/launchDuringQuit.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { captureLoginItemLaunchState } from "../../platform/loginItemLaunch.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { setAppVersion } from "../../state/live/appVersion.shared.ts";
import { guardEveryPage } from "../launch/pageGuards.ts";
import { setUpUserAgents } from "../launch/userAgents.ts";
import { logPerformanceDiagnostics } from "../recovery/performanceDiagnostics.ts";

const logger = createLogger("app");

const PERFORMANCE_DIAGNOSTICS_DELAY_MS = 5000;

/** Installs app-wide listeners that last for the life of the process. Call before Electron is ready. */
export function setupApp(): void {
  guardEveryPage();
  setUpUserAgents();
  app.on("activate", activate);
  app.on("window-all-closed", quitWithLastWindow);
  app
    .whenReady()
    .then(() => {
      captureLoginItemLaunchState();
      // Without `unref`, the pending timer would count as work that keeps the event loop alive.
      setTimeout(logPerformanceDiagnostics, PERFORMANCE_DIAGNOSTICS_DELAY_MS).unref();
    })
    .catch((error) => logger.warn("Could not capture login launch state:", error));
  setAppVersion(app.getVersion());
}

function activate(): void {
  // If the quit code has taken over the activation, no window is revealed, since the app is on its
  // way out.
  if (preserveLaunchIntentDuringQuit([])) return;
  revealRootWindowForUserActivation().catch((error) => logger.warn("Could not activate window:", error));
}

/**
 * Electron quits by default when the last window closes, but not once this event has a listener,
 * so the quit has to be requested here.
 */
function quitWithLastWindow(): void {
  const { length } = BrowserWindow.getAllWindows();
  if (process.platform === "darwin") {
    logger.debug("All windows closed on macOS, keeping application active");
  } else if (length > 0) {
    logger.debug(`${length} window(s) still exist, not quitting`);
  } else {
    logger.debug("No windows remaining, quitting application");
    app.quit();
  }
}
