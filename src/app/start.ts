import { app, type BrowserWindow, ipcMain, session } from "electron";
import { mainI18n } from "../i18n/mainI18n.ts";
import { handle, mainFrameOnly } from "../ipc/handle.ts";
import { installLocalAppProtocol } from "../ipc/localPages.ts";
import { loadErrorReportingClient, setupMainErrorHandling } from "../logging/errorReporting.ts";
import { setupMainFileLogging } from "../logging/logFile.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { createRootWindow } from "../rootWindow/createRootWindow.ts";
import { showRootWindow } from "../rootWindow/showRootWindow.ts";
import { revealWindow } from "../rootWindow/visibility.ts";
import { setupServers } from "../servers/managed/managedServers.ts";
import { preconnectStartupWorkspace } from "../serverView/preconnect.ts";
import { mountSelectedHomeAhead } from "../serverView/views/earlyHomeMount.ts";
import { attachGuestWebContentsEvents } from "../serverView/workspaceWiring.ts";
import { mergePersistableValues, watchAndPersistChanges } from "../state/loadState.ts";
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
} from "../store/actionBusProtocol.shared.ts";
import { createMainActionBus } from "../store/mainStore.ts";
import { watchOverlayVisibility, wireOpenDialogMirror } from "../ui/overlay/openDialogMirror.ts";
import { setAppVersion } from "./appVersion.shared.ts";
import { type StartupTask, scheduleBackgroundStartupTasks } from "./backgroundStartupTasks.ts";
import { bootstrapState, runStartupSteps, type StartupStep } from "./bootstrap.ts";
import { setupEarlyMainErrorHandling } from "./errorHandling.ts";
import { setupGpuCrashHandler } from "./gpuRecovery.ts";
import { completeLaunchGate } from "./launchGate.ts";
import { guardEveryPage } from "./pageGuards.ts";
import { installShutdownOwnership } from "./quit.ts";
import { relaunchApp } from "./relaunch.ts";
import { handlePersistedStateLoadFailure } from "./savedStateFailure.ts";
import { trackSessions } from "./sessionCookies.ts";
import { handleStartupFailure } from "./startupFailure.ts";

const logger = createLogger("main");

const BACKGROUND_STARTUP_DELAY_MS = 5000;

let rootWindow: BrowserWindow;

/** Whatever needs the platform to be ready stands after the step of that name. */
const bootPlatformAndOwnShutdown: readonly StartupStep[] = [
  { name: "message catalogue", run: mainI18n.setUp },
  { name: "log file", run: setupMainFileLogging },
  { name: "error reporting client", run: loadErrorReportingClient },
  { name: "error handling", run: setupEarlyMainErrorHandling },
  { name: "page guards", run: guardEveryPage },
  { name: "application version", run: () => setAppVersion(app.getVersion()) },
  { name: "sessions", run: trackSessions },
  { name: "GPU crash handler", run: setupGpuCrashHandler },
  { name: "platform ready", run: () => app.whenReady() },
  { name: "root window", run: createRootWindowAndOwnShutdown },
];

const prepareReadyServices: readonly StartupStep[] = [
  { name: "local pages", run: () => installLocalAppProtocol(session.defaultSession) },
  { name: "preconnect", run: preconnectStartupWorkspace },
  { name: "action bus", run: installActionBus },
  { name: "open-dialog mirror", run: wireOpenDialogMirror },
];

const hydrateStateAndStartServers: readonly StartupStep[] = [
  { name: "saved state", isIntegrityTask: true, run: loadSavedState },
  {
    name: "saving",
    run: () => watchAndPersistChanges({ allowWrites: bootstrapState.didHydratePersistedState }),
  },
  { name: "error reporting consent", run: setupMainErrorHandling },
  { name: "workspace list", run: setupServers },
];

const showShellAndHandOff: readonly StartupStep[] = [
  { name: "texts ready", run: mainI18n.wait },
  { name: "workspaces", run: attachGuestWebContentsEvents },
  { name: "early home", run: mountSelectedHomeAhead },
  { name: "shell", isIntegrityTask: true, run: showRootWindow },
  { name: "overlay", run: showDialogsInOverlay },
  { name: "background tasks", run: scheduleBackgroundTasks },
  { name: "hand-off", run: handOff },
  {
    // Not before: macOS activates the application when it starts, too, and would show an empty window.
    name: "activation",
    run: () => {
      app.on("second-instance", () => revealWindow(rootWindow));
      app.on("activate", () => revealWindow(rootWindow));
    },
  },
];

/** What the shell does not need in order to be shown. */
const backgroundTasks: readonly StartupTask[] = [];

/** Brings the application from its loaded code to a shown shell. Stops quietly when something else ends it. */
export async function start(): Promise<void> {
  try {
    const isComplete = await runStartupSteps([
      ...bootPlatformAndOwnShutdown,
      ...prepareReadyServices,
      ...hydrateStateAndStartServers,
      ...showShellAndHandOff,
    ]);
    if (!isComplete) return;
    logger.info("Application initialization completed successfully");
    completeLaunchGate();
  } catch (error) {
    await handleStartupFailure(error);
  }
}

function createRootWindowAndOwnShutdown(): void {
  rootWindow = createRootWindow({ relaunchApp });
  bootstrapState.bootstrapRootWindow = rootWindow;
  installShutdownOwnership(rootWindow);
}

function installActionBus(): void {
  createMainActionBus({
    registerInitialStateHandler: (handler) =>
      handle(ACTION_BUS_INITIAL_STATE_CHANNEL, handler, mainFrameOnly),
    // The bus checks each sender and each action itself.
    registerRendererActionHandler: (handler) => ipcMain.on(ACTION_BUS_FORWARD_CHANNEL, handler),
  });
}

async function loadSavedState(): Promise<void> {
  try {
    await mergePersistableValues();
    bootstrapState.didHydratePersistedState = true;
  } catch (error) {
    handlePersistedStateLoadFailure(error);
  }
}

function showDialogsInOverlay(): void {
  bootstrapState.unwatchOverlay = watchOverlayVisibility();
}

function scheduleBackgroundTasks(): void {
  bootstrapState.cancelBackgroundStartupTasks = scheduleBackgroundStartupTasks(
    BACKGROUND_STARTUP_DELAY_MS,
    ...backgroundTasks,
  );
}

function handOff(): void {
  bootstrapState.didHandOff = true;
}
