/*
 * Drives pages through loads, redirects, vetoes, history moves and closes against one local HTTP
 * server, and checks which events they emit, in what order and with which arguments. The server
 * and the browsers are shared, while each test opens its own pages and closes them. Because
 * `server.requests` keeps growing, a test that looks at traffic notes its length first and
 * compares only what came later. Waits for events are mostly created before the action that
 * triggers them, since an event that fires with no listener attached is lost.
 */
import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { after, before, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, recordEvents, redirectTo, serve, type TestServer, waitFor } from "../fixture.ts";

let server: TestServer;
/**
 * The response to the latest `/unfinished` request. It is kept so that a test can break the
 * transfer off at a moment of its choosing.
 */
let unfinished: ServerResponse;

before(async () => {
  server = await serve({
    "/": `<title>First</title><a id="next" href="/next">next</a>`,
    "/next": "<title>Next</title>",
    "/frame": `<iframe src="/next"></iframe>`,
    "/redirect": redirectTo("/next"),
    "/empty": (_request, response) => response.writeHead(204).end(),
    "/unfinished": (_request, response) => {
      unfinished = response.writeHead(200, { "content-type": "text/html" });
      // Without a content length and without `end()`, Node sends this as one chunk of a chunked
      // body. The browser has enough to commit the document, but the transfer stays open.
      unfinished.write("<title>Unfinished</title>");
    },
    "/broken": (request) => request.socket.destroy(),
    "/asking": "<script>setInterval(() => Notification.permission)</script>",
  });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

/**
 * Also names events that an ordinary load must not emit, such as 'will-navigate' and
 * 'did-fail-load', so comparing the whole recording proves their absence too.
 */
const LOAD_EVENTS = [
  "did-start-loading",
  "did-start-navigation",
  "will-navigate",
  "will-redirect",
  "did-navigate",
  "did-navigate-in-page",
  "page-title-updated",
  "dom-ready",
  "did-finish-load",
  "did-fail-load",
  "did-stop-loading",
];

test("emits load events in Electron's order", async () => {
  const page = openPage();
  const events = recordEvents(page, LOAD_EVENTS);
  assert.equal(page.getURL(), "");
  const stopped = waitFor(page, "did-stop-loading");
  const loaded = page.loadURL(`${server.origin}/`);
  // Checked before anything is awaited: the main frame has to count as loading as soon as
  // `loadURL` returns, not once Chromium reports the start.
  assert.equal(page.isLoadingMainFrame(), true);
  await loaded;
  await stopped;
  assert.deepEqual(events, [
    "did-start-loading",
    "did-start-navigation",
    "did-navigate",
    "page-title-updated",
    "dom-ready",
    "did-finish-load",
    "did-stop-loading",
  ]);
  assert.deepEqual([page.getURL(), page.getTitle(), page.isLoading()], [`${server.origin}/`, "First", false]);
  page.close();
});

test("a failed load rejects with Chromium's error code, and the error page finishes loading", async () => {
  const page = openPage();
  const failure = waitFor(page, "did-fail-load");
  const finished = waitFor(page, "did-finish-load");
  const url = `${server.origin}/broken`;
  await assert.rejects(page.loadURL(url), { code: "ERR_EMPTY_RESPONSE", errno: -324, url });
  // The slice skips the event object in front and the process and routing ids behind, leaving
  // error number, error name, URL and the main frame flag.
  assert.deepEqual((await failure).slice(1, 5), [-324, "ERR_EMPTY_RESPONSE", url, true]);
  await finished;

  await assert.rejects(page.loadURL("https://name.invalid/"), { code: "ERR_NAME_NOT_RESOLVED", errno: -105 });
  await assert.rejects(page.loadURL("unheard-of://x"), { errno: -2 });
  // This cannot be parsed as a URL, so `load` passes it on unchanged. `Page.navigate` then
  // rejects, and `#refuse` reports the failure as an invalid URL.
  await assert.rejects(page.loadURL("no address"), { errno: -300 });
  page.close();
});

test("getURL() returns the last committed URL, and never the target of a running load", async () => {
  const page = openPage();
  // Each row holds the path to load, the path that `getURL()` shows while the load runs, and the
  // one it shows afterwards. `/empty` answers 204 and thus commits nothing, so the URL stays
  // empty.
  for (const [path, before, after] of [
    ["/empty", "", ""],
    ["/next", "", "/next"],
    ["/", "/next", "/"],
  ] as const) {
    const loaded = page.loadURL(server.origin + path);
    // The `&&` keeps an empty expectation empty instead of turning it into the bare origin.
    assert.equal(page.getURL(), before && server.origin + before);
    await loaded.catch(() => {});
    assert.equal(page.getURL(), after && server.origin + after);
  }
  page.close();
});

test("a load that is cancelled before it commits emits only 'did-stop-loading', and rejects with ERR_FAILED", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  page.on("will-redirect", (event: { preventDefault(): void }) => event.preventDefault());
  const events = recordEvents(page, [...LOAD_EVENTS, "did-fail-provisional-load"]);
  for (const path of ["/empty", "/redirect"]) {
    await assert.rejects(page.loadURL(server.origin + path), { code: "ERR_FAILED", errno: -2 });
    // `splice(0)` also empties the recording, so the second path starts afresh. The pattern keeps
    // failures, finishes, stops and 'did-navigate', but drops start events, which a cancelled load
    // may emit.
    const ends = events.splice(0).filter((name) => /fail|finish|stop|navigate$/.test(name));
    assert.deepEqual(ends, ["did-stop-loading"], path);
  }
  page.close();
});

test("a load that is replaced by another rejects with ERR_ABORTED, also if both have the same URL", async () => {
  // In the second case both loads have the same URL, so comparing URLs alone cannot tell which of
  // them has ended.
  for (const [path, title] of [
    ["/next", "Next"],
    ["/", "First"],
  ] as const) {
    const page = openPage();
    const stopped = waitFor(page, "did-stop-loading");
    const first = page.loadURL(`${server.origin}/`);
    const second = page.loadURL(server.origin + path);
    await assert.rejects(first, { code: "ERR_ABORTED", errno: -3 });
    await second;
    await stopped;
    assert.equal(page.getTitle(), title);
    page.close();
  }
});

test("only page-initiated navigations emit 'will-navigate'; preventing it keeps the document", async () => {
  const page = openPage();
  const asked: string[] = [];
  let veto = true;
  page.on("will-navigate", (event: { url: string; preventDefault(): void }) => {
    asked.push(event.url);
    if (veto) event.preventDefault();
  });
  await page.loadURL(`${server.origin}/`);
  await page.executeJavaScript("window.mark = 1");
  const requests = server.requests.length;
  const stopped = waitFor(page, "did-stop-loading");
  await page.executeJavaScript("document.querySelector('a').click()");
  await stopped;
  assert.equal(server.requests.length, requests);
  // The mark lives on the window of the first document, so it survives only if that document was
  // not replaced or reloaded.
  assert.equal(await page.executeJavaScript("window.mark"), 1);
  assert.deepEqual(asked, [`${server.origin}/next`]);

  veto = false;
  const finished = waitFor(page, "did-finish-load");
  await page.executeJavaScript("document.querySelector('a').click()");
  await finished;
  assert.equal(page.getURL(), `${server.origin}/next`);
  assert.equal(asked.length, 2);

  page.navigationHistory.goBack();
  await waitFor(page, "did-finish-load");
  page.reload();
  await waitFor(page, "did-finish-load");
  // Still one vetoed and one allowed click: going back and reloading are started by the main
  // process and must not ask the page's listeners.
  assert.equal(asked.length, 2);
  page.close();
});

test("emits 'will-frame-navigate' for iframes, and 'will-redirect' before each redirect", async () => {
  const page = openPage();
  const frames: [string, boolean][] = [];
  page.on("will-frame-navigate", ({ url, isMainFrame }: { url: string; isMainFrame: boolean }) =>
    frames.push([url, isMainFrame]),
  );
  await page.loadURL(`${server.origin}/frame`);
  assert.deepEqual(frames, [[`${server.origin}/next`, false]]);

  page.once("will-redirect", (event: { url: string; preventDefault(): void }) => {
    assert.equal(event.url, `${server.origin}/next`);
    event.preventDefault();
  });
  const requests = server.requests.length;
  await assert.rejects(page.loadURL(`${server.origin}/redirect`));
  // The redirecting response was fetched, but its target `/next` was not, so the veto took effect
  // before the second request was sent.
  assert.deepEqual(server.requests.slice(requests), ["GET /redirect"]);
  assert.equal(page.getURL(), `${server.origin}/frame`);
  page.close();
});

test("navigationHistory is up to date when 'did-navigate' is emitted", async () => {
  const page = openPage();
  const seen: unknown[] = [];
  const note = () => seen.push([page.navigationHistory.getActiveIndex(), page.navigationHistory.length()]);
  page.on("did-navigate", note);
  page.on("did-navigate-in-page", note);
  await page.loadURL(`${server.origin}/`);
  // Chromium's initial about:blank entry must be gone by now. If it were kept, going back would be
  // possible and the first pair below would be [1, 2].
  assert.equal(page.navigationHistory.canGoBack(), false);
  await page.loadURL(`${server.origin}/next`);
  const moved = waitFor(page, "did-navigate-in-page");
  await page.executeJavaScript("history.pushState(null, '', '/pushed#here')");
  assert.deepEqual((await moved).slice(1, 3), [`${server.origin}/pushed#here`, true]);
  assert.equal(page.getURL(), `${server.origin}/pushed#here`);
  page.navigationHistory.goToIndex(0);
  await waitFor(page, "did-finish-load");
  // Pairs of active index and length: two loads and a `pushState` each add an entry, then going to
  // index 0 keeps the two entries ahead of it.
  assert.deepEqual(seen, [
    [0, 1],
    [1, 2],
    [2, 3],
    [0, 3],
  ]);
  assert.equal(page.navigationHistory.getEntryAtIndex(1).url, `${server.origin}/next`);
  page.close();
});

test("navigationHistory is never behind when a page changes its URL several times in a row", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const activeIndexes: number[] = [];
  const isLast = Promise.withResolvers<void>();
  page.on("did-navigate-in-page", (_event, url) => {
    activeIndexes.push(page.navigationHistory.getActiveIndex());
    if (url.endsWith("?4")) isLast.resolve();
  });
  await page.executeJavaScript("for (const step of [1, 2, 3, 4]) history.pushState(null, '', `?${step}`)");
  await isLast.promise;
  // The history can already be further on than the event, but never behind it.
  const areBehind = activeIndexes.map((activeIndex, index) => activeIndex < index + 1);
  // The loaded page holds index 0, so the first event must see at least 1 and the fourth at least
  // 4. Both 1, 2, 3, 4 and 4, 4, 4, 4 pass, while a leading 0 fails.
  assert.deepEqual(areBehind, [false, false, false, false]);
  page.close();
});

