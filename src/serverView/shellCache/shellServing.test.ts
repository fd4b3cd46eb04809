/*
 * Runs the switch between network and store against a fake cache, fake sessions and a fake page.
 * startServing stores a build and then lets the version file refuse connections, so that a
 * reported failure leads to disk mode. A workspace's fake fetch names the cookie mode in its
 * answer, which tells a passed-on request from a stored response. The last two tests leave the
 * store out and send page events to watchLoadsForFallback, counting reloads and successful loads.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { net, type Session, type WebContents } from "electron";
import { ProtocolHandlers } from "../../../runtime/engine/network/protocolHandlers.ts";
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { flush } from "../../testing/testFetch.ts";
import {
  answerDocument,
  assetKey,
  createTestShellCache,
  GROUP,
  ORIGIN,
} from "../../testing/testShellCache.ts";
import { trackPageState } from "../../workspaceContents/pageState.ts";
import { watchLoadsForFallback } from "./shellFallback.ts";
import { ShellStoreServing } from "./shellServing.ts";

const PAGE = new URL(`${ORIGIN}/chats/7`);
/**
 * The accept header of a page load. The same URL without it is passed on, as the disk mode test
 * shows.
 */
const HTML = { accept: "text/html,*/*" };

/**
 * Stands for a server that cannot be reached. The return type never lets it take the place of a
 * function that returns a Response.
 */
function refuse(): never {
  throw new Error("net::ERR_CONNECTION_REFUSED");
}

/**
 * The order matters: the build is warmed while the origin still answers, and only then does the
 * version file start to refuse. With isWarm false the origin is just as unreachable, but the store
 * has nothing to offer.
 */
async function startServing(t: TestContext, { isWarm = true } = {}) {
  const cache = createTestShellCache(t);
  cache.publish("one");
  // The cookie and the etag are here to be dropped: the disk mode test expects only the security
  // policy to survive from these headers.
  const headers = { "content-security-policy": "default-src 'self'", "set-cookie": "a=b", etag: "1" };
  cache.answers.set("/chats/__static", () => answerDocument("one", headers));
  if (isWarm) await cache.warm();
  cache.takePaths();
  cache.answers.set("/version.json", refuse);
  const reasons: string[] = [];
  const hooks = { onModeChange: (_group: string, _mode: string, reason: string) => reasons.push(reason) };
  const serving = new ShellStoreServing(cache.store, hooks, cache.target.session);

  function addWorkspace(origin = ORIGIN) {
    const protocol = new ProtocolHandlers();
    // A passed-on request has to bypass custom handlers, or it would come straight back to the
    // https handler that is passing it on. "loop" reveals that mistake.
    const fetch = async (_url: string, init: RequestInit & { bypassCustomProtocolHandlers?: boolean }) =>
      new Response(init.bypassCustomProtocolHandlers ? `network, ${init.credentials} cookies` : "loop");
    const session = { protocol, fetch } as unknown as Session;
    serving.register(session, origin);
    return {
      redirect: (to: string) => serving.registerRedirect(session, origin, to),
      isHandled: () => protocol.isProtocolHandled("https"),
      // Needs an installed handler, so a test must reach disk mode before it loads anything. The
      // initiator is assigned afterwards because the Request constructor has no option for it.
      load: async (url: string, init?: RequestInit, initiatorOrigin?: string) =>
        protocol.handlerFor(ORIGIN)!(Object.assign(new Request(url, init), { initiatorOrigin })),
    };
  }

  // The failure sleeps between its two probes, so it is run through the cache's finish helper
  // instead of being awaited alone.
  const fail = () => cache.finish(serving.handleConnectionFailure(PAGE));
  return { ...cache, serving, reasons, addWorkspace, fail };
}

test("a group falls back only if two probes find no service and a build is stored", async (t) => {
  // A captive portal counts as no service because its 200 is not a version file. A 503 shows that
  // the service was reached, and so does a version file that names a build other than the stored
  // one.
  const cases: Record<string, [probe: () => Response, isWarm: boolean, fallsBack: boolean]> = {
    refused: [refuse, true, true],
    "a captive portal": [() => new Response("<html>"), true, true],
    "a server error": [() => new Response(null, { status: 503 }), true, false],
    reachable: [() => Response.json({ buildId: "two" }), true, false],
    "nothing stored": [refuse, false, false],
  };
  for (const [name, [probe, isWarm, fallsBack]] of Object.entries(cases)) {
    await t.test(name, async (t) => {
      const { answers, addWorkspace, fail } = await startServing(t, { isWarm });
      const workspace = addWorkspace();
      answers.set("/version.json", probe);
      assert.deepEqual([await fail(), workspace.isHandled()], [fallsBack, fallsBack]);
    });
  }
});

