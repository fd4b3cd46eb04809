/*
 * Exercises sessions, cookies, `webRequest` hooks and `net` against one local server that the
 * tests share. Tests that store cookies or install hooks use a partition of their own, so they
 * don't affect each other. The online flag is shared by the whole process, so the test that
 * changes it must set it back.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { after, before, test } from "node:test";
import { pathToFileURL } from "node:url";
import { brotliCompressSync } from "node:zlib";
import type { Cookie } from "electron";
import { runSettings } from "../../settings.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, redirectTo, serve, type TestServer } from "../fixture.ts";
import { Session, session } from "../session/session.ts";
import { net } from "./net.ts";
import { setOnline } from "./netState.ts";

let server: TestServer;

before(async () => {
  server = await serve({
    "/": "<title>Page</title>",
    "/echo": (request, response) => {
      // Returns the request's headers as the body, so a test can read what was really sent.
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify(request.headers));
    },
    "/sign-in": (_request, response) => {
      // One cookie lasts for the session and is hidden from scripts; the other has a lifetime and
      // is visible to them.
      response.setHeader("set-cookie", ["session=secret; HttpOnly; Path=/", "theme=dark; Max-Age=60"]);
      response.setHeader("x-kind", "sign-in").end("in");
    },
    "/packed": (_request, response) => {
      response.setHeader("content-encoding", "br").end(brotliCompressSync("unpacked"));
    },
    "/elsewhere": redirectTo("/echo"),
    "/cut": (_request, response) => {
      // Waits for the first part to be written before cutting the connection, so the failure falls
      // in the body and not before the headers.
      response.write("half", () => response.destroy());
    },
  });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

/**
 * Sorts the pairs so that assertions don't depend on the order in which the store returns them.
 */
function nameValues(cookies: readonly Cookie[]): string[] {
  return cookies.map(({ name, value }) => `${name}=${value}`).toSorted();
}

test("session.fetch sends and stores cookies, decompresses bodies and reads file URLs", async () => {
  const own = session.fromPartition("fetching");
  const answer = await own.fetch(`${server.origin}/sign-in`);
  // The server sets two cookies but one Set-Cookie item is expected here. The request after it
  // shows that both were stored.
  assert.deepEqual([await answer.text(), answer.url, answer.headers.getSetCookie().length], ["in", "", 1]);
  // Goes through the redirect to `/echo`, so the cookies must also be present on the second
  // request.
  const headers = async (init?: RequestInit) => (await own.fetch(`${server.origin}/elsewhere`, init)).json();
  assert.equal(((await headers()) as Record<string, string>).cookie, "session=secret; theme=dark");
  assert.equal(((await headers({ credentials: "omit" })) as Record<string, string>).cookie, undefined);
  assert.deepEqual(await session.fromPartition("other").cookies.get({}), []);

  const packed = await own.fetch(`${server.origin}/packed`);
  // The body arrives decompressed, while the header still names the encoding the server used.
  assert.deepEqual([await packed.text(), packed.headers.get("content-encoding")], ["unpacked", "br"]);
  const file = join(runSettings().appData, "note.json");
  writeFileSync(file, "{}");
  const local = await net.fetch(pathToFileURL(file).href);
  assert.deepEqual([await local.text(), local.headers.get("content-type")], ["{}", "application/json"]);
});

test("a redirect, also one made by a hook, drops Authorization when it leaves the origin", async () => {
  const own = session.fromPartition("redirected");
  // The same server under another host name counts as a different origin.
  const otherOrigin = server.origin.replace("127.0.0.1", "localhost");
  const sent: string[] = [];
  own.webRequest.onBeforeRequest(({ url }: Electron.OnBeforeRequestListenerDetails, callback) =>
    callback(url.endsWith("/away") ? { redirectURL: `${otherOrigin}/echo` } : {}),
  );
  own.webRequest.onBeforeSendHeaders((details: Electron.OnBeforeSendHeadersListenerDetails, callback) => {
    sent.push(`${details.url} ${details.requestHeaders.authorization}`);
    callback({});
  });
  for (const path of ["/elsewhere", "/away"]) {
    await (await own.fetch(server.origin + path, { headers: { Authorization: "secret" } })).text();
  }
  // Two fetches give three sends. `/elsewhere` is sent and then followed to `/echo` on the same
  // origin, which keeps the header. `/away` is redirected by the first hook before any headers are
  // sent, so only its target shows up, without the header.
  assert.deepEqual(sent, [
    `${server.origin}/elsewhere secret`,
    `${server.origin}/echo secret`,
    `${otherOrigin}/echo undefined`,
  ]);
});

