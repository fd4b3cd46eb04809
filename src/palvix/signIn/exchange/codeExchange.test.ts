/*
 * Runs the code exchange against prepared answers on a mocked clock, and checks its retry times,
 * the sessions it refuses, its key caching and how it ends on cancellation. `setUp` builds an
 * exchange with one answer function for the code request and another for the key set, and
 * `readFailure` moves the clock until that exchange rejects. The tokens are signed with ES256 keys
 * generated at module load, so the signature checks do real work. A case needs its own `setUp`
 * call, because the clock, the request log and the key cache start afresh there.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { inspect } from "node:util";
import { CompactSign, exportJWK, generateKeyPair } from "jose";
import { setUpTranslator } from "../../../i18n/translate.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../../../palvixProtocol/appLinks.shared.ts";
import { createAccessToken, createRefreshToken, ISSUED_AT } from "../../../testing/accounts/tokenFixtures.ts";
import { createTestFetch, flush, hang, refusal, type SentRequest } from "../../../testing/testFetch.ts";
import type { OAuthError } from "../signInErrors.ts";
import { createCodeExchange, takeUnadoptedAppAuthExchangeSession } from "./codeExchange.ts";

await setUpTranslator();

async function createKey(letter: string) {
  const { privateKey, publicKey } = await generateKeyPair("ES256");
  // The key set schema accepts only key ids of 43 base64url characters.
  const kid = letter.repeat(43);
  return {
    jwk: { ...(await exportJWK(publicKey)), kid, alg: "ES256", use: "sig" },
    /** Replaces the placeholder signature of a fixture token. */
    sign: (token: string, header: object = {}) =>
      new CompactSign(Buffer.from(token.split(".")[1]!, "base64url"))
        .setProtectedHeader({ alg: "ES256", kid, ...header })
        .sign(privateKey),
  };
}

const ADA = [{ userId: 1, userHash: "ada" }];
const [key, otherKey] = [await createKey("a"), await createKey("b")];
const unsignedAccess = createAccessToken(ADA, { exp: ISSUED_AT + 3600 });
const SESSION = {
  access_token: await key.sign(unsignedAccess),
  refresh_token: await key.sign(createRefreshToken(ADA)),
  user_hash: "ada",
  expires_in: 3660,
};

type Answer = (request: SentRequest, index: number) => Response | Promise<Response>;

const session =
  (changes: object = {}): Answer =>
  () =>
    Response.json({ success: true, data: { ...SESSION, ...changes } });
const keySet =
  (...keys: object[]): Answer =>
  () =>
    Response.json({ keys });
const status =
  (code: number, errorKey?: string): Answer =>
  () =>
    refusal(code, errorKey);

function setUp(t: TestContext, answer: Answer, answerKeys = keySet(key.jwk)) {
  // `enable` throws while timers are already mocked, so a loop over cases has to reset first. The
  // clock then starts at 0 again, which makes the recorded times absolute values such as 500 or
  // 2000.
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const sentAt: number[] = [];
  const keys = createTestFetch(answerKeys);
  const exchanges = createTestFetch((request, index) => {
    sentAt.push(Date.now());
    return answer(request, index);
  });
  const exchangeCode = createCodeExchange((url, init) =>
    (String(url).endsWith("jwks.json") ? keys : exchanges).fetchImpl(url, init),
  );
  const request = {
    appHandler: DESKTOP_APP_AUTH_HANDLER,
    codeVerifier: "verifier",
    exchangeNonce: "nonce",
    provider: "google",
    refreshDeliveryVerifier: "delivery",
    rootDomain: "palvix.test",
    state: "state",
  };
  const cancellation = new AbortController();
  const exchange = () => exchangeCode(request, "code", cancellation.signal);

  /** Advances the clock until the exchange has failed, and returns its error. */
  async function readFailure(running = exchange()): Promise<OAuthError> {
    const outcome = running.then(
      () => assert.fail("the exchange succeeded"),
      (error: OAuthError) => error,
    );
    for (;;) {
      // `flush` wins the race with no value while the exchange is still waiting, and the clock
      // then moves on by 500 ms. The retry delays and the 15 s timeout are multiples of 500, so
      // each request is stamped with its exact due time.
      const error = await Promise.race([outcome, flush()]);
      if (error) return error;
      t.mock.timers.tick(500);
    }
  }
  return { exchange, readFailure, request, cancellation, sentAt, keyRequests: keys.requests };
}

test("retries on a schedule that depends on whether an answer may have been lost", async (t) => {
  // Sums of the retry delays: 500, then 500 + 1500 = 2000, then 2000 + 4000 = 6000. Recovery adds
  // 8000 twice and then a delay of 0, hence the repeated 22,000.
  const primary = [0, 500, 2000, 6000];
  const recovery = [...primary, 14_000, 22_000, 22_000];
  // In the timeout case the second request leaves at 500 and is given up at 15,500. The third
  // follows 1500 later at 17,000, which is 2000 + 15,000. That single timeout keeps the longer
  // schedule open although the other answers are 503s.
  const cases: [name: string, Answer, sentAt: number[]][] = [
    ["400", status(400), [0]],
    ["refused by the body", () => Response.json({ success: false }), [0]],
    ["tokens of another format", session({ access_token: "opaque" }), [0]],
    ["redirected", () => Object.defineProperty(new Response(), "redirected", { value: true }), [0]],
    ["429", status(429), primary],
    ["503", status(503), primary],
    ["incomplete", session({ refresh_token: "" }), primary],
    ["409", status(409), recovery],
    ["connection lost", () => Promise.reject(new Error("net::ERR_CONNECTION_RESET")), recovery],
    ["captive portal", () => new Response("<html>"), recovery],
    ["oversized", session({ padding: "x".repeat(65_536) }), recovery],
    [
      "one timeout among 503s",
      (request, index) => (index === 1 ? hang(request) : refusal(503)),
      recovery.map((time, index) => (index > 1 ? time + 15_000 : time)),
    ],
  ];
  for (const [name, answer, expected] of cases) {
    const { readFailure, sentAt } = setUp(t, answer);
    const error = await readFailure();
    assert.deepEqual(sentAt, expected, name);
    assert.equal(error.retryable, expected.length > 1, name);
    assert.equal(takeUnadoptedAppAuthExchangeSession(error), undefined, name);
  }
});

