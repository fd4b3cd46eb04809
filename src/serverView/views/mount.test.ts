/*
 * Covers a view's life from the mount request to shutdown: which origins are accepted, what is
 * loaded first, how a live view is reused, and how a failed mount is undone. The tests drive fake
 * pages and compare the calls made on them with the events sent to the host. The attach hook is
 * module state shared by all tests, so those that set it reset it in `t.after`.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { app, session } from "electron";
import { collectGarbage } from "../../../runtime/engine/fixture.ts";
import {
  advanceTime,
  host,
  mount,
  mountLoaded,
  mountRequest,
  OTHER_SERVER_ID,
  pageOf,
  SERVER_URL,
  settle,
  tab,
  takeEventNames,
  takeEvents,
  VIEW_BOUNDS,
  viewOf,
} from "../../testing/testViews.ts";
import { getAllWebContents } from "../../workspaceContents/workspaceContents.ts";
import { holdEventsUntilShellMount, releaseHeldEvents } from "./events.ts";
import { navigateServerWebContentsView } from "./loading/navigate.ts";
import { mountServerWebContentsView, setWebContentsViewAttachHandler } from "./mount.ts";
import { applySystemSpellCheckerLanguages } from "./spellChecker.ts";
import { prepareWorkspaceMediaForShutdown, unmountServerWebContentsView } from "./unmount.ts";

const ELSEWHERE = "https://example.com/";

test("mounts a workspace's partition only for the service's hosts and loopback", () => {
  for (const [serverUrl, isMounted] of [
    [ELSEWHERE, false],
    [SERVER_URL.replace("https", "http"), false],
    [SERVER_URL.replace("//", "//somebody:secret@"), false],
    ["http://127.0.0.1:4711/", true],
  ] as const) {
    // The home URL has to be the bad one here. A bad `url` alone would fall back to home and still
    // mount.
    assert.equal(mount({ serverUrl, url: serverUrl }) !== undefined, isMounted, serverUrl);
  }
});

test("creates a view hidden, with bounds rounded outwards, and never on a foreign URL", () => {
  // The right edge is 48.4 + 900.2 = 948.6, rounded up to 949, which leaves a width of 901 from x
  // = 48. Likewise the bottom edge of 638.6 becomes 639, giving a height of 601 from y = 38.
  const page = mount({ url: ELSEWHERE, initialBounds: { x: 48.4, y: 38.6, width: 900.2, height: 600 } });
  assert.deepEqual(page.calls, [`load ${SERVER_URL}`]);
  assert.deepEqual(viewOf().getBounds(), { x: 48, y: 38, width: 901, height: 601 });
  assert.equal(viewOf().getVisible(), false);

  // A single coordinate that is not a number empties the whole rectangle.
  mount({ tabId: "b", initialBounds: { ...VIEW_BOUNDS, x: Number.NaN } });
  assert.deepEqual(viewOf(tab("b")).getBounds(), { x: 0, y: 0, width: 0, height: 0 });
});

test("loads a navigation queued before the mount if it is recent and within the workspace", async () => {
  const room = `${SERVER_URL}chats/studio`;
  // A queued URL is kept for 30 seconds, so it is loaded after 29 and dropped after 31, when the
  // request's own URL is used.
  for (const [tabId, url, wait, loaded] of [
    ["soon", room, 29_000, room],
    ["late", room, 31_000, SERVER_URL],
    ["foreign", ELSEWHERE, 0, SERVER_URL],
  ] as const) {
    navigateServerWebContentsView({ ...tab(tabId), url });
    await advanceTime(wait);
    assert.deepEqual(mount({ tabId }).calls, [`load ${loaded}`], tabId);
  }

  const signedUrl = `${room}?code=1`;
  navigateServerWebContentsView({ ...tab("in the background"), url: signedUrl });
  await advanceTime(31_000);
  // The queue entry has expired here too, yet its URL is still expected, because the request asks
  // for the same address without the query.
  const shown = mount({ tabId: "in the background", url: room });
  assert.deepEqual(shown.calls, [`load ${signedUrl}`], "the tab's own URL has lost its code");

  const tabIds = Array.from({ length: 64 }, (_, index) => `tab ${index}`);
  // The 64 tabs fill the queue exactly. Queuing `tab 0` again moves it to the newest end without
  // adding an entry, so the 65th entry pushes out `tab 1`.
  for (const tabId of [...tabIds, "tab 0", "one more"])
    navigateServerWebContentsView({ ...tab(tabId), url: room });
  assert.deepEqual(mount({ tabId: "tab 0" }).calls, [`load ${room}`]);
  assert.deepEqual(mount({ tabId: "tab 1" }).calls, [`load ${SERVER_URL}`], "the oldest entry was evicted");
});

test("reuses a live view unchanged and repeats its last load outcome", async () => {
  const page = await mountLoaded();
  // With a navigation under way there is no outcome to repeat, so the second mount sends nothing.
  // It also ignores the new bounds.
  page.startNavigation(SERVER_URL);
  takeEvents();
  const again = () => mountServerWebContentsView(mountRequest({ initialBounds: { ...VIEW_BOUNDS, x: 0 } }));
  assert.deepEqual(again(), { webContentsId: page.contents.id });
  assert.deepEqual([takeEvents(), page.calls, viewOf().getBounds()], [[], [], VIEW_BOUNDS]);

  page.fail(-105);
  takeEvents();
  again();
  assert.deepEqual(takeEventNames(), ["load-retry-exhausted"]);
});

test("delivers held events once and in order, and drops them on unmount", () => {
  for (const tabId of ["a", "b"]) {
    holdEventsUntilShellMount(`${tab().serverId}::${tabId}`);
    mount({ tabId }).finishLoad(SERVER_URL);
  }
  unmountServerWebContentsView(tab("b"));
  mount();
  assert.deepEqual(takeEvents(), []);
  // Releasing `b` adds nothing, as its events went with the unmount, so the names below are the
  // sequence of a single page.
  for (const tabId of ["a", "b"]) releaseHeldEvents(`${tab().serverId}::${tabId}`);
  const names = ["did-start-navigation", "did-navigate", "dom-ready", "did-finish-load", "did-stop-loading"];
  assert.deepEqual(takeEventNames(), names);
});

test("rolls back a failed mount", async (t) => {
  let abandoned: Electron.WebContents | undefined;
  setWebContentsViewAttachHandler((contents) => {
    // Keeps the contents so that the test can check their end. The hook runs after the view has
    // been registered and added to the window, so the rollback must undo both.
    abandoned = contents;
    throw new Error("attach hook failed");
  });
  t.after(() => setWebContentsViewAttachHandler(null));
  assert.throws(mount, /attach hook failed/);
  // The page ends only some time after its view is removed, so its destruction can't be checked
  // right away.
  await settle();
  await settle();
  assert.deepEqual([host.contentView.children, getAllWebContents(), takeEvents()], [[], [], []]);
  assert.equal(abandoned?.isDestroyed(), true);
});

test("undoes the attach hook as soon as the view is unmounted", (t) => {
  const detach = t.mock.fn();
  setWebContentsViewAttachHandler(() => detach);
  t.after(() => setWebContentsViewAttachHandler(null));
  const { contents } = mount();
  unmountServerWebContentsView(tab());
  // The hook is undone during the unmount itself, while the page still exists.
  assert.deepEqual([detach.mock.callCount(), contents.isDestroyed()], [1, false]);
});

test("enables spell checking for the OS languages that have a dictionary", () => {
  // An unknown region falls back to its language (`de-XX` to `de`), and a bare `en` or `pt` gets a
  // default region. A bare `en` adds nothing after `en-GB`, and a language with no dictionary is
  // skipped. If none is left, as with `tlh` alone, the app's locale is used.
  const cases: [locale: string, preferred: string[], expected: string[]][] = [
    ["fr", ["de-XX", "en-GB", "de", "tlh"], ["de", "en-GB"]],
    ["fr", ["de", "en", "pt"], ["de", "en-US", "pt-BR"]],
    ["fr", ["en-GB", "en"], ["en-GB"]],
    ["en-GB", ["en-NZ"], ["en-GB"]],
    ["fr", ["tlh"], ["fr"]],
  ];
  for (const [locale, preferred, expected] of cases) {
    mock.method(app, "getLocale", () => locale);
    mock.method(app, "getPreferredSystemLanguages", () => preferred);
    // A partition per case keeps one case's languages out of the next.
    const own = session.fromPartition(`spelling ${preferred}`);
    applySystemSpellCheckerLanguages(own);
    assert.deepEqual(own.getSpellCheckerLanguages(), expected);
  }
});

test("the garbage collector does not end a closed view's page while it saves", async () => {
  const page = await mountLoaded();
  // An empty `onClose` keeps the fake page open after the unmount, like a page that is still
  // saving.
  page.onClose = () => {};
  unmountServerWebContentsView(tab());
  for (let round = 0; round < 5; round += 1) {
    await settle();
    collectGarbage();
  }
  assert.equal(page.contents.isDestroyed(), false);
  // Ends the page by hand, since it will not close by itself.
  page.destroy();
});

// Must be the last test: nothing can be mounted after shutdown.
test("at shutdown, kills pages that have not closed after a second, and remounts none", async () => {
  const [closing, stuck, lost] = [mount(), mount({ tabId: "b" }), mount(tab("c", OTHER_SERVER_ID))];
  stuck.onClose = () => {};
  // The recovery of this page is still waiting for `setImmediate` when shutdown begins, and must
  // not create a new view.
  lost.destroy();
  const ended = mock.fn();
  void prepareWorkspaceMediaForShutdown().then(ended);
  await advanceTime(999);
  assert.deepEqual([ended.mock.callCount(), stuck.calls.includes("crash")], [0, false]);
  await advanceTime(1);
  assert.deepEqual([ended.mock.callCount(), stuck.calls.includes("crash")], [1, true]);
  // A page that closes in time is not crashed.
  assert.equal(closing.calls.includes("crash"), false);
  assert.equal(pageOf(tab("c", OTHER_SERVER_ID)), undefined);
  assert.equal(mountServerWebContentsView(mountRequest()), null);
});
