import type { BrowserWindow } from "electron";
import { createValidatedIpcListener } from "../../ipc/gate.ts";
import { ACTIVATE_TAB_BY_URL_CHANNEL, type ActivateTabOptions } from "../../ipc/paneMessages.shared.ts";

const RENDERER_READY_CHANNEL = "root-window/renderer-ready";
const MAX_WAITING_REQUESTS = 32;

export interface TabNavigationRequest {
  readonly serverReference: string;
  /** The URL under which the tab is stored. */
  readonly tabUrl: string;
  readonly options?: ActivateTabOptions;
}

/**
 * Asks the root page to navigate a workspace's tab. Requests wait while the page is loading, hung or crashed,
 * because messages that it has not read are lost with its process. Only the latest are kept.
 */
export function createTabNavigation() {
  const queue: TabNavigationRequest[] = [];
  let watchedWindow: BrowserWindow | undefined;
  let isMounted = false;
  let isHung = false;

  function setMounted(value: boolean): void {
    isMounted = value;
    flush();
  }

  function flush(): void {
    if (!watchedWindow || !isMounted || isHung) return;
    if (watchedWindow.isDestroyed() || watchedWindow.webContents.isDestroyed()) return;
    for (const { serverReference, tabUrl, options } of queue.splice(0)) {
      const message = [serverReference, tabUrl, ...(options ? [options] : [])];
      watchedWindow.webContents.send(ACTIVATE_TAB_BY_URL_CHANNEL, ...message);
    }
  }

  return {
    /** Call before the window loads its page. */
    watchRootPage(window: BrowserWindow): void {
      watchedWindow = window;
      isHung = false;
      setMounted(false);
      const { webContents } = window;
      webContents.on("did-navigate", () => setMounted(false));
      webContents.ipc.on(
        RENDERER_READY_CHANNEL,
        createValidatedIpcListener(RENDERER_READY_CHANNEL, () => setMounted(true)),
      );
      webContents.on("render-process-gone", () => {
        isHung = false;
        setMounted(false);
      });
      // Followed by 'responsive', or by 'render-process-gone' once the hung process is terminated.
      webContents.on("unresponsive", () => {
        isHung = true;
      });
      webContents.on("responsive", () => {
        isHung = false;
        flush();
      });
    },
    navigateTab(request: TabNavigationRequest): void {
      queue.push(request);
      if (queue.length > MAX_WAITING_REQUESTS) queue.shift();
      flush();
    },
    /** Returns the URLs that the root page has not received yet. */
    getWaitingUrls: () => queue.map(({ tabUrl, options }) => options?.targetUrl ?? tabUrl),
  };
}

export const tabNavigation = createTabNavigation();
