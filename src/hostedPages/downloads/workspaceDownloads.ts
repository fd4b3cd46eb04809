import type { BrowserWindow, DownloadItem, Event, MenuItemConstructorOptions, Session } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog } from "../../logging/scrubbing.shared.ts";
import { replaceDownloadedLoad } from "../../serverView/views/loading/downloadedLoad.ts";
import { isExecutableDownload, resolveUniqueDownloadPath } from "./downloadFiles.ts";
import { buildDownloadMenuItems, RecentDownloads } from "./downloadMenu.ts";
import { type DownloadResult, showDownloadResult } from "./downloadNotifications.ts";
import { updateNativeProgress } from "./downloadProgress.ts";
import { resumeWhenInterrupted } from "./interruptedDownload.ts";

const logger = createLogger("serverView/downloads");

const MAX_QUEUED_DOWNLOADS = 100;
/** How long a restarted download's server may take to respond before the queue moves on without it. */
const RESTART_RESPONSE_TIMEOUT_MS = 10_000;

interface QueuedDownload {
  readonly session: Session;
  readonly url: string;
  readonly fileName: string;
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
  const rootWindowBySession = new WeakMap<Session, BrowserWindow>();
  const activeDownloads = new Set<DownloadItem>();
  /** Cancelled because a save dialog was open, and waiting to be requested again. */
  const queuedDownloads: QueuedDownload[] = [];
  const recentDownloads = new RecentDownloads();
  /** Set from `downloadURL` until its 'will-download', so that the next download cannot overtake it. */
  let restartTimer: NodeJS.Timeout | undefined;
  let isShuttingDown = false;

  const isSaveSheetOpen = () => [...activeDownloads].some(isAwaitingSaveLocation);

  function showProgress(session: Session): void {
    updateNativeProgress(rootWindowBySession.get(session)!, [...activeDownloads]);
  }

  function admit(session: Session, event: Event, item: DownloadItem): void {
    stopAwaitingRestart();
    const outcome = isSaveSheetOpen() ? divertFromSaveDialog(session, item) : "admitted";
    if (outcome === "refused") notify(item.getFilename(), "interrupted");
    if (outcome === "admitted") track(session, item);
    else event.preventDefault();
  }

  function divertFromSaveDialog(session: Session, item: DownloadItem): "admitted" | "queued" | "refused" {
    const url = item.getURL();
    if (isHttpUrl(url)) {
      if (queuedDownloads.length >= MAX_QUEUED_DOWNLOADS) {
        logger.warn("Refused a download because too many are waiting for a save sheet");
        return "refused";
      }
      queuedDownloads.push({ session, url, fileName: item.getFilename() });
      return "queued";
    }
    // A `blob:` or `data:` URL cannot be requested again later, so the file is saved without asking.
    if (isExecutableDownload(item.getFilename())) {
      logger.warn("Refused an executable download while a save sheet was open");
      return "refused";
    }
    try {
      const reservedPaths = [...activeDownloads].map((active) => active.getSavePath());
      item.setSavePath(resolveUniqueDownloadPath(item.getFilename(), reservedPaths));
      return "admitted";
    } catch (error) {
      logger.warn("Could not select a destination for a concurrent download", sanitizeErrorForLog(error));
      return "refused";
    }
  }

  function track(session: Session, item: DownloadItem): void {
    activeDownloads.add(item);
    showProgress(session);
    const events = listenTo(item);
    const finish = (state: DownloadResult) => {
      events.stop();
      stopResuming();
      activeDownloads.delete(item);
      showProgress(session);
      const savePath = state === "completed" ? item.getSavePath() : "";
      if (savePath) recentDownloads.remember(savePath);
      // Dismissing the save dialog cancels the download, which is no news to the user. Bytes may have arrived by
      // then, because Electron downloads while the dialog is open.
      const isDismissed =
        state === "cancelled" && (item.getSavePath() === "" || item.getReceivedBytes() === 0);
      if (!isDismissed && !isShuttingDown) notify(item.getFilename(), state, savePath);
      if (state === "interrupted") logger.warn("Workspace download did not complete", { state });
      startNextQueuedDownload();
    };
    events.on("done", (_event, state) => finish(state));
    events.on("updated", () => {
      showProgress(session);
      startNextQueuedDownload();
    });
    const stopResuming = resumeWhenInterrupted(item, () => {
      finish("interrupted");
      item.cancel();
    });
  }

  function stopAwaitingRestart(): void {
    clearTimeout(restartTimer);
    restartTimer = undefined;
  }

  function startNextQueuedDownload(): void {
    if (restartTimer || isSaveSheetOpen()) return;
    for (let next = queuedDownloads.shift(); next; next = queuedDownloads.shift()) {
      try {
        next.session.downloadURL(next.url);
        restartTimer = setTimeout(() => {
          stopAwaitingRestart();
          startNextQueuedDownload();
        }, RESTART_RESPONSE_TIMEOUT_MS).unref();
        return;
      } catch (error) {
        logger.warn("Could not restart a queued download", sanitizeErrorForLog(error));
        notify(next.fileName, "interrupted");
      }
    }
  }

  return {
    /** Safe to call for every view. A later call with another window moves the progress indicator there. */
    installWorkspaceDownloadHandling(session: Session, rootWindow: BrowserWindow): void {
      const previousWindow = rootWindowBySession.get(session);
      rootWindowBySession.set(session, rootWindow);
      if (previousWindow) {
        if (previousWindow !== rootWindow) showProgress(session);
        return;
      }
      session.on("will-download", (event, item, page) => {
        admit(session, event, item);
        // A download that `session.downloadURL` started has no page.
        if (page) replaceDownloadedLoad(page);
      });
    },
    /** False for a download that still waits for the user to choose a location. */
    isSavingDownload(): boolean {
      return [...activeDownloads].some((item) => !isAwaitingSaveLocation(item));
    },
    /**
     * Electron writes straight to the file that the user chose. Cancelling the download deletes it, where a
     * process that just ends would leave an incomplete file behind.
     */
    cancelDownloadsForShutdown(): void {
      isShuttingDown = true;
      queuedDownloads.length = 0;
      for (const item of activeDownloads) item.cancel();
    },
    /** Running downloads, then recent ones. Empty if there are neither. */
    getDownloadMenuItems(): MenuItemConstructorOptions[] {
      return buildDownloadMenuItems([...activeDownloads], recentDownloads);
    },
  };
}

export const {
  installWorkspaceDownloadHandling,
  isSavingDownload,
  cancelDownloadsForShutdown,
  getDownloadMenuItems,
} = createWorkspaceDownloads();
