/*
 * Drives the initial-load recovery through simulated pages and a controlled clock. A test mounts a
 * page, which starts its first load, then makes that page fail, cancel, navigate or finish and
 * advances time past the retry delays or the answer timeout. Two records are then compared:
 * `page.calls`, the loads and reloads requested of the page, and the events sent to the host. Both
 * accumulate, so tests empty them right before the step under test.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  advanceTime,
  mount,
  mountLoaded,
  SERVER_URL,
  settle,
  type TestViewPage,
  tab,
  takeEventNames,
  takeEvents,
} from "../../../testing/testViews.ts";
import { setActiveServerWebContentsView } from "../activation.ts";
import { unmountServerWebContentsView } from "../unmount.ts";
import { endInitialLoadRecoveryForRefusedRedirect } from "./initialLoad.ts";
import { reloadServerWebContentsView, restoreWhenShownAgain } from "./reload.ts";

/**
 * How a `loadURL` call for the server URL appears in `page.calls`. A call to `reload()` appears as
 * plain "reload".
 */
const LOAD = `load ${SERVER_URL}`;
const LOADED = ["did-navigate", "dom-ready", "did-finish-load", "did-stop-loading"];
/**
 * Equals the answer timeout and exceeds the longest retry delay of 4800 ms, so waiting this long
 * also exposes an unwanted retry.
 */
const MINUTE = 60_000;

test("retries a failing initial load four times with backoff, then reports it", async () => {
  const failed = { code: "ERR_FAILED", errno: -2 };
  const changed = { code: "ERR_NETWORK_CHANGED", errno: -21 };
  const suspended = { code: "ERR_NETWORK_IO_SUSPENDED", errno: -331 };
  // A tuple holds the way to fail, the error expected in the final report, and the expected retry
  // call if it is not `LOAD`. Only the load aborted midway has committed a document, so it is
  // retried with `reload()`, because `loadURL` might merely scroll within that document.
  const cases: Record<string, [fail: (page: TestViewPage) => void, error: object, retry?: string]> = {
    "error page": [(page) => page.fail(-2), failed],
    "a VPN connects": [(page) => page.fail(-21), changed],
    "the computer sleeps": [(page) => page.fail(-331), suspended],
    "cancelled before the commit": [(page) => page.cancelLoad(), failed],
    "aborted midway": [(page) => page.abortAfterCommit(), { code: "ERR_ABORTED", errno: -3 }, "reload"],
  };
  for (const [tabId, [fail, error, retry = LOAD]] of Object.entries(cases)) {
    const page = mount({ tabId });
    // The delay is 600 * 2 ** reloadCount, so counts 0 to 3 give 600, 1200, 2400 and 4800 ms.
    for (const delay of [600, 1200, 2400, 4800]) {
      page.calls.length = 0;
      fail(page);
      // Stopping one millisecond short and then adding it pins the delay exactly: a retry that
      // came early or late would fail one of the two assertions.
      await advanceTime(delay - 1);
      assert.deepEqual(page.calls, [], tabId);
      await advanceTime(1);
      assert.deepEqual(page.calls, [retry], tabId);
    }
    assert.doesNotMatch(takeEventNames().join(), /ready|finish|stop|exhausted/, tabId);
    // With four reloads used up, this fifth failure is reported instead of scheduling a timer.
    // `page.calls` therefore still holds just the retry from the last pass of the loop.
    fail(page);
    await advanceTime(MINUTE);
    const reports = takeEvents().flatMap(({ event, data }) => (event === "load-retry-exhausted" ? data : []));
    assert.deepEqual([reports, page.calls], [[error], [retry]], tabId);
  }
});

test("forwards other and later failures without a retry or the error page's load events", async () => {
  // Error -2 would be retried during an initial load, but here that load has already finished and
  // its recovery has stopped. Error -105 arrives while recovery is still pending, but it is not
  // transient, so it ends the recovery.
  for (const [page, errno, loadRecoveryPending] of [
    [await mountLoaded({ tabId: "later" }), -2, false],
    [mount(), -105, true],
  ] as const) {
    page.calls.length = 0;
    takeEvents();
    page.fail(errno);
    // The first retry would be due after exactly 600 ms.
    await advanceTime(600);
    const forwarded = takeEvents().map(({ event, data }) => [
      event,
      data.errorCode,
      data.loadRecoveryPending,
    ]);
    assert.deepEqual([forwarded, page.calls], [[["did-fail-load", errno, loadRecoveryPending]], []]);
  }
});