test("hands cookies to the session's first page, and saves only the lasting ones", async () => {
  const own = session.fromPartition("persist:Jar");
  const url = server.origin;
  // `expirationDate` is in seconds, so the milliseconds are divided by 1000; adding 60 makes the
  // cookie last a minute.
  await own.cookies.set({ url, name: "lasting", value: "1", expirationDate: Date.now() / 1000 + 60 });
  await own.cookies.set({ url, name: "passing", value: "2" });
  // Setting cookies must not start a browser context, so both have to be handed over when the page
  // opens.
  assert.equal(own.startedContext, undefined);
  const page = openPage({ session: own as never });
  await page.loadURL(`${url}/`);
  await page.executeJavaScript("document.cookie = 'written=3; Max-Age=60'");
  const visible = String(await page.executeJavaScript("document.cookie")).split("; ");
  assert.deepEqual(visible.toSorted(), ["lasting=1", "passing=2", "written=3"]);
  await own.cookies.flushStore();
  // A second `Session` can only know what was saved. "passing" has no expiry and is gone, and the
  // different letter case must still lead to the same store.
  assert.deepEqual(nameValues(await new Session("persist:jar").cookies.get({})), ["lasting=1", "written=3"]);
  page.close();
});

test("net.request sends the written body, and emits 'response' or 'error'", async () => {
  const url = new URL(server.origin);
  const request = net.request({
    method: "POST",
    protocol: "http:",
    hostname: url.hostname,
    port: Number(url.port),
    path: "/echo",
  });
  request.setHeader("X-Kind", "report");
  // The listener is attached before `end()` sends the request, so the response can't be missed.
  const answer = new Promise<Readable & { statusCode: number }>((resolve) =>
    request.once("response", resolve),
  );
  request.write("one");
  request.end("two");
  const response = await answer;
  const headers = JSON.parse((await response.toArray()).join(""));
  // "one" and "two" are buffered and sent as one body of 3 + 3 = 6 bytes, hence the content
  // length.
  assert.deepEqual([response.statusCode, headers["x-kind"], headers["content-length"]], [200, "report", "6"]);
  // `once` returns the request, so the chained `end()` sends it with the listener already in
  // place.
  const failed = new Promise((resolve) => net.request("http://127.0.0.1:1/").once("error", resolve).end());
  assert.match(String(await failed), /net::ERR_CONNECTION_REFUSED/);
});

test("network failures use Chromium's net:: error names", async () => {
  // Reads the body as well, because a connection cut after the headers lets `fetch` itself
  // succeed.
  const fails = (path: string, message: RegExp, init?: RequestInit) =>
    assert.rejects(
      net.fetch(path, init).then((answer) => answer.text()),
      message,
    );
  await fails("http://127.0.0.1:1/", /^Error: net::ERR_CONNECTION_REFUSED$/);
  // The `.invalid` top-level domain is reserved and never resolves.
  await fails("http://name.invalid/", /^Error: net::ERR_NAME_NOT_RESOLVED$/);
  await fails(`${server.origin}/cut`, /net::ERR_CONNECTION_RESET/);
  await fails(`${server.origin}/elsewhere`, /redirect/, { redirect: "error" });
  await fails(`${server.origin}/`, /AbortError/, { signal: AbortSignal.abort() });
  // Loaded while still online, so the checks below show that an open page notices the change.
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  setOnline(false);
  await fails(`${server.origin}/`, /^Error: net::ERR_INTERNET_DISCONNECTED$/);
  assert.deepEqual([net.isOnline(), await page.executeJavaScript("navigator.onLine")], [false, false]);
  await assert.rejects(page.loadURL(`${server.origin}/echo`), {
    code: "ERR_INTERNET_DISCONNECTED",
    errno: -106,
  });
  // Without this, the tests that follow would run offline. The load after it checks that the page
  // recovers.
  setOnline(true);
  await page.loadURL(`${server.origin}/`);
  page.close();
});

