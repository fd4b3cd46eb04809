import type { RestoreOptions, WebContents } from "electron";
import type { ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../../servers/workspaceUrls.shared.ts";

export type PageHistory = Required<RestoreOptions>;

interface DiscardedPage extends ViewIdentity {
  readonly url: string;
  /** May contain form values. Undefined for a tab that has not been shown yet. */
  readonly history?: PageHistory;
}

/**
 * The URLs of discarded pages and of tabs that have not been shown yet, keyed by view key. Tabs are stored without
 * parameters such as `state` or `code`. Those may be credentials, so they are kept in memory only, and only until the
 * tab is closed.
 */
export const discardedPages = new Map<string, DiscardedPage>();

/** Returns the discarded page, with its whole URL, unless the tab has been moved to another one since. */
export function takeDiscardedPage(
  key: string,
  { serverUrl, url }: { readonly serverUrl: string; readonly url: string },
): DiscardedPage | undefined {
  const page = discardedPages.get(key);
  discardedPages.delete(key);
  return page && normalizeWorkspaceNavigationUrl(serverUrl, page.url) === url ? page : undefined;
}

export function readHistory({ navigationHistory }: WebContents): PageHistory {
  return { entries: navigationHistory.getAllEntries(), index: navigationHistory.getActiveIndex() };
}

/**
 * Lets the user go back and forward from `url` as before the discard. Must be called just before `loadURL(url)`. That
 * replaces the load which `restore` starts, and which would take the page from the HTTP cache, however old it is. The
 * other entries are kept, because `loadURL` only reloads the active entry if it has the same URL. A `reload()` would
 * keep them too, but send `app.userAgentFallback`: only `loadURL` applies the session's user agent.
 */
export function restoreHistory(contents: WebContents, url: string, history: PageHistory): void {
  const { entries, index } = history;
  if (entries.length > 1 && entries[index]?.url === url) {
    contents.navigationHistory.restore(history).catch(() => {});
  }
}