test("reports an initial load without an answer after a minute, and still shows a late answer", async () => {
  const page = mount();
  await advanceTime(MINUTE - 1);
  takeEvents();
  await advanceTime(1);
  assert.deepEqual(takeEventNames(), ["load-retry-exhausted"]);
  // The timeout ends the recovery but not the load itself, so a late answer still reaches the host
  // as a normal load, and no second `loadURL` is needed.
  page.finishLoad(SERVER_URL);
  assert.deepEqual(takeEventNames(), LOADED);
  assert.deepEqual(page.calls, [LOAD]);

  const slow = mount({ tabId: "slow document" });
  slow.fail(-2);
  await advanceTime(600);
  // The commit clears the answer timer, but without 'dom-ready' the recovery stays active when the
  // link is clicked.
  slow.emit("did-navigate", SERVER_URL, 200);
  // The user clicks a link that opens elsewhere, so its navigation is cancelled.
  slow.startNavigation("https://example.com/");
  takeEvents();
  // The link leads away from a committed document, so it must not start a new answer timer.
  // Otherwise its silent cancellation would be reported as a timeout a minute later.
  await advanceTime(MINUTE);
  assert.deepEqual(takeEvents(), []);

  // The retry after 600 ms reloads the broken document and must get its own answer timer. For the
  // redirected URL, this depends on recognising the navigation as a reload of the current page,
  // since that URL differs from the load target.
  for (const url of [SERVER_URL, `${SERVER_URL}redirected`]) {
    mount({ tabId: `document at ${url} that breaks off` }).abortAfterCommit(url);
    await advanceTime(600);
    takeEvents();
    await advanceTime(MINUTE);
    assert.deepEqual(takeEventNames(), ["load-retry-exhausted"], url);
  }
});

test("reports a page as loaded whatever its status is", () => {
  const page = mount();
  // Recovery reacts to load errors and never looks at the HTTP status, so even a 503 answer counts
  // as a finished document.
  for (const status of [429, 500, 503]) {
    page.startNavigation(SERVER_URL);
    takeEvents();
    page.finishLoad(SERVER_URL, status);
    assert.deepEqual(takeEventNames(), LOADED, String(status));
  }
});

test("reports a load as successful even if the load that it replaced fails after its start", async () => {
  const page = await mountLoaded();
  page.startNavigation(SERVER_URL);
  // This failure belongs to the replaced load but arrives after the new one has started. It must
  // not cause the new load's events to be withheld as those of an error page.
  page.fail(-106);
  takeEvents();
  page.finishLoad(SERVER_URL);
  assert.deepEqual(takeEventNames(), LOADED);
});

test("neither forwards nor retries subframe loads", async () => {
  const page = mount();
  takeEvents();
  page.contents.emit("did-start-navigation", { url: "https://example.com/", isMainFrame: false });
  // The last argument is `isMainFrame`. For the main frame, -2 would schedule a retry at 600 ms.
  page.emit("did-fail-load", -2, "ERR_FAILED", "https://example.com/", false);
  page.emit("did-navigate-in-page", "https://example.com/#top", false);
  await advanceTime(600);
  assert.deepEqual([takeEvents(), page.calls], [[], [LOAD]]);
});

test("stops retrying after a success, an unmount or a navigation to another URL", async () => {
  const [succeeding, unmounted, moving] = [mount(), mount({ tabId: "b" }), mount({ tabId: "c" })];
  // All three pages now have a retry due in 600 ms. Finishing or unmounting must cancel it, while
  // the moved page's timer may still fire but must find that the target URL is no longer current.
  for (const page of [succeeding, unmounted, moving]) page.fail(-2);
  await settle();
  succeeding.startNavigation(SERVER_URL);
  succeeding.finishLoad(SERVER_URL);
  unmountServerWebContentsView(tab("b"));
  moving.startNavigation(`${SERVER_URL}chats`);
  await advanceTime(MINUTE);
  for (const page of [succeeding, unmounted, moving]) assert.deepEqual(page.calls, [LOAD]);
});

test("reports the failure when the retries are abandoned after a generic error", async () => {
  const cases: Record<string, (page: TestViewPage) => void> = {
    "the other load fails too": (page) => page.fail(-2),
    "the other load is aborted": (page) => page.cancelLoad(),
  };
  for (const [tabId, end] of Object.entries(cases)) {
    // With 0, the other load ends while the retry timer is pending, and the timer reports the
    // failure when it fires. With 600, the timer fires first, finds the other load still running
    // and leaves the recovery active, so the end of that load must trigger the report.
    for (const wait of [0, 600]) {
      const page = mount({ tabId: `${tabId} after ${wait}` });
      page.fail(-2);
      await settle();
      page.startNavigation(`${SERVER_URL}chats`);
      await advanceTime(wait);
      end(page);
      await advanceTime(MINUTE);
      assert.equal(takeEventNames().at(-1), "load-retry-exhausted", `${tabId} after ${wait}`);
    }
  }
  // Here no retry was ever scheduled: the first failure arrives when another URL is already
  // current, so the recovery is abandoned at once.
  const page = mount();
  await settle();
  page.startNavigation(`${SERVER_URL}chats`);
  page.fail(-2);
  await advanceTime(MINUTE);
  assert.equal(takeEventNames().at(-1), "load-retry-exhausted");
});

