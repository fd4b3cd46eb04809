import type { WebContents } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { sleep } from "../../lang/time.shared.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { withoutActions } from "../../servers/urlPersistence.shared.ts";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import { captureWorkspaceDocumentLifetime } from "../../workspaceContents/documentLifetimes.ts";
import { isPageKept } from "../../workspaceContents/keptPages.ts";
import { isWorkspaceReloadAllowed } from "../../workspaceContents/pageConsent.ts";
import { sendToHost } from "./events.ts";
import { isCarryingLiveMedia } from "./liveMedia.ts";
import { discardedPages } from "./loading/discardedPages.ts";
import { logger } from "./log.ts";
import { getLiveEntry, isActiveEntry, isLiveEntry, views, type WorkspaceViewEntry } from "./registry.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

const SAFE_DISCARD_CONFIRM_DELAY_MS = 250;
const SAFE_DISCARD_CLOSE_TIMEOUT_MS = 5000;

type HomeDiscardPolicy = (serverId: string) => boolean;

let homeDiscardPolicy: HomeDiscardPolicy | null = null;

/**
 * A home page delivers its workspace's notifications, so the policy may allow a discard only while something
 * else delivers them.
 */
export function setHomeDiscardPolicy(policy: HomeDiscardPolicy | null): void {
  homeDiscardPolicy = policy;
}

/** Discards an idle view if nothing would be lost. Refuses when in doubt. */
export async function discardServerWebContentsViewIfSafe(identity: ViewIdentity): Promise<boolean> {
  const entry = getLiveEntry(identity);
  if (!entry || entry.discardCloseGeneration !== undefined || !isDispensable(entry)) return false;

  entry.discardGeneration += 1;
  const generation = entry.discardGeneration;
  const hasSameDocument = captureWorkspaceDocumentLifetime(entry.webContents);
  const canStillDiscard = () =>
    entry.discardGeneration === generation && hasSameDocument() && isDispensable(entry);

  await sleep(SAFE_DISCARD_CONFIRM_DELAY_MS);
  if (!canStillDiscard()) return false;
  const hasConsented = await isWorkspaceReloadAllowed(entry.webContents, { mustAnswer: true });
  if (!hasConsented || !canStillDiscard()) return false;

  // While this is set, 'destroyed' is expected. If it comes later or after an activation, the view is
  // recovered.
  entry.discardCloseGeneration = generation;
  await closeWebContentsRespectingBeforeUnload(entry.webContents);
  entry.discardCloseGeneration = undefined;
  if (!entry.webContents.isDestroyed() || views.get(entry.key) !== entry) return false;

  unmountServerWebContentsView(entry);
  const { key, serverId, tabId, lastSeenUrl } = entry;
  // The user has left the meeting on this page, and must not join it again by returning to the tab.
  const url = withoutActions(lastSeenUrl);
  if (url !== lastSeenUrl) sendToHost(entry, "did-navigate-in-page", { url, isMainFrame: true });
  discardedPages.set(key, { serverId, tabId, url });
  sendToHost(entry, "discarded");
  return true;
}

function isDispensable(entry: WorkspaceViewEntry): boolean {
  if (entry.tabId === HOME_TAB_ID && !homeDiscardPolicy?.(entry.serverId)) return false;
  if (!isLiveEntry(entry) || isActiveEntry(entry)) return false;
  return !isCarryingLiveMedia(entry) && !isPageKept(entry.webContents);
}

/** Resolves when the page is destroyed, its `beforeunload` handler refuses, or the timeout expires. */
async function closeWebContentsRespectingBeforeUnload(contents: WebContents): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const timer = setTimeout(resolve, SAFE_DISCARD_CLOSE_TIMEOUT_MS);
  const page = listenTo(contents);
  page.once("destroyed", () => resolve("closed"));
  page.once("will-prevent-unload", () => resolve("prevented"));
  try {
    contents.close({ waitForBeforeUnload: true });
    await promise;
  } catch (error) {
    logger.warn("[wcv] safe discard close failed", error);
  } finally {
    clearTimeout(timer);
    page.stop();
  }
}
