/*
 * Checks in real pages what a bridge script can do: when it runs, what crosses between its world
 * and the page's, and what happens when it changes or fails. Most tests go through `openBridged`,
 * which writes the script, opens a page with it and waits for the load. They then read results
 * from the page's side with `executeJavaScript`, so a value has to be exposed or set in the main
 * world to be compared.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { after, before, test } from "node:test";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer, waitFor, writeBridge } from "../fixture.ts";
import type { WebContents } from "../pages/webContents.ts";

let server: TestServer;

before(async () => {
  // The page's first script records what it finds, which shows later whether `api` was there in
  // time.
  server = await serve({
    "/": `<script>window.first = [typeof api, typeof require, typeof process]</script>`,
    "/strict": (_request, response) => {
      // This policy admits scripts from the server only and no inline ones.
      response.setHeader("content-security-policy", "default-src 'none'; script-src 'self'");
      response.setHeader("content-type", "text/html").end("<title>Strict</title>");
    },
  });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

/**
 * The electron names are declared ahead of `code`, so each test can use them directly. Closing the
 * page is left to the caller.
 */
async function openBridged(
  code: string,
  path = "/",
  additionalArguments: string[] = [],
): Promise<WebContents> {
  const preload = writeBridge(
    `const { contextBridge, ipcRenderer, webFrame } = require("electron");\n${code}`,
  );
  const page = openPage({ preload, additionalArguments });
  await page.loadURL(server.origin + path);
  return page;
}

test("runs the bridge script in an isolated world before the page's first script", async () => {
  const page = await openBridged(
    `
    window.secret = 1;
    contextBridge.exposeInMainWorld("api", { see: () => [typeof window.first, process.argv.at(-1), process.isMainFrame] });
  `,
    "/",
    ["--kind=test"],
  );
  // `first` begins with "object", so `api` existed before the page's own script. The isolation
  // holds both ways: the page sees no `secret`, and the bridge script sees no `first`.
  assert.deepEqual(await page.executeJavaScript("[first, typeof secret, api.see()]"), [
    ["object", "undefined", "undefined"],
    "undefined",
    ["undefined", "--kind=test", true],
  ]);
  page.close();
});

test("exposed calls are synchronous, and pass functions, promises and errors between worlds", async () => {
  const page = await openBridged(`
    contextBridge.exposeInMainWorld("api", {
      add: (a, b) => a + b,
      bytes: (given) => new Uint8Array([...given, 3]),
      later: async (value) => value * 2,
      refuse: async () => { throw new Error("later no") },
      fail() { throw new Error("no") },
      listen(listener) { const given = listener("now"); return () => "stopped " + given; },
      nested: { deep: [() => 7] },
    });
  `);
  // The `instanceof` checks run in the page, so bytes and errors must arrive as objects of the
  // page's own world. For `listen`, the page's function turns "now" into "now!", and the function
  // that comes back returns "stopped now!".
  const result = await page.executeJavaScript(`(async () => [
    api.add(1, 2),
    api.bytes(new Uint8Array([1, 2])) instanceof Uint8Array,
    await api.later(4),
    await api.refuse().catch((error) => error instanceof Error && error.message),
    (() => { try { api.fail() } catch (error) { return error.message } })(),
    api.listen((text) => text + "!")(),
    api.nested.deep[0](),
  ])()`);
  assert.deepEqual(result, [3, true, 8, "later no", "no", "stopped now!", 7]);
  page.close();
});

test("an exposed API is read-only, and its key cannot be exposed twice", async () => {
  // The error message is exposed under a second key, because the page cannot see the bridge
  // script's variables.
  const page = await openBridged(`
    contextBridge.exposeInMainWorld("api", { token: () => 1, inner: { a: 1 } });
    let refusal;
    try { contextBridge.exposeInMainWorld("api", {}) } catch (error) { refusal = error.message }
    contextBridge.exposeInMainWorld("refusal", refusal);
  `);
  // In sloppy code these writes and the `delete` fail silently, so the test reads the values
  // afterwards instead of expecting errors.
  const result = await page.executeJavaScript(`
    window.api = null; delete window.api; api.token = null; api.inner.a = 2;
    [api.token(), api.inner.a, Object.getOwnPropertyDescriptor(window, "api").configurable, refusal]
  `);
  assert.deepEqual(result, [
    1,
    1,
    false,
    "Cannot bind an API on top of an existing property on the window object",
  ]);
  page.close();
});

test("executeInMainWorld runs synchronously, even under a strict CSP", async () => {
  // The result is handed straight to `exposeInMainWorld`, which works only if the function has
  // already returned. It reports no `require`, as it runs in the page's world, and 4 as the length
  // of "four".
  const page = await openBridged(
    `contextBridge.exposeInMainWorld("got", contextBridge.executeInMainWorld({
      func: (text) => { window.mark = text; return [typeof require, text.length] }, args: ["four"] }));`,
    "/strict",
  );
  assert.deepEqual(await page.executeJavaScript("[mark, got]"), ["four", ["undefined", 4]]);
  page.close();
});

test("a reload picks up changes to the bridge script and process.env", async () => {
  const preload = writeBridge(
    `require("electron").contextBridge.exposeInMainWorld("api", [1, process.env.TESTED])`,
  );
  const page = openPage({ preload });
  page.on("preload-error", (_event: unknown, _path: string, error: unknown) => assert.fail(String(error)));
  // Set after the page was opened, so the value must be taken up by the load.
  process.env.TESTED = "before";
  await page.loadURL(`${server.origin}/`);
  assert.deepEqual(await page.executeJavaScript("api"), [1, "before"]);
  writeFileSync(
    preload,
    `require("electron").contextBridge.exposeInMainWorld("api", [2, process.env.TESTED])`,
  );
  delete process.env.TESTED;
  page.reload();
  await waitFor(page, "did-finish-load");
  // The deleted variable is undefined in the bridge script and arrives as null in the returned
  // array.
  assert.deepEqual(await page.executeJavaScript("api"), [2, null]);
  page.close();
});

test("emits 'preload-error' for a throwing or missing bridge script, and still loads the page", async () => {
  const preload = writeBridge(`throw new RangeError("broken")`);
  const page = openPage({ preload });
  // The event comes during the load, so waiting has to start before it.
  const failure = waitFor(page, "preload-error");
  await page.loadURL(`${server.origin}/`);
  const [, path, error] = await failure;
  assert.equal(path, preload);
  assert.match(String(error), /RangeError: broken/);

  const missing = openPage({ preload: "/nowhere/bridge.js" });
  // Both promises must resolve, so the load succeeds although the script is missing; only the
  // event's arguments are kept.
  const [, missingPath] = await Promise.all([
    waitFor(missing, "preload-error"),
    missing.loadURL(`${server.origin}/`),
  ]).then(([first]) => first);
  assert.equal(missingPath, "/nowhere/bridge.js");
  page.close();
  missing.close();
});
