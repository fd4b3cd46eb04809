/*
 * Assembles one ordered list of named start-up steps, from restoring sessions and starting
 * services to showing the window and taking waiting links. The small functions at the end adapt
 * feature modules to that list; several call a setup function and keep its result in
 * bootstrapState. Later steps read those results from the same object, so the order of the entries
 * carries the dependencies between them. Updates and workspace notifiers load through dynamic
 * imports that no step waits for, and background tasks go to a scheduler together with a delay.
 */
import { setupIncomingCallCards } from "../calls/incoming/setupIncomingCallCards.ts";
import { setupCallIsland } from "../calls/island/setupCallIsland.ts";
import { setUpComputerControl } from "../computer-control/computerControl.ts";
import { setupMainErrorHandling } from "../errorReporting/errorReporting.ts";
import { setupTranscriptionDock } from "../external-meeting/dock/transcriptionDock.ts";
import { createExternalMeetings } from "../external-meeting/externalMeetings.ts";
import { registerExternalMeetingIpc } from "../external-meeting/pageChannels.ts";
import { mainI18n } from "../i18n/mainI18n.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { setupNotifications } from "../notifications/setupNotifications.ts";
import { startPalvixAuthHandler } from "../palvix/accounts/authHandler.ts";
import { seedWorkspaceCookiesFromPersistedState } from "../palvix/accounts/restore/sessionRestore.ts";
import { handleClearCacheDialog } from "../palvix/partitions/storage/clearCache.ts";
import { installPalvixOAuthPresenter } from "../palvix/signIn/presenters/oauthPresenter.ts";
import { warnAboutPersistFailures } from "../rootWindow/messageBoxes.ts";
import { watchOverlayVisibility } from "../rootWindow/overlay/openDialogMirror.ts";
import { showRootWindow } from "../rootWindow/showRootWindow.ts";
import { listenForRecordClipClicks } from "../screenSharing/clips/openClipRecorder.ts";
import { createScreenSharing } from "../screenSharing/screenSharing.ts";
import { initializeShellStore } from "../serverView/shellCache/shellCache.ts";
import { mountSelectedHomeAhead } from "../serverView/views/earlyHomeMount.ts";
import { watchAndPersistChanges } from "../state/loadState.ts";
import { menuBar } from "../ui/menus/menuBar.ts";
import { trayIcon } from "../ui/tray/trayIcon.ts";
import {
  markDeepLinkRoutingReady,
  processDeepLinksInArgs,
  restorePendingUpdateLaunchIntent,
} from "./deepLinks/deepLinks.ts";
import { getLaunchNotificationId } from "./launch/earlyLaunchCapture.ts";
import { setupLaunchAtLogin } from "./os/launchAtLogin.ts";
import { dock, jumpList, meetingPowerSaveBlocker } from "./os/osIntegrations.ts";
import { watchForReplacedBundle } from "./recovery/replacedBundle.ts";
import { type StartupTask, scheduleBackgroundStartupTasks } from "./startup/backgroundStartupTasks.ts";
import { bootstrapState, type StartupStep } from "./startup/bootstrap.ts";
import { setupServers } from "./startup/managedServers.ts";
import { keepCookiesFlushed, planStalePartitionSweep, reencryptCookies } from "./startup/partitionUpkeep.ts";
import { warnAboutUnreadableState } from "./startup/savedStateFailure.ts";
import { startRevocationRetry } from "./startup/signInServices.ts";
import { attachGuestWebContentsEvents } from "./startup/workspaceWiring.ts";

// Loads the quit steps now, so that a quit does not depend on a file that an update may have replaced.
import "./quit/quitSteps.ts";

const logger = createLogger("main");

/**
 * Five seconds; scheduleBackgroundTasks passes it to the scheduler ahead of the tasks.
 */
const BACKGROUND_STARTUP_DELAY_MS = 5000;

/**
 * The order matters: "display-media policy" creates the screen-sharing object that later steps
 * read, and "saving" reads didHydratePersistedState once, when it runs, so the saved state must
 * have been loaded before this list starts.
 */