test("a workspace whose pages are redirected to another group's host falls back with that group", async (t) => {
  const { addWorkspace, fail } = await startServing(t);
  const origin = `https://larkspur.${PRODUCTION_ROOT}`;
  const workspace = addWorkspace(origin);
  // The session now has an origin in two groups, so it gets a handler when either of them goes to
  // disk.
  workspace.redirect(ORIGIN);
  assert.deepEqual([await fail(), workspace.isHandled()], [true, true]);

  const readStatus = async () => (await workspace.load(`${origin}/chats/7`, { headers: HTML })).status;
  assert.equal(await readStatus(), 302);
  // With the same host on both sides, the redirect entry is set and deleted again, so the old host
  // no longer answers with a 302.
  workspace.redirect(origin);
  assert.equal(await readStatus(), 200, "the workspace has moved back");
});

test("in disk mode, stored assets and documents are answered and the rest is passed on", async (t) => {
  const { addWorkspace, fail } = await startServing(t);
  await fail();
  // The group is already on disk, so registering the workspace installs its handler at once.
  const { load } = addWorkspace();
  // The range is ignored for a stored asset: all four bytes come back, not the first two.
  const asset = await load(ORIGIN + assetKey(1), { headers: { range: "bytes=0-1" } });
  assert.deepEqual([await asset.text(), asset.headers.get("content-type")], ["js 1", "text/javascript"]);
  // Another workspace of the group gets the document that was warmed through ORIGIN, since the
  // group shares one shell.
  const document = await load(`https://tidewater.${GROUP}/chats/7`, { headers: HTML });
  assert.deepEqual(Object.fromEntries(document.headers), {
    "cache-control": "no-cache",
    "content-length": String((await document.text()).length),
    "content-security-policy": "default-src 'self'",
    "content-type": "text/html",
  });

  // Each entry misses one condition for a stored answer: the method, a workspace host, the accept
  // header, a request without a range, or a query without a token. Unlike an asset, a document
  // with a range is passed on.
  const passedOn: [string, RequestInit][] = [
    [ORIGIN + assetKey(1), { method: "POST" }],
    [`https://api.${GROUP}${assetKey(1)}`, {}],
    [PAGE.href, {}],
    [PAGE.href, { headers: { ...HTML, range: "bytes=0-" } }],
    [`${PAGE}?token=1`, { headers: HTML }],
  ];
  for (const [url, init] of passedOn) {
    assert.equal(await (await load(url, init)).text(), "network, include cookies", url);
  }
});

test("an upload is passed on while it is still arriving", async (t) => {
  const { addWorkspace, fail } = await startServing(t);
  await fail();
  // The stream is never closed, so a handler that collected the whole body before passing it on
  // would hang here.
  const body = new ReadableStream({ start: (upload) => upload.enqueue(new Uint8Array(8)) });
  const response = await addWorkspace().load(`${ORIGIN}/upload`, { method: "POST", body, duplex: "half" });
  assert.equal(await response.text(), "network, include cookies");
});

test("a request that another site makes gets no cookies, and nothing from a workspace", async (t) => {
  const { addWorkspace, fail } = await startServing(t);
  await fail();
  const { load } = addWorkspace();
  const [site, other] = ["https://embedded.example", "https://mail.example"];
  // No initiator counts as the user's own navigation. The group's root may ask a workspace, but a
  // sibling host such as `files` may not, and neither may the same host over http. Sites other
  // than workspaces stay reachable, without cookies if another site asks.
  const cases: [initiator: string | undefined, target: string, result: string][] = [
    [undefined, ORIGIN, "include"],
    [ORIGIN, ORIGIN, "include"],
    [ORIGIN, site, "include"],
    [`https://${GROUP}`, ORIGIN, "include"],
    [site, site, "include"],
    [site, other, "omit"],
    ["null", other, "omit"],
    [site, ORIGIN, "error"],
    ["null", ORIGIN, "error"],
    [`https://files.${GROUP}`, ORIGIN, "error"],
    [ORIGIN.replace("https", "http"), ORIGIN, "error"],
  ];
  for (const [initiator, target, result] of cases) {
    const response = await load(`${target}/api/v1/me`, {}, initiator);
    const expected = result === "error" ? "" : `network, ${result} cookies`;
    assert.deepEqual(
      [response.type === "error", await response.text()],
      [result === "error", expected],
      `${initiator} asks ${target}`,
    );
  }
});

