/*
 * Defines what a quit does as four ordered lists and runs them. The first three go through
 * `runDrainSteps` as one sequence: new work is blocked and the window hidden, work in flight is
 * awaited, then cookies, window state and app state are flushed. The tear-down list follows
 * without waiting. Services are looked up in the shared `bootstrapState` when their step runs, so
 * a quit during start-up passes over those that do not exist yet.
 */
import { cleanupTranscriptionDock } from "../../external-meeting/dock/transcriptionDock.ts";
import { cancelDownloadsForShutdown } from "../../hostedPages/downloads/workspaceDownloads.ts";
import { allowRootWindowTeardownAfterQuitFlush } from "../../lifecycle/closeGate.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { closeAllNativeCards } from "../../notifications/cards/nativeCards.ts";
import { waitForSignedOutPartitions } from "../../palvix/accounts/accountRemoval.ts";
import { waitForBackgroundWorkspaceSeeding } from "../../palvix/accounts/restore/sessionRestore.ts";
import {
  flushActivePersistPartitionCookies,
  stopPersistPartitionCookieFlush,
} from "../../palvix/partitions/storage/partitionCookieFlush.ts";
import { appAuthLoopback } from "../../palvix/signIn/browserSignIn.ts";
import { waitForInFlightAccountRefreshes } from "../../palvix/tokens/refreshLocks.ts";
import { prepareOverlayForShutdown } from "../../rootWindow/overlay/overlayView.ts";
import { hideRootWindowForTerminalDrain } from "../../rootWindow/visibility.ts";
import { flushPendingWindowStateChanges } from "../../rootWindow/windowState.ts";
import { stopShellStore } from "../../serverView/shellCache/shellCache.ts";
import { prepareWorkspaceMediaForShutdown, unmountForShutdown } from "../../serverView/views/unmount.ts";
import { flushPendingStatePersistence } from "../../state/persistence.ts";
import { APP_TERMINAL_DRAIN_STARTED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { menuBar } from "../../ui/menus/menuBar.ts";
import { trayIcon } from "../../ui/tray/trayIcon.ts";
import { forgetAllWorkspaceUserGestures } from "../../workspaceContents/userGestures.ts";
import { dock, jumpList, meetingPowerSaveBlocker } from "../os/osIntegrations.ts";
import { bootstrapState } from "../startup/bootstrap.ts";
import { type DrainStep, type QuitStep, runDrainSteps, runIsolatedStep } from "./quitBudget.ts";

const logger = createLogger("main");

/**
 * These limits are upper bounds. Drains also share one deadline, and an OS shutdown can shorten a
 * wait further.
 */
const CLIP_SHUTDOWN_DRAIN_TIMEOUT_MS = 20_000;
const WORKSPACE_PAGES_END_WAIT_MS = 1500;
const IN_FLIGHT_ROTATION_QUIT_WAIT_MS = 6000;
const BACKGROUND_SEEDING_QUIT_WAIT_MS = 2500;
const SIGNED_OUT_PARTITIONS_QUIT_WAIT_MS = 2500;
/** A helper that ignores its termination signal is killed after 1.5 s. The clipboard is restored after that. */
const CLIPBOARD_QUIT_WAIT_MS = 2000;
const FINAL_FLUSH_TIMEOUT_MS = 1000;

/** Blocks new work and hides the window, so that the app appears to quit immediately. */
const closeShellAdmission: readonly DrainStep[] = [
  { name: "meeting power-save blocker cleanup", run: meetingPowerSaveBlocker.tearDown },
  { name: "terminal-drain admission", run: () => dispatch({ type: APP_TERMINAL_DRAIN_STARTED }) },
  { name: "terminal window hide", run: hideRootWindowForTerminalDrain },
  { name: "workspace gesture revocation", run: () => forgetAllWorkspaceUserGestures() },
  { name: "download cancellation", run: cancelDownloadsForShutdown },
  { name: "shell cache stop", run: stopShellStore },
];

/**
 * Time spent by one drain is lost to those after it. A drain reached after the shared deadline
 * still starts, but with a wait of 0 ms it succeeds only if its work settles almost at once.
 */
const drainWorkInFlight: readonly DrainStep[] = [
  {
    name: "In-flight bootstrap integrity task",
    // Gives 45000 − 5000 = 40000 ms in an ordinary quit and 8000 − 5000 = 3000 ms in an OS
    // shutdown. The latter leaves 3 s of the 6 s available to drains for the steps below.
    drainsWithinMs: ({ totalMs }) => Math.max(1000, totalMs - 5000),
    run: () => bootstrapState.activeBootstrapIntegrityTask,
  },
  // These three begin together, and the drains below wait for them.
  {
    name: "screen-sharing admission close",
    // Started here without waiting, so that the other services can begin closing too.
    // "Screen-capture shutdown drain" calls the same method again and awaits it, so the method has
    // to tolerate a second call.
    run: () => void bootstrapState.screenSharing?.prepareScreenSharingForShutdown(),
  },
  {
    name: "computer-control admission close",
    run: () => bootstrapState.computerControl?.prepareComputerControlForShutdown(),
  },
  {
    name: "external-meeting admission close",
    // Called again, and awaited, by "Transcription drain".
    run: () => void bootstrapState.externalMeetings?.prepareExternalMeetingForShutdown(),
  },
  {
    name: "closing of workspace pages without a clip",
    // Without a screen-sharing service the predicate answers false for every page.
    run: () =>
      unmountForShutdown((page) => bootstrapState.screenSharing?.isPageAwaitedAtShutdown(page) ?? false),
  },
  {
    name: "Screen-capture shutdown drain",
    drainsWithinMs: CLIP_SHUTDOWN_DRAIN_TIMEOUT_MS,
    run: () => bootstrapState.screenSharing?.prepareScreenSharingForShutdown(),
  },
  {
    // Hosted pages save their remaining state while they unload.
    name: "workspace-media admission close",
    drainsWithinMs: WORKSPACE_PAGES_END_WAIT_MS,
    run: prepareWorkspaceMediaForShutdown,
  },
  {
    name: "Transcription drain",
    // Larger than what drains may use, so the shared deadline decides. If earlier steps took 20 s
    // of an ordinary quit, the 45 s asked for become 40 − 20 = 20 s.
    drainsWithinMs: ({ totalMs }) => totalMs,
    run: () => bootstrapState.externalMeetings?.prepareExternalMeetingForShutdown(),
  },
  {
    // The service has already spent the old refresh token, so its successor must reach the disk.
    name: "In-flight account refresh",
    drainsWithinMs: IN_FLIGHT_ROTATION_QUIT_WAIT_MS,
    // Both waits run side by side, so they need the longer of the two limits, 6 s, and not the sum
    // of 8.5 s. If one rejects, the step is logged as failed and the other is no longer awaited.
    run: () =>
      Promise.all([
        waitForInFlightAccountRefreshes(IN_FLIGHT_ROTATION_QUIT_WAIT_MS),
        waitForBackgroundWorkspaceSeeding(BACKGROUND_SEEDING_QUIT_WAIT_MS),
      ]),
  },
  {
    name: "Signed-out partition clean-up",
    drainsWithinMs: SIGNED_OUT_PARTITIONS_QUIT_WAIT_MS,
    run: waitForSignedOutPartitions,
  },
  {
    // The agent types by pasting, and would otherwise leave its text in place of what the user had copied.
    name: "Clipboard restore",
    drainsWithinMs: CLIPBOARD_QUIT_WAIT_MS,
    run: () => bootstrapState.computerControl?.waitForClipboard(),
  },
];

/**
 * Placed after the drains so that changes made while work finishes are still saved. Their limits
 * are not reduced by the time the drains took, though an OS shutdown's deadline still caps them.
 */
const finalFlushes: readonly DrainStep[] = [
  {
    name: "Final cookie flush",
    // Gives 5000 − 1000 = 4000 ms in an ordinary quit. With the two flushes of 1 s below, hanging
    // flushes can take 6 s, one more than the reserve. In an OS shutdown it gives 2000 − 1000 =
    // 1000 ms.
    flushesWithinMs: ({ reserveMs }) => Math.max(1000, reserveMs - 1000),
    run: () => flushActivePersistPartitionCookies({ force: true }),
  },
  {
    name: "Final window-state flush",
    flushesWithinMs: FINAL_FLUSH_TIMEOUT_MS,
    run: flushPendingWindowStateChanges,
  },
  { name: "Final state flush", flushesWithinMs: FINAL_FLUSH_TIMEOUT_MS, run: flushPendingStatePersistence },
];

/**
 * These steps have no limits because nothing awaits them: a promise returned by one is dropped, so
 * work that must finish before the exit belongs in the lists above. The close guard is released
 * last, and a cleanup that throws does not prevent that, since steps are isolated from one
 * another.
 */
const teardownSteps: readonly QuitStep[] = [
  { name: "cookie timer cleanup", run: stopPersistPartitionCookieFlush },
  { name: "background startup timer cleanup", run: () => bootstrapState.cancelBackgroundStartupTasks?.() },
  { name: "server partition watcher", run: () => bootstrapState.unwatchPersistPartitionChanges?.() },
  { name: "overlay watcher cleanup", run: () => bootstrapState.unwatchOverlay?.() },
  { name: "overlay view cleanup", run: prepareOverlayForShutdown },
  { name: "dock cleanup", run: dock.tearDown },
  { name: "jump list cleanup", run: jumpList.tearDown },
  { name: "menu bar cleanup", run: () => menuBar.tearDown() },
  { name: "tray icon cleanup", run: () => trayIcon.tearDown() },
  { name: "screen sharing cleanup", run: () => bootstrapState.screenSharing?.cleanupScreenSharing() },
  { name: "transcription dock cleanup", run: cleanupTranscriptionDock },
  { name: "call island cleanup", run: () => bootstrapState.cleanupCallIsland?.() },
  {
    name: "external meeting cleanup",
    run: () => bootstrapState.externalMeetings?.stopExternalMeetingOrchestrator(),
  },
  { name: "incoming-call cleanup", run: () => bootstrapState.tearDownIncomingCallCards?.() },
  { name: "native card cleanup", run: closeAllNativeCards },
  { name: "computer control cleanup", run: () => bootstrapState.computerControl?.tearDownComputerControl() },
  { name: "app-auth loopback cleanup", run: () => appAuthLoopback.closeWindowsAppAuthLoopback() },
  { name: "root-window close guard release", run: allowRootWindowTeardownAfterQuitFlush },
];

/**
 * Drains, flushes and tears down before the process exits, whatever triggered the shutdown. Never rejects.
 */
export async function performQuitPreparation(): Promise<void> {
  // Failures of single steps are already caught by the runner. This catch is for an error in the
  // runner itself, such as a limit function that throws, so that the tear-down below is still
  // reached.
  try {
    await drainBeforeQuit();
  } catch (error) {
    logger.error("[Main before-quit] Failed to flush before quit:", error);
  }
  tearDownAfterQuitDrain();
}

function drainBeforeQuit(): Promise<void> {
  // One call for the three lists, so that the budget is chosen once and the drain deadline counts
  // from the first step. Separate calls would each start a new budget.
  return runDrainSteps([...closeShellAdmission, ...drainWorkInFlight, ...finalFlushes]);
}

function tearDownAfterQuitDrain(): void {
  // Unlike the drains, this loop runs from start to end without yielding, so no other event is
  // handled between two cleanups.
  for (const { name, run } of teardownSteps) runIsolatedStep(name, run);
}