const startServices: readonly StartupStep[] = [
  { name: "shell cache", run: initializeShellStore },
  { name: "display-media policy", run: installDisplayMediaPolicy },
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
 * "computer control" must precede "tray", which receives the stored object, and "transcription
 * channels" must precede "transcription clicks", which would otherwise find no object and do
 * nothing. The entries that use bootstrapState are arrow functions because its fields are filled
 * by steps, after this array has been built.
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
    // createExternalMeetings may return nothing; the step then passes without listening for
    // clicks.
    run: () => bootstrapState.externalMeetings?.listenForTranscriptionClicks(),
  },
  { name: "replaced bundle", run: watchForReplacedBundle },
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
    // The async wrapper gives the scheduler a promise even when there is no external-meetings
    // object to start.
    run: async () => bootstrapState.externalMeetings?.startExternalMeetingOrchestrator(),
  },
  {
    name: "clip-spool-recovery",
    run: async () => bootstrapState.screenSharing?.clipSpool.offerClipSpoolRecovery(),
  },
  { name: "update-client", run: async () => (await bootstrapState.pendingUpdatesSetup)?.preload() },
];

/** The start-up steps that follow the launch splash. */
export const servicesAndShell: readonly StartupStep[] = [...startServices, ...showShellAndHandOff];

/**
 * The hydration flag is passed by value, so setting it after this step would not turn writing on.
 */
function startSaving(): void {
  watchAndPersistChanges({
    allowWrites: bootstrapState.didHydratePersistedState,
    // The callback returns nothing, so a rejected warning has to be caught here; otherwise it
    // would become an unhandled rejection.
    onRepeatedFailure: () =>
      void warnAboutPersistFailures().catch((error) =>
        logger.error("Failed to show the saved-data write warning:", error),
      ),
  });
}

/** No step waits for this, because Windows can take minutes to check an administrator's update.json. */
function beginUpdatesSetup(): void {
  // Keeps the promise, not its result, so that the "update-client" task can await it later,
  // whether or not the setup has finished by then.
  bootstrapState.pendingUpdatesSetup = import("../updates/setupUpdates.ts")
    .then(({ setupUpdates }) => setupUpdates())
    .catch((error) => {
      logger.error("[Startup] updates failed", error);
      // Turns the failure into an undefined result. The task that awaits the promise then skips
      // `preload()` instead of failing a second time.
      return undefined;
    });
}

function showIncomingCalls(): void {
  bootstrapState.tearDownIncomingCallCards = setupIncomingCallCards();
}

/**
 * Three later steps and the clip-spool recovery task reach this object through `?.`. If this step
 * did not run before them, they would do nothing and report no error.
 */
function installDisplayMediaPolicy(): void {
  bootstrapState.screenSharing = createScreenSharing();
  bootstrapState.screenSharing.installSessionPolicy();
}

function offerScreenSharing(): void {
  bootstrapState.screenSharing?.setupScreenSharing();
}

function offerCallControls(): void {
  bootstrapState.cleanupCallIsland = setupCallIsland();
}

/**
 * Must run before the tray step, which passes this field to trayIcon.setUp at the moment it runs.
 */
function offerComputerControl(): void {
  bootstrapState.computerControl = setUpComputerControl();
}

function offerTranscription(): void {
  bootstrapState.externalMeetings = createExternalMeetings();
  // The channels are registered only for an existing object; without one, the later click listener
  // and the background orchestrator are skipped as well.
  if (bootstrapState.externalMeetings) registerExternalMeetingIpc(bootstrapState.externalMeetings);
}

function wireWorkspacePages(): Promise<void> {
  // The catch turns a rejected attachment into a log entry, so the step itself still resolves and
  // start-up can go on to show the shell.
  return attachGuestWebContentsEvents().catch((error) =>
    logger.error("Failed to attach guest web contents events:", error),
  );
}

function showDialogsInOverlay(): void {
  bootstrapState.unwatchOverlay = watchOverlayVisibility();
}

/** Loads the notifiers only now, because they are not needed to show the window. */
function startWorkspaceNotifier(): void {
  // The promise is not returned, so the step ends at once. A failure to load, construct or start
  // the notifiers ends as a logged warning.
  import("../notifications/notifiers/workspaceNotifiers.ts")
    .then(({ WorkspaceNotifiers }) => new WorkspaceNotifiers().start())
    .catch((error) => logger.warn("Could not start the workspace notifier", error));
}

function scheduleBackgroundTasks(): void {
  // The partition sweep is planned when this step runs, and its tasks come ahead of the fixed ones
  // in the arguments. The returned value is kept so that the scheduled work can be cancelled
  // through bootstrapState.
  bootstrapState.cancelBackgroundStartupTasks = scheduleBackgroundStartupTasks(
    BACKGROUND_STARTUP_DELAY_MS,
    ...planStalePartitionSweep(),
    ...backgroundTasks,
  );
}

/**
 * Runs after the window, menu and tray steps and before the two link steps, so the flag is already
 * true when waiting links are taken up.
 */
function handOff(): void {
  bootstrapState.didHandOff = true;
}
