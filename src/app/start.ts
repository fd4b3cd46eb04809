import { app, session } from "electron";
import { loadErrorReportingClient } from "../errorReporting/errorReporting.ts";
import { mainI18n } from "../i18n/mainI18n.ts";
import { handle, handleForwardedActions, mainFrameOnly } from "../ipc/handle.ts";
import { installLocalAppProtocol } from "../ipc/localPages.ts";
import { relaunchApp, setManualRestartNotice } from "../lifecycle/relaunch.ts";
import { setupMainFileLogging } from "../logging/logFile.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { createRootWindow } from "../rootWindow/createRootWindow.ts";
import { askForManualRestart } from "../rootWindow/messageBoxes.ts";
import { wireOpenDialogMirror } from "../rootWindow/overlay/openDialogMirror.ts";
import { presentRootWindowUnderLaunchSplash } from "../rootWindow/showRootWindow.ts";
import { preconnectStartupWorkspace } from "../serverView/preconnect.ts";
import { mergePersistableValues } from "../state/loadState.ts";
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
} from "../store/actionBusProtocol.shared.ts";
import { createMainActionBus } from "../store/mainStore.ts";
import {
  hasPendingDeepLinkLaunch,
  loadPendingUpdateLaunchIntent,
  setupDeepLinks,
} from "./deepLinks/deepLinks.ts";
import { offerMacInstallation } from "./launch/macInstallation.ts";
import { performPlatformStartup } from "./launch/platformStartup.ts";
import { applyReadyAppBranding } from "./os/developmentDockIcon.ts";
import { installShutdownOwnership } from "./quit/quit.ts";
import { setupEarlyMainErrorHandling } from "./recovery/errorHandling.ts";
import { setupGpuCrashHandler } from "./recovery/gpuRecovery.ts";
import { bootstrapState, runStartupSteps, STOP_STARTUP, type StartupStep } from "./startup/bootstrap.ts";
import { completeLaunchGate } from "./startup/launchGate.ts";
import { preparePartitionStorage } from "./startup/partitionUpkeep.ts";
import { handlePersistedStateLoadFailure } from "./startup/savedStateFailure.ts";
import { setupApp } from "./startup/setupApp.ts";
import { setupAppAuthLoopback } from "./startup/signInServices.ts";
import { handleStartupFailure } from "./startup/startupFailure.ts";

const logger = createLogger("main");

/** Steps that need Electron to be ready must come after "platform ready". */
const bootPlatformAndOwnShutdown: readonly StartupStep[] = [
  { name: "message catalogue", run: mainI18n.setUp },
  { name: "log file", run: setupMainFileLogging },
  { name: "error reporting client", run: loadErrorReportingClient },
  { name: "error handling", run: setupEarlyMainErrorHandling },
  { name: "application", run: setupApp },
  { name: "platform and link intake", run: startPlatformAndTakeLinks },
  { name: "partition storage", run: preparePartitionStorage },
  { name: "GPU crash handler", run: setupGpuCrashHandler },
  { name: "platform ready", run: () => app.whenReady() },
  { name: "move to Applications", run: offerMoveToApplications },
  { name: "root window", run: createRootWindowAndOwnShutdown },
  { name: "sign-in loopback", run: setupAppAuthLoopback },
];

const prepareReadyServices: readonly StartupStep[] = [
  { name: "saved links", run: loadPendingUpdateLaunchIntent },
  { name: "local pages", run: () => installLocalAppProtocol(session.defaultSession) },
  { name: "dock icon", run: () => void applyReadyAppBranding() },
  { name: "preconnect", run: preconnectStartupWorkspace },
  { name: "action bus", run: installActionBus },
  { name: "open-dialog mirror", run: wireOpenDialogMirror },
];

const showWindowUnderSplash: readonly StartupStep[] = [
  { name: "saved state", isIntegrityTask: true, run: loadSavedState },
  { name: "launch splash", run: presentRootWindowUnderLaunchSplash },
];

/** Runs all start-up steps. Returns early, without an error, if a step stops it or a shutdown begins. */
export async function start(): Promise<void> {
  try {
    const isWindowShown = await runStartupSteps([
      ...bootPlatformAndOwnShutdown,
      ...prepareReadyServices,
      ...showWindowUnderSplash,
    ]);
    if (!isWindowShown) return;
    // Imported only now, so that the splash shows sooner: these steps need most of the application.
    const { servicesAndShell } = await import("./servicesAndShell.ts");
    if (!(await runStartupSteps(servicesAndShell))) return;
    logger.info("Application initialization completed successfully");
    completeLaunchGate();
  } catch (error) {
    await handleStartupFailure(error);
  }
}

async function startPlatformAndTakeLinks() {
  const mayContinue = performPlatformStartup();
  // Before the await, so that a link received during a reset relaunch is saved for the next process.
  setupDeepLinks();
  return (await mayContinue) ? undefined : STOP_STARTUP;
}

async function offerMoveToApplications() {
  return (await offerMacInstallation(hasPendingDeepLinkLaunch)) ? STOP_STARTUP : undefined;
}

function createRootWindowAndOwnShutdown(): void {
  setManualRestartNotice(askForManualRestart);
  installShutdownOwnership(createRootWindow({ relaunchApp }));
}

function installActionBus(): void {
  createMainActionBus({
    registerInitialStateHandler: (handler) =>
      handle(ACTION_BUS_INITIAL_STATE_CHANNEL, handler, mainFrameOnly),
    registerRendererActionHandler: (handler) => handleForwardedActions(ACTION_BUS_FORWARD_CHANNEL, handler),
  });
}

async function loadSavedState(): Promise<void> {
  try {
    const { didRepairCorruptState } = await mergePersistableValues();
    bootstrapState.didRepairPersistedState = didRepairCorruptState;
    bootstrapState.didHydratePersistedState = true;
  } catch (error) {
    handlePersistedStateLoadFailure(error);
  }
}
