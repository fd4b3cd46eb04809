import { app, dialog } from "electron";
import { startup as startupTexts } from "../../i18n/en/startup.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  isProfileLocked,
  isProfileLockedElsewhere,
  removeInstanceLock,
} from "../../platform/instanceLock.ts";
import { refuseProfile, refuseStartup } from "./prepareEarlyStartup.ts";

const logger = createLogger("app");

/**
 * Exits silently if a running instance received this launch. `requestSingleInstanceLock` also returns false if
 * the lock cannot be created, or if another computer holds it on a shared drive.
 */
export function exitWithoutInstanceLock(): void {
  const profile = app.getPath("userData");
  if (!isProfileLocked(profile)) refuseProfile();
  else if (!isProfileLockedElsewhere(profile)) app.exit(0);
  else if (process.platform === "linux") void offerToUnlock(profile).catch(refuseProfile);
  else refuseStartup(startupTexts.failed.title, startupTexts.failed.profileInUse);
}

/**
 * On Linux, Chromium also refuses a lock that a crash has left if the computer's name has changed since. Zorbel would
 * never start again if the user could not remove it.
 */
async function offerToUnlock(profile: string): Promise<void> {
  const { title, profileInUse, staleLock } = startupTexts.failed;
  logger.error(profileInUse);
  await app.whenReady();
  const { response } = await dialog.showMessageBox({
    type: "error",
    title,
    message: profileInUse,
    detail: staleLock.detail,
    buttons: [staleLock.quit, staleLock.open],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  if (response !== 1) return app.exit(1);
  removeInstanceLock(profile);
  // Too late to start here: much has to happen before Electron is ready.
  const [{ relaunchApp }, { getProcessArguments }] = await Promise.all([
    import("../../lifecycle/relaunch.ts"),
    import("../../lifecycle/launchArguments.ts"),
  ]);
  // The arguments may contain the link that the user opened.
  if (!(await relaunchApp(...getProcessArguments()))) app.exit(1);
}
