/*
 * Delivers tab requests to the root page over IPC, in the order they came. Before watching starts,
 * or while the page is ready, they go out at once; otherwise they are queued until the page
 * reports ready or a timer runs out. A navigation of the root page clears the ready flag, and the
 * fallback timer does not set it, so later requests queue again.
 */
import type { BrowserWindow } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { ACTIVATE_TAB_BY_URL_CHANNEL, type ActivateTabOptions } from "../../ipc/paneMessages.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";

const logger = createLogger("notifications");

const RENDERER_READY_CHANNEL = "root-window/renderer-ready";
const ROOT_RENDERER_READY_FALLBACK_MS = 20_000;

interface TabNavigationRequest {
  readonly serverReference: string;
  /** The URL under which the tab is stored. */
  readonly tabUrl: string;
  readonly options: ActivateTabOptions;
}

/**
 * Asks the root page to navigate a workspace's tab. Requests wait while the page is reloading, because it
 * would lose them.
 */
export function createTabNavigation() {
  const queue: TabNavigationRequest[] = [];
  let isWatched = false;
  let isReady = false;
  let fallbackTimer: NodeJS.Timeout | undefined;

  function watchWindow({ webContents }: BrowserWindow): void {
    webContents.on("did-navigate", () => {
      isReady = false;
    });
    webContents.ipc.on(
      RENDERER_READY_CHANNEL,
      createValidatedIpcListener(RENDERER_READY_CHANNEL, () => {
        isReady = true;
        flush();
      }),
    );
  }

  function flush(): void {
    clearTimeout(fallbackTimer);
    fallbackTimer = undefined;
    // Taking the requests out of the queue before the asynchronous send keeps a second flush from
    // sending them twice.
    void send(queue.splice(0));
  }

  async function send(requests: readonly TabNavigationRequest[]): Promise<void> {
    if (requests.length === 0) return;
    try {
      const window = await getRootWindow();
      if (window.isDestroyed() || window.webContents.isDestroyed()) return;
      for (const { serverReference, tabUrl, options } of requests) {
        window.webContents.send(ACTIVATE_TAB_BY_URL_CHANNEL, serverReference, tabUrl, options);
      }
    } catch (error) {
      logger.error("Failed to request workspace tab navigation:", error);
    }
  }

  return {
    /** Until this is called, requests are sent at once. */
    watchRootRendererReadiness(): void {
      if (isWatched) return;
      isWatched = true;
      getRootWindow()
        .then(watchWindow)
        .catch((error) => {
          logger.warn("Could not watch the root window readiness:", error);
          // Without a watcher no ready message would arrive, so requests are sent directly from
          // now on.
          isReady = true;
          flush();
        });
    },
    navigateTab(request: TabNavigationRequest): void {
      if (!isWatched || isReady) {
        void send([request]);
        return;
      }
      queue.push(request);
      // One timer serves the whole queue and runs from the first waiting request. Being
      // unreferenced, it does not keep the process alive.
      fallbackTimer ??= setTimeout(flush, ROOT_RENDERER_READY_FALLBACK_MS).unref();
    },
  };
}
