import type { WebContents } from "electron";
import {
  FAILED_LOAD,
  findTransientLoadError,
  type LoadError,
} from "../../../ipc/workspaceViewEvent.shared.ts";
import { listenTo } from "../../../lang/listenTo.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import {
  getPageFailure,
  isBlank,
  isFormAnswer,
  noteLoadGivenUp,
  showsErrorPage,
} from "../../../workspaceContents/pageState.ts";
import { reportNavigationRejectedToHost, sendToHost } from "../events.ts";
import { logger } from "../log.ts";
import { findLiveEntryByContentsId, isLiveEntry, type WorkspaceViewEntry } from "../registry.ts";

/* Retries a view's initial load, because the network may not be up yet right after launch or wake. */

const MAX_RECOVERY_RELOADS = 4;
const FIRST_RECOVERY_DELAY_MS = 600;
/** Chromium itself would wait for ever if the connection stays open. */
const ANSWER_TIMEOUT_MS = MS_PER_MINUTE;

const UNANSWERED_LOAD = { code: "ERR_TIMED_OUT", errno: -7 };
const REFUSED_REDIRECT = { code: "ERR_BLOCKED_BY_CLIENT", errno: -20 };

interface InitialLoadRecovery {
  readonly entry: WorkspaceViewEntry;
  readonly loadTargetUrl: string;
  latestMainFrameNavigationUrl: string;
  reloadCount: number;
  /** True once the document has emitted 'dom-ready', unless it has broken off. */
  isPageReady: boolean;
  loadRetryTimer?: ReturnType<typeof setTimeout>;
  answerTimer?: ReturnType<typeof setTimeout>;
  stop(): void;
}

/** Loads `entry.lastSeenUrl`, retrying after transient failures. */
export function startInitialLoad(entry: WorkspaceViewEntry): void {
  entry.stopLoadRecovery?.();
  const page = listenTo(entry.webContents);
  const recovery: InitialLoadRecovery = {
    entry,
    loadTargetUrl: entry.lastSeenUrl,
    latestMainFrameNavigationUrl: entry.lastSeenUrl,
    reloadCount: 0,
    isPageReady: false,
    stop() {
      clearTimeout(recovery.loadRetryTimer);
      clearTimeout(recovery.answerTimer);
      page.stop();
      entry.stopLoadRecovery = undefined;
    },
  };
  entry.stopLoadRecovery = recovery.stop;

  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    // The user is already working in the page.
    if (isFormAnswer(entry.webContents)) {
      recovery.stop();
      return;
    }
    recovery.latestMainFrameNavigationUrl = url;
    clearTimeout(recovery.answerTimer);
    // The user can already use the page while its images load. If a link then opens in the browser, no event tells
    // that its navigation was cancelled.
    const isReload = url === entry.webContents.getURL();
    if (!isBlank(entry.webContents) && !isReload && !isOriginalLoadTargetCurrent(recovery)) {
      // Otherwise a refused redirect would count as a failure of this page.
      if (recovery.isPageReady) recovery.stop();
      return;
    }
    // Does not stop the load: on a slow network, a late answer then still replaces the error screen.
    recovery.answerTimer = setTimeout(reportLoadRecoveryExhausted, ANSWER_TIMEOUT_MS, entry, UNANSWERED_LOAD);
  });
  page.on("did-navigate", () => {
    recovery.isPageReady = false;
    clearTimeout(recovery.answerTimer);
  });
  page.on("dom-ready", () => {
    recovery.isPageReady = true;
  });
  page.on("did-finish-load", () => {
    // An error page emits this too.
    if (!isBlank(entry.webContents)) recovery.stop();
  });
  page.on("did-fail-load", (_event, errno, _description, _url, isMainFrame) => {
    if (isMainFrame) handleLoadFailure(recovery, findTransientLoadError(errno));
  });
  page.on("did-stop-loading", () => {
    // The only event for a load that is aborted before it commits.
    if (!entry.webContents.isLoading()) handleLoadFailure(recovery, FAILED_LOAD);
  });
  loadTarget(recovery);
}

