import { app } from "electron";
import { getProcessArguments } from "../../lifecycle/launchArguments.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { packagedBuildInformation } from "../../platform/packageInformation.ts";
import { registerDeepLinkProtocolClient } from "../../platform/protocolRegistration.ts";
import { getAppUserModelId, getToastActivatorId } from "../../platform/windowsSystem.ts";
import {
  finishInterruptedAppDataReset,
  RESET_APP_DATA_SWITCH,
  resetAppDataAndRelaunch,
} from "./appDataReset.ts";
import { applyChromiumSwitches } from "./chromiumSwitches.ts";

const logger = createLogger("app");

/**
 * Applies the settings that must be in place before Electron is ready. Resolves to false if the process is
 * exiting instead. 'ready' can fire as soon as anything yields to the event loop, so the only await, the
 * relaunch after a reset, comes last. If that relaunch fails, the app continues with its switches already
 * applied.
 */
export async function performPlatformStartup(): Promise<boolean> {
  applyIdentity();
  const launchArguments = getProcessArguments();
  const isResetRequested = launchArguments.includes(RESET_APP_DATA_SWITCH);
  if (isResetRequested && process.mas) {
    logger.warn("Ignoring unsupported app-data reset in a MAS build");
    app.exit(1);
    return false;
  }
  if (!app.requestSingleInstanceLock()) {
    app.exit(0);
    return false;
  }
  registerDeepLinkProtocolClient();
  applyChromiumSwitches(launchArguments);
  if (isResetRequested) return !(await resetAppDataAndRelaunch());
  finishInterruptedAppDataReset();
  return true;
}

function applyIdentity(): void {
  if (process.platform === "linux") app.setDesktopName(packagedBuildInformation.linuxDesktopName);
  // Microsoft Store builds get their identity from the package.
  if (process.platform === "win32" && !process.windowsStore) {
    app.setAppUserModelId(getAppUserModelId());
    app.setToastActivatorCLSID(getToastActivatorId());
  }
}
