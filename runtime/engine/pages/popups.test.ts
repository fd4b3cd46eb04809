/*
 * Exercises popups and page-initiated navigation against a real browser and a local server. Pages
 * run scripts that open windows, submit forms or set `top.location`, and the tests compare what
 * the application's handlers were told with what the page and the server then saw. Popup windows
 * are built by `TestWindow`, through the hook connected in `before`. Many steps create the event
 * promise before running the script that triggers it, since the event could otherwise fire
 * unobserved.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { after, before, test } from "node:test";
import { setImmediate as nextTask } from "node:timers/promises";
import type { BrowserWindowConstructorOptions, HandlerDetails, UploadRawData } from "electron";
import { connectApplication } from "../applicationHooks.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { createHost, openPage, serve, type TestServer, waitFor, writeBridge } from "../fixture.ts";
import { session } from "../session/session.ts";
import { createWebContents, pageControl, type WebContents } from "./webContents.ts";

let server: TestServer;

/** A minimal `BrowserWindow`. */
class TestWindow extends EventEmitter {
  readonly webContents: WebContents;
  isClosed = false;

  /**
   * `webContents` is not part of Electron's options type. It is passed on as `opened`, which ties
   * these contents to the popup that the page has opened.
   */
  constructor(options: BrowserWindowConstructorOptions & { webContents?: unknown }) {
    super();
    this.webContents = createWebContents({
      host: createHost(),
      webPreferences: options.webPreferences,
      opened: options.webContents,
    });
  }

  isDestroyed(): boolean {
    return this.isClosed;
  }

  destroy(): void {
    // Set before the contents are destroyed, so that code running during the destruction already
    // sees a destroyed window.
    this.isClosed = true;
    pageControl(this.webContents).destroy();
    this.emit("closed");
  }
}

before(async () => {
  // Must be connected before a test opens a popup, because the popup's window is created through
  // it.
  connectApplication({ createWindow: (options) => new TestWindow(options) as never });
  // "/framing" embeds "/child" through the host name localhost, which makes the frame's origin
  // differ from the page's. "/child" records the type of `api` while it is being parsed, which
  // shows whether the bridge script ran before the page's own.
  server = await serve({
    "/": `<title>Opener</title><a href="/child" target="_blank">new</a>`,
    "/framing": `<body><script>
      document.body.append(Object.assign(document.createElement("iframe"), {
        src: "http://localhost:" + location.port + "/child",
      }));
    </script>`,
    "/child": `<title>Child</title><script>window.first = typeof api</script>`,
  });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

test("window.open returns null when the handler denies it, and a denied link opens nothing", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const asked: HandlerDetails[] = [];
  page.setWindowOpenHandler((details) => {
    asked.push(details);
    return { action: "deny" };
  });
  const click = "document.querySelector('a').click()";
  // The comparison runs inside the page, so the denial has to reach the script as the direct
  // return value of `window.open`.
  assert.equal(await page.executeJavaScript("window.open('/child', 'named', 'width=200') === null"), true);
  await page.executeJavaScript(click);
  await page.executeJavaScript("window.open('mailto:someone@palvix.test')");
  // Window features such as a width make the disposition "new-window". Without them it is
  // "foreground-tab", for the link as well as for the mailto: URL.
  assert.deepEqual(
    asked.map(({ url, frameName, features, disposition }) => [url, frameName, features, disposition]),
    [
      [`${server.origin}/child`, "named", "width=200", "new-window"],
      [`${server.origin}/child`, "", "", "foreground-tab"],
      ["mailto:someone@palvix.test", "", "", "foreground-tab"],
    ],
  );
  assert.equal(asked[0]!.referrer.url, `${server.origin}/`);
  // The page's own load is the sole request, so the denied URLs were not fetched.
  assert.deepEqual(server.requests, ["GET /"]);
  page.close();
});

test("the handler is also asked for forms, with their body, and for detached links", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const asked: unknown[] = [];
  page.setWindowOpenHandler(({ url, referrer, postBody }) => {
    // A form sent with GET carries its fields in the URL and has no body, hence the optional
    // access.
    const body = (postBody?.data[0] as UploadRawData | undefined)?.bytes.toString();
    asked.push([url.slice(server.origin.length), referrer.url !== "", body]);
    return { action: "deny" };
  });
  // Drops the request of the initial load, so that the final check covers just the submissions.
  server.requests.length = 0;
  // A field named "action" hides the form's own `action` property: reading `form.action` yields
  // the input element. The submissions must still report "/child". `submit()` also fires no submit
  // event, unlike `requestSubmit()`, and the link is never added to the document, so its click
  // does not bubble up to it.
  await page.executeJavaScript(`
    document.body.innerHTML = '<form action="/child" target="_blank"><input name="action" value="a b">';
    const [form] = document.forms;
    form.requestSubmit();
    form.method = "post";
    form.submit();
    Object.assign(document.createElement("a"), { href: "/child", target: "_blank", rel: "noreferrer" }).click();
  `);
  // The second column tells whether a referrer was sent. It is false for the link because of
  // `rel="noreferrer"`.
  assert.deepEqual(asked, [
    ["/child?action=a+b", true, undefined],
    ["/child", true, "action=a+b"],
    ["/child", false, undefined],
  ]);
  assert.deepEqual(server.requests, []);
  page.close();
});

