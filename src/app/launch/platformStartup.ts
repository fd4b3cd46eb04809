import { app } from "electron";
import { exitApp } from "../../lifecycle/exitApp.ts";
import { getProcessArguments } from "../../lifecycle/launchArguments.ts";
import { relaunchApp } from "../../lifecycle/relaunch.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { packagedBuildInformation } from "../../platform/packageInformation.ts";
import { registerDeepLinkProtocolClient } from "../../platform/protocolRegistration.ts";
import { getAppUserModelId, getToastActivatorId } from "../../platform/windowsSystem.ts";
import {
  finishInterruptedAppDataReset,
  RESET_APP_DATA_SWITCH,
  resetAppDataAndRelaunch,
} from "./appDataReset.ts";
import { applyChromiumSwitches, chooseDisplayServer, X11_ARGUMENT } from "./chromiumSwitches.ts";

const logger = createLogger("app");

/**
 * Applies the settings that must be in place before Electron is ready. Resolves to false if the process is
 * exiting instead. 'ready' can fire as soon as anything yields to the event loop, so the only awaits, the
 * relaunches, come last. If one fails, the app continues with its switches already applied.
 */
export async function performPlatformStartup(): Promise<boolean> {
  applyIdentity();
  const launchArguments = getProcessArguments();
  const isResetRequested = launchArguments.includes(RESET_APP_DATA_SWITCH);
  if (isResetRequested && process.mas) {
    logger.warn("Ignoring unsupported app-data reset in a MAS build");
    exitApp(1);
    return false;
  }
  registerDeepLinkProtocolClient();
  applyChromiumSwitches(launchArguments);
  if (chooseDisplayServer(launchArguments) && (await relaunchOnX11(launchArguments))) return false;
  if (isResetRequested) return !(await resetAppDataAndRelaunch());
  finishInterruptedAppDataReset();
  return true;
}

/** The switch goes first, because everything after a "--" is a plain argument. */
function relaunchOnX11(launchArguments: readonly string[]): Promise<boolean> {
  return relaunchApp(X11_ARGUMENT, ...launchArguments);
}

function applyIdentity(): void {
  if (process.platform === "linux")
    app.setDesktopName(`${packagedBuildInformation.linuxDesktopName}.desktop`);
  // Microsoft Store builds get their identity from the package.
  if (process.platform === "win32" && !process.windowsStore) {
    app.setAppUserModelId(getAppUserModelId());
    app.setToastActivatorCLSID(getToastActivatorId());
  }
}