test("does not retry an expired code, whatever the status", async (t) => {
  // A 409 without this error key would be sent seven times.
  const { readFailure, sentAt } = setUp(t, status(409, "APP_AUTH_HANDOFF_EXPIRED"));
  assert.match((await readFailure()).message, /Sign-in expired/);
  assert.equal(sentAt.length, 1);
});

test("refuses a session that fails a check and hands it over for revocation", async (t) => {
  const signature = /invalid signature/;
  const binding = /unbound or mismatched/;
  // The foreign key case signs with `otherKey` under the published key id, so the lookup succeeds
  // and the verification itself must fail. In the unpublished key case the lookup fails even after
  // a forced reload. A lifetime of 3660 s passes for this access token, so 3661 is just over the
  // limit.
  const cases: [name: string, changes: object, RegExp, keys?: Answer][] = [
    ["foreign key", { access_token: await otherKey.sign(unsignedAccess, { kid: key.jwk.kid }) }, signature],
    ["unpublished key", { refresh_token: await otherKey.sign(createRefreshToken(ADA)) }, signature],
    [
      "critical extension",
      { access_token: await key.sign(unsignedAccess, { b64: true, crit: ["b64"] }) },
      signature,
    ],
    ["unsigned", { access_token: unsignedAccess }, signature],
    ["ambiguous keys", {}, signature, keySet(otherKey.jwk, key.jwk, key.jwk)],
    ["oversized keys", {}, signature, keySet({ ...key.jwk, padding: "x".repeat(16_384) })],
    ["missing keys", {}, /keys are unavailable/, status(404)],
    ["another account", { user_hash: "ben" }, binding],
    [
      "another refresh token",
      { refresh_token: await key.sign(createRefreshToken([...ADA, { userId: 2, userHash: "ben" }])) },
      binding,
    ],
    ["overlong lifetime", { expires_in: 3661 }, binding],
    ["no lifetime", { expires_in: undefined }, binding],
  ];
  for (const [name, changes, message, keys] of cases) {
    const { readFailure, sentAt } = setUp(t, session(changes), keys);
    const error = await readFailure();
    const { refresh_token: refreshToken } = { ...SESSION, ...changes };
    assert.match(error.message, message, name);
    assert.equal(sentAt.length, 1, name);
    // `showHidden` also prints non-enumerable properties, so a token tucked away on the error
    // would be found too.
    assert.ok(!inspect(error, { showHidden: true }).includes(refreshToken), name);
    assert.equal(takeUnadoptedAppAuthExchangeSession(error)?.refreshToken, refreshToken, name);
  }
});

test("caches the keys for six hours, and fetches them again for an unknown key id", async (t) => {
  // Both answers are read through closures at call time, so they can be swapped while the exchange
  // and its key cache stay the same.
  let answer = session();
  let published = keySet(key.jwk);
  const { exchange, keyRequests } = setUp(
    t,
    (...args) => answer(...args),
    (...args) => published(...args),
  );
  assert.equal((await exchange()).expiresAt, 3_660_000);
  await exchange();
  assert.equal(keyRequests.length, 1);

  answer = session({ access_token: await otherKey.sign(unsignedAccess) });
  published = keySet(key.jwk, otherKey.jwk);
  await exchange();
  assert.equal(keyRequests.length, 2);
  // Lands exactly on the expiry time, at which the cached set no longer counts as fresh.
  t.mock.timers.tick(6 * 3_600_000);
  await exchange();
  assert.equal(keyRequests.length, 3);
});

test("leaves a session for a resume if the keys are down, unless it was cancelled", async (t) => {
  const resumable = await setUp(t, session(), status(503)).readFailure();
  assert.equal(resumable.retryable, true);
  assert.equal(takeUnadoptedAppAuthExchangeSession(resumable), undefined);

  const { exchange, readFailure, request, sentAt } = setUp(t, session(), status(503));
  const running = exchange();
  // `retryExchange` has already noted that `cancelledAt` was unset, because the call runs
  // synchronously up to its first request. The change is noticed after the first attempt and its
  // 500 ms wait, so only one request is sent.
  Object.assign(request, { cancelledAt: 1 });
  assert.equal(takeUnadoptedAppAuthExchangeSession(await readFailure(running))?.userHash, "ada");
  assert.equal(sentAt.length, 1);
});

test("an abort ends a request or a wait at once, and keeps a created session for revocation", async (t) => {
  // The three cases abort during the code request, during the wait after a 503, and during the key
  // request. Only the last has received a session by then.
  const cases: [Answer, keys: Answer | undefined, unadoptedUser: string | undefined][] = [
    [hang, undefined, undefined],
    [status(503), undefined, undefined],
    [session(), hang, "ada"],
  ];
  for (const [answer, keys, unadoptedUser] of cases) {
    const { exchange, cancellation } = setUp(t, answer, keys);
    const failure = exchange().catch((error) => error);
    await flush();
    // The clock does not move in this test, so neither the timeout nor a retry can end the
    // exchange, only the abort.
    cancellation.abort();
    assert.equal((await failure).name, "AbortError");
    assert.equal(takeUnadoptedAppAuthExchangeSession(await failure)?.userHash, unadoptedUser);
  }
});
