/*
 * Loads the root page and treats it as loaded only when the document has loaded and the renderer
 * has reported that the shell is mounted. Each attempt gets its own waiter for that report, which
 * fails early if the renderer goes away. Failed attempts are repeated up to a limit with a short
 * pause between them. The load in progress is kept in module state and shared by its callers.
 */
import type { BrowserWindow } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { getLocalAppUrl } from "../../ipc/localPages.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { releaseLaunchSplashAfterShellFailure } from "../launchSplash/launchSplashView.ts";

const logger = createLogger("rootWindow");

export const ROOT_WINDOW_URL = getLocalAppUrl("index.html");
export const ROOT_WINDOW_LOAD_RETRY_DELAY_MS = 500;

const ROOT_WINDOW_RENDERER_READY_CHANNEL = "root-window/renderer-ready";
const ROOT_WINDOW_LOAD_MAX_ATTEMPTS = 3;
/**
 * Applies to each phase separately: up to "dom-ready", and from there to the ready signal.
 */
const ROOT_WINDOW_RENDERER_READY_TIMEOUT_MS = 20_000;

/** The load that is in progress. */
let pageLoad: Promise<void> | undefined;

interface ReadyWaiter {
  readonly promise: Promise<void>;
  cancel(): void;
}

/** Waits for the root page to signal that the shell is mounted. A loaded document alone is still blank. */
function createRootWindowRendererWaiter({ webContents }: BrowserWindow): ReadyWaiter {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const page = listenTo(webContents);
  const channels = listenTo(webContents.ipc);
  let timer: ReturnType<typeof setTimeout>;
  // Ends the wait with the first outcome, since later calls cannot change a settled promise.
  // Removing the listeners here keeps an old waiter from reacting to events of the next attempt.
  const settle = (failure?: string) => {
    clearTimeout(timer);
    page.stop();
    channels.stop();
    if (failure) reject(new Error(failure));
    else resolve();
  };
  const startTimer = () => {
    clearTimeout(timer);
    timer = setTimeout(
      () => settle("Root window document loaded but the renderer never mounted the app shell"),
      ROOT_WINDOW_RENDERER_READY_TIMEOUT_MS,
    );
  };
  startTimer();
  // Restart the timer, so that a slow document does not use up the time that the shell has for
  // mounting. A document ready after 15 s still leaves the full 20 s.
  page.once("dom-ready", startTimer);
  page.once("destroyed", () => settle("Root window renderer was destroyed while loading"));
  // Fail immediately. Waiting for the timeout would space crashes too far apart for the crash-loop guard.
  page.once("render-process-gone", () =>
    settle("Root window renderer was gone before it mounted the app shell"),
  );
  channels.on(
    ROOT_WINDOW_RENDERER_READY_CHANNEL,
    createValidatedIpcListener(ROOT_WINDOW_RENDERER_READY_CHANNEL, () => settle()),
  );
  // Cancelling resolves instead of rejecting. It is used only after the attempt has failed, when
  // just the timer and the listeners are left to clear.
  return { promise, cancel: () => settle() };
}

async function loadRootWindowWithRetry(window: BrowserWindow, onDocumentLoaded?: () => void): Promise<void> {
  let lastError: unknown;
  for (let attempt = 1; attempt <= ROOT_WINDOW_LOAD_MAX_ATTEMPTS && !window.isDestroyed(); attempt += 1) {
    // Must exist before the load starts, or an early ready signal or crash would be missed.
    const ready = createRootWindowRendererWaiter(window);
    try {
      // The callback runs once the document has loaded, which can be before the shell is mounted,
      // and runs again if a later attempt loads the document. An error thrown in it fails the
      // attempt.
      await Promise.all([window.loadURL(ROOT_WINDOW_URL).then(onDocumentLoaded), ready.promise]);
      return;
    } catch (error) {
      ready.cancel();
      lastError = error;
      releaseLaunchSplashAfterShellFailure();
      logger.error(
        `[RootWindow] Failed to load app shell (attempt ${attempt}/${ROOT_WINDOW_LOAD_MAX_ATTEMPTS})`,
        error,
      );
    }
    // There is no pause after the last attempt, so three failures take two pauses.
    if (attempt < ROOT_WINDOW_LOAD_MAX_ATTEMPTS && !window.isDestroyed()) {
      await sleep(ROOT_WINDOW_LOAD_RETRY_DELAY_MS);
    }
  }
  // No error has been recorded if the window was destroyed before the first attempt, which is when
  // the fallback is thrown.
  throw lastError ?? new Error("Root window failed to load without reporting an error");
}

/** Loads the root page. Concurrent callers share the load in progress. */
export function loadRootWindowOwned(window: BrowserWindow, onDocumentLoaded?: () => void): Promise<void> {
  // A caller that joins a running load gets its promise, and the callback it passes is not used.
  // The field is cleared on failure too, so that the next call starts a new load instead of
  // receiving the old rejection.
  pageLoad ??= loadRootWindowWithRetry(window, onDocumentLoaded).finally(() => {
    pageLoad = undefined;
  });
  return pageLoad;
}
