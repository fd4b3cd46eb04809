/*
 * Drives pages in a real Chromium through `WebContents`, against documents from a local server
 * that `before` starts and `after` stops together with the browsers. Host-side actions such as
 * `input`, `refresh` and `runBeforeUnload` go through `pageControl`, and results come back as
 * emitted events or as values read with `executeJavaScript`. A wait for an event is mostly created
 * before the action that causes it, since an event emitted earlier would be missed. Several tests
 * change shared state, such as the heartbeat settings, the zoom of a host name or a prototype's
 * method, so tests are not fully independent of each other.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { connectApplication } from "../applicationHooks.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { Browser } from "../browser/browserProcess.ts";
import {
  createHost,
  openPage,
  recordEvents,
  serve,
  type TestServer,
  waitFor,
  writeBridge,
} from "../fixture.ts";
import { ipcMain } from "../ipc/ipcMain.ts";
import { History } from "../navigation/history.ts";
import { heartbeat } from "./heartbeat.ts";
import type { PageInput } from "./pageHost.ts";
import { pageControl, webContents } from "./webContents.ts";

let server: TestServer;

before(async () => {
  // The dragging page cancels `dragover` because HTML only allows a drop on an element that does.
  // Its boxes cover x 0 to 50 and 100 to 150. The watching page seeds `seen` with the state at
  // load, so later events can be told from the initial state.
  server = await serve({
    "/": `<title>Page</title><input id="text" autofocus>`,
    "/prevents-unload": `<script>onbeforeunload = (event) => event.preventDefault()</script>`,
    "/dragging": `<style>* { margin: 0 } p { position: absolute; width: 50px; height: 50px; background: red }</style>
      <p draggable="true">it</p><p style="left: 100px">there</p><script>
      const seen = new Set();
      const [it, there] = document.querySelectorAll("p");
      it.ondragstart = ({ dataTransfer }) => { seen.add("dragstart"); dataTransfer.setData("text/own", "it"); };
      it.ondragend = () => seen.add("dragend");
      there.ondragover = (event) => event.preventDefault();
      there.ondrop = ({ dataTransfer }) => seen.add("drop " + dataTransfer.getData("text/own"));
    </script>`,
    "/watching": `<script>
      window.seen = [[document.visibilityState, document.hasFocus()]];
      for (const name of ["visibilitychange", "focus", "blur"])
        window.addEventListener(name, () => {
          const now = [name, document.hidden, document.hasFocus()];
          // Chromium may fire a focus event twice.
          if (String(now) !== String(seen.at(-1))) seen.push(now);
        });
    </script>`,
  });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

test("a crashed page keeps its id, drops messages and recovers on reload", async () => {
  // The preload script reports each time it runs, which later proves that it ran again in the new
  // renderer.
  const preload = writeBridge(`require("electron").ipcRenderer.send("alive")`);
  const page = openPage({ preload });
  const { id } = page;
  await page.loadURL(`${server.origin}/`);
  const { processId } = page.mainFrame;
  const events = recordEvents(page, ["render-process-gone", "did-navigate", "destroyed"]);
  const gone = waitFor(page, "render-process-gone");
  page.forcefullyCrashRenderer();
  const [, details] = await gone;
  assert.equal((details as { reason: string }).reason, "crashed");
  assert.deepEqual([page.isCrashed(), page.isDestroyed(), page.getURL()], [true, false, `${server.origin}/`]);
  // The crash resets the frame tree, so even reading the URL of the main frame throws until a new
  // document exists, while `getURL` above still answers.
  assert.throws(() => page.mainFrame.url, /Render frame was disposed/);
  page.send("nobody hears this");

  // Listening starts only now, so that the message of the first document does not count.
  const alive = new Promise((resolve) => ipcMain.once("alive", resolve));
  process.env.CHANGED_MEANWHILE = "yes";
  page.reload();
  await alive;
  assert.deepEqual([page.isCrashed(), page.id], [false, id]);
  assert.notEqual(page.mainFrame.processId, processId);
  // No "destroyed" is recorded: a crash ends the renderer process but not the page.
  assert.deepEqual(events, ["render-process-gone", "did-navigate"]);
  page.close();
});

test("a hung page can be terminated even while it is being reloaded", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const gone = waitFor(page, "render-process-gone");
  // The loop never returns, so this promise can only reject when the process dies. The empty
  // handler keeps that from becoming an unhandled rejection.
  page.executeJavaScript("for (;;);").catch(() => {});
  // The reload leaves a navigation pending, during which Chromium refuses `Page.crash`. The page
  // has to cancel the load and ask again until the crash is accepted.
  page.reload();
  page.forcefullyCrashRenderer();
  await gone;
  await page.loadURL(`${server.origin}/`);
  page.close();
});

test("emits 'unresponsive' for a hung page and 'responsive' when it recovers", async (context) => {
  // `heartbeat` is one object shared by all pages, so its usual values are copied and put back
  // after the test.
  const usual = { ...heartbeat };
  context.after(() => Object.assign(heartbeat, usual));
  // Must precede `openPage`, because a page starts watching its heartbeat at the end of its
  // set-up.
  Object.assign(heartbeat, { interval: 50, timeout: 500 });
  const page = openPage();
  // A busy machine can make the page look hung, and recover, before its request.
  const unresponsive = waitFor(page, "unresponsive");
  const responsive = waitFor(page, "responsive");
  // The answer is held back until 'unresponsive' was emitted, so the page hangs exactly as long as
  // needed, whatever the speed of the machine.
  const slow = await serve({
    "/": "",
    "/answer": (_request, response) => void unresponsive.then(() => response.end()),
  });
  context.after(() => slow.close());
  await page.loadURL(slow.origin);
  // A synchronous request blocks the page's main thread until the server answers, which then lets
  // the page recover.
  void page.executeJavaScript(`{
    const request = new XMLHttpRequest();
    request.open("GET", "/answer", false);
    request.send();
  }`);
  await responsive;
  void page.executeJavaScript("for (;;);");
  // Needs a new wait, as the promise from the first hang has already settled.
  await waitFor(page, "unresponsive");
  // The loop is still running, so the page cannot answer for itself. The result must be true all
  // the same, or a hung page could not be closed.
  assert.equal(await pageControl(page).runBeforeUnload(), true);
});

test("beforeunload can keep a page open, and 'will-prevent-unload' can override it", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/prevents-unload`);
  assert.equal(await pageControl(page).runBeforeUnload(), false);
  assert.equal(page.isDestroyed(), false);

  const events = recordEvents(page, ["destroyed"]);
  const gone = waitFor(page, "destroyed");
  // This first listener does not prevent the event, so the first attempt is refused. The second
  // listener is added in a microtask, after that event, and therefore only sees the retry.
  page.once("will-prevent-unload", () => {
    // Mimics an application that confirms with the user and retries immediately.
    queueMicrotask(() => {
      // Preventing this event overrides the document's objection and lets the page close.
      page.once("will-prevent-unload", (event: Event) => event.preventDefault());
      page.close({ waitForBeforeUnload: true });
    });
  });
  // The first attempt still reports false, although the retry made during it goes on to destroy
  // the page.
  assert.equal(await pageControl(page).runBeforeUnload(), false);
  await gone;
  assert.deepEqual([page.isDestroyed(), events], [true, ["destroyed"]]);

  const other = openPage();
  await other.loadURL(`${server.origin}/prevents-unload`);
  const destroyed = waitFor(other, "destroyed");
  // Without `waitForBeforeUnload` the document is not asked, so its handler cannot keep the page
  // open.
  other.close();
  await destroyed;
});

test("a destroyed WebContents throws when it is used", async () => {
  const page = openPage();
  // Read now, because the getter throws once the page is destroyed.
  const { id } = page;
  assert.equal(webContents.fromId(id), page);
  // `destroy` marks the page as closed before Chromium has closed the target, so the next line
  // needs no wait.
  pageControl(page).destroy();
  assert.equal(page.isDestroyed(), true);
  for (const ask of [
    () => page.id,
    () => page.getURL(),
    () => page.send("x"),
    () => page.session,
    () => page.close(),
  ]) {
    assert.throws(ask, /Object has been destroyed/);
  }
  // Removing listeners must still work after the end, so that an application can clean up.
  page.removeAllListeners("destroyed");
  assert.equal(webContents.fromId(id), undefined);
});

test("a page's visibility and focus follow its host", async () => {
  const host = createHost();
  // Set before the load, because the first entry of `seen` records the focus that the document
  // starts with.
  host.focused = false;
  const page = openPage({}, host);
  await page.loadURL(`${server.origin}/watching`);
  host.shown = false;
  pageControl(page).refresh();
  // Waiting for a script's answer lets the hidden state reach the document before the host is
  // shown again. Otherwise the two changes could cancel out.
  await page.executeJavaScript("0");
  host.shown = true;
  host.focused = true;
  pageControl(page).refresh();
  // The first entry holds the visibility state, the others the event's name, `document.hidden` and
  // the focus. On return the page becomes visible before it gains focus, hence the third entry
  // without focus.
  assert.deepEqual(await page.executeJavaScript("seen"), [
    ["visible", false],
    ["visibilitychange", true, false],
    ["visibilitychange", false, false],
    ["focus", false, true],
  ]);
  host.shown = false;
  host.focused = false;
  pageControl(page).refresh();
  page.reload();
  await waitFor(page, "did-finish-load");
  // The reload creates a new `seen`, whose only entry shows that the new document started hidden
  // instead of changing to hidden later.
  assert.deepEqual(await page.executeJavaScript("seen"), [["hidden", false]]);
  // The host is still hidden, but a page without throttling has to report itself as visible.
  page.backgroundThrottling = false;
  assert.equal(await page.executeJavaScript("document.visibilityState"), "visible");
  page.close();
});

test("'before-input-event' can block a key, and clicks are trusted and scaled by the zoom", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  await page.executeJavaScript("document.querySelector('input').focus()");
  const input = (event: PageInput) => pageControl(page).input(event);
  page.on("before-input-event", (event: Event, { type, key }: { type: string; key: string }) => {
    if (type === "keyDown" && key === "b") event.preventDefault();
  });
  // Typing gives "a", then "b" is blocked, "c" is added and removed again by Backspace, and "D"
  // makes "aD". The text event below appends " ü".
  for (const key of ["a", "b", "c", "Backspace", "D"]) {
    await input({ type: "keyDown", key });
    await input({ type: "keyUp", key });
  }
  await input({ type: "text", text: " ü" });
  assert.equal(await page.executeJavaScript("document.querySelector('input').value"), "aD ü");

  await page.executeJavaScript(
    "addEventListener('click', (event) => { window.clicked = [event.isTrusted, event.x, event.y] })",
  );
  // Input positions are in the host's pixels, so at zoom 2 the point (100, 50) is (50, 25) to the
  // document, and the width of 600 becomes 300.
  page.zoomFactor = 2;
  await input({ type: "mouseDown", x: 100, y: 50 });
  await input({ type: "mouseUp", x: 100, y: 50 });
  assert.deepEqual(await page.executeJavaScript("[...clicked, innerWidth]"), [true, 50, 25, 300]);
  // Zoom is shared by host name, so leaving it at 2 would affect later tests on this server.
  page.zoomFactor = 1;
  page.close();
});

test("mouse events drive HTML drag and drop", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/dragging`);
  const input = (event: PageInput) => pageControl(page).input(event);
  await input({ type: "mouseMove", x: 20, y: 20 });
  await input({ type: "mouseDown", x: 20, y: 20 });
  // The press at x 20 is in the first box. The moves leave it and end with two positions, 120 and
  // 125, inside the second box, where the button is released.
  for (const x of [30, 60, 120, 125]) await input({ type: "mouseMove", x, y: 20 });
  await input({ type: "mouseUp", x: 125, y: 20 });
  // The drag can end after the mouse event was answered, so the script handles both cases. A
  // listener added here runs after the page's own `ondragend`, so "dragend" is already in `seen`
  // by then.
  assert.deepEqual(
    await page.executeJavaScript(`new Promise((resolve) => {
      const answer = () => resolve([...seen]);
      if (seen.has("dragend")) answer();
      else it.addEventListener("dragend", answer);
    })`),
    ["dragstart", "drop it", "dragend"],
  );
  page.close();
});

test("a page follows the OS theme and display scale, and the debugger can override the theme", async () => {
  // `getTheme` reads this variable at each call, so changing it acts like a change of the OS
  // theme.
  let dark = true;
  connectApplication({
    getTheme: () => ({
      shouldUseDarkColors: dark,
      shouldUseHighContrastColors: false,
      inForcedColorsMode: false,
      prefersReducedTransparency: true,
    }),
    getDisplay: () => ({ size: { width: 800, height: 600 }, scaleFactor: 2 }),
  });
  const page = openPage({
    preload: writeBridge(`const { contextBridge, webFrame } = require("electron");
    contextBridge.exposeInMainWorld("zoom", () => webFrame.getZoomFactor())`),
  });
  await page.loadURL(`${server.origin}/`);
  const see = () =>
    page.executeJavaScript(`[
    matchMedia("(prefers-color-scheme: dark)").matches,
    matchMedia("(prefers-reduced-transparency)").matches,
    devicePixelRatio,
    zoom(),
  ]`);
  // The pixel ratio is the display scale times the zoom: 2 × 1 here, and 2 × 1.5 = 3 below.
  assert.deepEqual(await see(), [true, true, 2, 1]);
  page.zoomFactor = 1.5;
  dark = false;
  pageControl(page).refresh();
  assert.deepEqual(await see(), [false, true, 3, 1.5]);
  page.debugger.attach();
  await page.debugger.sendCommand("Emulation.setEmulatedMedia", {
    features: [{ name: "prefers-color-scheme", value: "dark" }],
  });
  // The application still reports a light theme. Only the feature named in the command is
  // overridden, and reduced transparency keeps matching.
  assert.deepEqual(await see(), [true, true, 3, 1.5]);
  page.close();
});

test("zoom is shared by the pages on a host, and follows a page to another host only if isolated", async () => {
  const [first, second] = [openPage(), openPage()];
  // Pages are 600 pixels wide, so zoom 1, 2 and 3 give 60, 30 and 20. Dividing by ten before
  // rounding hides small deviations.
  const widths = () =>
    Promise.all([first, second].map((page) => page.executeJavaScript("Math.round(innerWidth / 10)")));
  await Promise.all([first, second].map((page) => page.loadURL(`${server.origin}/`)));
  first.setZoomFactor(2);
  assert.deepEqual([second.getZoomFactor(), await widths()], [2, [30, 30]]);
  // Both names reach the same server, but zoom is kept per host name, so the first page returns to
  // 1 here while the second stays at 2.
  await first.loadURL(`${server.origin.replace("127.0.0.1", "localhost")}/`);
  assert.deepEqual([first.getZoomFactor(), await widths()], [1, [60, 30]]);

  await first.loadURL(`${server.origin}/`);
  // The first page is back at the shared zoom of 2 and keeps it when isolated. Setting the second
  // page to 1 then no longer reaches it.
  first.setZoomMode("isolated");
  second.setZoomFactor(1);
  assert.deepEqual(await widths(), [30, 60]);
  first.setZoomFactor(3);
  await first.loadURL(`${server.origin.replace("127.0.0.1", "localhost")}/`);
  assert.deepEqual(await widths(), [20, 60]);
});

test("an isolated world shares the DOM but not the page's globals", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  await page.executeJavaScript("window.mark = 1");
  // Both calls use the same world id, so a global set by the first is still there for the second.
  const run = (code: string) => page.executeJavaScriptInIsolatedWorld(1013, [{ code }]);
  assert.deepEqual(await run("own = 2; [document.title, typeof mark]"), ["Page", "undefined"]);
  assert.equal(await run("own"), 2);
  assert.equal(await page.executeJavaScript("typeof own"), "undefined");
  page.close();
});

test("emits HTML full screen and media playback events", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const entered = waitFor(page, "enter-html-full-screen");
  // The second argument marks the script as a user gesture, which Chromium requires for full
  // screen.
  await page.executeJavaScript("document.documentElement.requestFullscreen()", true);
  await entered;
  const left = waitFor(page, "leave-html-full-screen");
  await page.executeJavaScript("document.exitFullscreen()");
  await left;

  const started = waitFor(page, "media-started-playing");
  const sound = `data:audio/wav;base64,${createSilence().toString("base64")}`;
  // Looping keeps the half-second sound from ending before the checks below.
  await page.executeJavaScript(`window.sound = new Audio("${sound}"); sound.loop = true; sound.play()`);
  await started;
  // A playing element counts as audible even though its samples are silence.
  assert.equal(page.isCurrentlyAudible(), true);
  const paused = waitFor(page, "media-paused");
  await page.executeJavaScript("sound.pause()");
  await paused;
  assert.equal(page.isCurrentlyAudible(), false);

  // Web Audio is audible, but is not a player.
  page.once("media-started-playing", () => assert.fail("'media-started-playing' was emitted"));
  const heard = waitFor(page, "audio-state-changed");
  // Keeping the node on `window` lets the later script disconnect it.
  await page.executeJavaScript(`
    window.tone = new OscillatorNode(new AudioContext());
    tone.connect(tone.context.destination);
    tone.start();
  `);
  await heard;
  assert.equal(page.isCurrentlyAudible(), true);
  const silenced = waitFor(page, "audio-state-changed");
  await page.executeJavaScript("tone.disconnect(tone.context.destination)");
  await silenced;
  assert.equal(page.isCurrentlyAudible(), false);
  page.close();
});

/** Half a second of 8-bit mono. */
function createSilence(): Buffer {
  const rate = 8000;
  // One byte per sample makes 4000 bytes. Samples of 8-bit WAV are unsigned, so silence is the
  // midpoint 128, not 0.
  const samples = Buffer.alloc(rate / 2, 128);
  const head = Buffer.alloc(44);
  head.write("RIFF", 0);
  // The RIFF size leaves out the first 8 bytes of the file: 36 + 4000 = 4036.
  head.writeUInt32LE(36 + samples.length, 4);
  head.write("WAVEfmt ", 8);
  head.writeUInt32LE(16, 16);
  // Format 1 is uncompressed PCM, followed by one channel.
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  // Bytes per second equal the sample rate, as a sample frame is one channel of one byte.
  head.writeUInt32LE(rate, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write("data", 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}

test("emits 'console-message' for console calls and uncaught errors", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  const lines: string[] = [];
  page.on("console-message", ({ level, message }: { level: string; message: string }) =>
    lines.push(`${level} ${message}`),
  );
  // Throwing from a timer makes the error uncaught instead of failing this call. The promise at
  // the end keeps the call pending for 50 ms, until the error has been reported.
  await page.executeJavaScript(`
    console.log("one", 2, null); console.warn("careful");
    setTimeout(() => { throw new TypeError("oops") });
    new Promise((resolve) => setTimeout(resolve, 50));
  `);
  assert.deepEqual(lines, ["info one 2 null", "warning careful", "error Uncaught TypeError: oops"]);
  page.close();
});

test("a crash does not overtake the navigation before it", async (context) => {
  // Without a replacement the mock still calls the real method, and only records the promise of
  // the page's target.
  const create = context.mock.method(Browser.prototype, "createTarget");
  const page = openPage();
  const events = recordEvents(page, ["did-navigate", "render-process-gone"]);
  const gone = waitFor(page, "render-process-gone");
  // Holds up the handling of the navigation until the target has crashed, so the crash is known
  // before 'did-navigate' could be emitted.
  context.mock.method(History.prototype, "read", async () => {
    page.forcefullyCrashRenderer();
    await (await create.mock.calls[0]!.result!).crashed;
  });
  page.loadURL(`${server.origin}/`).catch(() => {});
  await gone;
  assert.deepEqual(events, ["did-navigate", "render-process-gone"]);
  page.close();
});

test("a page loads although its renderer process crashed before the first load", async (context) => {
  const preload = writeBridge(`require("electron").ipcRenderer.send("alive")`);
  // Saved before the mock is installed, because the replacement calls the real method.
  const create = Browser.prototype.createTarget;
  const lost: string[] = [];
  context.mock.method(Browser.prototype, "createTarget", async function (this: Browser, id: string) {
    const target = await create.call(this, id);
    // The first two targets crash before the page sets them up. The page replaces each of them and
    // loads in the third.
    if (lost.length < 2) {
      lost.push(target.id);
      target.devtools.sendAndForget("Page.crash");
      // The renderer can answer the set-up's commands first, although they are sent later.
      await target.crashed;
    }
    return target;
  });
  const page = openPage({ preload });
  const events = recordEvents(page, ["render-process-gone", "did-navigate", "did-finish-load", "destroyed"]);
  const alive = new Promise((resolve) => ipcMain.once("alive", resolve));
  await page.loadURL(`${server.origin}/`);
  await alive;
  // No 'render-process-gone' is emitted, because a page counts as having no renderer until its
  // set-up has succeeded.
  assert.deepEqual([events, lost.length, page.isCrashed()], [["did-navigate", "did-finish-load"], 2, false]);
  page.close();
});
