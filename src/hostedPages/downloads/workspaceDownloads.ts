import { dirname, join } from "node:path";
import {
  app,
  type BrowserWindow,
  type DownloadItem,
  type Event,
  type MenuItemConstructorOptions,
  type Session,
  type WebFrameMain,
} from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog } from "../../logging/scrubbing.shared.ts";
import { replaceDownloadedLoad } from "../../serverView/views/loading/downloadedLoad.ts";
import { requestDownload } from "../../workspaceContents/requestDownload.ts";
import { closeDownloadedPopup } from "../popups/isolatedPopups.ts";
import { isExecutableDownload, resolveUniqueDownloadPath } from "./downloadFiles.ts";
import { buildDownloadMenuItems, RecentDownloads } from "./downloadMenu.ts";
import { type DownloadResult, showDownloadResult } from "./downloadNotifications.ts";
import { updateNativeProgress } from "./downloadProgress.ts";
import { resumeWhenInterrupted } from "./interruptedDownload.ts";

const logger = createLogger("serverView/downloads");

interface QueuedDownload {
  readonly session: Session;
  readonly url: string;
  readonly fileName: string;
}

type DownloadedPopup = ReturnType<typeof closeDownloadedPopup>;

/**
 * Returns the URL with which to request the download again. Not `getURL()`, which is the last one after redirects
 * and may be valid only once. If a page's script started the download by setting `location`, the page's own URL
 * comes first in the chain.
 */
function getRequestUrl(item: DownloadItem, frame: WebFrameMain | null): string {
  let documentUrl: string | undefined;
  try {
    documentUrl = frame?.url;
  } catch {
    // The page has crashed since.
  }
  return item.getURLChain().find((url) => isHttpUrl(url) && url !== documentUrl) ?? item.getURL();
}

/** Electron shows its save dialog for an item until the item has a path. */
function isAwaitingSaveLocation(item: DownloadItem): boolean {
  return item.getState() === "progressing" && item.getSavePath() === "";
}

function notify(...args: Parameters<typeof showDownloadResult>): void {
  try {
    showDownloadResult(...args);
  } catch (error) {
    logger.warn("Failed to show download notification", sanitizeErrorForLog(error));
  }
}

