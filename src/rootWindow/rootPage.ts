/*
 * Loads the app shell into the root window and keeps it running. A load counts as done only when
 * the document has loaded and the page has reported that it is mounted; otherwise it is retried a
 * few times. The watcher reacts to a dead or hung renderer by running the same load again, and
 * hands over to the crash-loop prompt when that happens too often. The load in flight is shared at
 * module level, so startup and recovery cannot navigate the window against each other.
 */
import { app, type BrowserWindow } from "electron";
import { parseDesktopIpcArgs } from "../ipc/contracts.shared.ts";
import { getLocalAppUrl } from "../ipc/localPages.ts";
import { sleep } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { offerRestartAfterCrashLoop } from "./crashLoop.ts";
import { isRootWindowInTerminalDrain } from "./visibility.ts";

const logger = createLogger("rootWindow");

export const ROOT_WINDOW_URL = getLocalAppUrl("index.html");

const ROOT_WINDOW_RENDERER_READY_CHANNEL = "root-window/renderer-ready";
const ROOT_WINDOW_LOAD_MAX_ATTEMPTS = 3;
const ROOT_WINDOW_LOAD_RETRY_DELAY_MS = 500;
const ROOT_WINDOW_RENDERER_READY_TIMEOUT_MS = 20_000;
const ROOT_WINDOW_UNRESPONSIVE_GRACE_MS = 10_000;
const ROOT_WINDOW_RECOVERY_WINDOW_MS = 60_000;
const ROOT_WINDOW_MAX_RECOVERIES_PER_WINDOW = 3;

interface ReadyWaiter {
  readonly promise: Promise<void>;
  cancel(): void;
}

/** Resolves when the page says that its shell is mounted: a loaded document alone shows nothing useful. */
function createRootWindowRendererWaiter({ webContents }: BrowserWindow): ReadyWaiter {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  let timer: ReturnType<typeof setTimeout>;
  // The time starts when the waiter is created and starts again at 'dom-ready', so a slow document
  // does not use up the time that the page has for mounting.
  const startTimer = () => {
    clearTimeout(timer);
    timer = setTimeout(
      () => settle(new Error("Root window document loaded but the renderer never mounted the app shell")),
      ROOT_WINDOW_RENDERER_READY_TIMEOUT_MS,
    );
  };
  const onReady = (_event: Electron.IpcMainEvent, ...args: unknown[]) => {
    if (parseDesktopIpcArgs(ROOT_WINDOW_RENDERER_READY_CHANNEL, args).success) settle();
  };
  const onDestroyed = () => settle(new Error("Root window renderer was destroyed while loading"));
  // Every outcome ends here, so the timer and listeners of one attempt cannot affect the next.
  // Calling it again is harmless, because a settled promise ignores later results.
  const settle = (error?: Error) => {
    clearTimeout(timer);
    webContents.removeListener("dom-ready", startTimer);
    webContents.removeListener("destroyed", onDestroyed);
    // 'destroyed' also leads here, and by then the contents' `ipc` must not be touched.
    if (!webContents.isDestroyed()) {
      webContents.ipc.removeListener(ROOT_WINDOW_RENDERER_READY_CHANNEL, onReady);
    }
    if (error) reject(error);
    else resolve();
  };
  startTimer();
  webContents.once("dom-ready", startTimer);
  webContents.once("destroyed", onDestroyed);
  webContents.ipc.on(ROOT_WINDOW_RENDERER_READY_CHANNEL, onReady);
  // Cancelling resolves instead of rejecting, because the caller already has the error that made
  // it cancel.
  return { promise, cancel: () => settle() };
}

async function loadRootWindowWithRetry(window: BrowserWindow, onDocumentLoaded?: () => void): Promise<void> {
  let lastError: unknown;
  for (let attempt = 1; attempt <= ROOT_WINDOW_LOAD_MAX_ATTEMPTS && !window.isDestroyed(); attempt += 1) {
    // Created before `loadURL`, so that a page that mounts quickly cannot report before anyone
    // listens.
    const ready = createRootWindowRendererWaiter(window);
    // `onDocumentLoaded` runs for each attempt whose document loads, so it may be called more than
    // once. If it throws, the attempt counts as failed.
    const loaded = window.loadURL(ROOT_WINDOW_URL).then(onDocumentLoaded);
    try {
      await Promise.all([loaded, ready.promise]);
      return;
    } catch (error) {
      ready.cancel();
      lastError = error;
      logger.error(
        `[RootWindow] Failed to load app shell (attempt ${attempt}/${ROOT_WINDOW_LOAD_MAX_ATTEMPTS})`,
        error,
      );
    }
    if (attempt < ROOT_WINDOW_LOAD_MAX_ATTEMPTS) await sleep(ROOT_WINDOW_LOAD_RETRY_DELAY_MS);
  }
  // The fallback error is for a window that was destroyed before the first attempt.
  throw lastError ?? new Error("Root window failed to load without reporting an error");
}

