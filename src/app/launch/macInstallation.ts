import { app, dialog } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("app");

/**
 * Offers to move the app to /Applications, because it cannot update itself from a disk image. Resolves to
 * true if the move started, which relaunches the app. Skipped while a deep link is pending, since the
 * relaunch would lose it.
 */
export async function offerMacInstallation(hasPendingDeepLinkLaunch: () => boolean): Promise<boolean> {
  if (!isRunningFromInstaller() || hasPendingDeepLinkLaunch()) return false;
  if (!(await askToMove()) || hasPendingDeepLinkLaunch()) return false;
  try {
    return app.moveToApplicationsFolder({ conflictHandler: mayReplaceInstalledCopy });
  } catch (error) {
    logger.warn("Could not move Zorbel to Applications", error);
    await showManualMoveInstructions().catch((failure) =>
      logger.warn("Could not show installation guidance", failure),
    );
    return false;
  }
}

function isRunningFromInstaller(): boolean {
  if (process.platform !== "darwin" || !app.isPackaged || process.mas) return false;
  // App Translocation: macOS runs a downloaded app that was never moved from a read-only temporary path.
  const isReadOnlyLocation =
    process.execPath.startsWith("/Volumes/") || process.execPath.includes("/AppTranslocation/");
  return isReadOnlyLocation && !app.isInApplicationsFolder();
}

async function askToMove(): Promise<boolean> {
  const { response } = await dialog.showMessageBox({
    type: "question",
    title: t("startup.macInstall.title"),
    message: t("startup.macInstall.message"),
    detail: t("startup.macInstall.detail"),
    buttons: [t("startup.macInstall.move"), t("startup.macInstall.notNow")],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  return response === 0;
}

/** Uses synchronous dialogs because `conflictHandler` must return its result synchronously. */
function mayReplaceInstalledCopy(conflict: "exists" | "existsAndRunning"): boolean {
  if (conflict === "existsAndRunning") {
    dialog.showMessageBoxSync({
      type: "info",
      message: t("startup.macInstall.alreadyRunning.message"),
      detail: t("startup.macInstall.alreadyRunning.detail"),
      buttons: [t("startup.macInstall.alreadyRunning.ok")],
    });
    return false;
  }
  const response = dialog.showMessageBoxSync({
    type: "question",
    message: t("startup.macInstall.replace.message"),
    detail: t("startup.macInstall.replace.detail"),
    buttons: [t("startup.macInstall.replace.replace"), t("startup.macInstall.replace.cancel")],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  });
  return response === 0;
}

async function showManualMoveInstructions(): Promise<void> {
  await dialog.showMessageBox({
    type: "warning",
    message: t("startup.macInstall.failed.message"),
    detail: t("startup.macInstall.failed.detail"),
    buttons: [t("startup.macInstall.failed.continue")],
  });
}
