/*
 * Takes the application from process launch to a working window by running four lists of named
 * steps, which start() joins into one sequence. The first list waits for Electron to be ready and
 * creates the root window, the next two prepare protocols, saved state and services, and the last
 * shows the shell and takes waiting links. Steps share results through bootstrapState: one stores
 * an object, flag or promise and a later one reads it, so moving an entry can break another
 * without a type error. A step can end the sequence with STOP_STARTUP, while an error that reaches
 * start() goes to handleStartupFailure.
 */
import { app, session } from "electron";
import { setupIncomingCallCards } from "../calls/incoming/setupIncomingCallCards.ts";
import { setupCallIsland } from "../calls/island/setupCallIsland.ts";
import { setUpComputerControl } from "../computer-control/computerControl.ts";
import { loadErrorReportingClient, setupMainErrorHandling } from "../errorReporting/errorReporting.ts";
import { setupTranscriptionDock } from "../external-meeting/dock/transcriptionDock.ts";
import { createExternalMeetings } from "../external-meeting/externalMeetings.ts";
import { registerExternalMeetingIpc } from "../external-meeting/pageChannels.ts";
import { mainI18n } from "../i18n/mainI18n.ts";
import { handle, handleForwardedActions, mainFrameOnly } from "../ipc/handle.ts";
import { installLocalAppProtocol } from "../ipc/localPages.ts";
import { relaunchApp, setManualRestartNotice } from "../lifecycle/relaunch.ts";
import { setupMainFileLogging } from "../logging/logFile.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { setupNotifications } from "../notifications/setupNotifications.ts";
import { startPalvixAuthHandler } from "../palvix/accounts/authHandler.ts";
import { seedWorkspaceCookiesFromPersistedState } from "../palvix/accounts/restore/sessionRestore.ts";
import { handleClearCacheDialog } from "../palvix/partitions/storage/clearCache.ts";
import { installPalvixOAuthPresenter } from "../palvix/signIn/presenters/oauthPresenter.ts";
import { createRootWindow } from "../rootWindow/createRootWindow.ts";
import { askForManualRestart, warnAboutPersistFailures } from "../rootWindow/messageBoxes.ts";
import { watchOverlayVisibility, wireOpenDialogMirror } from "../rootWindow/overlay/openDialogMirror.ts";
import { presentRootWindowUnderLaunchSplash, showRootWindow } from "../rootWindow/showRootWindow.ts";
import { listenForRecordClipClicks } from "../screenSharing/clips/openClipRecorder.ts";
import { createScreenSharing } from "../screenSharing/screenSharing.ts";
import { preconnectStartupWorkspace } from "../serverView/preconnect.ts";
import { initializeShellStore } from "../serverView/shellCache/shellCache.ts";
import { mountSelectedHomeAhead } from "../serverView/views/earlyHomeMount.ts";
import { mergePersistableValues, watchAndPersistChanges } from "../state/loadState.ts";
import {
  ACTION_BUS_FORWARD_CHANNEL,
  ACTION_BUS_INITIAL_STATE_CHANNEL,
} from "../store/actionBusProtocol.shared.ts";
import { createMainActionBus } from "../store/mainStore.ts";
import { menuBar } from "../ui/menus/menuBar.ts";
import { trayIcon } from "../ui/tray/trayIcon.ts";
import {
  hasPendingDeepLinkLaunch,
  loadPendingUpdateLaunchIntent,
  markDeepLinkRoutingReady,
  processDeepLinksInArgs,
  restorePendingUpdateLaunchIntent,
  setupDeepLinks,
} from "./deepLinks/deepLinks.ts";
import { getLaunchNotificationId } from "./launch/earlyLaunchCapture.ts";
import { offerMacInstallation } from "./launch/macInstallation.ts";
import { performPlatformStartup } from "./launch/platformStartup.ts";
import { applyReadyAppBranding } from "./os/developmentDockIcon.ts";
import { setupLaunchAtLogin } from "./os/launchAtLogin.ts";
import { dock, jumpList, meetingPowerSaveBlocker } from "./os/osIntegrations.ts";
import { installShutdownOwnership } from "./quit/quit.ts";
import { setupEarlyMainErrorHandling } from "./recovery/errorHandling.ts";
import { setupGpuCrashHandler } from "./recovery/gpuRecovery.ts";
import { type StartupTask, scheduleBackgroundStartupTasks } from "./startup/backgroundStartupTasks.ts";
import { bootstrapState, runStartupSteps, STOP_STARTUP, type StartupStep } from "./startup/bootstrap.ts";
import { completeLaunchGate } from "./startup/launchGate.ts";
import { setupServers } from "./startup/managedServers.ts";
import {
  keepCookiesFlushed,
  planStalePartitionSweep,
  preparePartitionStorage,
  reencryptCookies,
} from "./startup/partitionUpkeep.ts";
import { handlePersistedStateLoadFailure, warnAboutUnreadableState } from "./startup/savedStateFailure.ts";
import { setupApp } from "./startup/setupApp.ts";
import { setupAppAuthLoopback, startRevocationRetry } from "./startup/signInServices.ts";
import { handleStartupFailure } from "./startup/startupFailure.ts";
import { attachGuestWebContentsEvents } from "./startup/workspaceWiring.ts";

