/*
 * Exercises `window.open` and `_blank` links in real browser pages, with both a denying and an
 * allowing handler. `before` connects a factory that gives each allowed popup a `TestWindow` as
 * its window, and starts one server that all tests share. The first test compares the server's
 * whole list of requests, so it has to run before any test that loads other pages.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { after, before, test } from "node:test";
import type { BrowserWindowConstructorOptions, HandlerDetails } from "electron";
import { connectApplication } from "./applicationHooks.ts";
import { stopBrowsers } from "./browser.ts";
import { createHost, openPage, serve, type TestServer, waitFor, writeBridge } from "./fixture.ts";
import { createWebContents, pageControl, type WebContents } from "./webContents.ts";

let server: TestServer;

/** A minimal `BrowserWindow`. */
class TestWindow extends EventEmitter {
  readonly webContents: WebContents;
  isClosed = false;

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
    // The flag is set first and `closed` comes last, so a listener already finds `isDestroyed()`
    // true.
    this.isClosed = true;
    pageControl(this.webContents).destroy();
    this.emit("closed");
  }
}

before(async () => {
  connectApplication({ createWindow: (options) => new TestWindow(options) as never });
  // The child notes in its own first script whether `api` exists, which later shows if the bridge
  // script ran ahead of it.
  server = await serve({
    "/": `<title>Opener</title><a href="/child" target="_blank">new</a>`,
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
  // The comparison happens inside the page, so only a boolean has to cross to the test.
  assert.equal(await page.executeJavaScript("window.open('/child', 'named', 'width=200') === null"), true);
  await page.executeJavaScript(click);
  await page.executeJavaScript("window.open('mailto:someone@palvix.test')");
  // Window features make the first request a "new-window"; without them it is a "foreground-tab".
  // The link reports "noopener" because a `_blank` target implies it.
  assert.deepEqual(
    asked.map(({ url, frameName, features, disposition }) => [url, frameName, features, disposition]),
    [
      [`${server.origin}/child`, "named", "width=200", "new-window"],
      [`${server.origin}/child`, "", "noopener", "foreground-tab"],
      ["mailto:someone@palvix.test", "", "", "foreground-tab"],
    ],
  );
  assert.equal(asked[0]!.referrer.url, `${server.origin}/`);
  // Neither the denied popup nor the denied link got as far as requesting `/child`.
  assert.deepEqual(server.requests, ["GET /"]);
  page.close();
});

test("an allowed popup is scriptable at once, has a bridge script and closes with its opener", async () => {
  const preload = writeBridge(
    `require("electron").contextBridge.exposeInMainWorld("api", { here: () => location.pathname })`,
  );
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  page.setWindowOpenHandler(() => ({
    action: "allow",
    overrideBrowserWindowOptions: { webPreferences: { preload } },
  }));
  // Waiting starts before the popup is opened, since the event may come while the script is still
  // running.
  const created = waitFor(page, "did-create-window");
  // Everything happens in one script, so the child is used before `/child` can load. `mark` is set
  // on the initial empty document and must outlast the same-origin load that follows.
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
  assert.deepEqual([details.url, width, height, x], [`${server.origin}/child`, 300, 200, 40]);
  assert.equal(window.webContents.session, page.session);
  // The popup may have finished by now, and waiting for an event that has passed would never end.
  if (window.webContents.getTitle() !== "Child") await waitFor(window.webContents, "did-finish-load");
  assert.deepEqual(await window.webContents.executeJavaScript("[mark, first, api.here()]"), [
    1,
    "object",
    "/child",
  ]);

  // A name already in use leads back to the existing window, so no second one is opened.
  assert.equal(await page.executeJavaScript("window.open('/child', 'room') === child"), true);
  pageControl(page).destroy();
  // Nothing is awaited after the opener is destroyed: the popup has to be closed by the time
  // `destroy` returns.
  assert.equal(window.isClosed, true);
});

test("an about:blank popup has its opener's origin and can adopt its elements", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const created = waitFor(page, "did-create-window");
  // `append` moves the link into the popup's document, so the opener no longer has it and the
  // popup's text becomes "new".
  await page.executeJavaScript(`
    window.child = window.open("", "", "width=300,height=200");
    child.document.body.append(document.querySelector("a"));
    document.querySelector("a") === null
  `);
  const [window] = (await created) as [TestWindow];
  assert.equal(await window.webContents.mainFrame.executeJavaScript("document.body.textContent"), "new");
  assert.equal(window.webContents.mainFrame.url, "");
  assert.equal(window.webContents.mainFrame.origin, server.origin);
  pageControl(page).destroy();
});