/** Handles the downloads of all workspace sessions, with at most one save dialog open at a time. */
export function createWorkspaceDownloads() {
  const sessions = new WeakSet<Session>();
  let rootWindow: BrowserWindow | undefined;
  /** The running downloads, and the names that were offered for them. */
  const activeDownloads = new Map<DownloadItem, string>();
  /** Cancelled because no save dialog could be opened, and waiting to be requested again. */
  const queuedDownloads: QueuedDownload[] = [];
  const recentDownloads = new RecentDownloads();
  let isShuttingDown = false;
  /** The names of restarted downloads, by URL. A new request loses the one from a link's `download` attribute. */
  const restartedNames = new Map<string, string>();
  /** The folder that the user chose last. Electron offers it by itself unless a `defaultPath` is set. */
  let saveFolder: string | undefined;

  function isSaveDialogOpen(): boolean {
    return activeDownloads.keys().some(isAwaitingSaveLocation);
  }

  function showProgress(): void {
    if (rootWindow) updateNativeProgress(rootWindow, [...activeDownloads.keys()]);
  }

  function admit(event: Event, item: DownloadItem, download: QueuedDownload, popup: DownloadedPopup): void {
    const fileName = restartedNames.get(download.url) ?? download.fileName;
    restartedNames.delete(download.url);
    // A hidden popup's dialog would be as hidden, so the download is requested again without the popup.
    const canAsk = !popup && !isSaveDialogOpen();
    const isRepeatable = isHttpUrl(download.url) && !popup?.isPosted;
    if (!canAsk && isRepeatable) {
      queuedDownloads.push({ ...download, fileName });
      event.preventDefault();
    } else if (canAsk || saveWithoutDialog(item)) {
      prepareSaveDialog(item, fileName);
      track(item, fileName);
    } else {
      notify(fileName, "interrupted");
      event.preventDefault();
    }
    if (popup) setImmediate(startNextQueuedDownload);
  }

  function prepareSaveDialog(item: DownloadItem, fileName: string): void {
    // Electron's own title is the whole URL, with any signature in it.
    const title = t("downloads.saveDialogTitle");
    const isRenamed = fileName !== item.getFilename();
    const folder = saveFolder ?? app.getPath("downloads");
    item.setSaveDialogOptions(isRenamed ? { title, defaultPath: join(folder, fileName) } : { title });
  }

  /**
   * For a `blob:` or `data:` URL or a form's POST, which cannot be requested again later. Returns false if the download
   * must be refused.
   */
  function saveWithoutDialog(item: DownloadItem): boolean {
    if (isExecutableDownload(item.getFilename())) {
      logger.warn("Refused an executable download while a save sheet was open");
      return false;
    }
    try {
      const reservedPaths = [...activeDownloads.keys()].map((active) => active.getSavePath());
      item.setSavePath(resolveUniqueDownloadPath(item.getFilename(), reservedPaths));
      return true;
    } catch (error) {
      logger.warn("Could not select a destination for a concurrent download", sanitizeErrorForLog(error));
      return false;
    }
  }

  function track(item: DownloadItem, fileName: string): void {
    activeDownloads.set(item, fileName);
    showProgress();
    const events = listenTo(item);
    const isAsking = isAwaitingSaveLocation(item);
    const rememberFolder = () => {
      if (isAsking && item.getSavePath()) saveFolder = dirname(item.getSavePath());
    };
    const finish = (state: DownloadResult) => {
      events.stop();
      stopResuming();
      rememberFolder();
      activeDownloads.delete(item);
      showProgress();
      const savePath = state === "completed" ? item.getSavePath() : "";
      if (savePath) recentDownloads.rememberRecentDownload(savePath);
      // Dismissing the save dialog cancels the download, which is no news to the user. Bytes may have arrived by
      // then, because Electron downloads while the dialog is open.
      const isDismissed =
        state === "cancelled" && (item.getSavePath() === "" || item.getReceivedBytes() === 0);
      if (!isDismissed && !isShuttingDown) notify(fileName, state, savePath);
      if (state === "interrupted") logger.warn("Workspace download did not complete", { state });
      startNextQueuedDownload();
    };
    events.on("done", (_event, state) => finish(state));
    events.on("updated", () => {
      rememberFolder();
      showProgress();
      startNextQueuedDownload();
    });
    const stopResuming = resumeWhenInterrupted(item, () => {
      finish("interrupted");
      item.cancel();
    });
  }

  function startNextQueuedDownload(): void {
    if (isSaveDialogOpen()) return;
    for (let next = queuedDownloads.shift(); next; next = queuedDownloads.shift()) {
      try {
        requestDownload(next.session, next.url);
        restartedNames.set(next.url, next.fileName);
        return;
      } catch (error) {
        logger.warn("Could not restart a queued download", sanitizeErrorForLog(error));
        notify(next.fileName, "interrupted");
      }
    }
  }

  return {
    /** Safe to call for every view. */
    installWorkspaceDownloadHandling(session: Session, window: BrowserWindow): void {
      rootWindow = window;
      if (sessions.has(session)) return;
      sessions.add(session);
      session.on("will-download", (event, item, page, frame) => {
        if (isShuttingDown) {
          event.preventDefault();
          return;
        }
        const download = { session, url: getRequestUrl(item, frame), fileName: item.getFilename() };
        admit(event, item, download, page ? closeDownloadedPopup(page) : undefined);
        // A download that `session.downloadURL` started has no page.
        if (page) replaceDownloadedLoad(page);
      });
    },
    /** False for a download that still waits for the user to choose a location. */
    isSavingDownload(): boolean {
      return activeDownloads.keys().some((item) => !isAwaitingSaveLocation(item));
    },
    /**
     * Cancels all downloads and refuses new ones. Electron writes straight to the file that the user chose, so a
     * process that just ends would leave an incomplete file behind.
     */
    cancelDownloadsForShutdown(): void {
      isShuttingDown = true;
      queuedDownloads.length = 0;
      for (const item of activeDownloads.keys()) item.cancel();
    },
    /** Running downloads, then recent ones. Empty if there are neither. */
    getDownloadMenuItems(): MenuItemConstructorOptions[] {
      return buildDownloadMenuItems(activeDownloads, recentDownloads);
    },
  };
}

export const {
  installWorkspaceDownloadHandling,
  isSavingDownload,
  cancelDownloadsForShutdown,
  getDownloadMenuItems,
} = createWorkspaceDownloads();
