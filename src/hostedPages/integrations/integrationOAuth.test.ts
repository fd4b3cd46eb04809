/*
 * Runs whole sign-in attempts against a test page and a real loopback server. An attempt is
 * prepared, started with the browser URL, given its handoff by an HTTP request or a deep link,
 * started again to move the browser on, and finished by a completion link. Most tests stop or
 * disturb that sequence at one point and check what the page received, what the browser was
 * answered and whether the attempt still accepts a start.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { get, type IncomingMessage, type RequestOptions } from "node:http";
import { Server } from "node:net";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { shell } from "electron";
import { TestPage } from "../../testing/testPages.ts";
import { isPageKept } from "../../workspaceContents/keptPages.ts";
import {
  cancelDesktopIntegrationOAuth,
  captureDesktopIntegrationOAuthRetirement,
  getDesktopIntegrationOAuthLoopbackPort,
  prepareDesktopIntegrationOAuth,
  routeDesktopIntegrationOAuthDeepLink as route,
  startDesktopIntegrationOAuth,
} from "./integrationOAuth.ts";

const CODE = "c".repeat(48);
const OTHER_CODE = "o".repeat(48);
/**
 * The same parameters serve as the query of a loopback request and as the fragment of a deep link.
 */
const HANDOFF = `code=${CODE}&handoff=${"h".repeat(48)}`;
const BROWSER_URL = `https://palvix.test/api/v1/oauth/callback-binding?app_auth=1&code=${CODE}`;
const BOOTSTRAP_LINK = `ai.palvix.desktop://integration-bootstrap#${HANDOFF}`;
const COMPLETE_LINK = "ai.palvix.desktop://integration-complete#provider=zoom&status=success";

/**
 * Sets up one attempt and returns the helpers that drive it. `messages` collects what the page is
 * sent, and `port` keeps its first value, so requests can still be aimed at the server after it
 * has closed. The attempt is cancelled after the test, so that none leaks into the next one.
 */
async function prepare(t: TestContext) {
  const messages: string[] = [];
  const page = Object.assign(new TestPage(t), {
    send: (_channel: string, message: string) => messages.push(message),
  });
  t.after(() => cancelDesktopIntegrationOAuth(page.contents));
  const challenge = await prepareDesktopIntegrationOAuth(page.contents);
  const port = getDesktopIntegrationOAuthLoopbackPort(page.contents);
  const start = (url = BROWSER_URL) => startDesktopIntegrationOAuth(page.contents, url);
  // `agent: false` gives each request a connection of its own, so none depends on a connection
  // that is being held.
  const send = (options: RequestOptions = {}) =>
    get({
      host: "127.0.0.1",
      port: Number(port),
      path: `/integration-bootstrap?${HANDOFF}`,
      agent: false,
      ...options,
    });
  const receive = async (request = send()) => (await once(request, "response"))[0] as IncomingMessage;
  return {
    page,
    messages,
    challenge,
    port,
    start,
    receive,
    readStatus: async (options?: RequestOptions) => (await receive(send(options))).statusCode,
    /** Starts the browser and returns its request, once that is being held. */
    async hold() {
      await start();
      const request = send();
      // Nothing is sent to the page until a handoff is delivered, so the first message shows that
      // the server has accepted the request.
      while (messages.length === 0) await nextTurn();
      return request;
    },
  };
}

type Attempt = Awaited<ReturnType<typeof prepare>>;

const mockBrowser = (t: TestContext) => t.mock.method(shell, "openExternal", async () => {}).mock;

test("holds the browser's request while the page redeems the handoff, then redirects it", async (t) => {
  const browser = mockBrowser(t);
  const { page, messages, challenge, start, hold, receive, readStatus } = await prepare(t);
  const request = await hold();
  // While a request is held the port is no longer offered, and a second request gets a 404
  // although its handoff is valid.
  assert.equal(getDesktopIntegrationOAuthLoopbackPort(page.contents), false);
  // The first message is the value whose SHA-256 digest, in base64url, was returned as the
  // challenge when the attempt was prepared.
  assert.equal(createHash("sha256").update(messages[0]!).digest("base64url"), challenge);
  assert.equal(await readStatus(), 404);
  assert.equal(route(COMPLETE_LINK), false);

  // A URL with another code is refused without ending the attempt: the next start, with the right
  // code, succeeds. That one uses up the held request, so a further start returns false.
  assert.equal(await start(BROWSER_URL.replace(CODE, OTHER_CODE)), false);
  assert.deepEqual([await start(), await start()], [true, false]);
  const { statusCode, headers } = await receive(request);
  assert.deepEqual([statusCode, headers.location, headers["cache-control"]], [302, BROWSER_URL, "no-store"]);
  // Still one call, because the second start redirected the waiting tab instead of opening
  // another.
  assert.equal(browser.callCount(), 1);
  // The link is accepted with a slash before `#`, but the page receives the canonical form without
  // it.
  assert.equal(route(COMPLETE_LINK.replace("#", "/#")), true);
  assert.deepEqual(messages.slice(1), [BOOTSTRAP_LINK, COMPLETE_LINK]);
});