test("probes back off, start over on request, and end disk mode for the whole group", async (t) => {
  const { serving, addWorkspace, answers, requests, reasons } = await startServing(t);
  // Being offline puts the group on disk as soon as the first workspace registers, without a
  // probe. That starts the ticks measured below.
  t.mock.method(net, "isOnline", () => false);
  const first = addWorkspace();
  // Moves the mocked clock on by one second at a time until a probe is sent, and returns the
  // seconds that took. The flush lets a finished probe schedule the next one.
  const measureNextProbe = async () => {
    const [start, count] = [Date.now(), requests.length];
    while (requests.length === count) {
      t.mock.timers.tick(1000);
      await flush();
    }
    return (Date.now() - start) / 1000;
  };
  const delays: number[] = [];
  while (delays.length < 33) delays.push(await measureNextProbe());
  // Ticks 1 to 20 wait 3 seconds, ticks 21 to 32 wait 10, and from the 33rd on the wait is 30.
  assert.deepEqual(delays, [...Array(20).fill(3), ...Array(12).fill(10), 30]);

  const workspaces = [first, addWorkspace(`https://tidewater.${GROUP}`), addWorkspace("https://localhost")];
  const readHandled = () => workspaces.map(({ isHandled }) => isHandled());
  assert.deepEqual(readHandled(), [true, true, false]);
  answers.set("/version.json", () => new Response(null, { status: 503 }));
  // Without this the next probe would come after 30 seconds instead of 3. Its 503 is enough to end
  // disk mode.
  serving.probeSoon();
  assert.equal(await measureNextProbe(), 3);
  assert.deepEqual(readHandled(), [false, false, false]);
  assert.deepEqual(reasons, ["os-offline", "origin-reachable"]);
});

test("a probe that ends after the shutdown has begun installs no handler", async (t) => {
  const { serving, addWorkspace, fail } = await startServing(t);
  const workspace = addWorkspace();
  // Deliberately not awaited: the shutdown has to begin while the first probe is still pending.
  const failure = fail();
  serving.dispose();
  assert.deepEqual([await failure, workspace.isHandled()], [false, false]);
});

function watchPage(t: TestContext) {
  const loadURL = t.mock.fn(async () => {});
  const onLoaded = t.mock.fn();
  const page = Object.assign(new EventEmitter(), {
    loadURL,
    isDestroyed: () => false,
    getURL: () => PAGE.href,
  });
  trackPageState(page as unknown as WebContents);
  watchLoadsForFallback(page as unknown as WebContents, {
    handleConnectionFailure: async () => true,
    onLoaded,
  });
  const navigate = () => page.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false });
  return {
    navigate,
    // Sends both failure events for a single failure and then did-finish-load, which an error page
    // emits too. A watcher must neither count the failure twice nor take the error page for a
    // success.
    fail(code = -102, isMainFrame = true) {
      navigate();
      for (const event of ["did-fail-provisional-load", "did-fail-load"]) {
        page.emit(event, {}, code, "", PAGE.href, isMainFrame);
      }
      page.emit("did-finish-load");
      return flush();
    },
    // emit returns true only if somebody listens, so the chain reaches did-finish-load only while
    // the earlier events have listeners.
    succeed: () => navigate() && page.emit("did-navigate") && page.emit("did-finish-load"),
    count: () => ({ reloads: loadURL.mock.callCount(), loads: onLoaded.mock.callCount() }),
  };
}

test("a page is reloaded twice between successful loads, and an error page is no success", async (t) => {
  const page = watchPage(t);
  for (let count = 0; count < 3; count += 1) await page.fail();
  assert.deepEqual(page.count(), { reloads: 2, loads: 0 });
  // A success resets the allowance, so the fourth failure causes the third reload.
  page.succeed();
  await page.fail();
  assert.deepEqual(page.count(), { reloads: 3, loads: 1 });
});

test("a certificate error, a failed frame and a page that has moved on are not reloaded", async (t) => {
  const page = watchPage(t);
  await page.fail(-202);
  await page.fail(-102, false);
  const failure = page.fail();
  // A new navigation starts before the failure has been dealt with. Reloading now would replace
  // the page that the user has moved on to.
  page.navigate();
  await failure;
  assert.equal(page.count().reloads, 0);
});
