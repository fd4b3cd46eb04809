/*
 * Tests the handoff from the mint request to the installed cookie. Most tests go through
 * startHandoff, which replaces the partition's fetch with scripted answers and runs on a mocked
 * clock, so that retry times can be compared exactly. A test advances the clock first and awaits
 * the outcome afterwards, since the waits end only when mocked time passes. The later tests check
 * target validation and token choice directly, or use Electron's real network stack to see which
 * cookies and handlers take part.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { session } from "electron";
import { serve } from "../../../../runtime/engine/fixture.ts";
import {
  createLiveRefreshToken,
  hangUntilAborted,
  listCookies,
  mockClock,
  recordLog,
} from "../../../testing/accounts/testPartitions.ts";
import { hydrateRootBrowserSession } from "../browserSessions.ts";
import { mintAndExchangeHandoff } from "./handoff.ts";
import { isPermanentWorkspaceHandoffError, isStaleWorkspaceHandoffSourceError } from "./handoffErrors.ts";
import { ROOT_HANDOFF_MINT_PATH, WORKSPACE_HANDOFF_EXCHANGE_PATH } from "./handoffPaths.ts";
import { abortWorkspaceHandoffs } from "./handoffRequest.ts";
import { readWorkspaceRefreshTokenFromHeaders } from "./refreshCookie.ts";

type Answer = (init: RequestInit) => Response | Promise<Response>;

const SEED = { accessToken: "access", authorityOrigin: "https://palvix.test", userHash: "mara" };

/**
 * The code has 32 characters, the shortest length that the handoff accepts.
 */
const minted: Answer = () => Response.json({ success: true, data: { code: "c".repeat(32) } });
const exchanged: Answer = () => {
  const cookie = `zorbel_refresh_token=${createLiveRefreshToken("mara", "browser_cookie")}`;
  return Response.json({ success: true }, { headers: { "set-cookie": cookie } });
};
/**
 * Settles only through the request's signal, which fires on the 8000 ms timeout or on a sign-out.
 */
const hanging: Answer = ({ signal }) => hangUntilAborted(signal);
const failing = (message: string) => () => Promise.reject(new Error(message));
/**
 * The default empty Retry-After parses as neither a number nor a date, so the normal delays of 250
 * and 750 ms apply.
 */
const refused =
  (status: number, error = {}, retryAfter = "") =>
  () =>
    Response.json({ errors: [error] }, { status, headers: { "retry-after": retryAfter } });

/** Starts a handoff whose requests get these answers in turn. `outcome` is "done" or the error. */
function startHandoff(t: TestContext, answers: readonly Answer[]) {
  recordLog(t);
  const advanceTime = mockClock(t);
  // Read after the clock is mocked, so that the recorded times are offsets in mocked time.
  const startedAt = Date.now();
  const sentAt: number[] = [];
  const bodies: unknown[] = [];
  // A partition named after the test keeps cookies apart. A usable cookie left by another test
  // would make the root handoff count as complete.
  const own = session.fromPartition(t.name);
  t.mock.method(own, "fetch", async (_url: string, init: RequestInit) => {
    bodies.push(init.body);
    // `push` returns the new length, so the first request gets answer 0. A request beyond the list
    // has no answer to call and rejects.
    return answers[sentAt.push(Date.now() - startedAt) - 1]!(init);
  });
  // Turning a rejection into a value keeps it from being unhandled while the test is still
  // advancing the clock.
  const outcome = hydrateRootBrowserSession(own, SEED).then(
    () => "done",
    (error: Error) => error,
  );
  return { advanceTime, sentAt, bodies, outcome };
}

const reset = failing("net::ERR_CONNECTION_RESET");
/**
 * Times are milliseconds since the start, one per request. Three 503s give 0, 250 and 250 + 750 =
 * 1000. A stalled exchange is aborted at 8000, and after 250 more the whole handoff starts over
 * with a new mint, hence 8250 twice. A Retry-After of 2 s outweighs the 250 ms delay, but 6 s
 * exceeds the 5 s limit and fails at once. The multi-line message is cut to 256 characters: "one
 * two " takes 8, which leaves 248 of the x's.
 */
