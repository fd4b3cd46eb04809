/*
 * Loads pages from a local server and checks what crosses between page scripts and main-process
 * listeners: values, errors, message order and the lifetime of events. A preload script exposes
 * `api`, page scripts drive it through `executeJavaScript`, and the outcome comes back as that
 * call's result. The server and the global `ipcMain` are shared by the tests, so handlers and
 * permanent listeners have to be removed before the next test registers its own.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { IpcMainEvent } from "electron";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer, waitFor, writeBridge } from "../fixture.ts";
import type { WebContents } from "../pages/webContents.ts";
import { ipcMain } from "./ipcMain.ts";

let server: TestServer;

before(async () => {
  // "/frames" embeds "/" from the same origin, which gives one test a child frame with a known
  // title.
  server = await serve({ "/": `<title>Page</title>`, "/frames": `<iframe src="/"></iframe>` });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

/**
 * `on` drops the event before calling the page's listener and returns a function that unsubscribes
 * the same wrapper. The last line reports "started" each time the script runs, so tests can count
 * documents that have a bridge.
 */
const BRIDGE = writeBridge(`
  const { contextBridge, ipcRenderer } = require("electron");
  contextBridge.exposeInMainWorld("api", {
    invoke: (...parameters) => ipcRenderer.invoke(...parameters),
    send: (...parameters) => ipcRenderer.send(...parameters),
    sendSync: (...parameters) => ipcRenderer.sendSync(...parameters),
    heard: [],
    on(channel, listener) {
      const wrapped = (_event, ...parameters) => listener(...parameters);
      ipcRenderer.on(channel, wrapped);
      return () => ipcRenderer.removeListener(channel, wrapped);
    },
  });
  ipcRenderer.send("started", location.href);
`);

/**
 * Resolves after the page has loaded, so `api` can be used at once. Tests that listen for
 * "started" open the page themselves, because that message is sent during the load.
 */
async function openBridged(): Promise<WebContents> {
  const page = openPage({ preload: BRIDGE });
  await page.loadURL(`${server.origin}/`);
  return page;
}

test("invoke passes arguments and results by structured clone", async () => {
  const page = await openBridged();
  let received: unknown[] = [];
  ipcMain.handle("echo", (_event, ...parameters: unknown[]) => {
    received = parameters;
    return parameters[0];
  });
  const back = await page.executeJavaScript(`
    const bytes = new Uint8Array(5_000_000).fill(7);
    const sent = { gone: undefined, bytes, floats: new Float32Array([1.5]), when: new Date(5), map: new Map([[1, { a: 2 }]]),
      big: 12n, none: NaN, list: [undefined, null], text: "\\u2028\\ud83d\\ude00" };
    api.invoke("echo", sent).then((got) => [Object.keys(got).length, got.bytes.length, got.bytes[4_999_999]]);
  `);
  // The nine keys include `gone`, whose value is undefined. Plain JSON would drop it and leave
  // eight.
  assert.deepEqual(back, [9, 5_000_000, 7]);
  // The large array is split off and checked by length, which spares `deepEqual` five million
  // elements.
  const { bytes, ...others } = received[0] as Record<string, Uint8Array>;
  assert.equal(bytes!.length, 5_000_000);
  assert.deepEqual(others, {
    gone: undefined,
    floats: new Float32Array([1.5]),
    when: new Date(5),
    map: new Map([[1, { a: 2 }]]),
    big: 12n,
    none: Number.NaN,
    list: [undefined, null],
    text: "\u2028😀",
  });
  // A DOM node cannot be cloned, so the promise rejects in the page and the rejection travels back
  // through `executeJavaScript`.
  await assert.rejects(page.executeJavaScript(`api.invoke("echo", document.body)`), /could not be cloned/);
  // `handle` throws on a second registration for the same channel, so a leftover handler would
  // break later use of the name.
  ipcMain.removeHandler("echo");
  page.close();
});

test("a failed invoke rejects in the page with only the error's text", async () => {
  const page = await openBridged();
  ipcMain.handle("fail", () => {
    // The extra `code` shows that only the error's text is sent: the page reads no code and the
    // test sees null.
    throw Object.assign(new TypeError("no such thing"), { code: "E1" });
  });
  // The handler succeeds but returns a function. Packing the result then fails inside `#answer`,
  // which reports it like an error thrown by the handler.
  ipcMain.handle("unsendable", () => () => 1);
  const call = (channel: string) =>
    page.executeJavaScript(`api.invoke("${channel}").catch((error) => [error.message, error.code])`);
  const prefix = (channel: string) => `Error invoking remote method '${channel}': `;
  assert.deepEqual(await call("fail"), [`${prefix("fail")}TypeError: no such thing`, null]);
  assert.deepEqual(await call("nobody"), [
    `${prefix("nobody")}Error: No handler registered for 'nobody'`,
    null,
  ]);
  assert.deepEqual(await call("unsendable"), [
    `${prefix("unsendable")}Error: An object could not be cloned.`,
    null,
  ]);
  ipcMain.removeHandler("fail");
  ipcMain.removeHandler("unsendable");
  page.close();
});