test("answers every other request with 404", async (t) => {
  const { messages, start, readStatus } = await prepare(t);
  // Before the start even the correct handoff is refused, since no code has been claimed yet.
  assert.equal(await readStatus(), 404);
  await start();
  // All but the last fail while the request is parsed. The last is well formed, but its code
  // belongs to no started attempt, so delivery is refused.
  for (const options of [
    { method: "POST" },
    { headers: { host: "localhost" } },
    { headers: { host: "127.0.0.1.elsewhere.example" } },
    { path: `/other?${HANDOFF}` },
    { path: `//elsewhere.example/integration-bootstrap?${HANDOFF}` },
    { path: `/integration-bootstrap?${HANDOFF}&more=1` },
    { path: `/integration-bootstrap?${HANDOFF.replace(CODE, OTHER_CODE)}` },
  ]) {
    assert.equal(await readStatus(options), 404, JSON.stringify(options));
  }
  assert.deepEqual(messages, []);
});

/**
 * Ways to end an attempt while the browser waits; each key completes a test title. Preparing again
 * replaces the old attempt, and the new one is cancelled at once so that the shared checks
 * afterwards find no attempt left.
 */
const ENDINGS: Record<string, (attempt: Attempt, t: TestContext) => unknown> = {
  "the page navigates": ({ page }) => page.navigate(),
  "the page crashes": ({ page }) => page.emit("render-process-gone", {}, { reason: "crashed" }),
  "the page is closed": ({ page }) => page.emit("destroyed"),
  "the page prepares again": async ({ page }) => {
    await prepareDesktopIntegrationOAuth(page.contents);
    cancelDesktopIntegrationOAuth(page.contents);
  },
  "the page's popups are retired": ({ page }) => captureDesktopIntegrationOAuthRetirement(page.contents)(),
  "30 seconds pass": (_attempt, t) => t.mock.timers.tick(30_000),
};

for (const [ending, end] of Object.entries(ENDINGS)) {
  test(`shows the waiting browser a failure and stops listening when ${ending}`, async (t) => {
    // Has to come before the request is held, because the server sets its 30-second timer then.
    // `setImmediate` stays real, as `hold` polls with it.
    t.mock.timers.enable({ apis: ["setTimeout"] });
    const attempt = await prepare(t);
    // Listens for the response before the attempt ends, so that it cannot be missed.
    const answered = attempt.receive(await attempt.hold());
    assert.ok(isPageKept(attempt.page.contents));
    await end(attempt, t);
    const response = await answered;
    assert.equal(response.statusCode, 502);
    // Matching up to `</html>` proves that the whole page arrived before the server dropped the
    // connection.
    assert.match(await text(response), /could not continue.*<\/html>/s);
    assert.equal(await attempt.start(), false);
    assert.ok(!isPageKept(attempt.page.contents));
    await assert.rejects(attempt.readStatus(), { code: "ECONNREFUSED" });
  });
}

test("opens the browser again if its first tab was closed", async (t) => {
  const browser = mockBrowser(t);
  const { start, hold, readStatus } = await prepare(t);
  // Destroying the request makes it emit an error, which would fail the test without a listener.
  (await hold()).on("error", () => {}).destroy();
  // A round trip, during which the server notices the closed connection.
  await readStatus();
  // The held response can no longer be redirected, so the second start falls back to opening the
  // browser: two calls in all.
  assert.deepEqual([await start(), browser.callCount()], [true, 2]);
});

test("continues by link if no port can be bound", async (t) => {
  t.mock.method(console, "warn", () => {});
  // Fails the way a real bind does, with an `error` event after `listen` has returned.
  t.mock.method(Server.prototype, "listen", function (this: Server) {
    process.nextTick(() => this.emit("error", new Error("EACCES")));
    return this;
  });
  const { port, start, messages } = await prepare(t);
  // The port is false, yet the start succeeds and the link delivers the handoff. The same link is
  // refused the second time.
  assert.deepEqual(
    [port, await start(), route(BOOTSTRAP_LINK), route(BOOTSTRAP_LINK)],
    [false, true, true, false],
  );
  assert.equal(messages[1], BOOTSTRAP_LINK);
});

test("a code that two pages claim reaches neither", async (t) => {
  const attempts = [await prepare(t), await prepare(t)];
  for (const { start } of attempts) await start();
  assert.equal(route(BOOTSTRAP_LINK), false);
  assert.deepEqual(
    attempts.flatMap(({ messages }) => messages),
    [],
  );
});

// Only `Date` is mocked. The first start comes 1 ms before the 900,000 ms run out and begins a new
// period, so the link is still accepted 899,999 ms later. Delivery begins another, which a full
// 900,000 ms uses up. The retirement was captured before the start and therefore leaves the
// started attempt alone.
test("each stage has 15 minutes, and outlives a retirement that began before it", async (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const { page, start } = await prepare(t);
  const retire = captureDesktopIntegrationOAuthRetirement(page.contents);
  t.mock.timers.tick(899_999);
  await start();
  retire();
  t.mock.timers.tick(899_999);
  assert.equal(route(BOOTSTRAP_LINK), true);
  t.mock.timers.tick(900_000);
  assert.equal(await start(), false);
});

test("the attempt ends if the browser cannot be opened", async (t) => {
  t.mock.method(console, "warn", () => {});
  mockBrowser(t).mockImplementation(() => assert.fail("No browser"));
  const { start } = await prepare(t);
  // The start resolves to false instead of rejecting, and the link then finds no attempt to
  // deliver to.
  assert.deepEqual([await start(), route(BOOTSTRAP_LINK)], [false, false]);
});
