import { app, dialog } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { relaunchApp } from "../../lifecycle/relaunch.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { blockStateWritesUntilRestart } from "../../state/database/database.ts";

const logger = createLogger("main");

/** Continues with defaults and blocks writes, so that the unreadable state is not overwritten. */
export function handlePersistedStateLoadFailure(error: unknown): void {
  blockStateWritesUntilRestart();
  logger.error("Persisted settings could not be loaded; continuing with defaults", error);
  if (isTerminalActionActive()) return;
  offerRestart().catch((failure) => logger.error("Failed to show saved-data recovery guidance:", failure));
}

async function offerRestart(): Promise<void> {
  const { response } = await dialog.showMessageBox({
    type: "error",
    title: t("startup.savedDataUnreadable.title"),
    message: t("startup.savedDataUnreadable.message"),
    detail: t("startup.savedDataUnreadable.detail", { path: app.getPath("userData") }),
    buttons: [t("startup.savedDataUnreadable.restart"), t("startup.savedDataUnreadable.continue")],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  if (response === 0 && !isTerminalActionActive()) await relaunchApp();
}