const logger = createLogger("main");

/**
 * Five seconds, given to the background scheduler together with the tasks that the shell does not
 * need.
 */
const BACKGROUND_STARTUP_DELAY_MS = 5000;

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

/**
 * These steps rely on "platform ready" in the list before. The arrow function around the
 * local-pages call also delays reading `session.defaultSession`, which Electron offers only once
 * it is ready, until the step runs.
 */
const prepareReadyServices: readonly StartupStep[] = [
  { name: "saved links", run: loadPendingUpdateLaunchIntent },
  { name: "local pages", run: () => installLocalAppProtocol(session.defaultSession) },
  { name: "shell cache", run: initializeShellStore },
  { name: "dock icon", run: () => void applyReadyAppBranding() },
  { name: "display-media policy", run: installDisplayMediaPolicy },
  // Opens a workspace's session, which gets the display-media policy only if that is already installed.
  { name: "preconnect", run: preconnectStartupWorkspace },
  { name: "action bus", run: installActionBus },
  { name: "open-dialog mirror", run: wireOpenDialogMirror },
];

/**
 * "saved state" has to stay ahead of "saving", which copies the hydration flag that loading sets.
 * With the two swapped, the flag would still be unset and writing would not be allowed, even after
 * a successful load.
 */
const hydrateStateAndStartServers: readonly StartupStep[] = [
  { name: "saved state", isIntegrityTask: true, run: loadSavedState },
  { name: "launch splash", run: presentRootWindowUnderLaunchSplash },
  { name: "cookie re-encryption", isIntegrityTask: true, run: reencryptCookies },
  { name: "saving", run: startSaving },
  { name: "revocation retry", run: startRevocationRetry },
  { name: "updates", run: beginUpdatesSetup },
  { name: "error reporting consent", run: setupMainErrorHandling },
  { name: "workspace sessions", isIntegrityTask: true, run: seedWorkspaceCookiesFromPersistedState },
  { name: "workspace list", run: setupServers },
  { name: "saved links queued", run: restorePendingUpdateLaunchIntent },
  { name: "cookie flush", run: keepCookiesFlushed },
];

/**
 * Several entries depend on earlier ones: "tray" takes the object that "computer control" stores,
 * and "transcription clicks" needs the one from "transcription channels". The optional calls hide
 * a wrong order, because a missing object makes a step do nothing instead of failing.
 */
const showShellAndHandOff: readonly StartupStep[] = [
  { name: "texts ready", run: mainI18n.wait },
  { name: "sign-in presenter", run: installPalvixOAuthPresenter },
  { name: "account channels", run: startPalvixAuthHandler },
  { name: "notifications", run: () => setupNotifications(getLaunchNotificationId()) },
  { name: "incoming calls", run: showIncomingCalls },
  { name: "screen sharing", run: offerScreenSharing },
  { name: "transcription dock", run: setupTranscriptionDock },
  { name: "clip spool", run: () => bootstrapState.screenSharing?.clipSpool.setupClipSpool() },
  { name: "call island", run: offerCallControls },
  { name: "power-save blocker", run: meetingPowerSaveBlocker.setUp },
  { name: "computer control", run: offerComputerControl },
  { name: "workspaces", run: wireWorkspacePages },
  { name: "screen-share channels", run: () => bootstrapState.screenSharing?.registerChannels() },
  { name: "clear-cache dialog", run: handleClearCacheDialog },
  { name: "transcription channels", run: offerTranscription },
  { name: "early home", run: mountSelectedHomeAhead },
  { name: "shell", isIntegrityTask: true, run: showRootWindow },
  // These two may open a dialog. On macOS, that shows the window, which must have its saved bounds by then.
  { name: "saved-state warning", run: warnAboutUnreadableState },
  { name: "launch at login", run: setupLaunchAtLogin },
  { name: "overlay", run: showDialogsInOverlay },
  { name: "workspace notifiers", run: startWorkspaceNotifier },
  { name: "background tasks", run: scheduleBackgroundTasks },
  { name: "record-clip clicks", run: () => void listenForRecordClipClicks() },
  {
    name: "transcription clicks",
    // Reads the field when the step runs; when the array is built, "transcription channels" has
    // not filled it yet.
    run: () => bootstrapState.externalMeetings?.listenForTranscriptionClicks(),
  },
  { name: "dock", run: dock.setUp },
  { name: "jump list", run: jumpList.setUp },
  { name: "application menu", run: () => menuBar.setUp() },
  { name: "tray", run: () => trayIcon.setUp(bootstrapState.computerControl) },
  { name: "hand-off", run: handOff },
  { name: "waiting links", run: markDeepLinkRoutingReady },
  { name: "links in the arguments", run: processDeepLinksInArgs },
  { name: "window without a tray", run: () => void trayIcon.revealWindowWithoutTray() },
];

