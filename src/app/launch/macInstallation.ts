import { app, dialog } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("app");

/**
 * Started from its disk image, Zorbel could never update itself. True when it is being moved to Applications, from
 * where the system starts it again; a link that is waiting would not survive that, so it goes first.
 */
export async function offerMacInstallation(hasPendingDeepLinkLaunch: () => boolean): Promise<boolean> {
  if (!isRunningFromInstaller() || hasPendingDeepLinkLaunch()) return false;
  if (!(await askToMove()) || hasPendingDeepLinkLaunch()) return false;
  try {
    return app.moveToApplicationsFolder({ conflictHandler: mayReplaceInstalledCopy });
  } catch (error) {
    logger.warn("Could not move Zorbel to Applications", error);
    await explainMovingByHand().catch((failure) =>
      logger.warn("Could not show installation guidance", failure),
    );
    return false;
  }
}

function isRunningFromInstaller(): boolean {
  if (process.platform !== "darwin" || !app.isPackaged || process.mas) return false;
  // macOS runs a download that was never moved from a read-only place of its own.
  const isReadOnlyPlace =
    process.execPath.startsWith("/Volumes/") || process.execPath.includes("/AppTranslocation/");
  return isReadOnlyPlace && !app.isInApplicationsFolder();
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

/** The system wants its answer within the call. */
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

async function explainMovingByHand(): Promise<void> {
  await dialog.showMessageBox({
    type: "warning",
    message: t("startup.macInstall.failed.message"),
    detail: t("startup.macInstall.failed.detail"),
    buttons: [t("startup.macInstall.failed.continue")],
  });
}
