import type { BrowserWindow } from "electron";
import { createValidatedIpcListener } from "../ipc/gate.ts";
import { ACTIVATE_TAB_BY_URL_CHANNEL, type ActivateTabOptions } from "../ipc/paneMessages.shared.ts";
import { getLiveRootWindow } from "./rootWindow.ts";

const RENDERER_READY_CHANNEL = "root-window/renderer-ready";
const ROOT_RENDERER_READY_FALLBACK_MS = 20_000;

interface TabNavigationRequest {
  readonly serverReference: string;
  /** The URL under which the tab is stored. */
  readonly tabUrl: string;
  readonly options?: ActivateTabOptions;
}

/**
 * Asks the root page to navigate a workspace's tab. Requests wait while the page is loading, hung or crashed,
 * because messages that it has not read are lost with its process.
 */
export function createTabNavigation() {
  const queue: TabNavigationRequest[] = [];
  let watchedWindow: BrowserWindow | undefined;
  let isMounted = false;
  let isHung = false;
  let fallbackTimer: NodeJS.Timeout | undefined;

  function setMounted(value: boolean): void {
    clearTimeout(fallbackTimer);
    isMounted = value;
    flush();
  }

  function flush(): void {
    if (!watchedWindow || !isMounted || isHung) return;
    for (const request of queue.splice(0)) send(watchedWindow, request);
  }

  function send(window: BrowserWindow, { serverReference, tabUrl, options }: TabNavigationRequest): void {
    if (window.isDestroyed() || window.webContents.isDestroyed()) return;
    const message = [serverReference, tabUrl, ...(options ? [options] : [])];
    window.webContents.send(ACTIVATE_TAB_BY_URL_CHANNEL, ...message);
  }

  return {
    /** Call before the window loads its page. */
    watchRootPage(window: BrowserWindow): void {
      watchedWindow = window;
      isHung = false;
      setMounted(false);
      const { webContents } = window;
      webContents.on("did-navigate", () => {
        setMounted(false);
        fallbackTimer = setTimeout(setMounted, ROOT_RENDERER_READY_FALLBACK_MS, true).unref();
      });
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
    navigateTab(request: TabNavigationRequest, window = getLiveRootWindow()): void {
      if (window && window !== watchedWindow) {
        send(window, request);
        return;
      }
      queue.push(request);
      flush();
    },
    /** Returns the URLs that the root page has not received yet. */
    getWaitingUrls: () => queue.map(({ tabUrl, options }) => options?.targetUrl ?? tabUrl),
  };
}

export const tabNavigation = createTabNavigation();