test("webRequest hooks see a page's requests and can remove a Set-Cookie before it is stored", async () => {
  const own = session.fromPartition("hooked");
  const seen: [string, string, unknown][] = [];
  const page = openPage({ session: own as never });
  // Loads before the hooks are installed, so the document's own request doesn't appear in `seen`.
  await page.loadURL(`${server.origin}/`);
  own.webRequest.onBeforeRequest(
    { urls: ["http://*/*"] },
    (details: Electron.OnBeforeRequestListenerDetails, callback) => {
      seen.push([new URL(details.url).pathname, details.resourceType, details.webContentsId]);
      callback({ cancel: details.url.endsWith("/blocked") });
    },
  );
  own.webRequest.onBeforeSendHeaders((details: Electron.OnBeforeSendHeadersListenerDetails, callback) =>
    callback({ requestHeaders: { ...details.requestHeaders, "x-added": "yes" } }),
  );
  const get = (path: string, read: string) =>
    page.executeJavaScript(
      `fetch("${path}").then((answer) => answer.${read}).catch((error) => error.message)`,
    );
  assert.equal(await get("/blocked", "text()"), "Failed to fetch");
  assert.equal(((await get("/echo", "json()")) as Record<string, string>)["x-added"], "yes");

  own.webRequest.onHeadersReceived(
    { urls: ["*://*/sign-in"] },
    (details: Electron.OnHeadersReceivedListenerDetails, callback) => {
      // The key is lower-case because that is how `/sign-in` spells the header.
      const { "set-cookie": _removed, ...responseHeaders } = details.responseHeaders!;
      callback({ responseHeaders });
    },
  );
  assert.equal(await get("/sign-in", "headers.get('x-kind')"), "sign-in");
  assert.deepEqual(await own.cookies.get({}), []);

  // Replaces the hook that removed Set-Cookie; otherwise the cookies expected below would not be
  // stored.
  own.webRequest.onHeadersReceived((_details: unknown, callback) => callback({}));
  // Omitting credentials must work both ways: cookies from the response are not stored, and stored
  // ones are not sent.
  const anonymously = (path: string) =>
    page.executeJavaScript(`fetch("${path}", { credentials: "omit" }).then((answer) => answer.text())`);
  await anonymously("/sign-in");
  assert.deepEqual(await own.cookies.get({}), []);
  await get("/sign-in", "text()");
  assert.deepEqual(nameValues(await own.cookies.get({})), ["session=secret", "theme=dark"]);
  assert.match(JSON.stringify(await get("/echo", "json()")), /session=secret/);
  assert.doesNotMatch(String(await anonymously("/echo")), /session=secret/);

  await own.fetch(`${server.origin}/echo`);
  assert.deepEqual(seen.slice(0, 2), [
    ["/blocked", "xhr", page.id],
    ["/echo", "xhr", page.id],
  ]);
  // This request came from the session and not from a page, so it has no `webContentsId`.
  assert.deepEqual(seen.at(-1), ["/echo", "xhr", undefined]);
  page.close();
});

test("distinguishes host-only from domain cookies, and emits 'changed' for every change", async () => {
  const { cookies } = session.fromPartition("cookies") as Session;
  const changes: string[] = [];
  cookies.on("changed", (_event: unknown, cookie: Cookie, cause: string, removed: boolean) =>
    changes.push(`${cookie.name}=${cookie.value} ${cause} ${removed}`),
  );
  const url = "https://team.palvix.test/rooms";
  // Without a `domain` the cookie belongs to this exact host. The next one names a domain and so
  // reaches its subdomains too.
  await cookies.set({ url, name: "own", value: "1" });
  await cookies.set({
    url,
    name: "shared",
    value: "1",
    domain: "palvix.test",
    expirationDate: 4_000_000_000,
  });
  // The domain comes back with a leading dot. The expiry is read from the store itself, so this
  // comparison doesn't pin its value.
  assert.deepEqual(await cookies.get({ url, name: "shared" }), [
    {
      name: "shared",
      value: "1",
      domain: ".palvix.test",
      hostOnly: false,
      path: "/",
      secure: false,
      httpOnly: false,
      session: false,
      expirationDate: (await cookies.get({ name: "shared" }))[0]!.expirationDate,
      sameSite: "lax",
    },
  ]);
  assert.deepEqual(nameValues(await cookies.get({ url: "https://other.palvix.test/" })), ["shared=1"]);
  // A host-only cookie doesn't reach hosts below its own either, so "own" is absent here.
  assert.deepEqual(nameValues(await cookies.get({ url: "https://deep.team.palvix.test/" })), ["shared=1"]);
  await cookies.set({ url, name: "own", value: "2" });
  await cookies.remove(url, "own");
  await cookies.remove(url, "shared");
  assert.deepEqual(await cookies.get({}), []);
  // Five calls give six events, because overwriting "own" reports the old value as removed and
  // then the new one as inserted.
  assert.deepEqual(changes, [
    "own=1 inserted false",
    "shared=1 inserted false",
    "own=1 overwrite true",
    "own=2 inserted false",
    "own=2 explicit true",
    "shared=1 explicit true",
  ]);
  cookies.removeAllListeners("changed");
  await assert.rejects(cookies.set({ url: "nowhere" }));
});

test("clearStorageData clears only the given storage types, including in open pages", async () => {
  const own = session.fromPartition("cleared");
  const page = openPage({ session: own as never });
  await page.loadURL(`${server.origin}/`);
  const read = "[localStorage.getItem('kept'), document.cookie]";
  await page.executeJavaScript("localStorage.setItem('kept', 'yes'); document.cookie = 'a=1'");
  // Only cookies are named, so the `localStorage` entry must survive until the call without
  // options below.
  await own.clearStorageData({ storages: ["cookies"] });
  assert.deepEqual(await page.executeJavaScript(read), ["yes", ""]);
  await own.clearStorageData();
  assert.deepEqual(await page.executeJavaScript(read), [null, ""]);
  // Passes as long as the call doesn't reject; nothing is checked about the cache's contents.
  await own.clearCache();
  page.close();
});