test("a page that is closed while a navigation commits is still destroyed", async () => {
  const ends: Promise<unknown>[] = [];
  // Closes five pages, 0, 4, 8, 12 and 16 ms after their request arrives, to hit different moments
  // around the commit.
  for (let delay = 0; delay < 20; delay += 4) {
    const contents = openPage();
    const asked = server.requests.length;
    // Closing the page can make this load reject, which is irrelevant here but would otherwise
    // surface as an unhandled rejection.
    contents.loadURL(`${server.origin}/next`).catch(() => {});
    while (server.requests.length === asked) await sleep(1);
    await sleep(delay);
    ends.push(waitFor(contents, "destroyed"));
    contents.close();
  }
  await Promise.all(ends);
});

test("a page can navigate while it waits for synchronous answers of the main process", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/asking`);
  for (let round = 0; round < 12; round += 1) {
    // Every third navigation leaves the site.
    const origin = round % 3 === 0 ? server.origin : server.origin.replace("127.0.0.1", "localhost");
    const navigated = waitFor(page, "did-navigate");
    // The script's result is not awaited, because the navigation replaces the document it runs in.
    // The round number makes each address differ from the current one.
    void page.mainFrame.executeJavaScript(`location.assign("${origin}/asking?${round}")`);
    await navigated;
  }
  page.close();
});

test("a document whose transfer breaks off after the commit fails with the network's error", async () => {
  const page = openPage();
  const failed = waitFor(page, "did-fail-load");
  // Waiting for 'did-navigate' ensures that the document has committed. The error then belongs to
  // the current document, and is reported through `#documentLoaderId` rather than with an error
  // page.
  page.once("did-navigate", () => unfinished.destroy());
  const url = `${server.origin}/unfinished`;
  await assert.rejects(page.loadURL(url), { errno: -355 });
  assert.deepEqual((await failed).slice(1, 5), [-355, "ERR_INCOMPLETE_CHUNKED_ENCODING", url, true]);
  page.close();
});
