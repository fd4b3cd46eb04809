import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { requestInstanceLock } from "../platform/instanceLock.ts";
import { isBundleMoved } from "../platform/movedBundle.ts";
import { findAppImageToRelaunch, startAppImage } from "./appImage.ts";
import { exitApp } from "./exitApp.ts";
import { finishQuit } from "./finishQuit.ts";
import { getSecretStoreArguments } from "./launchArguments.ts";
import { clearPendingLaunchIntent, repersistUnroutedPendingLaunchIntent } from "./pendingLaunchIntent.ts";
import {
  claimTerminalAction,
  isQuitPreparationComplete,
  isQuitPreparationRegistered,
  isTerminalActionOwnedBy,
  prepareAppForQuit,
  releaseTerminalAction,
  replaceTerminalAction,
} from "./terminalAction.ts";

const logger = createLogger("app");

interface Attempt {
  readonly extraArguments: readonly string[];
  /** Called if the relaunch fails and the app keeps running. */
  readonly explainFailure: () => Promise<false>;
  readonly wasPromotedFromQuit: boolean;
  didBeginQuitPreparation: boolean;
  didReleaseSingleInstanceLock: boolean;
}

/** `isCommandLost` is true if the relaunch had arguments, which the app does not get when the user reopens it. */
type ManualRestartNotice = (isCommandLost: boolean) => Promise<void>;

/**
 * Becomes "committed" once the next process is spawned or scheduled. Until then an OS shutdown can cancel the
 * relaunch.
 */
let relaunchPhase: "idle" | "preparing" | "committed" | "cancelled" = "idle";
let relaunchPromise: Promise<boolean> | undefined;
let relaunchWasPromotedFromQuit = false;
let hasSeenSystemShutdown = false;
let askForManualRestart: ManualRestartNotice | undefined;

/**
 * Quits and starts a new process. Of this process's own arguments, it gets only the secret store. Concurrent calls
 * share one relaunch. Resolves to false if the relaunch does not go ahead.
 */
export function relaunchApp(...extraArguments: string[]): Promise<boolean> {
  return startRelaunch(extraArguments, () => requestManualRestart(extraArguments.length > 0));
}

/** Like `relaunchApp`, for a relaunch that the user did not ask for: a failure is only logged. */
export function relaunchAppUnasked(...extraArguments: string[]): Promise<boolean> {
  return startRelaunch(extraArguments, async () => false);
}

function startRelaunch(
  extraArguments: readonly string[],
  explainFailure: Attempt["explainFailure"],
): Promise<boolean> {
  if (relaunchPromise) return relaunchPromise;
  if (process.mas) {
    // macOS kills the process that `app.relaunch` starts inside the App Store's sandbox.
    logger.warn("An app from the App Store cannot relaunch itself");
    return explainFailure();
  }
  if (!claimTerminalAction("relaunch")) {
    logger.warn("Ignoring relaunch because another terminal action owns shutdown");
    return Promise.resolve(false);
  }
  const attempt: Attempt = {
    extraArguments,
    explainFailure,
    wasPromotedFromQuit: relaunchWasPromotedFromQuit,
    didBeginQuitPreparation: false,
    didReleaseSingleInstanceLock: false,
  };
  relaunchWasPromotedFromQuit = false;
  repersistUnroutedPendingLaunchIntent();
  relaunchPhase = "preparing";
  relaunchPromise = attemptRelaunch(attempt).catch((error) => handleFailedAttempt(attempt, error));
  return relaunchPromise;
}

/** Asks the user to quit the app and open it again, because it cannot relaunch itself. Resolves to false. */
export async function requestManualRestart(isCommandLost = false): Promise<false> {
  try {
    await askForManualRestart?.(isCommandLost);
  } catch (error) {
    logger.warn("Could not ask the user to restart", error);
  }
  return false;
}

