/*
 * Recovers the root page after its renderer crashes or stops responding, and stops reloading when
 * that happens too often. A hang is turned into a crash by killing the renderer, so both normally
 * arrive through the same event. Each recovery either reloads the page or, after three within a
 * minute, offers a restart. The recovery in progress and the times of recent ones are module
 * state, so at most one recovery runs at a time.
 */
import { app, type BrowserWindow } from "electron";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { watchForHang } from "../../lang/watchForHang.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { offerRestartAfterCrashLoop, type Relaunch } from "./crashLoop.ts";
import { loadRootWindowOwned, ROOT_WINDOW_LOAD_RETRY_DELAY_MS } from "./rootPage.ts";

const logger = createLogger("rootWindow");

const ROOT_WINDOW_UNRESPONSIVE_GRACE_MS = 10_000;
/**
 * Serves both as the period in which recoveries are counted and as the wait after a declined
 * restart, so that the count has run out when the wait ends.
 */
const ROOT_WINDOW_RECOVERY_WINDOW_MS = MS_PER_MINUTE;
const ROOT_WINDOW_MAX_RECOVERIES_PER_WINDOW = 3;

/** The recovery that is in progress. */
let recovery: Promise<void> | undefined;
/**
 * Start times of the admitted recoveries, oldest first. Refused ones are not added.
 */
let recoveryTimes: number[] = [];

function shouldSkipRecovery(window: BrowserWindow): boolean {
  return isRootWindowInTerminalDrain() || window.isDestroyed() || window.webContents.isDestroyed();
}

/** Reloads the root page when its renderer crashes or hangs. */
export function watchRootRenderer(window: BrowserWindow, relaunchApp: Relaunch): Undo {
  const { webContents } = window;
  const terminate = () => {
    if (shouldSkipRecovery(window)) return;
    try {
      // Does not recover by itself: the kill raises "render-process-gone", and that listener
      // starts the recovery. Only a kill that throws needs the direct call below.
      webContents.forcefullyCrashRenderer();
    } catch (error) {
      logger.warn("[RootWindow] failed to terminate unresponsive renderer", error);
      recoverRootRenderer(window, "unresponsive", relaunchApp);
    }
  };

  webContents.on("render-process-gone", (_event, { reason }) => {
    if (reason !== "clean-exit") recoverRootRenderer(window, `render-process-gone:${reason}`, relaunchApp);
  });
  return watchForHang(webContents, ROOT_WINDOW_UNRESPONSIVE_GRACE_MS, terminate);
}

function recoverRootRenderer(window: BrowserWindow, reason: string, relaunchApp: Relaunch): void {
  // A recovery that is still loading the page sees a crash itself, and decides when to try again.
  if (recovery || shouldSkipRecovery(window)) return;
  // Goes through all the checks again after the delay, so a retry is counted like a crash and is
  // dropped if the app is shutting down by then. The timer is unreferenced so that it does not
  // keep the process alive.
  const retry = (nextReason: string, delayMs: number) => {
    setTimeout(() => recoverRootRenderer(window, nextReason, relaunchApp), delayMs).unref();
  };

  const reload = async () => {
    logger.warn("[RootWindow] recovering renderer", { reason });
    try {
      await loadRootWindowOwned(window);
      logger.info("[RootWindow] renderer recovered");
    } catch (error) {
      logger.error("[RootWindow] renderer recovery failed", error);
      // The delay also matters for the guard: this recovery is still registered here, so an
      // immediate call would return without doing anything.
      retry("recovery-load-failed", ROOT_WINDOW_LOAD_RETRY_DELAY_MS);
    }
  };

  const giveUp = async () => {
    logger.error("[RootWindow] renderer crash-loop guard tripped", { reason });
    try {
      await offerRestartAfterCrashLoop(window, relaunchApp);
      // If the user cancelled the restart to stay in a call, reload once the crash count has expired.
      retry("crash-loop-declined", ROOT_WINDOW_RECOVERY_WINDOW_MS);
    } catch (error) {
      logger.error("[RootWindow] renderer crash-loop recovery failed", error);
      // During a terminal drain the app is already on its way out, so no second quit is requested.
      if (!isRootWindowInTerminalDrain()) app.quit();
    }
  };

  // The dialog counts as a recovery too, so a crash while it is open does not open another one.
  recovery = (admitRecovery() ? reload() : giveUp()).finally(() => {
    recovery = undefined;
  });
}

/**
 * Decides whether another reload is allowed, and records it if so. With recoveries at 0, 10 and 20
 * s, one at 30 s is refused, but one at 60 s is admitted because the first has just expired.
 */
function admitRecovery(): boolean {
  const now = performance.now();
  recoveryTimes = recoveryTimes.filter((time) => now - time < ROOT_WINDOW_RECOVERY_WINDOW_MS);
  if (recoveryTimes.length >= ROOT_WINDOW_MAX_RECOVERIES_PER_WINDOW) return false;
  recoveryTimes.push(now);
  return true;
}
