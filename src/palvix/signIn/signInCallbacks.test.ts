/*
 * Follows a sign-in from its callback through the exchange to a saved or revoked session,
 * including restarts in between. Tests deliver a code with `sendCode`, answer the recorded
 * exchange by hand and then inspect the checkpoints, the store and the revocations. A checkpoint
 * has to outlast every step that a restart might need to repeat, and a session that is not kept
 * has to be revoked.
 */
import assert from "node:assert/strict";
import { beforeEach, type TestContext, test } from "node:test";
import { DEVELOPMENT_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { EXCHANGED_SESSION, startSignIn } from "../../testing/accounts/testSignIn.ts";
import { createRefreshToken } from "../../testing/accounts/tokenFixtures.ts";
import { flush } from "../../testing/testFetch.ts";
import { useNewProfile } from "../../testing/testLaunch.ts";

beforeEach((t) => void useNewProfile(t as TestContext));

function setUp(t: TestContext) {
  // `Date` is mocked too, so a sign-in begun at 1000 expires at 1,501,000 and restarts happen
  // without time passing.
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1000 });
  return startSignIn();
}

/**
 * The second run starts in the same profile, so it sees only what the first one saved.
 */
function restart(zorbel: { end(): void }) {
  zorbel.end();
  return startSignIn();
}

test("takes a code once, and saves the code and the session before using them", async (t) => {
  const zorbel = await setUp(t);
  const { state, outcome } = zorbel.begin();
  // The first delivery starts the exchange and the second finds it running, so the code is used
  // just once.
  assert.deepEqual([zorbel.sendCode(state), zorbel.sendCode(state)], [true, "in-flight"]);
  assert.deepEqual([zorbel.listCheckpoints(), zorbel.exchanges.length], [["code"], 1]);

  zorbel.exchanges[0]!.resolve(EXCHANGED_SESSION);
  const pendingLogin = { ...EXCHANGED_SESSION, pendingLoginId: state };
  assert.deepEqual(await outcome, pendingLogin);
  assert.deepEqual([zorbel.sendCode(state), zorbel.listCheckpoints()], [false, []]);
  assert.deepEqual((await restart(zorbel)).getState().palvix.pendingLogin, {
    ...pendingLogin,
    accessToken: "",
  });
});

test("a callback with an error ends the sign-in with that error's text", async (t) => {
  const zorbel = await setUp(t);
  const cases = [
    ["access_denied", /^AbortError/],
    ["oauth_link_requires_signin", /Microsoft account isn’t linked/],
    ["oauth_provider_error", /with this provider/],
  ] as const;
  for (const [error, text] of cases) {
    const { state, outcome } = zorbel.begin();
    // An error in the callback ends the request before any exchange, and each round therefore
    // begins a new sign-in.
    assert.equal(zorbel.consumePalvixOAuthLoopbackCallback(new URLSearchParams({ error, state })), "failed");
    assert.match(String(await outcome), text);
    assert.deepEqual(zorbel.listCheckpoints(), []);
  }
});

test("tries three times to save the code, and never exchanges an unsaved one", async (t) => {
  const zorbel = await setUp(t);
  const [lucky, unlucky] = [zorbel.begin(), zorbel.begin()];
  // For both sign-ins the first save and the next 400 ms meet an unwritable disk. Only the lucky
  // one finds it writable in the following 400 ms, so only its code is exchanged.
  for (const { state } of [lucky, unlucky]) {
    zorbel.setDiskWritable(false);
    zorbel.sendCode(state);
    t.mock.timers.tick(400);
    zorbel.setDiskWritable(state === lucky.state);
    t.mock.timers.tick(400);
  }
  assert.match(String(await unlucky.outcome), /couldn’t save this sign-in/);
  assert.deepEqual(
    zorbel.exchanges.map(({ request }) => request.state),
    [lucky.state],
  );
});

