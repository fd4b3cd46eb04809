/*
 * Holds back Electron's quit until the user has confirmed it and the shutdown steps have run.
 * `installShutdownOwnership` registers the step list as the quit preparation and listens for
 * `before-quit`. The listener cancels the event and starts `continueQuitting`, which confirms,
 * claims the action, awaits the preparation and calls `app.quit()` again; that second event passes
 * once `isQuitPreparationComplete()` is true. Start-up work handed to `runStartupIntegrityTask` is
 * awaited as one of the steps.
 */
import { app, type BrowserWindow } from "electron";
import { getErrorMessage } from "../lang/errors.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { flushPendingWindowStateChanges } from "../rootWindow/showRootWindow.ts";
import {
  allowRootWindowTeardownAfterQuitFlush,
  deferRootWindowTeardownUntilQuitFlush,
  hideRootWindowForTerminalDrain,
} from "../rootWindow/visibility.ts";
import { confirmQuitting } from "../serverView/unsavedWork.ts";
import { closeAllWorkspaceViews, getWorkspacePages } from "../serverView/workspaceViews.ts";
import { flushPendingStatePersistence } from "../state/persistence.ts";
import { APP_TERMINAL_DRAIN_STARTED } from "../store/actions.shared.ts";
import { dispatch } from "../store/store.shared.ts";
import { prepareOverlayForShutdown } from "../ui/overlay/overlayView.ts";
import {
  claimTerminalAction,
  isQuitPreparationComplete,
  isTerminalActionActive,
  isTerminalActionOwnedBy,
  prepareAppForQuit,
  registerQuitPreparation,
} from "./terminalAction.ts";

const logger = createLogger("main");

const STARTUP_STEP_QUIT_WAIT_MS = 40_000;
const FINAL_FLUSH_TIMEOUT_MS = 1000;

let startupStepInFlight: Promise<unknown> | undefined;

/** Start-up work that a quit must not cut in two: the quit waits for it, within its bounds. */
export function runStartupIntegrityTask<T>(task: Promise<T>): Promise<T> {
  const tracked = task.finally(() => {
    // A later task may have replaced this one. If A is still running when B starts, A's end must
    // not clear B, or a quit would no longer wait for B.
    if (startupStepInFlight === tracked) startupStepInFlight = undefined;
  });
  startupStepInFlight = tracked;
  return tracked;
}

interface QuitStep {
  readonly name: string;
  readonly timeoutMs?: number;
  run(): unknown;
}

/**
 * From here on a quit request first lets what is in flight finish and saves what is pending, once, however
 * many ask for it; only then may the window close.
 */
export function installShutdownOwnership(window: BrowserWindow): void {
  // Run strictly in this order, each under its own limit. If every step hung, the waits would add
  // up to 40 + 7 × 1 = 47 s.
  const steps: readonly QuitStep[] = [
    { name: "Final window-state flush", run: flushPendingWindowStateChanges },
    { name: "terminal-drain admission", run: () => dispatch({ type: APP_TERMINAL_DRAIN_STARTED }) },
    { name: "terminal window hide", run: () => hideRootWindowForTerminalDrain(window) },
    {
      name: "In-flight bootstrap integrity task",
      timeoutMs: STARTUP_STEP_QUIT_WAIT_MS,
      // Read when the step runs, not at installation. With no task in flight the value is
      // `undefined` and the step ends at once.
      run: () => startupStepInFlight,
    },
    { name: "workspace pages' end", run: closeAllWorkspaceViews },
    { name: "Final state flush", timeoutMs: FINAL_FLUSH_TIMEOUT_MS, run: flushPendingStatePersistence },
    { name: "overlay view cleanup", run: prepareOverlayForShutdown },
    { name: "root-window close guard release", run: allowRootWindowTeardownAfterQuitFlush },
  ];
  deferRootWindowTeardownUntilQuitFlush();
  registerQuitPreparation(async () => {
    for (const step of steps) await runQuitStep(step);
  });
  app.on("before-quit", prepareBeforeQuitting);
}

/** A step that fails or hangs is named in the log, and the next one runs. */
async function runQuitStep({ name, timeoutMs = FINAL_FLUSH_TIMEOUT_MS, run }: QuitStep): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const deadline = new Promise<void>((resolve) => {
    // Resolves instead of rejecting, so the race ends normally. The late step is not cancelled and
    // may go on beside the next ones.
    timer = setTimeout(() => {
      logger.warn(`[Main before-quit] ${name} reached its shutdown deadline; continuing shutdown`);
      resolve();
    }, timeoutMs);
  });
  try {
    // `run()` is called inside the `try`, so a synchronous throw is logged just like a rejection.
    await Promise.race([run(), deadline]);
  } catch (error) {
    logger.error(`[Main before-quit] ${name} failed:`, error);
  } finally {
    // A timer left running would report a missed deadline for a step that had already finished.
    clearTimeout(timer);
  }
}

let isContinuingQuit = false;

function prepareBeforeQuitting(event: Electron.Event): void {
  if (isQuitPreparationComplete()) return;
  // Electron reads this synchronously, so it has to come before the first `await`.
  event.preventDefault();
  if (isContinuingQuit) return;
  isContinuingQuit = true;
  continueQuitting().catch((error) => {
    logger.error("[Main before-quit] Quit preparation failed:", getErrorMessage(error));
    // `app.exit` emits no `before-quit`, so this listener cannot hold it back.
    app.exit(1);
  });
}

async function continueQuitting(): Promise<void> {
  const pages = getWorkspacePages();
  const isConfirmed = pages.length === 0 || isTerminalActionActive() || (await confirmQuitting(pages));
  if (!isConfirmed || !claimTerminalAction("quit")) {
    // Whoever asks again is asked again.
    isContinuingQuit = false;
    return;
  }
  await prepareAppForQuit();
  // Another terminal action may have taken over during the preparation, and then the ending is
  // left to it.
  if (isTerminalActionOwnedBy("quit")) app.quit();
}
