import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { findAppImageToRelaunch, startAppImage } from "./appImage.ts";
import { allowRootWindowTeardownForEarlyTerminalAction } from "./closeGate.ts";
import { finishQuit } from "./finishQuit.ts";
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
  readonly allowsDirectExit: boolean;
  readonly wasPromotedFromQuit: boolean;
  didBeginQuitPreparation: boolean;
  didReleaseSingleInstanceLock: boolean;
}

/** "committed" once the next process is started or asked for; until then the end of the session can cancel it. */
let relaunchPhase: "idle" | "preparing" | "committed" | "cancelled" = "idle";
let relaunchPromise: Promise<boolean> | undefined;
let relaunchWasPromotedFromQuit = false;
let hasSeenSystemShutdown = false;

/**
 * Ends this process and starts the next, with these arguments alone; one next, however many ask for it. False when
 * that does not go ahead.
 */
export function relaunchApp(...extraArguments: string[]): Promise<boolean> {
  return relaunchAppWithPolicy(false, ...extraArguments);
}

/** `allowsDirectExit` is for a process that has no window yet, and nothing to save. */
export function relaunchAppWithPolicy(
  allowsDirectExit: boolean,
  ...extraArguments: string[]
): Promise<boolean> {
  if (relaunchPromise) return relaunchPromise;
  if (!claimTerminalAction("relaunch")) {
    logger.warn("Ignoring relaunch because another terminal action owns shutdown");
    return Promise.resolve(false);
  }
  const attempt: Attempt = {
    extraArguments,
    allowsDirectExit,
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

/** Somebody wants the application while it quits: it ends as it would have, and comes back. */
export function promoteQuitToRelaunch(): void {
  if (!replaceTerminalAction("quit", "relaunch")) return;
  relaunchWasPromotedFromQuit = true;
  void relaunchApp();
}

/** True when a relaunch was cancelled. One that is committed goes on. */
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

export function isRelaunchUnderWay(): boolean {
  return relaunchPhase === "preparing" || relaunchPhase === "committed";
}

export function getPendingRelaunchForBootstrap(): Promise<boolean> | undefined {
  return relaunchPromise;
}

async function attemptRelaunch(attempt: Attempt): Promise<boolean> {
  const appImage = findAppImageToRelaunch();
  if (!(await passQuitBarrier(attempt))) return true;
  if (relaunchPhase === "cancelled") return forgetRelaunch();

  relaunchPhase = "committed";
  if (appImage) {
    logger.info("Relaunching AppImage", { argumentCount: attempt.extraArguments.length });
    // The next process asks for it long before this one has ended.
    app.releaseSingleInstanceLock();
    attempt.didReleaseSingleInstanceLock = true;
    await startAppImage(appImage, attempt.extraArguments);
    if (!(await passQuitBarrier(attempt))) return true;
  } else {
    app.relaunch({ args: [...(app.isPackaged ? [] : [app.getAppPath()]), ...attempt.extraArguments] });
  }
  endProcess(attempt);
  return true;
}

/** False when the preparation failed, and the process is exiting for that. */
async function passQuitBarrier(attempt: Attempt): Promise<boolean> {
  if (!isQuitPreparationRegistered() || isQuitPreparationComplete()) return true;
  attempt.didBeginQuitPreparation = true;
  try {
    await prepareAppForQuit();
    return true;
  } catch (error) {
    logger.error("Failed to prepare application for relaunch", error);
    app.exit(1);
    return false;
  }
}

function endProcess({ allowsDirectExit }: Attempt): void {
  if (isQuitPreparationRegistered()) {
    finishQuit();
  } else if (allowsDirectExit) {
    app.exit(0);
  } else {
    allowRootWindowTeardownForEarlyTerminalAction();
    finishQuit();
  }
}

/** Never leaves an application that is half shut: it goes on whole, or it ends. */
async function handleFailedAttempt(attempt: Attempt, error: unknown): Promise<boolean> {
  if (relaunchPhase === "cancelled") return forgetRelaunch();
  logger.error("Failed to relaunch application", error);
  forgetRelaunch();
  if (attempt.wasPromotedFromQuit && replaceTerminalAction("relaunch", "quit")) {
    await resumeQuit();
  } else if (attempt.didBeginQuitPreparation || isQuitPreparationComplete()) {
    app.exit(1);
  } else if (attempt.didReleaseSingleInstanceLock && !app.requestSingleInstanceLock()) {
    logger.error("Could not reacquire the single-instance lock after relaunch failure");
    app.exit(1);
  } else {
    releaseTerminalAction("relaunch");
    return false;
  }
  return true;
}

async function resumeQuit(): Promise<void> {
  try {
    if (isQuitPreparationRegistered()) await prepareAppForQuit();
    finishQuit();
  } catch (error) {
    logger.error("Quit preparation failed after relaunch failure", error);
    app.exit(1);
  }
}

function forgetRelaunch(): false {
  relaunchPromise = undefined;
  relaunchPhase = "idle";
  return false;
}