const CASES: Record<string, [answers: Answer[], sentAt: number[], outcome: RegExp]> = {
  "a short code": [[() => Response.json({ success: true, data: { code: "c".repeat(31) } })], [0], /200$/],
  "three 503s": [
    [refused(503), refused(503), refused(503, { key: "LAST" })],
    [0, 250, 1000],
    /503 \(LAST\)$/,
  ],
  "Retry-After in seconds": [[refused(429, {}, "2"), minted, exchanged], [0, 2000, 2000], /^done$/],
  "Retry-After as a date": [
    [minted, () => refused(503, {}, new Date(Date.now() + 3000).toUTCString())(), exchanged],
    [0, 0, 3000],
    /^done$/,
  ],
  "a long Retry-After": [[refused(503, {}, "6")], [0], /status 503$/],
  "a web page": [[() => new Response("<html>", { status: 502 })], [0], /invalid response$/],
  "an oversized body": [[() => new Response(" ".repeat(65_537))], [0], /oversized response$/],
  "a multi-line message": [
    [refused(400, { key: "BAD", message: ` one\r\n\ttwo ${"x".repeat(300)}` })],
    [0],
    /400 \(BAD\): one two x{248}$/,
  ],
  "a refusal that mentions a network error": [[refused(400, { message: "fetch failed" })], [0], /400: fetch/],
  "a stalled exchange": [[minted, hanging, minted, exchanged], [0, 0, 8250, 8250], /^done$/],
  "three dropped connections": [[reset, reset, reset], [0, 250, 1000], /RESET$/],
  "no network": [[failing("net::ERR_INTERNET_DISCONNECTED")], [0], /DISCONNECTED$/],
  "no cookie": [
    [minted, () => Response.json({ success: true })],
    [0, 0],
    /did not install a browser session$/,
  ],
};

for (const [name, [answers, sentAt, outcome]] of Object.entries(CASES)) {
  test(`a handoff that meets ${name}`, async (t) => {
    const handoff = startHandoff(t, answers);
    // Goes past the latest request in the table, at 8250 ms, so an unexpected extra retry would
    // show up in `sentAt`.
    await handoff.advanceTime(10_000);
    assert.match(String(await handoff.outcome), outcome);
    assert.deepEqual(handoff.sentAt, sentAt);
  });
}

test("a retried exchange repeats its nonce", async (t) => {
  const { advanceTime, bodies } = startHandoff(t, [minted, refused(503), exchanged]);
  await advanceTime(250);
  // Body 0 belongs to the mint, so 1 and 2 are the two attempts at the exchange.
  assert.match(String(bodies[1]), /^\{"code":"c{32}","exchange_nonce":"[0-9a-f]{32}"\}$/);
  assert.equal(bodies[2], bodies[1]);
});

for (const [status, key, kinds] of [
  [401, "ACCESS_TOKEN_EXPIRED", ["stale"]],
  [401, undefined, ["permanent"]],
  [403, "FORBIDDEN", ["permanent"]],
  [404, undefined, []],
  [503, undefined, []],
] as const) {
  test(`a ${status} with the key ${key} is ${kinds.join(", ") || "temporary"}`, async (t) => {
    // Only the 503 is retried and uses all three answers, the last one at 1000 ms. The other
    // statuses fail on the first answer, the one that carries the key.
    const handoff = startHandoff(t, [refused(status, { key }), refused(status), refused(status)]);
    await handoff.advanceTime(1000);
    const error = await handoff.outcome;
    assert.equal(
      isPermanentWorkspaceHandoffError(error),
      kinds.some((kind) => kind === "permanent"),
    );
    assert.equal(
      isStaleWorkspaceHandoffSourceError(error),
      kinds.some((kind) => kind === "stale"),
    );
  });
}

// An abort in flight surfaces as a cancellation error instead of a retryable AbortError. Between
// attempts there is no request to abort, so the check before the next attempt notices the
// sign-out.
for (const [moment, answer, userHash] of [
  ["in flight", hanging, "mara"],
  ["in flight, with all accounts", hanging, undefined],
  ["between two attempts", refused(503), "mara"],
] as const) {
  test(`a sign-out cancels an exchange ${moment}, without a retry`, async (t) => {
    const { advanceTime, outcome, sentAt } = startHandoff(t, [minted, answer]);
    await advanceTime(0);
    abortWorkspaceHandoffs("jonah");
    // Another account's sign-out must leave this handoff pending. The race yields undefined
    // because the clock step finishes first, and 100 ms is too short to reach the retry at 250.
    assert.equal(await Promise.race([outcome, advanceTime(100)]), undefined);
    abortWorkspaceHandoffs(userHash);
    await advanceTime(2000);
    assert.match(String(await outcome), /cancelled by sign-out$/);
    // One mint and one exchange: the 2000 ms just passed would have been enough for a retry to
    // appear.
    assert.equal(sentAt.length, 2);
  });
}