let loadInFlight: Promise<void> | undefined;

/** One load at a time: whoever asks while it runs gets the same one. */
export function loadRootWindowOwned(window: BrowserWindow, onDocumentLoaded?: () => void): Promise<void> {
  // While a load runs, a later caller's `onDocumentLoaded` is not used. The field is cleared on
  // success and on failure, so the next call starts afresh.
  loadInFlight ??= loadRootWindowWithRetry(window, onDocumentLoaded).finally(() => {
    loadInFlight = undefined;
  });
  return loadInFlight;
}

/** Brings the shell back when its page dies or hangs. Returns the undo of its timer. */
export function watchRootRenderer(window: BrowserWindow): () => void {
  let unresponsiveTimer: ReturnType<typeof setTimeout> | undefined;
  let recoveryInFlight: Promise<void> | undefined;
  let recoveryTimes: number[] = [];
  const isEnding = () => isRootWindowInTerminalDrain() || window.isDestroyed();
  const clearUnresponsiveTimer = () => {
    clearTimeout(unresponsiveTimer);
    unresponsiveTimer = undefined;
  };

  const reload = async (reason: string) => {
    logger.warn("[RootWindow] recovering renderer", reason);
    try {
      await loadRootWindowOwned(window);
      logger.info("[RootWindow] renderer recovered");
    } catch (error) {
      logger.error("[RootWindow] renderer recovery failed", error);
      // Goes through a timer because `recover` ignores calls while `recoveryInFlight` is set, and
      // it is still set here. The new try counts towards the loop limit.
      setTimeout(() => recover("recovery-load-failed"), ROOT_WINDOW_LOAD_RETRY_DELAY_MS);
    }
  };

  const giveUp = async (reason: string) => {
    logger.error("[RootWindow] renderer crash-loop guard tripped", reason);
    try {
      await offerRestartAfterCrashLoop(window);
    } catch (error) {
      logger.error("[RootWindow] renderer crash-loop recovery failed", error);
      // Without the prompt there is no way left to bring the page back, so the app quits unless it
      // is already ending.
      if (!isEnding()) app.quit();
    }
  };

  const recover = (reason: string) => {
    if (recoveryInFlight || isEnding()) return;
    const now = performance.now();
    // Only recoveries from the last 60 seconds count. After reloads at 0, 10 and 20 seconds, a
    // crash at 30 finds three and gives up, while one at 61 finds two and reloads.
    recoveryTimes = recoveryTimes.filter((time) => now - time < ROOT_WINDOW_RECOVERY_WINDOW_MS);
    const isLoop = recoveryTimes.length >= ROOT_WINDOW_MAX_RECOVERIES_PER_WINDOW;
    if (!isLoop) recoveryTimes.push(now);
    recoveryInFlight = (isLoop ? giveUp(reason) : reload(reason)).finally(() => {
      recoveryInFlight = undefined;
    });
  };

  window.webContents.on("render-process-gone", (_event, { reason }) => {
    clearUnresponsiveTimer();
    if (reason !== "clean-exit") recover(`render-process-gone:${reason}`);
  });
  window.webContents.on("unresponsive", () => {
    // A repeated event keeps the running timer, so it cannot extend the grace period.
    if (isEnding() || unresponsiveTimer) return;
    unresponsiveTimer = setTimeout(() => {
      unresponsiveTimer = undefined;
      if (isEnding()) return;
      try {
        // A successful kill emits 'render-process-gone', whose handler starts the recovery. Only a
        // failed kill has to call `recover` itself.
        window.webContents.forcefullyCrashRenderer();
      } catch (error) {
        logger.warn("[RootWindow] failed to terminate unresponsive renderer", error);
        recover("unresponsive");
      }
    }, ROOT_WINDOW_UNRESPONSIVE_GRACE_MS);
  });
  window.webContents.on("responsive", clearUnresponsiveTimer);
  return clearUnresponsiveTimer;
}
