import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { exitApp } from "./exitApp.ts";

const logger = createLogger("main");

const WINDOWS_CLOSE_TIMEOUT_MS = 3000;

/**
 * Final step of a quit, after everything is saved. `app.quit` still runs each window's unload handlers. A
 * page that hangs or cancels would leave an invisible process holding the single-instance lock, so exit after
 * a timeout.
 */
export function finishQuit(): void {
  setTimeout(() => {
    logger.warn("[Main before-quit] Closing the windows reached its shutdown deadline; exiting");
    exitApp(0);
  }, WINDOWS_CLOSE_TIMEOUT_MS).unref();
  app.quit();
}
