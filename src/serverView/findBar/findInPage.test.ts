/*
 * Drives the find bar through the functions that the rest of the app calls, on test pages in a
 * test window. `openBar` mounts a page, opens the bar over it and records both the searches the
 * page receives and the scripts run in the bar. The tests then act as the bar's page by emitting
 * console messages, or as Electron by emitting page events, and compare the records and the
 * window's child views. Those views and the overlay state are shared between tests.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import type { WebContentsView } from "electron";
import { setOverlayVisible } from "../../rootWindow/overlay/overlayView.ts";
import { findTestPage, host, mountLoaded, settle, tab, VIEW_BOUNDS } from "../../testing/testViews.ts";
import { hideAllServerWebContentsViews, setActiveServerWebContentsView } from "../views/activation.ts";
import { setServerWebContentsViewBounds } from "../views/placement/bounds.ts";
import { openWorkspaceFindBar } from "./findInPage.ts";

/**
 * The two mocks must be in place before the bar sends its first message, because the tests compare
 * complete lists of calls. Opening raises the bar to the top, so the last child view is the bar's.
 */
async function openBar() {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  const find = mock.method(page.contents, "findInPage", () => 1).mock;
  const stop = mock.method(page.contents, "stopFindInPage", () => {}).mock;
  openWorkspaceFindBar(page.contents);
  const view = host.contentView.children.at(-1) as WebContentsView;
  const bar = findTestPage(view.webContents);
  const scripts: string[] = [];
  bar.runScript = (code) => scripts.push(code);
  return {
    page,
    bar,
    view,
    scripts,
    // Closing a session removes its view from the window, so membership among the children tells
    // whether the bar is open.
    isOpen: () => host.contentView.children.includes(view),
    log: (message: string) => bar.contents.emit("console-message", { message }),
    readSearches: () => find.calls.map((call) => call.arguments),
    readStops: () => stop.calls.map((call) => call.arguments[0]),
  };
}

/**
 * `text` is `unknown` so that a test can also send a query that the message schema rejects.
 */
const query = (text: unknown) => `[zorbel-find]${JSON.stringify({ type: "query", text })}`;

test("searches the first 512 characters and ignores malformed messages", async () => {
  const { log, readSearches } = await openBar();
  // In order: no prefix, broken JSON, valid JSON that is no message, and a text that is not a
  // string. None may reach `findInPage`, so the searches below come from the two good messages
  // alone.
  for (const line of ['{"type":"next"}', "[zorbel-find]{", "[zorbel-find]null", query(7)]) log(line);
  log(query("a".repeat(600)));
  log('[zorbel-find]{"type":"previous"}');
  assert.deepEqual(readSearches(), [
    ["a".repeat(512), { forward: true, findNext: true }],
    ["a".repeat(512), { forward: false, findNext: false }],
  ]);
});

// "a" starts a search without touching the counter. The empty query then clears both, and the late
// result of 4 matches must not write a second status.
test("clearing the field clears the highlight and the counter, even if a result is late", async () => {
  const { page, log, scripts, readStops } = await openBar();
  log(query("a"));
  log(query(""));
  page.emit("found-in-page", { activeMatchOrdinal: 1, matches: 4 });
  assert.deepEqual([readStops(), scripts], [["clearSelection"], ['zorbelFindBar.setStatus("")']]);
});

// The single focus script shows that reopening reused the session. Neither a same-document
// navigation nor one in a subframe replaces the page's document, so neither may close the bar.
test("stays open and on top when reopened, reactivated or navigated within the document", async () => {
  const { page, view, scripts } = await openBar();
  openWorkspaceFindBar(page.contents);
  page.contents.emit("did-start-navigation", { isMainFrame: true, isSameDocument: true });
  page.contents.emit("did-start-navigation", { isMainFrame: false, isSameDocument: false });
  await mountLoaded(tab("b"));
  setActiveServerWebContentsView(tab());
  assert.equal(host.contentView.children.at(-1), view);
  assert.deepEqual(scripts, ["zorbelFindBar.focus()"]);
});

// The page starts at x 48, y 38. At width 700 the bar has its full 380, so x is 48 + 700 - 380 -
// 12 = 356. At 300 it shrinks to 300 - 24 = 276. At 20 the width would be -4 and is held at 0.
test("follows its view and shrinks with it", async () => {
  const { view } = await openBar();
  for (const [width, expected] of [
    [700, { x: 356, y: 50, width: 380, height: 48 }],
    [300, { x: 60, y: 50, width: 276, height: 48 }],
    [20, { x: 56, y: 50, width: 0, height: 48 }],
  ] as const) {
    setServerWebContentsViewBounds({ ...tab(), bounds: { ...VIEW_BOUNDS, width } });
    assert.deepEqual(view.getBounds(), expected);
  }
});

type Opened = Awaited<ReturnType<typeof openBar>>;

// Each entry ends the session in a different way. The query sent afterwards must find no listener,
// so a closed bar cannot start a search in the page.
for (const [cause, act] of Object.entries<(opened: Opened) => unknown>({
  "the page navigates": ({ page }) => page.startNavigation("https://elsewhere.example/"),
  "the page is destroyed": ({ page }) => page.destroy(),
  "the page enters full screen": ({ page }) => page.emit("enter-html-full-screen"),
  "all views are hidden": hideAllServerWebContentsViews,
  "its own page crashes": ({ bar }) => bar.emit("render-process-gone", { reason: "crashed" }),
  "its own page fails to load": ({ bar }) => bar.loads[0]!.reject(new Error("missing")),
})) {
  test(`closes when ${cause}`, async () => {
    const opened = await openBar();
    act(opened);
    await settle();
    opened.log(query("late"));
    assert.deepEqual([opened.isOpen(), opened.readSearches()], [false, []]);
  });
}

test("does not open under a dialog, or over a hidden page", async (t) => {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  setOverlayVisible(true);
  // Runs even if an assertion fails, so that the overlay does not stay visible for later tests.
  t.after(() => setOverlayVisible(false));
  const { length } = host.contentView.children;
  openWorkspaceFindBar(page.contents);
  assert.equal(host.contentView.children.length, length);
  setOverlayVisible(false);
  hideAllServerWebContentsViews();
  openWorkspaceFindBar(page.contents);
  // An upper bound is enough here, since hiding the views may itself take children out of the
  // window.
  assert.ok(host.contentView.children.length <= length);
});
