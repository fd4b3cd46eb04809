/*
 * Checks what becomes of a view whose first load turns into a download. The servers and tabs are
 * put in the store first, because closing a tab and activating its opener both show up there. Each
 * view is unmounted before the next case.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { HOME_TAB_ID, type Server, type ServerTab } from "../../../servers/server.shared.ts";
import { getActiveTabId } from "../../../servers/workspaceTabs.shared.ts";
import { SERVERS_LOADED } from "../../../store/actions.shared.ts";
import { getState, internalDispatch } from "../../../store/store.shared.ts";
import {
  advanceTime,
  mount,
  mountLoaded,
  SERVER_ID,
  SERVER_URL,
  settle,
  tab,
  takeEventNames,
} from "../../../testing/testViews.ts";
import { setActiveServerWebContentsView } from "../activation.ts";
import { unmountServerWebContentsView } from "../unmount.ts";
import { replaceDownloadedLoad } from "./downloadedLoad.ts";

const LOAD = `load ${SERVER_URL}`;
const MINUTE = 60_000;

const loadServers = (servers: Server[]) => internalDispatch({ type: SERVERS_LOADED, payload: { servers } });
const loadTabs = (tabs: ServerTab[]) => loadServers([{ id: SERVER_ID, url: SERVER_URL, tabs }]);

after(() => loadServers([]));

test("does not repeat an initial load that becomes a download", async () => {
  const url = `${SERVER_URL}export`;
  loadTabs([{ id: "a", url, active: true }]);
  // Tab "a" is closed, so it loads once. The home tab can't be closed: it goes on to the server's
  // URL, or gives up if that was the URL that failed.
  for (const [tabId, target, calls] of [
    ["a", url, [`load ${url}`]],
    [HOME_TAB_ID, url, [`load ${url}`, LOAD]],
    [HOME_TAB_ID, SERVER_URL, [LOAD]],
  ] as const) {
    const page = mount({ tabId, url: target });
    replaceDownloadedLoad(page.contents);
    page.cancelLoad();
    await settle();
    if (calls.length > 1) page.finishLoad(SERVER_URL);
    // Leaves time for retries, each of which would add another load to the calls.
    await advanceTime(MINUTE);
    assert.deepEqual(page.calls, calls);
    unmountServerWebContentsView(tab(tabId));
  }
  assert.ok(takeEventNames().includes("load-retry-exhausted"));
  assert.deepEqual(getState().servers[0]?.tabs, []);
});

test("returns to the page that opened a tab when the tab's load becomes a download", async () => {
  // "b" sits between "a" and "export", so activating a mere neighbour would not pass for returning
  // to "a".
  const tabs = ["a", "b", "export"].map((id) => ({ id, url: SERVER_URL, active: id === "export" }));
  for (const opener of ["a", HOME_TAB_ID]) {
    loadTabs(tabs);
    await mountLoaded({ tabId: opener });
    setActiveServerWebContentsView(tab(opener));
    const page = mount({ tabId: "export" });
    // Activated after the opener, so that the opener is the view it replaced.
    setActiveServerWebContentsView(tab("export"));
    replaceDownloadedLoad(page.contents);
    await settle();
    const left = getState().servers[0]!.tabs!;
    // Three tabs less the closed one leaves two.
    assert.deepEqual([left.length, getActiveTabId(left)], [2, opener]);
    unmountServerWebContentsView(tab("export"));
  }
});
