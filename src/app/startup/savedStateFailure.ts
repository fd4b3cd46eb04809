import { app } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { relaunchApp } from "../../lifecycle/relaunch.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { showDialog } from "../../rootWindow/showDialog.ts";
import { blockStateWritesUntilRestart } from "../../state/database/database.ts";
import { bootstrapState } from "./bootstrap.ts";

const logger = createLogger("main");

/** Continues with defaults and blocks writes, so that the unreadable state is not overwritten. */
export function handlePersistedStateLoadFailure(error: unknown): void {
  blockStateWritesUntilRestart();
  logger.error("Persisted settings could not be loaded; continuing with defaults", error);
}

/**
 * Call once the root window has been shown: on macOS, a dialog without a visible parent would block the main
 * process, and the start-up with it.
 */
export function warnAboutUnreadableState(): void {
  if (bootstrapState.didHydratePersistedState || isTerminalActionActive()) return;
  offerRestart().catch((failure) => logger.error("Failed to show saved-data recovery guidance:", failure));
}

async function offerRestart(): Promise<void> {
  const answer = await showDialog({
    type: "error",
    title: t("startup.savedDataUnreadable.title"),
    message: t("startup.savedDataUnreadable.message"),
    detail: t("startup.savedDataUnreadable.detail", { path: app.getPath("userData") }),
    buttons: [t("startup.savedDataUnreadable.restart"), t("startup.savedDataUnreadable.continue")],
    defaultId: 0,
    cancelId: 1,
  });
  if (answer?.response === 0 && !isTerminalActionActive()) await relaunchApp();
}