test("keeps a cancelled exchange's checkpoint until its revocation is queued", async (t) => {
  const zorbel = await setUp(t);
  const { state, outcome } = zorbel.begin();
  zorbel.sendCode(state);
  zorbel.cancelSignIn(state);
  assert.match(String(await outcome), /^AbortError/);
  // The exchange goes on after the cancel because its answer holds the session that has to be
  // revoked.
  assert.equal(zorbel.exchanges[0]!.signal.aborted, false);
  zorbel.resumePendingPalvixOAuthExchange();
  assert.equal(zorbel.exchanges.length, 1, "the running exchange is not repeated");

  assert.equal(zorbel.sendCode(state), false);
  // With the queue unable to save the revocation, the "cancelled" checkpoint is the only record
  // left and must stay.
  zorbel.revocationQueue.isWritable = false;
  zorbel.exchanges[0]!.resolve(EXCHANGED_SESSION);
  await flush();
  assert.deepEqual(zorbel.listCheckpoints(), ["cancelled"]);

  const next = await restart(zorbel);
  // The new run repeats the exchange only to obtain the session again. Once its revocation is
  // queued, the checkpoint goes and no login is adopted.
  assert.equal(next.resumePendingPalvixOAuthExchange(), true);
  next.exchanges[0]!.resolve(EXCHANGED_SESSION);
  await flush();
  assert.deepEqual(next.revocations, [["ada"]]);
  assert.deepEqual([next.listCheckpoints(), next.getState().palvix.pendingLogin], [[], null]);
});

test("aborts an exchange whose cancel cannot be saved, and still revokes its session", async (t) => {
  const zorbel = await setUp(t);
  const { state } = zorbel.begin();
  zorbel.sendCode(state);
  zorbel.setDiskWritable(false);
  zorbel.cancelSignIn(state);
  const { signal, request, resolve } = zorbel.exchanges[0]!;
  // The request carries the cancel time, 1000 on the mocked clock, because no checkpoint could
  // record it.
  assert.deepEqual([signal.aborted, request.cancelledAt], [true, 1000]);
  // An aborted exchange can still be answered, and a session that arrives this way needs revoking
  // as well.
  resolve(EXCHANGED_SESSION);
  await flush();
  assert.equal(zorbel.revocations.length, 1);
});

test("revokes a session that cannot be saved for each of its accounts", async (t) => {
  const zorbel = await setUp(t);
  const { state, outcome } = zorbel.begin();
  zorbel.sendCode(state);
  zorbel.setDiskWritable(false);
  // The refresh token lists Ada as user 1 and Bob as user 2, so one revocation has to name both.
  const users = ["ada", "bob"].map((userHash, index) => ({ userId: index + 1, userHash }));
  zorbel.exchanges[0]!.resolve({ ...EXCHANGED_SESSION, refreshToken: createRefreshToken(users) });
  assert.match(String(await outcome), /couldn’t save this sign-in/);
  assert.deepEqual(zorbel.revocations, [["ada", "bob"]]);
  assert.equal(zorbel.getState().palvix.pendingLogin, null);
});

test("a sign-in that replaces a pending one ends its session for all linked accounts", async (t) => {
  const zorbel = await setUp(t);
  const [ada, bob, dora] = ["ada", "bob", "dora"].map((userHash, index) => ({ userId: index + 1, userHash }));
  const signIn = async (...users: { userId: number; userHash: string }[]) => {
    const { state, outcome } = zorbel.begin();
    zorbel.sendCode(state);
    const { userHash } = users[0]!;
    zorbel.exchanges
      .at(-1)!
      .resolve({ ...EXCHANGED_SESSION, userHash, refreshToken: createRefreshToken(users) });
    await outcome;
    return zorbel.readPersistedPalvixRevocationJobs().map((job) => job.userHash);
  };
  await signIn(ada!, bob!);
  // The new session has the same accounts as the one it replaces, so revoking the old one would
  // hit accounts still in use.
  assert.deepEqual(await signIn(ada!, bob!), [], "the same session again");
  // Dora shares no account with the pending login, so both of its accounts are queued. Sorting
  // keeps the test independent of the queue's order.
  assert.deepEqual((await signIn(dora!)).toSorted(), ["ada", "bob"]);
});

