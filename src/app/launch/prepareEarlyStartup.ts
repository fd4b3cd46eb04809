import fs from "node:fs";
import path from "node:path";
import { app, dialog, Menu } from "electron";
import { startup as startupTexts } from "../../i18n/en/startup.shared.ts";
import { applyLocalAppSchemeTrust, registerLocalAppScheme } from "../../ipc/localPages.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isProfileLocked } from "../../platform/instanceLock.ts";
import { packageJsonInformation } from "../../platform/packageInformation.ts";
import {
  FORBIDDEN_PACKAGED_SWITCHES,
  getPackagedCommandLineSwitchName,
  sanitizePackagedRuntimeEnvironment,
} from "./launchHardening.ts";

const logger = createLogger("app/dev");

/** Returns true if start-up may continue. Otherwise shows an error, exits with code 1 and returns false. */
export function prepareEarlyStartup(): boolean {
  applyAppBranding();
  // Electron's default menu offers Reload and DevTools, and handles their accelerators even while the menu
  // bar is hidden. Setting null this early keeps it from being created.
  Menu.setApplicationMenu(null);
  registerLocalAppScheme();
  applyLocalAppSchemeTrust();
  try {
    sanitizePackagedRuntimeEnvironment(app.isPackaged);
  } catch {
    console.error("Zorbel refused an unsafe packaged launch configuration");
    // The dialog may have to wait for 'ready', and switches such as --remote-debugging-port act before that.
    for (const name of FORBIDDEN_PACKAGED_SWITCHES) app.commandLine.removeSwitch(name);
    const { title, appImageSandbox, launchOverride } = startupTexts.unsafeLaunch;
    return refuseStartup(title, isAppImageWithoutSandbox() ? appImageSandbox : launchOverride);
  }
  try {
    setUserDataDirectory();
  } catch {
    return refuseProfile();
  }
  return true;
}

/**
 * Exits silently if a running instance received this launch. `requestSingleInstanceLock` also returns false if the
 * lock cannot be created.
 */
export function exitWithoutInstanceLock(): void {
  if (isProfileLocked()) app.exit(0);
  else refuseProfile();
}

/**
 * Handles an error thrown while the application module loads. Electron would only warn about it, and leave a
 * process without a window that holds the single-instance lock.
 */
export function handleLoadFailure(error: unknown): void {
  logger.error("Failed to load the application:", error);
  refuseStartup(startupTexts.failed.title, startupTexts.failed.appShell);
}

function applyAppBranding(): void {
  const suffix = process.platform === "darwin" && !app.isPackaged ? " Dev" : "";
  app.setName(packageJsonInformation.productName + suffix);
}

function refuseProfile(): false {
  console.error("Zorbel could not prepare its local profile");
  return refuseStartup(startupTexts.failed.title, startupTexts.failed.profile);
}

function refuseStartup(title: string, message: string): false {
  const explainAndExit = () => {
    try {
      dialog.showErrorBox(title, message);
    } catch {
      // If the dialog cannot be shown, the exit code still reports the failure.
    }
    app.exit(1);
  };
  // On Linux, `showErrorBox` only writes to stderr until Electron is ready.
  if (process.platform === "linux") void app.whenReady().then(explainAndExit);
  else explainAndExit();
  return false;
}

function isAppImageWithoutSandbox(): boolean {
  return (
    process.platform === "linux" &&
    Boolean(process.env.APPIMAGE) &&
    process.argv.slice(1).some((argument) => getPackagedCommandLineSwitchName(argument) === "no-sandbox")
  );
}

/** Gives unpackaged builds a separate profile, so that they never touch the installed app's data. */
function setUserDataDirectory(): void {
  if (app.isPackaged || process.mas) return;
  const chosen = process.env.ZORBEL_DEV_USER_DATA?.trim();
  if (chosen && (!path.isAbsolute(chosen) || chosen.includes("\0"))) {
    throw new Error("ZORBEL_DEV_USER_DATA must be an absolute path");
  }
  const folder = chosen || path.join(app.getPath("appData"), `${app.getName()} (development)`);
  const status = fs.lstatSync(folder, { throwIfNoEntry: false });
  if (!status) fs.mkdirSync(folder, { recursive: true, mode: 0o700 });
  else if (!status.isDirectory()) throw new Error("Desktop development user-data path is not a directory");
  logger.info(`Setting user data directory to ${folder}`);
  app.setPath("userData", folder);
  app.setPath("sessionData", folder);
}
