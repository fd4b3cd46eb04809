/*
 * Drives the window-open routing from the page's request to its outcome: a popup, a tab, a
 * download, a handover to the system, or nothing. A fake opener issues the requests, and
 * `takeRoutes` collects what was routed asynchronously. Later tests follow popups and blank
 * windows through navigation, hangs and timeouts, on mocked timers where time matters.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { startFileDownloads } from "../../serverView/routing/fileLinks.ts";
import { WORKSPACE_VIEW_USER_LOGGED_IN } from "../../store/actions.shared.ts";
import { internalDispatch } from "../../store/store.shared.ts";
import { createOpener, tryNavigation } from "../../testing/testOpeners.ts";
import { HERE, loadTabs, TestPage, THERE } from "../../testing/testPages.ts";

const OUTSIDE = "https://elsewhere.example/";
const FILE = "api/v1/file/report.pdf?file_hash=1";
const FROM_FRAME = { referrer: { url: OUTSIDE, policy: "default" } } as const;

beforeEach(() => loadTabs());

test("sends each request to exactly one place", async (t) => {
  const { clickAndOpen, createDownloader, takeRoutes } = createOpener(t);
  // A second page that belongs to the other workspace, so that a download can be told apart by the
  // page that carries it out.
  Object.assign(new TestPage(t, undefined, THERE), createDownloader("owner"));
  // An empty result means that the request was dropped. A frame with a foreign referrer may still
  // reach the system browser, but gets neither a tab nor a popup for a workspace URL. `noopener`
  // turns a named popup into a tab, since the page could not script the window anyway.
  for (const [url, changes, expected] of [
    [`${HERE}a`, {}, `tab ${HERE}a`],
    [`${HERE}a`, { frameName: "_BLANK" }, `tab ${HERE}a`],
    [`${HERE}a`, { disposition: "background-tab" }, `background tab ${HERE}a`],
    [`${HERE}a`, { frameName: "notes", features: "noopener" }, `tab ${HERE}a`],
    [`${HERE}a`, { frameName: "notes" }, "popup"],
    [`${THERE}a`, { features: "width=400" }, "popup"],
    ["https://accounts.google.com/", {}, "popup"],
    [OUTSIDE, { frameName: "notes" }, `OS ${OUTSIDE}`],
    ["mailto:a@elsewhere.example", {}, "OS mailto:a@elsewhere.example"],
    [HERE + FILE, {}, `opener downloads ${HERE}${FILE}`],
    [HERE + FILE, { frameName: "files" }, `opener downloads ${HERE}${FILE}`],
    [THERE + FILE, {}, `owner downloads ${THERE}${FILE}`],
    [OUTSIDE, FROM_FRAME, `OS ${OUTSIDE}`],
    [`${HERE}a`, { ...FROM_FRAME, frameName: "notes" }, ""],
    ["about:blank", FROM_FRAME, ""],
    ["about:blank", { frameName: "notes" }, ""],
    ["file:///etc/passwd", {}, ""],
    [`${HERE}a`, { disposition: "other" }, ""],
  ] as const) {
    const popup = clickAndOpen(url, changes);
    // Popup and routes go into one list, so a request that led to two places would fail the
    // comparison.
    const outcomes = [...(popup ? ["popup"] : []), ...(await takeRoutes())];
    assert.equal(outcomes.join(), expected, JSON.stringify([url, changes]));
  }
});

test("downloads a file of a signed-out workspace once that is signed in again", async (t) => {
  const { clickAndOpen, createDownloader, takeRoutes } = createOpener(t);
  Object.assign(new TestPage(t, undefined, THERE), createDownloader("owner"));
  // The click happens only in the signed-out round. The second round adds none, so its download
  // must come from the request that was kept.
  for (const [userLoggedIn, expected] of [
    [false, []],
    [true, [`owner downloads ${THERE}${FILE}`]],
  ] as const) {
    internalDispatch({ type: WORKSPACE_VIEW_USER_LOGGED_IN, payload: { url: THERE, userLoggedIn } });
    if (!userLoggedIn) clickAndOpen(THERE + FILE);
    startFileDownloads();
    assert.deepEqual(await takeRoutes(), expected);
  }
});

test("one click opens one window, and only from a workspace document", async (t) => {
  const { page, open, clickAndOpen, takeRoutes } = createOpener(t);
  clickAndOpen(`${HERE}first`);
  // The first request has spent the click, so neither this one nor the blank window below has a
  // gesture left.
  open(`${HERE}second`);
  assert.equal(open("about:blank"), undefined);
  // From here on the click is fresh, but the document is no longer one of the workspace.
  page.url = OUTSIDE;
  clickAndOpen(`${HERE}third`);
  assert.deepEqual(await takeRoutes(), [`tab ${HERE}first`]);
});

test("opens nothing if the page navigates while the scheme is being checked", async (t) => {
  const { page, clickAndOpen, takeRoutes } = createOpener(t);
  clickAndOpen(OUTSIDE);
  // The route is still pending at this point, so the new document must not inherit the old one's
  // request.
  page.navigate();
  assert.deepEqual(await takeRoutes(), []);
});

test("a page keeps one popup, which stays on the web and closes if the page hangs", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { page, clickAndOpen } = createOpener(t);
  const openNamed = (path: string) => clickAndOpen(HERE + path, { frameName: path });
  const first = openNamed("a")!;
  // Asking for the same URL again opens no window and focuses the popup that is there.
  assert.deepEqual([openNamed("a"), first.focusCount], [undefined, 1]);
  const second = openNamed("b")!;
  assert.equal(first.isDestroyed(), true);
  // A popup may go to any web page, as sign-in flows do, but a redirect to another scheme is
  // refused.
  assert.equal(tryNavigation(second.webContents, OUTSIDE), true);
  assert.equal(tryNavigation(second.webContents, "sketchpad://board/7", "will-redirect"), false);

  // Each hang lasts 4 seconds and `responsive` cancels the first, so the limit of 5 seconds is not
  // reached.
  for (const event of ["unresponsive", "responsive", "unresponsive"]) {
    page.emit(event);
    t.mock.timers.tick(4000);
  }
  assert.equal(second.isDestroyed(), false);
  // A repeated event does not restart the count: the 4 seconds from the loop and 1 more make up
  // the limit.
  page.emit("unresponsive");
  t.mock.timers.tick(1000);
  assert.equal(second.isDestroyed(), true);

  page.emit("unresponsive");
  // The navigation has to cancel the running count, or it would close the popup of the next
  // document.
  page.navigate();
  const third = openNamed("c")!;
  t.mock.timers.tick(5000);
  assert.equal(third.isDestroyed(), false, "the next document does not hang");
});

test("a popup's name is free for another page, since Electron would reuse the first page's popup", (t) => {
  const openNotes = (url: string) => createOpener(t, url).clickAndOpen(`${url}a`, { frameName: "notes" })!;
  const [first, second] = [openNotes(HERE), openNotes(THERE)];
  // The second page gets a window of its own, and the first page's popup has to give way.
  assert.deepEqual([first.isDestroyed(), second.isDestroyed()], [true, false]);
});

test("a blank window's first web URL is routed, and nothing after it", async (t) => {
  const { clickAndOpen, takeRoutes } = createOpener(t);
  for (const [url, expected] of [
    [`${HERE}a`, [`tab ${HERE}a`]],
    ["mailto:a@elsewhere.example", []],
  ] as const) {
    const blank = clickAndOpen("about:blank")!;
    // The second attempt runs only because the first is refused. It shows that even a first URL
    // that is not routed, such as `mailto:`, uses up the window's one chance.
    assert.equal(tryNavigation(blank.webContents, url) || tryNavigation(blank.webContents, OUTSIDE), false);
    assert.deepEqual([await takeRoutes(), blank.isDestroyed()], [expected, true]);
  }
});

test("an unused blank window closes after a minute, or with its opener's document", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { page, clickAndOpen } = createOpener(t);
  const listenerCount = page.listenerCount("did-navigate");
  // The first case completes the minute, 59,999 + 1 ms; the other two end the document just before
  // that.
  for (const end of [
    () => t.mock.timers.tick(1),
    () => page.navigate(),
    () => page.emit("render-process-gone", {}, { reason: "crashed" }),
  ]) {
    const blank = clickAndOpen("about:blank")!;
    t.mock.timers.tick(59_999);
    assert.equal(blank.isDestroyed(), false);
    end();
    assert.equal(blank.isDestroyed(), true);
  }
  // Windows that have closed must leave no listeners on the page, which outlives them.
  assert.equal(page.listenerCount("did-navigate"), listenerCount);
});
