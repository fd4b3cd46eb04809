import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { app, session } from "electron";
import {
  host,
  mount,
  mountLoaded,
  mountRequest,
  OTHER_SERVER_ID,
  PLACE,
  pageOf,
  pass,
  SERVER_URL,
  settle,
  tab,
  takeEventNames,
  takeEvents,
  viewOf,
} from "../../testing/testViews.ts";
import { getAllWebContents } from "../../workspaceContents/workspaceContents.ts";
import { holdEventsUntilShellMount, releaseHeldEvents } from "./events.ts";
import { mountServerWebContentsView, setWebContentsViewAttachHandler } from "./mount.ts";
import { navigateServerWebContentsView } from "./navigate.ts";
import { applySystemSpellCheckerLanguages } from "./spellChecker.ts";
import { prepareWorkspaceMediaForShutdown, unmountServerWebContentsView } from "./unmount.ts";

const ELSEWHERE = "https://example.com/";

test("a workspace's partition is given to the service's own hosts and to this machine only", () => {
  for (const [serverUrl, isMounted] of [
    [ELSEWHERE, false],
    [SERVER_URL.replace("https", "http"), false],
    [SERVER_URL.replace("//", "//somebody:secret@"), false],
    ["http://127.0.0.1:4711/", true],
  ] as const) {
    assert.equal(mount({ serverUrl, url: serverUrl }) !== undefined, isMounted, serverUrl);
  }
});

test("a new view is hidden, covers its place, and loads nothing from outside its workspace", () => {
  const page = mount({ url: ELSEWHERE, initialBounds: { x: 48.4, y: 38.6, width: 900.2, height: 600 } });
  assert.deepEqual(page.calls, [`load ${SERVER_URL}`]);
  assert.deepEqual(viewOf().getBounds(), { x: 48, y: 38, width: 901, height: 601 });
  assert.equal(viewOf().getVisible(), false);

  mount({ tabId: "b", initialBounds: { ...PLACE, x: Number.NaN } });
  assert.deepEqual(viewOf(tab("b")).getBounds(), { x: 0, y: 0, width: 0, height: 0 });
});

test("a tab that was sent somewhere before it had a view goes there, if that was lately and in its workspace", async () => {
  const room = `${SERVER_URL}chats/studio`;
  for (const [tabId, url, wait, loaded] of [
    ["soon", room, 29_000, room],
    ["late", room, 31_000, SERVER_URL],
    ["foreign", ELSEWHERE, 0, SERVER_URL],
  ] as const) {
    navigateServerWebContentsView({ ...tab(tabId), url });
    await pass(wait);
    assert.deepEqual(mount({ tabId }).calls, [`load ${loaded}`], tabId);
  }

  const tabIds = Array.from({ length: 64 }, (_, index) => `tab ${index}`);
  for (const tabId of [...tabIds, "tab 0", "one more"])
    navigateServerWebContentsView({ ...tab(tabId), url: room });
  assert.deepEqual(mount({ tabId: "tab 0" }).calls, [`load ${room}`]);
  assert.deepEqual(mount({ tabId: "tab 1" }).calls, [`load ${SERVER_URL}`], "the oldest made room");
});

test("a view that lives is taken over as it is, and tells how its last load ended", async () => {
  const page = await mountLoaded();
  page.startNavigation(SERVER_URL);
  takeEvents();
  const again = () => mountServerWebContentsView(mountRequest({ initialBounds: { ...PLACE, x: 0 } }));
  assert.deepEqual(again(), { webContentsId: page.contents.id });
  assert.deepEqual([takeEvents(), page.calls, viewOf().getBounds()], [[], [], PLACE]);

  page.fail(-105);
  takeEvents();
  again();
  assert.deepEqual(takeEventNames(), ["did-fail-load"]);
});

test("what a view reports ahead of the root window's page is told once and in order, or never", () => {
  for (const tabId of ["a", "b"]) {
    holdEventsUntilShellMount(`${tab().serverId}::${tabId}`);
    mount({ tabId }).arrive(SERVER_URL);
  }
  unmountServerWebContentsView(tab("b"));
  mount();
  assert.deepEqual(takeEvents(), []);
  for (const tabId of ["a", "b"]) releaseHeldEvents(`${tab().serverId}::${tabId}`);
  const names = ["did-start-navigation", "did-navigate", "dom-ready", "did-finish-load", "did-stop-loading"];
  assert.deepEqual(takeEventNames(), names);
});

test("a mount that fails leaves nothing behind", async (t) => {
  let abandoned: Electron.WebContents | undefined;
  setWebContentsViewAttachHandler((contents) => {
    abandoned = contents;
    throw new Error("no hook today");
  });
  t.after(() => setWebContentsViewAttachHandler(null));
  assert.throws(mount, /no hook today/);
  await settle();
  await settle();
  assert.deepEqual([host.contentView.children, getAllWebContents(), takeEvents()], [[], [], []]);
  assert.equal(abandoned?.isDestroyed(), true);
});

test("spelling is checked in the system's languages, as far as there are dictionaries", () => {
  mock.method(app, "getLocale", () => "fr");
  for (const [preferred, expected] of [
    [
      ["de-XX", "en-GB", "de", "tlh"],
      ["de", "en-GB"],
    ],
    [["tlh"], ["fr"]],
  ]) {
    mock.method(app, "getPreferredSystemLanguages", () => preferred);
    const own = session.fromPartition(`spelling ${preferred}`);
    applySystemSpellCheckerLanguages(own);
    assert.deepEqual(own.getSpellCheckerLanguages(), expected);
  }
});

// The last one: nothing is mounted after it.
test("at the end pages get a second to go, and none comes back", async () => {
  const [willing, stubborn, lost] = [mount(), mount({ tabId: "b" }), mount(tab("c", OTHER_SERVER_ID))];
  stubborn.onClose = () => {};
  lost.destroy();
  const ended = mock.fn();
  void prepareWorkspaceMediaForShutdown().then(ended);
  await pass(999);
  assert.deepEqual([ended.mock.callCount(), stubborn.calls.includes("crash")], [0, false]);
  await pass(1);
  assert.deepEqual([ended.mock.callCount(), stubborn.calls.includes("crash")], [1, true]);
  assert.equal(willing.calls.includes("crash"), false);
  assert.equal(pageOf(tab("c", OTHER_SERVER_ID)), undefined);
  assert.equal(mountServerWebContentsView(mountRequest()), null);
});
