/*
 * Turns a failed start-up into an orderly exit: it claims the quit, tells the user, runs the quit
 * preparation and ends the process. The dialog and the preparation each catch their own errors, so
 * a failure in either still leads on to the exit.
 */
import { app, dialog } from "electron";
import { mainI18n } from "../../i18n/mainI18n.ts";
import { t } from "../../i18n/translate.shared.ts";
import { exitApp } from "../../lifecycle/exitApp.ts";
import {
  claimTerminalAction,
  isQuitPreparationRegistered,
  isTerminalActionActive,
  isTerminalActionOwnedBy,
  prepareAppForQuit,
} from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { CookieStorageMigrationError } from "../../palvix/partitions/storage/cookieStorageMigration.ts";

const logger = createLogger("main");

/** Shows an error dialog and exits with code 1. Only logs the error if shutdown has already begun. */
export async function handleStartupFailure(error: unknown): Promise<void> {
  logger.error("Failed to start application:", error);
  if (isTerminalActionActive()) return;
  claimTerminalAction("quit");
  try {
    // Start-up may have failed before the translations were set up, and the dialog texts need
    // them.
    mainI18n.setUp();
    // On Linux, `showErrorBox` only writes to stderr until Electron is ready.
    if (process.platform === "linux") await app.whenReady();
    const cause = error instanceof CookieStorageMigrationError ? "signInStorage" : "appShell";
    dialog.showErrorBox(t("startup.failed.title"), t(`startup.failed.${cause}`));
  } catch (failure) {
    logger.error("Failed to show startup failure dialog:", failure);
  }
  // An early failure can come before the preparation is registered, and then there is none to run.
  if (isQuitPreparationRegistered()) {
    await prepareAppForQuit().catch((failure) =>
      logger.error("Failed to prepare application after startup failure:", failure),
    );
  }
  // Another terminal action may have taken over during the awaits, in which case the exit is left
  // to it.
  if (isTerminalActionOwnedBy("quit")) exitApp(1);
}
