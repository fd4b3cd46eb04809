import type { ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { normalizeWorkspaceNavigationUrl } from "../../../servers/workspaceUrls.shared.ts";

interface DiscardedPage extends ViewIdentity {
  readonly url: string;
}

/**
 * The URLs of discarded pages and of tabs that have not been shown yet, keyed by view key. Tabs are stored without
 * parameters such as `state` or `code`. Those may be credentials, so they are kept in memory only, and only until the
 * tab is closed.
 */
export const discardedPages = new Map<string, DiscardedPage>();

/** Returns the discarded page's whole URL, unless the tab has been moved to another one since. */
export function takeDiscardedPageUrl(
  key: string,
  { serverUrl, url }: { readonly serverUrl: string; readonly url: string },
): string | undefined {
  const page = discardedPages.get(key);
  discardedPages.delete(key);
  return page && normalizeWorkspaceNavigationUrl(serverUrl, page.url) === url ? page.url : undefined;
}