/** Registers the notice that `requestManualRestart` shows. */
export function setManualRestartNotice(show: ManualRestartNotice): void {
  askForManualRestart = show;
}

/** Turns a quit in progress into a relaunch. Used when the user opens the app while it is quitting. */
export function promoteQuitToRelaunch(): void {
  if (process.mas || !replaceTerminalAction("quit", "relaunch")) return;
  relaunchWasPromotedFromQuit = true;
  void relaunchApp();
}

/** Returns true if a relaunch was cancelled. A committed relaunch is not affected. */
export function cancelPendingRelaunchForSystemShutdown(): boolean {
  hasSeenSystemShutdown = true;
  clearPendingLaunchIntent();
  if (!isTerminalActionOwnedBy("relaunch") || relaunchPhase !== "preparing") return false;
  relaunchPhase = "cancelled";
  releaseTerminalAction("relaunch");
  return true;
}

export function isSystemShutdownPending(): boolean {
  return hasSeenSystemShutdown;
}

export function getPendingRelaunchForBootstrap(): Promise<boolean> | undefined {
  return relaunchPromise;
}

async function attemptRelaunch(attempt: Attempt): Promise<boolean> {
  if (isBundleMoved()) throw new Error("The application was moved while it ran");
  const appImage = findAppImageToRelaunch();
  if (!(await passQuitBarrier(attempt))) return true;
  if (relaunchPhase === "cancelled") return forgetRelaunch();

  relaunchPhase = "committed";
  const nextArguments = [...getSecretStoreArguments(), ...attempt.extraArguments];
  if (appImage) {
    logger.info("Relaunching AppImage", { argumentCount: nextArguments.length });
    // The new process requests the lock before this one has exited.
    app.releaseSingleInstanceLock();
    attempt.didReleaseSingleInstanceLock = true;
    await startAppImage(appImage, nextArguments);
    if (!(await passQuitBarrier(attempt))) return true;
  } else {
    app.relaunch({ args: [...(app.isPackaged ? [] : [app.getAppPath()]), ...nextArguments] });
  }
  // Without a quit preparation there is no window yet, and nothing to save.
  if (isQuitPreparationRegistered()) finishQuit();
  else exitApp(0);
  return true;
}

/** Runs the quit preparation if needed. If that fails, exits the process and returns false. */
async function passQuitBarrier(attempt: Attempt): Promise<boolean> {
  if (!isQuitPreparationRegistered() || isQuitPreparationComplete()) return true;
  attempt.didBeginQuitPreparation = true;
  try {
    await prepareAppForQuit();
    return true;
  } catch (error) {
    logger.error("Failed to prepare application for relaunch", error);
    exitApp(1);
    return false;
  }
}

/** Never leaves the app half shut down: it either keeps running normally (returns false) or exits. */
async function handleFailedAttempt(attempt: Attempt, error: unknown): Promise<boolean> {
  if (relaunchPhase === "cancelled") return forgetRelaunch();
  logger.error("Failed to relaunch application", error);
  forgetRelaunch();
  if (attempt.wasPromotedFromQuit && replaceTerminalAction("relaunch", "quit")) {
    await resumeQuit();
  } else if (attempt.didBeginQuitPreparation || isQuitPreparationComplete()) {
    exitApp(1);
  } else if (attempt.didReleaseSingleInstanceLock && !requestInstanceLock()) {
    logger.error("Could not reacquire the single-instance lock after relaunch failure");
    exitApp(1);
  } else {
    releaseTerminalAction("relaunch");
    return attempt.explainFailure();
  }
  return true;
}

async function resumeQuit(): Promise<void> {
  try {
    if (isQuitPreparationRegistered()) await prepareAppForQuit();
    finishQuit();
  } catch (error) {
    logger.error("Quit preparation failed after relaunch failure", error);
    exitApp(1);
  }
}

function forgetRelaunch(): false {
  relaunchPromise = undefined;
  relaunchPhase = "idle";
  return false;
}
