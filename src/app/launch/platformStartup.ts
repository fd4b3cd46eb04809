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
import { applyEngineSwitches } from "./engineSwitches.ts";

const logger = createLogger("app");

/**
 * Settles what can be settled only before the platform is ready. False when this process ends instead.
 *
 * The platform becomes ready as soon as anything waits for the event loop, so the one thing that may wait, the
 * relaunch after a reset, comes last: when it fails, the application goes on with its switches in force.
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
  applyEngineSwitches(launchArguments);
  if (isResetRequested) return !(await resetAppDataAndRelaunch());
  finishInterruptedAppDataReset();
  return true;
}

function applyIdentity(): void {
  if (process.platform === "linux") app.setDesktopName(packagedBuildInformation.linuxDesktopName);
  // The store gives its applications an identity of their own.
  if (process.platform === "win32" && !process.windowsStore) {
    app.setAppUserModelId(getAppUserModelId());
    app.setToastActivatorCLSID(getToastActivatorId());
  }
}