test("reports an abort without retrying when the initial load was replaced by an aborted one", async () => {
  const page = mount();
  page.startNavigation(`${SERVER_URL}export`);
  page.cancelLoad();
  await advanceTime(MINUTE);
  const { event, data } = takeEvents().at(-1)!;
  // No failure was recorded and no error page is shown, so the host gets a rejected navigation for
  // the latest URL rather than an exhausted retry. `loadRecoveryPending` is false because the
  // recovery stops before the report.
  assert.deepEqual(
    [event, data.errorCode, data.validatedURL, data.loadRecoveryPending, page.calls],
    ["did-fail-load", -3, `${SERVER_URL}export`, false, [LOAD]],
  );
});

test("loads a page that is blank or on a sign-in page again after the sign-in screen", async () => {
  for (const [state, show, calls] of [
    ["no document", () => {}, [LOAD]],
    ["an error page", (page: TestViewPage) => page.fail(-106), [LOAD]],
    ["a document", (page: TestViewPage) => page.finishLoad(SERVER_URL), []],
    ["a sign-in page", (page: TestViewPage) => page.finishLoad(`${SERVER_URL}login`), [LOAD]],
  ] as const) {
    const page = mount();
    show(page);
    // Without `reportFailure`, the recovery ends silently, as it does when sign-in takes over the
    // load.
    endInitialLoadRecoveryForRefusedRedirect(page.contents, { reportFailure: false });
    page.isLoading = false;
    page.calls.length = 0;
    restoreWhenShownAgain(page.contents);
    setActiveServerWebContentsView(tab());
    assert.deepEqual(page.calls, calls, state);
    unmountServerWebContentsView(tab());
  }
});

test("does not retry a refused redirect, and a reload then restarts the initial load", async () => {
  const url = `${SERVER_URL}documents`;
  const page = mount({ url });
  // Ending the recovery does nothing if none is active, so the report in the second pass proves
  // that the reload at the end of the first pass started a new one.
  for (const reportFailure of [true, true, false]) {
    takeEvents();
    endInitialLoadRecoveryForRefusedRedirect(page.contents, { reportFailure });
    const reports = takeEvents().map(({ data }) => data);
    assert.deepEqual(reports, reportFailure ? [{ code: "ERR_BLOCKED_BY_CLIENT", errno: -20 }] : []);
    page.cancelLoad();
    await advanceTime(MINUTE);
    // `splice(0)` also empties the list, so each pass sees one load: the one from mounting, then
    // the one from the preceding reload.
    assert.deepEqual(page.calls.splice(0), [`load ${url}`]);
    reloadServerWebContentsView(tab());
  }
});

test("a refused redirect leaves a page alone only if a link in it led there", async () => {
  const cases: Record<string, [act: (page: TestViewPage) => void, isReported: boolean]> = {
    "a link, while images load": [
      (page) => {
        // Once the document is ready, leaving for another URL stops the recovery, so the later
        // refusal finds nothing to report.
        page.emit("dom-ready");
        page.startNavigation(`${SERVER_URL}redirect`);
      },
      false,
    ],
    "a reload": [
      (page) => {
        page.emit("dom-ready");
        // The URL equals the page's current one, so this counts as a reload and keeps the recovery
        // active even though the document was ready.
        page.startNavigation(SERVER_URL);
      },
      true,
    ],
    "a script, before the document is ready": [
      (page) => {
        // The order matters: the navigation starts before 'dom-ready', so the recovery stays
        // active, and the later 'dom-ready' does not stop it.
        page.startNavigation(`${SERVER_URL}redirect`);
        page.emit("dom-ready");
      },
      true,
    ],
  };
  for (const [tabId, [act, isReported]] of Object.entries(cases)) {
    const page = mount({ tabId });
    page.url = SERVER_URL;
    page.emit("did-navigate", SERVER_URL, 200);
    act(page);
    takeEvents();
    endInitialLoadRecoveryForRefusedRedirect(page.contents, { reportFailure: true });
    assert.deepEqual(takeEventNames(), isReported ? ["load-retry-exhausted"] : [], tabId);
  }
});