/** Work that is not needed to show the shell and can run after start-up. */
const backgroundTasks: readonly StartupTask[] = [
  {
    name: "external-meeting-orchestrator",
    // Optional chaining makes this task resolve with undefined when createExternalMeetings
    // returned nothing.
    run: async () => bootstrapState.externalMeetings?.startExternalMeetingOrchestrator(),
  },
  {
    name: "clip-spool-recovery",
    // Uses the same clip spool that the "clip spool" step set up, since both reach it through the
    // one stored screen-sharing object.
    run: async () => bootstrapState.screenSharing?.clipSpool.offerClipSpoolRecovery(),
  },
  { name: "update-client", run: async () => (await bootstrapState.pendingUpdatesSetup)?.preload() },
];

/** Runs all start-up steps. Returns early, without an error, if a step stops it or a shutdown begins. */
export async function start(): Promise<void> {
  try {
    // The lists are spread in the order in which their steps depend on each other. A step in a
    // later list may count on the ready platform, the root window and the state that earlier lists
    // provide.
    const isComplete = await runStartupSteps([
      ...bootPlatformAndOwnShutdown,
      ...prepareReadyServices,
      ...hydrateStateAndStartServers,
      ...showShellAndHandOff,
    ]);
    // A stopped start-up is not a failure: it skips both the success message and the launch gate,
    // and the failure handler is not called.
    if (!isComplete) return;
    logger.info("Application initialization completed successfully");
    completeLaunchGate();
  } catch (error) {
    // Awaited, so the promise from start() does not settle until the failure has been handled. An
    // error thrown by the handler itself would still reject it.
    await handleStartupFailure(error);
  }
}

/**
 * A falsy result from the platform start-up becomes STOP_STARTUP, which ends the sequence before
 * the steps that wait for Electron. A truthy one becomes undefined, and the next step follows.
 */
async function startPlatformAndTakeLinks() {
  // The call begins the work at once and only its result is awaited below, so link handling is set
  // up while that result may still be pending.
  const mayContinue = performPlatformStartup();
  // Before the await, so that a link received during a reset relaunch is saved for the next process.
  setupDeepLinks();
  return (await mayContinue) ? undefined : STOP_STARTUP;
}

async function offerMoveToApplications() {
  // The sense is the reverse of the platform step: here a truthy answer stops start-up. The link
  // check is passed as a function, not called, so it can give the state at the time it is asked,
  // not at the time of this call.
  return (await offerMacInstallation(hasPendingDeepLinkLaunch)) ? STOP_STARTUP : undefined;
}

function createRootWindowAndOwnShutdown(): void {
  // Set before the root window exists, so the notice is already in place when that window and the
  // shutdown handling are created.
  setManualRestartNotice(askForManualRestart);
  // The argument is evaluated first: the window is created with relaunchApp as its way to restart,
  // and the result is then handed to the shutdown handling.
  installShutdownOwnership(createRootWindow({ relaunchApp }));
}

/**
 * The bus receives two registration callbacks instead of using IPC directly. One answers requests
 * for the initial state and is registered with mainFrameOnly; the other takes actions forwarded
 * from renderers. Each is bound to its own channel, so the channel names must match those that the
 * pages use.
 */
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
    // Both flags are set only after the merge has resolved. If it rejects, neither assignment
    // runs, and didHydratePersistedState does not claim that a load succeeded.
    bootstrapState.didRepairPersistedState = didRepairCorruptState;
    bootstrapState.didHydratePersistedState = true;
  } catch (error) {
    // If this handler returns normally, the step counts as completed and start-up goes on with the
    // hydration flag unset; if it throws, the error leaves this step.
    handlePersistedStateLoadFailure(error);
  }
}