test("sendSync blocks the page until a listener sets the event's returnValue", async () => {
  const page = await openBridged();
  // The value is set from a timer, after the listener has returned, so the page has to stay
  // blocked beyond the synchronous emit.
  ipcMain.once("ask", (event, question: Map<string, number>) => {
    setTimeout(() => {
      event.returnValue = [question, "answer"];
    });
  });
  // The braces keep the declarations local, and the block's last expression becomes the script's
  // result.
  const answer = await page.executeJavaScript(`{
    const [question, answer] = api.sendSync("ask", new Map([["a", 1]]));
    [question.get("a"), answer];
  }`);
  assert.deepEqual(answer, [1, "answer"]);
  page.close();
});

test("keeps messages in order, and an invoke reply does not overtake earlier messages", async () => {
  const page = await openBridged();
  const received: number[] = [];
  ipcMain.on("count", (_event, number: number) => received.push(number));
  // All 50 messages are sent before the handler returns, so its reply has to arrive after them.
  ipcMain.handle("state", () => {
    for (let number = 0; number < 50; number += 1) page.send("news", number);
    return "state";
  });
  // The page unsubscribes as soon as the reply arrives. A "news" message that came later would be
  // missing from the list.
  const inPage = await page.executeJavaScript(`
    for (let number = 0; number < 200; number += 1) api.send("count", number);
    const all = [];
    const stop = api.on("news", (number) => all.push(number));
    api.invoke("state").then((state) => { stop(); return [...all, state]; });
  `);
  assert.deepEqual(inPage, [...Array(50).keys(), "state"]);
  // The 200 sends precede the invoke, so all of them have been received by the time its reply is
  // back.
  assert.deepEqual(received, [...Array(200).keys()]);
  ipcMain.removeAllListeners("count");
  ipcMain.removeHandler("state");
  page.close();
});

test("an IPC event has a sender and a senderFrame, which is null after the next navigation", async () => {
  // The listeners below must be attached before loading, or the first "started" would be missed.
  const page = openPage({ preload: BRIDGE });
  const messages: IpcMainEvent[] = [];
  const order: string[] = [];
  page.on("did-navigate", () => order.push("navigated"));
  ipcMain.on("started", (event) => {
    order.push("started");
    messages.push(event);
  });
  await page.loadURL(`${server.origin}/`);
  const [first] = messages;
  // The casts let engine objects be compared with values that carry Electron's own types.
  assert.equal(first!.sender as unknown, page);
  assert.equal(first!.senderFrame as unknown, page.mainFrame);
  assert.deepEqual([first!.processId, first!.frameId], [page.mainFrame.processId, page.mainFrame.routingId]);
  const { frameToken } = page.mainFrame;
  const oldFrame = page.mainFrame;

  // Reloading replaces the document but keeps the frame object, which is why the token changes
  // while `oldFrame` stays equal to `mainFrame`.
  page.reload();
  await waitFor(page, "did-finish-load");
  // For both loads, the navigation is announced before the new document's preload message is
  // raised.
  assert.deepEqual(order, ["navigated", "started", "navigated", "started"]);
  assert.notEqual(page.mainFrame.frameToken, frameToken);
  assert.equal(first!.senderFrame, null);
  assert.equal(oldFrame, page.mainFrame, "one object follows the frame");
  ipcMain.removeAllListeners("started");
  page.close();
  await waitFor(page, "destroyed");
  assert.throws(() => oldFrame.url, /disposed/);
});

test("webContents listeners get a message before ipcMain, and iframes have no bridge script", async () => {
  const page = openPage({ preload: BRIDGE });
  const order: string[] = [];
  page.on("ipc-message", (_event: unknown, channel: string) => order.push(`contents ${channel}`));
  page.ipc.on("started", () => order.push("page"));
  ipcMain.on("started", () => order.push("main"));
  await page.loadURL(`${server.origin}/frames`);
  // The iframe loads a page too, so a bridge script running there would have added a second group
  // of three entries.
  assert.deepEqual(order, ["contents started", "page", "main"]);

  const [child] = page.mainFrame.frames;
  assert.equal(child!.url, `${server.origin}/`);
  assert.equal(child!.parent, page.mainFrame);
  // "undefined" is the type of the absent `api`, and "Page" is the iframe's title.
  assert.equal(await child!.executeJavaScript("typeof api + document.title"), "undefinedPage");
  ipcMain.removeAllListeners("started");
  page.close();
});

test("'will-prevent-unload' does not overtake IPC messages sent before it", async () => {
  const page = await openBridged();
  const order: string[] = [];
  page.ipc.on("leaving", () => order.push("message"));
  page.on("will-prevent-unload", () => order.push("refusal"));
  // The second argument marks the script as a user gesture. Chromium lets a page hold up unloading
  // only after the user has interacted with it.
  await page.executeJavaScript(`addEventListener("beforeunload", (event) => event.preventDefault())`, true);
  // Repeated because a wrong order could depend on timing and pass in a single round.
  for (let round = 0; round < 20; round += 1) {
    await page.executeJavaScript(
      `history.replaceState(null, "", "#${round}"); api.send("leaving"); location.reload()`,
      true,
    );
    while (order.length < 2) await sleep(5);
    // `splice(0)` returns the entries and empties the array, so the next round's wait starts from
    // zero.
    assert.deepEqual(order.splice(0), ["message", "refusal"]);
  }
  page.close();
});
