import { once } from "node:events";
import type { WebContents, WebContentsView } from "electron";
import { waitAtMost } from "../../lang/waitAtMost.ts";
import { removePageView } from "../../rootWindow/pageFocus.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { findServerById } from "../../servers/serverIdentity.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { forgetPage, setActiveKey } from "../../workspaceContents/workspaceContents.ts";
import { getKnownServers } from "../serverReferences.ts";
import { dropHeldEvents } from "./events.ts";
import { pendingMountNavigationByViewKey } from "./loading/discardedPages.ts";
import {
  clearUnexpectedRecoveryState,
  unexpectedDestroyAttempts,
  unexpectedRecoveries,
} from "./loading/recoveryState.ts";
import { logger, warnOnFailure } from "./log.ts";
import { getLiveEntries, isActiveEntry, markWorkspaceShutdownPending, views } from "./registry.ts";

const WORKSPACE_TEARDOWN_GRACE_MS = 1000;

/** Holds the views too: Electron destroys the page of a view that is garbage-collected. */
const closingPages = new Map<WebContents, WebContentsView>();

/** Closes the tab's view, and cancels what is pending for its next one. */
export function unmountServerWebContentsView(identity: ViewIdentity): void {
  clearPendingViewState(buildViewKey(identity));
  removeView(identity);
}

/**
 * The only teardown path for a view. The page cannot refuse, but gets a moment to save. Keeps what is pending for
 * the tab's next view, so call this directly only to replace a view.
 */
export function removeView(identity: ViewIdentity): void {
  const key = buildViewKey(identity);
  dropHeldEvents(key);
  const entry = views.get(key);
  if (!entry) return;

  const { view, webContents, webContentsId, listeners } = entry;
  views.delete(key);
  entry.stopLoadRecovery?.();
  for (const undo of listeners.toReversed())
    warnOnFailure("[wcv] detachListeners failed during unmount", undo);
  const host = getLiveRootWindow();
  warnOnFailure("[wcv] removeChildView failed during unmount", () => {
    if (host) removePageView(host, view, webContents);
  });
  if (isActiveEntry(entry)) setActiveKey(null);
  forgetPage(webContentsId);
  if (!webContents.isDestroyed()) {
    // A sign-out clears the partition before it removes the workspace, so saving would leave data behind.
    const maySave = findServerById(getKnownServers(), entry.serverId) !== undefined || isHidden(entry);
    warnOnFailure("[wcv] webContents.close failed during unmount", () =>
      closePage(view, webContents, maySave),
    );
  }
}

/** "Hide from Sidebar" removes a workspace too, but keeps its partition until the user shows it again. */
function isHidden({ serverId }: ViewIdentity): boolean {
  return getState().palvix.hiddenWorkspaceIds.includes(serverId);
}

/** A plain `close()` ends the page's process at once, possibly before its 'pagehide' handlers have run. */
function closePage(view: WebContentsView, contents: WebContents, maySave: boolean): void {
  contents.removeAllListeners("will-prevent-unload");
  contents.on("will-prevent-unload", (event) => event.preventDefault());
  const timer = setTimeout(() => contents.close(), WORKSPACE_TEARDOWN_GRACE_MS).unref();
  closingPages.set(contents, view);
  contents.once("destroyed", () => {
    clearTimeout(timer);
    closingPages.delete(contents);
  });
  contents.close({ waitForBeforeUnload: maySave });
}

/** Resolves once every page that has been unmounted so far is gone, or has used up its time to save. */
export function waitForClosingPages(): Promise<void> {
  const closed = [...closingPages.keys()].map((contents) => once(contents, "destroyed"));
  return waitAtMost(Promise.allSettled(closed), WORKSPACE_TEARDOWN_GRACE_MS);
}

function clearPendingViewState(key: string): void {
  pendingMountNavigationByViewKey.delete(key);
  clearUnexpectedRecoveryState(key);
}

/** Also clears the pending state of matching tabs that currently have no view. */
function unmountAll(matches: (key: string) => boolean): void {
  const awaited = [pendingMountNavigationByViewKey, unexpectedRecoveries, unexpectedDestroyAttempts];
  for (const key of awaited.flatMap((byKey) => [...byKey.keys()]).filter(matches)) clearPendingViewState(key);
  for (const entry of [...views.values()]) {
    if (matches(entry.key)) unmountServerWebContentsView(entry);
  }
}

export function unmountAllForServer(serverId: string): void {
  const prefix = buildViewKey({ serverId, tabId: "" });
  unmountAll((key) => key.startsWith(prefix));
}

/**
 * Unmounts the views whose pages the shutdown does not have to wait for, and blocks new mounts. Otherwise a page in a
 * call would keep its microphone on while another page saves a clip.
 */
export function unmountForShutdown(isAwaited: (page: WebContents) => boolean): void {
  markWorkspaceShutdownPending();
  for (const entry of getLiveEntries()) {
    if (!isAwaited(entry.webContents)) unmountServerWebContentsView(entry);
  }
}

/**
 * Unmounts all views for shutdown and blocks new mounts. Electron would quit without notifying pages in child
 * views, so awaiting this gives them a moment to save. Renderers still alive after that are killed, so that
 * none keeps the camera or microphone.
 */
export async function prepareWorkspaceMediaForShutdown(): Promise<void> {
  markWorkspaceShutdownPending();
  unmountAll(() => true);
  await waitForClosingPages();
  for (const contents of closingPages.keys()) terminate(contents);
}

function terminate(contents: WebContents): void {
  try {
    contents.forcefullyCrashRenderer();
  } catch (error) {
    logger.error("[wcv] failed to terminate workspace media renderer", error);
  }
}