/**
 * allowWrites takes the flag's value at this moment. After a failed load it is not true, so the
 * watcher is started without permission to write.
 */
function startSaving(): void {
  watchAndPersistChanges({
    allowWrites: bootstrapState.didHydratePersistedState,
    // Showing the warning is asynchronous, but the callback gives its caller no promise. The catch
    // therefore logs a failed warning here, where it would otherwise be an unhandled rejection.
    onRepeatedFailure: () =>
      void warnAboutPersistFailures().catch((error) =>
        logger.error("Failed to show the saved-data write warning:", error),
      ),
  });
}

/** No step waits for this, because nothing that the window shows depends on it. */
function beginUpdatesSetup(): void {
  // The pending promise is stored at once, so the step ends while the module may still be loading.
  // The "update-client" task awaits it before calling `preload()`, however long the setup takes.
  bootstrapState.pendingUpdatesSetup = import("../updates/setupUpdates.ts")
    .then(({ setupUpdates }) => setupUpdates())
    .catch((error) => {
      logger.error("[Startup] updates failed", error);
      // With undefined as the result, a failed setup makes `?.preload()` a no-op, and the failure
      // is logged once, here.
      return undefined;
    });
}

function showIncomingCalls(): void {
  // The returned teardown is kept in bootstrapState, because this function's own scope ends with
  // the step.
  bootstrapState.tearDownIncomingCallCards = setupIncomingCallCards();
}

/**
 * Has to run before "preconnect", and also before the three steps and the recovery task that use
 * the stored object. The policy is installed in the same step, so no other step can come between
 * creating the object and installing it.
 */
function installDisplayMediaPolicy(): void {
  bootstrapState.screenSharing = createScreenSharing();
  bootstrapState.screenSharing.installSessionPolicy();
}

function offerScreenSharing(): void {
  // Completes the set-up of the object created in "display-media policy"; it does nothing if that
  // field is empty.
  bootstrapState.screenSharing?.setupScreenSharing();
}

function offerCallControls(): void {
  bootstrapState.cleanupCallIsland = setupCallIsland();
}

function offerComputerControl(): void {
  // The tray step reads this field when it runs, so storing the object any later would give the
  // tray undefined.
  bootstrapState.computerControl = setUpComputerControl();
}

function offerTranscription(): void {
  bootstrapState.externalMeetings = createExternalMeetings();
  // The stored value may be empty. In that case no channels are registered, and the later optional
  // calls for clicks and the orchestrator do nothing.
  if (bootstrapState.externalMeetings) registerExternalMeetingIpc(bootstrapState.externalMeetings);
}

function wireWorkspacePages(): Promise<void> {
  // Returning the caught promise lets the step wait for the attachment without failing on it: a
  // rejection is logged, and the steps that show the window can still follow.
  return attachGuestWebContentsEvents().catch((error) =>
    logger.error("Failed to attach guest web contents events:", error),
  );
}

function showDialogsInOverlay(): void {
  bootstrapState.unwatchOverlay = watchOverlayVisibility();
}

/** Loads the notifiers only now, because they are not needed to show the window. */
function startWorkspaceNotifier(): void {
  // Nothing is returned, so the steps after this one do not wait for the import. The single catch
  // covers loading the module, constructing the notifiers and a rejected start.
  import("../notifications/notifiers/workspaceNotifiers.ts")
    .then(({ WorkspaceNotifiers }) => new WorkspaceNotifiers().start())
    .catch((error) => logger.warn("Could not start the workspace notifier", error));
}

function scheduleBackgroundTasks(): void {
  // planStalePartitionSweep is called when this step runs, not when the module loads, and may
  // contribute any number of tasks, including none. They precede the fixed tasks in the arguments,
  // and the result is stored for later cancellation.
  bootstrapState.cancelBackgroundStartupTasks = scheduleBackgroundStartupTasks(
    BACKGROUND_STARTUP_DELAY_MS,
    ...planStalePartitionSweep(),
    ...backgroundTasks,
  );
}

/**
 * Marks the point at which the shell, menu and tray steps have had their turn. The steps that open
 * waiting links and links from the arguments come after it and find the flag set.
 */
function handOff(): void {
  bootstrapState.didHandOff = true;
}