function loadTarget({ entry, loadTargetUrl: url }: InitialLoadRecovery): void {
  entry.webContents.loadURL(url).catch((error: unknown) => {
    if (!isLiveEntry(entry)) return;
    const isTransient = findTransientLoadError(isRecord(error) && error.errno) !== undefined;
    logger[isTransient ? "warn" : "error"]("[wcv] loadURL failed", { key: entry.key, url }, error);
  });
}

/** One failure can emit several events. Only the first counts. */
function handleLoadFailure(recovery: InitialLoadRecovery, transientError: LoadError | undefined): void {
  recovery.isPageReady = false;
  if (!transientError) recovery.stop();
  else if (!recovery.loadRetryTimer) scheduleRecoveryReload(recovery, transientError);
}

function scheduleRecoveryReload(recovery: InitialLoadRecovery, error: LoadError): void {
  const { entry, loadTargetUrl: url, reloadCount } = recovery;
  if (!isOriginalLoadTargetCurrent(recovery)) {
    abandonLoadRecovery(recovery);
  } else if (reloadCount >= MAX_RECOVERY_RELOADS) {
    logger.error("[wcv] initial load recovery exhausted", { key: entry.key, url, ...error });
    reportLoadRecoveryExhausted(entry, error);
  } else {
    const delay = FIRST_RECOVERY_DELAY_MS * 2 ** reloadCount;
    recovery.loadRetryTimer = setTimeout(runRecoveryReload, delay, recovery, error);
  }
}

function isOriginalLoadTargetCurrent(recovery: InitialLoadRecovery): boolean {
  const normalize = (url: string) => tryParseUrl(url)?.href ?? url;
  return normalize(recovery.latestMainFrameNavigationUrl) === normalize(recovery.loadTargetUrl);
}

function runRecoveryReload(recovery: InitialLoadRecovery, error: LoadError): void {
  const { entry, loadTargetUrl: url } = recovery;
  if (!isLiveEntry(entry)) {
    recovery.stop();
    return;
  }
  recovery.loadRetryTimer = undefined;
  if (!isOriginalLoadTargetCurrent(recovery)) {
    abandonLoadRecovery(recovery);
    return;
  }
  recovery.reloadCount += 1;
  const reloadsLeft = MAX_RECOVERY_RELOADS - recovery.reloadCount;
  logger.warn("[wcv] retrying initial load", { key: entry.key, url, reloadsLeft, ...error });
  // A document that has broken off can only be reloaded: `loadURL` might just scroll to a fragment in it.
  if (isBlank(entry.webContents)) loadTarget(recovery);
  else entry.webContents.reload();
}

/** Stops retrying because the page has since navigated to another URL, once that load has ended. */
function abandonLoadRecovery({ entry, latestMainFrameNavigationUrl, stop }: InitialLoadRecovery): void {
  const { webContents } = entry;
  const failure = getPageFailure(webContents);
  if (!failure && webContents.isLoading()) return;
  stop();
  // The root page has ignored the failure so far, expecting a retry.
  if (failure || showsErrorPage(webContents)) reportLoadRecoveryExhausted(entry, FAILED_LOAD);
  else reportNavigationRejectedToHost(entry, latestMainFrameNavigationUrl);
}

export function reportLoadRecoveryExhausted(entry: WorkspaceViewEntry, error: LoadError): void {
  entry.stopLoadRecovery?.();
  noteLoadGivenUp(entry.webContents, error);
  sendToHost(entry, "load-retry-exhausted", { ...error });
}

/**
 * Stops retrying, since a retry would hit the same redirect. Pass `reportFailure: false` if something else,
 * such as sign-in, replaces the load.
 */
export function endInitialLoadRecoveryForRefusedRedirect(
  contents: WebContents,
  { reportFailure }: { readonly reportFailure: boolean },
): void {
  const entry = findLiveEntryByContentsId(contents.id);
  if (!entry?.stopLoadRecovery) return;
  if (reportFailure) reportLoadRecoveryExhausted(entry, REFUSED_REDIRECT);
  else entry.stopLoadRecovery();
}
