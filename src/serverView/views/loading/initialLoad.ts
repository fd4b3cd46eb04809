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
  /** True while the page loads another URL after such a failure. That load's outcome ends the recovery. */
  isReplaced: boolean;
  reloadCount: number;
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
    isReplaced: false,
    reloadCount: 0,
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
    // Does not stop the load: on a slow network, a late answer then still replaces the error screen.
    recovery.answerTimer = setTimeout(reportLoadRecoveryExhausted, ANSWER_TIMEOUT_MS, entry, UNANSWERED_LOAD);
  });
  page.on("did-navigate", () => clearTimeout(recovery.answerTimer));
  page.on("did-finish-load", () => finishLoadRecovery(recovery));
  page.on("did-fail-load", (_event, errno, _description, _url, isMainFrame) => {
    if (isMainFrame) handleLoadFailure(recovery, findTransientLoadError(errno));
  });
  page.on("did-stop-loading", () => {
    // The only event for a load that is aborted before it commits, unless our `loadURL` call rejects.
    const isOtherLoad = recovery.reloadCount > 0 || recovery.isReplaced;
    if (isOtherLoad && !entry.webContents.isLoading()) handleLoadFailure(recovery, FAILED_LOAD);
  });
  loadTarget(recovery);
}

function isRecoveryActive({ entry, stop }: InitialLoadRecovery): boolean {
  return entry.stopLoadRecovery === stop && isLiveEntry(entry);
}

function loadTarget(recovery: InitialLoadRecovery): void {
  const { entry, loadTargetUrl: url } = recovery;
  entry.webContents.loadURL(url).then(
    () => finishLoadRecovery(recovery),
    (error: unknown) => {
      if (!isLiveEntry(entry)) return;
      const transientError = findTransientLoadError(isRecord(error) && error.errno);
      logger[transientError ? "warn" : "error"]("[wcv] loadURL failed", { key: entry.key, url }, error);
      // Once retries have started, this is a late rejection of a load that they superseded.
      if (recovery.reloadCount === 0) handleLoadFailure(recovery, transientError);
    },
  );
}

/** An error page also emits 'did-finish-load'. */
function finishLoadRecovery(recovery: InitialLoadRecovery): void {
  if (isRecoveryActive(recovery) && !getPageFailure(recovery.entry.webContents)) recovery.stop();
}

/** One failure can arrive through several events and the `loadURL` rejection. Only the first counts. */
function handleLoadFailure(recovery: InitialLoadRecovery, transientError: LoadError | undefined): void {
  if (!isRecoveryActive(recovery)) return;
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

/** Stops retrying because the page has since navigated to another URL. */
function abandonLoadRecovery(recovery: InitialLoadRecovery): void {
  const { entry, latestMainFrameNavigationUrl } = recovery;
  const { webContents } = entry;
  const isLoading = webContents.isLoading();
  // If that load is aborted, the page is left on the failure, which the root page ignored, expecting a retry.
  recovery.isReplaced = isLoading && showsErrorPage(webContents) && !getPageFailure(webContents);
  if (recovery.isReplaced) return;
  if (showsErrorPage(webContents)) reportLoadRecoveryExhausted(entry, FAILED_LOAD);
  else if (!isLoading) reportNavigationRejectedToHost(entry, latestMainFrameNavigationUrl);
  recovery.stop();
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