test("resumes after a retryable failure, and reports a final one through the store", async (t) => {
  const zorbel = await setUp(t);
  const { state, outcome } = zorbel.begin();
  zorbel.sendCode(state);
  // The second argument marks the error as retryable: the caller is told, but the checkpoint stays
  // for the next run.
  zorbel.exchanges[0]!.reject(zorbel.createAuthCallbackError("Offline", true));
  assert.equal(await outcome, "OAuthError: Offline");

  const next = await restart(zorbel);
  // This already holds before anything is resumed, so a saved code counts as a started exchange.
  assert.ok(next.hasPalvixOAuthExchangeStarted(state));
  next.resumePendingPalvixOAuthExchange();
  // Without the retryable mark the failure is final. The restored request has no caller, so its
  // message goes to the store.
  next.exchanges[0]!.reject(next.createAuthCallbackError("Expired"));
  await flush();
  assert.deepEqual([next.getState().palvix.error, next.listCheckpoints()], ["Expired", []]);
});

test("the checkpoint of a cancelled sign-in does not keep a later one from resuming", async (t) => {
  const zorbel = await setUp(t);
  zorbel.sendCode(zorbel.begin().state);
  // The first exchange has not been answered, so its cancelled checkpoint stays on disk beside the
  // one of the sign-in that follows.
  zorbel.cancelPendingPalvixOAuth();
  const { state } = zorbel.begin();
  zorbel.sendCode(state);

  const next = await restart(zorbel);
  next.resumePendingPalvixOAuthExchange();
  // Both checkpoints were resumed. The cancelled one leads to the single revocation and the later
  // one becomes the pending login.
  for (const { resolve } of next.exchanges) resolve(EXCHANGED_SESSION);
  await flush();
  assert.deepEqual(
    [next.revocations.length, next.getState().palvix.pendingLogin?.pendingLoginId],
    [1, state],
  );
});

test("does not exchange a code again whose session was adopted just before a kill", async (t) => {
  const zorbel = await setUp(t);
  const { state, outcome } = zorbel.begin();
  zorbel.sendCode(state);
  const checkpoint = zorbel.readPersistedPalvixOAuthRequest(state)!;
  zorbel.exchanges[0]!.resolve(EXCHANGED_SESSION);
  await outcome;
  // Putting the checkpoint back recreates the moment after adoption but before the clean-up.
  zorbel.persistPalvixOAuthRequest(checkpoint);

  const next = await restart(zorbel);
  // The checkpoint's state equals the saved `pendingLoginId`, so resuming returns true and clears
  // it without a new exchange.
  assert.equal(next.resumePendingPalvixOAuthExchange(), true);
  assert.deepEqual([next.exchanges, next.listCheckpoints()], [[], []]);
});

test("after a restart, takes a callback unless it is late or for another environment", async (t) => {
  const zorbel = await setUp(t);
  const [inTime, late, foreign] = [zorbel.begin(), zorbel.begin(), zorbel.begin(DEVELOPMENT_ROOT)];
  const next = await restart(zorbel);
  // None of the three has a code yet, so there is nothing to exchange.
  assert.equal(next.resumePendingPalvixOAuthExchange(), false);
  assert.deepEqual([next.sendCode(foreign.state), next.sendCode(inTime.state)], [false, true]);
  // The clock stands exactly at the expiry time of 1,501,000, which already counts as late. Only
  // the checkpoint of the callback taken in time remains.
  t.mock.timers.setTime(1000 + 25 * 60_000);
  assert.deepEqual([next.sendCode(late.state), next.listCheckpoints()], [false, ["code"]]);
});
