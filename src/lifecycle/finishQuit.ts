import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("main");

const WINDOWS_CLOSE_TIMEOUT_MS = 3000;

/**
 * The last act, once all is saved. The platform still asks each window's page, and one that hangs or refuses would
 * keep a process alive that nobody sees, and that lets no other start.
 */
export function finishQuit(): void {
  setTimeout(() => {
    logger.warn("[Main before-quit] Closing the windows reached its shutdown deadline; exiting");
    app.exit(0);
  }, WINDOWS_CLOSE_TIMEOUT_MS).unref();
  app.quit();
}