test("a root handoff sends the access token to a bare sign-in authority only", async () => {
  // In turn a path, plain http and a subdomain. Each is refused before any request, so fetch needs
  // no mock here.
  for (const authorityOrigin of ["https://palvix.test/a", "http://palvix.test", "https://team.palvix.test"]) {
    const hydration = hydrateRootBrowserSession(session.fromPartition("root"), { ...SEED, authorityOrigin });
    await assert.rejects(hydration, /target is not trusted/);
  }
});

test("chooses the account's only usable token, preferring a host-only one", (t) => {
  recordLog(t);
  const [one, two] = [1, 2].map(() => createLiveRefreshToken("mara", "browser_cookie"));
  const pair = (token: string | undefined) => `zorbel_refresh_token=${token}`;
  // In the folded headers, the comma inside the Expires date does not split, because no `name=`
  // follows it directly. The refresh cookie's name must also start its cookie, which rules out
  // `old_` and a pair placed after `theme=dark;`.
  for (const [headers, chosen] of [
    [[`${pair(one)}; Domain=palvix.test`], one],
    [[pair(one), pair(one)], one],
    [[`${pair(one)}; domain=palvix.test`, pair(two)], two],
    [[pair(one), pair(two)], undefined],
    [[`${pair(one)}; Domain=palvix.test; Expires=Tue, 1 Jan 2030 00:00:00 GMT, ${pair(two)}; Path=/`], two],
    [[`theme=dark; Expires=Tue, 1 Jan 2030 00:00:00 GMT, ${pair(one)}; Path=/`], one],
    [[`theme=dark; ${pair(one)}`, `old_${pair(one)}`, pair("")], undefined],
    [[pair(createLiveRefreshToken("jonah", "browser_cookie")), pair(two)], two],
    [[pair(createLiveRefreshToken("mara", "native_bearer"))], undefined],
  ] as const) {
    assert.equal(readWorkspaceRefreshTokenFromHeaders(headers, "mara"), chosen, headers.join("\n"));
  }
});

test("an exchange can send the partition's cookies, but adds only the refresh cookie", async (t) => {
  recordLog(t);
  const sent: unknown[] = [];
  const server = await serve({
    [ROOT_HANDOFF_MINT_PATH]: JSON.stringify({ success: true, data: { code: "c".repeat(32) } }),
    [WORKSPACE_HANDOFF_EXCHANGE_PATH]: ({ headers }, response) => {
      sent.push(headers.cookie);
      const token = createLiveRefreshToken("mara", "browser_cookie");
      response.setHeader("set-cookie", ["decoy=1; Path=/", `zorbel_refresh_token=${token}; Path=/`]);
      response.end(JSON.stringify({ success: true }));
    },
  });
  t.after(server.close);
  const own = session.fromPartition(t.name);
  await own.cookies.set({ url: server.origin, name: "theme", value: "dark" });
  // The value is not ASCII, so this cookie is left out of the header while `theme` is still sent.
  await own.cookies.set({ url: server.origin, name: "name", value: "Łucja" });
  const source = { ...SEED, mintPath: ROOT_HANDOFF_MINT_PATH, mintBody: {} };
  // The run with cookies must come first. It installs a refresh cookie, which a later run with
  // cookies would send along with `theme`.
  for (const sendsCookies of [true, false]) {
    await mintAndExchangeHandoff(own, server.origin, source, { sendsCookies });
  }
  assert.deepEqual(sent, ["theme=dark", undefined]);
  // `decoy` is missing because the fetch stores no response cookies; the refresh cookie is there
  // because the handoff installs it explicitly.
  assert.deepEqual(await listCookies(own), [
    "name 127.0.0.1",
    "theme 127.0.0.1",
    "zorbel_refresh_token 127.0.0.1",
  ]);
});

test("keeps a handoff away from the https handler that serves workspaces offline", async (t) => {
  const own = session.fromPartition(t.name);
  const handler = t.mock.fn(() => new Response());
  own.protocol.handle("https", handler);
  // Cancels the request inside the network stack. The resulting error shows that the request got
  // that far instead of being answered by the handler, and it is not one that gets retried.
  own.webRequest.onBeforeSendHeaders((_details, answer) => answer({ cancel: true }));
  await assert.rejects(hydrateRootBrowserSession(own, SEED), /ERR_BLOCKED_BY_CLIENT/);
  assert.equal(handler.mock.callCount(), 0);
});
