/*
 * Removing one of two tabs from the store must drop that tab's entry from the map of discarded
 * pages, through the watcher that `unmountViewsOfClosedTabs` starts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SERVER_TAB_REMOVED } from "../../store/actions.shared.ts";
import { internalDispatch } from "../../store/store.shared.ts";
import { HERE, loadTabs } from "../../testing/testPages.ts";
import { discardedPages } from "./loading/discardedPages.ts";
import { unmountViewsOfClosedTabs } from "./orphanedViews.ts";

test("the URL of a discarded page, which may hold a credential, is forgotten when its tab closes", (t) => {
  loadTabs("first", "second");
  t.after(unmountViewsOfClosedTabs());
  for (const tabId of ["first", "second"]) {
    // The watcher finds the tab by the page's own `serverId` and `tabId`, so a bare tab id will do
    // as the key.
    discardedPages.set(tabId, { serverId: HERE, tabId, url: `${HERE}${tabId}?code=1` });
  }
  internalDispatch({ type: SERVER_TAB_REMOVED, payload: { serverUrl: HERE, tabId: "first" } });
  assert.deepEqual([...discardedPages.keys()], ["second"]);
});
