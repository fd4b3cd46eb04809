import { app, type BrowserWindow, dialog, ipcMain, session } from "electron";
import { mainI18n } from "../i18n/mainI18n.ts";
import { t } from "../i18n/translate.shared.ts";
import { handle, mainFrameOnly } from "../ipc/handle.ts";
import { installLocalAppProtocol } from "../ipc/localPages.ts";
import { loadErrorReportingClient, setupMainErrorHandling } from "../logging/errorReporting.ts";
import { setupMainFileLogging } from "../logging/logFile.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { createRootWindow } from "../rootWindow/rootWindow.ts";
import { registerRootWindowIpcHandlers } from "../rootWindow/rootWindowChannels.ts";
import { showRootWindow } from "../rootWindow/showRootWindow.ts";
import { revealWindow } from "../rootWindow/visibility.ts";
import { returnKeyboardToWorkspace } from "../serverView/keyboardReturn.ts";
import { installTabShortcuts } from "../serverView/shortcuts.ts";
import { carryOutSideBarActions } from "../serverView/sideBarActions.ts";
import { mergePersistableValues, watchAndPersistChanges } from "../state/loadState.ts";
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
} from "../store/actionBusProtocol.shared.ts";
import { createMainActionBus } from "../store/mainStore.ts";
import { wireOpenDialogMirror } from "../ui/overlay/openDialogMirror.ts";
import { setAppVersion } from "./appVersion.shared.ts";
import { setupEarlyMainErrorHandling } from "./errorHandling.ts";
import { guardEveryPage } from "./pageGuards.ts";
import { installShutdownOwnership, runStartupIntegrityTask } from "./quit.ts";
import { handlePersistedStateLoadFailure } from "./savedStateFailure.ts";
import {
  claimTerminalAction,
  isQuitPreparationRegistered,
  isTerminalActionActive,
  isTerminalActionOwnedBy,
  prepareAppForQuit,
} from "./terminalAction.ts";

const logger = createLogger("main");

interface StartupStep {
  readonly name: string;
  run(): unknown;
}

let rootWindow: BrowserWindow;
let isStateLoaded = false;

/** In this order. Whatever needs the platform to be ready stands after the step of that name. */
const startupSteps: readonly StartupStep[] = [
  { name: "message catalogue", run: mainI18n.setUp },
  { name: "log file", run: setupMainFileLogging },
  { name: "error reporting client", run: loadErrorReportingClient },
  { name: "error handling", run: setupEarlyMainErrorHandling },
  { name: "page guards", run: guardEveryPage },
  { name: "platform ready", run: () => app.whenReady() },
  { name: "local pages", run: () => installLocalAppProtocol(session.defaultSession) },
  {
    name: "root window",
    run: () => {
      rootWindow = createRootWindow();
      installShutdownOwnership(rootWindow);
    },
  },
  { name: "action bus", run: installActionBus },
  {
    name: "workspaces",
    run: () => {
      registerRootWindowIpcHandlers(rootWindow);
      carryOutSideBarActions();
      installTabShortcuts(rootWindow);
      returnKeyboardToWorkspace(rootWindow);
    },
  },
  { name: "dialogs", run: wireOpenDialogMirror },
  { name: "application version", run: () => setAppVersion(app.getVersion()) },
  { name: "saved state", run: () => runStartupIntegrityTask(loadSavedState()) },
  { name: "saving", run: () => watchAndPersistChanges({ allowWrites: isStateLoaded }) },
  { name: "error reporting consent", run: setupMainErrorHandling },
  { name: "texts ready", run: mainI18n.wait },
  { name: "shell", run: () => runStartupIntegrityTask(showRootWindow(rootWindow)) },
  {
    // Not before: macOS activates the application when it starts, too, and would show an empty window.
    name: "activation",
    run: () => {
      app.on("second-instance", () => revealWindow(rootWindow));
      app.on("activate", () => revealWindow(rootWindow));
    },
  },
];

const SLOW_STEP_MS = 1000;

/** Brings the application from its loaded code to a shown window. Stops quietly when something else ends it. */
export async function start(): Promise<void> {
  try {
    for (const { name, run } of startupSteps) {
      const startedAt = performance.now();
      await run();
      const duration = Math.round(performance.now() - startedAt);
      if (duration >= SLOW_STEP_MS) logger.warn(`[Startup] "${name}" took ${duration} ms`);
      else logger.debug(`[Startup] "${name}" took ${duration} ms`);
      if (isTerminalActionActive()) return;
    }
    logger.info("Application initialization completed successfully");
  } catch (error) {
    await failToStart(error);
  }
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
    isStateLoaded = true;
  } catch (error) {
    handlePersistedStateLoadFailure(error);
  }
}

async function failToStart(error: unknown): Promise<void> {
  logger.error("Failed to start application:", error);
  if (isTerminalActionActive() || !claimTerminalAction("quit")) return;
  try {
    mainI18n.setUp();
    dialog.showErrorBox(t("startup.failed.title"), t("startup.failed.appShell"));
  } catch (failure) {
    logger.error("Failed to show startup failure dialog:", failure);
  }
  if (isQuitPreparationRegistered()) {
    await prepareAppForQuit().catch((failure) =>
      logger.error("Failed to prepare application after startup failure:", failure),
    );
  }
  if (isTerminalActionOwnedBy("quit")) app.exit(1);
}
