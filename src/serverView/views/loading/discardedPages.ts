import { setWithLimit } from "../../../lang/setWithLimit.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../../servers/workspaceUrls.shared.ts";

/* Says what a tab without a view loads when it is mounted. */

const MAX_PENDING_MOUNT_NAVIGATIONS = 64;
const PENDING_MOUNT_NAVIGATION_TTL_MS = 30_000;

interface DiscardedPage extends ViewIdentity {
  readonly url: string;
}

/**
 * The URLs of discarded pages and of tabs that have not been shown yet, keyed by view key. Tabs are stored without
 * parameters such as `state` or `code`. Those may be credentials, so they are kept in memory only, and only until the
 * tab is closed.
 */
export const discardedPages = new Map<string, DiscardedPage>();

/** Navigations requested while a tab had no view, keyed by view key, oldest first. An unmount cancels them. */
export const pendingMountNavigationByViewKey = new Map<string, { url: string; expiresAt: number }>();

export function queueNavigationForPendingMount({ serverId, tabId, url }: DiscardedPage): void {
  const key = buildViewKey({ serverId, tabId });
  const navigation = { url, expiresAt: Date.now() + PENDING_MOUNT_NAVIGATION_TTL_MS };
  setWithLimit(pendingMountNavigationByViewKey, key, navigation, MAX_PENDING_MOUNT_NAVIGATIONS);
  // A tab opened in the background may be shown long after the queued navigation has expired.
  if (tabId !== HOME_TAB_ID) discardedPages.set(key, { serverId, tabId, url });
}

/** Returns the URL to load instead of the tab's stored `url`, if any. */
export function takeUrlForMount(
  key: string,
  { serverUrl, url }: { readonly serverUrl: string; readonly url: string },
): string | undefined {
  const queued = pendingMountNavigationByViewKey.get(key);
  const page = discardedPages.get(key);
  pendingMountNavigationByViewKey.delete(key);
  discardedPages.delete(key);
  if (queued && queued.expiresAt >= Date.now()) return queued.url;
  // The tab may have been moved to another URL since.
  return page && normalizeWorkspaceNavigationUrl(serverUrl, page.url) === url ? page.url : undefined;
}