test("'will-navigate' decides about a blob: URL, also when a frame of another origin starts it", async () => {
  const page = openPage();
  let isAllowed = false;
  page.on("will-navigate", (event) => isAllowed || event.preventDefault());
  await page.loadURL(`${server.origin}/framing`);
  // The final 0 gives `executeJavaScript` a plain number as its result, rather than the assigned
  // URL.
  const go = `top.location = URL.createObjectURL(new Blob(["<title>Blob</title>"], { type: "text/html" })); 0`;
  for (const frame of [page.mainFrame, page.mainFrame.frames[0]!]) {
    const asked = waitFor(page, "will-navigate");
    // The `true` simulates a user gesture. Chromium requires one before a frame of another origin
    // may navigate the top frame.
    await frame.executeJavaScript(go, true);
    await asked;
    assert.equal(await page.executeJavaScript("location.pathname"), "/framing");
  }
  isAllowed = true;
  const navigated = waitFor(page, "did-navigate");
  await page.mainFrame.frames[0]!.executeJavaScript(go, true);
  await navigated;
  // The URL contains the origin that created the blob, so localhost shows that the frame's
  // navigation was the one allowed. The two dots stand for the slashes.
  assert.match(page.getURL(), /^blob:http:..localhost/);
  page.close();
});

test("a slow 'will-navigate' listener keeps another origin's frame from showing a blob: URL", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/framing`);
  page.on("will-navigate", (event) => {
    // Longer than Chromium takes to load the blob.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
    event.preventDefault();
  });
  const frame = page.mainFrame.frames[0]!;
  const make = `URL.createObjectURL(new Blob(["<title>Blob</title>"], { type: "text/html" }))`;
  // The blob is made once, beforehand, so the attempts below consist of nothing but the
  // navigation.
  await frame.executeJavaScript(`window.made = ${make}; 0`);
  // Starts with an ordinary refused navigation, then tries the blob twice, so a refusal must also
  // hold after an earlier one.
  for (const [starter, target] of [
    [page.mainFrame, `"/child"`],
    [frame, "made"],
    [frame, "made"],
  ] as const) {
    // Refused navigations also end in 'did-stop-loading', so the address is checked after the
    // attempt is over.
    const ended = waitFor(page, "did-stop-loading");
    await starter.executeJavaScript(`top.location = ${target}; 0`, true);
    await ended;
    assert.equal(await page.executeJavaScript("location.pathname"), "/framing");
  }
  page.close();
});

test("an allowed popup is scriptable at once, has a bridge script and closes with its opener", async () => {
  const preload = writeBridge(
    `require("electron").contextBridge.exposeInMainWorld("api", { here: () => location.pathname })`,
  );
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  // The bridge script is given in the override alone. The opener has none, so `api` in the popup
  // must come from here.
  page.setWindowOpenHandler(() => ({
    action: "allow",
    overrideBrowserWindowOptions: { webPreferences: { preload } },
  }));
  const created = waitFor(page, "did-create-window");
  // Runs as one script, so `mark` is set before "/child" has loaded. It survives because a
  // same-origin load that replaces a popup's initial empty document keeps the window object.
  const reached = await page.executeJavaScript(`
    window.child = window.open("/child", "room", "width=300,height=200,left=40");
    child.mark = 1;
    [child.opener === window, typeof child.document]
  `);
  assert.deepEqual(reached, [true, "object"]);
  const [window, details] = (await created) as [
    TestWindow,
    { url: string; options: BrowserWindowConstructorOptions },
  ];
  const { width, height, x } = details.options;
  // The feature string is parsed into window options, where `left=40` becomes `x: 40`.
  assert.deepEqual([details.url, width, height, x], [`${server.origin}/child`, 300, 200, 40]);
  assert.equal(window.webContents.session, page.session);
  // The load may already have finished, and waiting for its event would then not end. The title
  // tells the two cases apart.
  if (window.webContents.getTitle() !== "Child") await waitFor(window.webContents, "did-finish-load");
  assert.deepEqual(await window.webContents.executeJavaScript("[mark, first, api.here()]"), [
    1,
    "object",
    "/child",
  ]);

  // The name "room" is taken, so the page gets the existing window back.
  assert.equal(await page.executeJavaScript("window.open('/child', 'room') === child"), true);
  pageControl(page).destroy();
  // Checked without waiting: destroying the opener closes its popups synchronously.
  assert.equal(window.isClosed, true);
});

test("a taken popup name reuses that popup from any partition, and only `loadURL` applies its user agent", async () => {
  const facts = "[navigator.userAgent, document.title]";
  const [page, other] = ["first", "second"].map((name) =>
    openPage({ session: session.fromPartition(name) as never }),
  ) as [WebContents, WebContents];
  for (const opener of [page, other]) await opener.loadURL(`${server.origin}/`);
  const created = waitFor(page, "did-create-window");
  await page.executeJavaScript("open('/child', 'room'); 0");
  const [{ webContents }] = (await created) as [TestWindow];
  // The window exists by now and its first load has begun. The next check shows that this load
  // does not pick up the new user agent.
  webContents.setUserAgent("Overridden");
  if (webContents.getTitle() !== "Child") await waitFor(webContents, "did-finish-load");
  assert.notEqual(((await webContents.executeJavaScript(facts)) as string[])[0], "Overridden");

  other.on("did-create-window", () => assert.fail("A second window was created"));
  const reused = waitFor(webContents, "did-finish-load");
  // Comes from a different partition, yet the name leads to the popup of the first page. "Opener"
  // as the title proves that the popup went to "/".
  await other.executeJavaScript("open('/', 'room'); 0");
  await reused;
  assert.deepEqual(await webContents.executeJavaScript(facts), ["Overridden", "Opener"]);
  for (const opener of [page, other]) pageControl(opener).destroy();
});

test("an about:blank popup keeps its opener's bridge script, whatever the handler asks for", async () => {
  const preload = writeBridge(
    `require("electron").contextBridge.exposeInMainWorld("api", { here: () => location.href })`,
  );
  const page = openPage({ preload });
  await page.loadURL(`${server.origin}/`);
  // These preferences name no bridge script, but the popup still has `api`, taken over from its
  // opener.
  page.setWindowOpenHandler(() => ({
    action: "allow",
    overrideBrowserWindowOptions: { webPreferences: {} },
  }));
  const created = waitFor(page, "did-create-window");
  await page.executeJavaScript("window.open('about:blank'); 0");
  const [{ webContents }] = (await created) as [TestWindow];
  assert.equal(await webContents.executeJavaScript("api.here()"), "about:blank");
  assert.equal(webContents.getURL(), "about:blank");
  pageControl(page).destroy();
});

test("an about:blank popup can be closed at any moment, and its opener receives 'pagehide'", async () => {
  const page = openPage({ preload: writeBridge("") });
  await page.loadURL(`${server.origin}/`);
  const unload = (popup: WebContents) => pageControl(popup).runBeforeUnload();
  // Two ways of closing, with and without `beforeunload`, are each tried during the event itself
  // and one task later, when the opening has progressed further.
  for (const close of [
    unload,
    (popup: WebContents) => nextTask().then(() => unload(popup)),
    (popup: WebContents) => pageControl(popup).destroy(),
    (popup: WebContents) => nextTask().then(() => pageControl(popup).destroy()),
  ]) {
    page.once("did-create-window", ({ webContents }: TestWindow) => void close(webContents));
    await page.executeJavaScript(`
      window.child = window.open("about:blank");
      window.hidden = new Promise((resolve) => child.addEventListener("pagehide", () => resolve(true)));
      0
    `);
    assert.equal(await page.executeJavaScript("hidden"), true);
    // `closed` can turn true later than 'pagehide' arrives, so it is polled. This also keeps the
    // rounds from overlapping.
    while (!(await page.executeJavaScript("child.closed"))) await nextTask();
  }
  pageControl(page).destroy();
});

test("a page that waits in window.open misses neither messages nor a change of its visibility", async () => {
  const preload = writeBridge(`
    const { contextBridge, ipcRenderer } = require("electron");
    ipcRenderer.on("news", () => contextBridge.executeInMainWorld({ func: () => document.title = "Told" }));
  `);
  const host = createHost();
  const page = openPage({ preload }, host);
  await page.loadURL(`${server.origin}/`);
  // The listener runs while the page's script is still held inside `window.open`, so the page
  // cannot handle the message or the visibility change until the call returns.
  page.once("did-create-window", () => {
    page.send("news");
    host.shown = false;
    // Changing the host has no effect by itself. The page reads its visibility again when told to
    // refresh.
    pageControl(page).refresh();
  });
  await page.executeJavaScript("window.child = window.open('about:blank'); 0");
  const read = () => page.executeJavaScript("document.title + ' ' + document.visibilityState");
  // The message and the visibility change may arrive in either order, so this polls until both
  // show. If one were lost, the loop would not end.
  while ((await read()) !== "Told hidden") await nextTask();
  pageControl(page).destroy();
});

test("a page can move and resize its window, unless the application prevents it", async () => {
  const moves: unknown[] = [];
  const host = Object.assign(createHost(), { boundsRequestedByPage: (bounds: object) => moves.push(bounds) });
  const page = openPage({}, host);
  await page.loadURL(`${server.origin}/`);
  await page.executeJavaScript("moveTo(10, 20); resizeTo(300, 200)");
  // Registered after the first two calls, so these go through. The third is prevented and adds no
  // entry to `moves`.
  page.on("content-bounds-updated", (event) => event.preventDefault());
  await page.executeJavaScript("moveTo(0, 0)");
  assert.deepEqual(moves, [
    { x: 10, y: 20 },
    { width: 300, height: 200 },
  ]);
  pageControl(page).destroy();
});

test("an about:blank popup has its opener's origin and can adopt its elements", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const created = waitFor(page, "did-create-window");
  // Appending the link to the popup's document moves it out of the opener, which is why the last
  // line expects null.
  await page.executeJavaScript(`
    window.child = window.open("", "", "width=300,height=200");
    child.document.body.append(document.querySelector("a"));
    document.querySelector("a") === null
  `);
  const [window] = (await created) as [TestWindow];
  // "new" is the text of the moved link.
  assert.equal(await window.webContents.mainFrame.executeJavaScript("document.body.textContent"), "new");
  // A popup's blank document has an empty frame URL, although `getURL()` gives "about:blank" in
  // the bridge script test above. Its origin comes from its script context, which inherits the
  // opener's.
  assert.equal(window.webContents.mainFrame.url, "");
  assert.equal(window.webContents.mainFrame.origin, server.origin);
  pageControl(page).destroy();
});
