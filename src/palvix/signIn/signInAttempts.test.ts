/*
 * Exercises how a sign-in starts, is cancelled, fails to open and times out. Each test gets a new
 * profile and drives the sign-in through `begin`, then compares its outcome with what was
 * presented, what is still pending and which checkpoints remain on disk. Nothing may be left
 * behind by an attempt that ended before its code arrived.
 */
import assert from "node:assert/strict";
import { Server } from "node:net";
import { beforeEach, type TestContext, test } from "node:test";
import { credentialStoreControls } from "../../../runtime/shell/system/safeStorage.ts";
import { startSignIn } from "../../testing/accounts/testSignIn.ts";
import { flush } from "../../testing/testFetch.ts";
import { useNewProfile } from "../../testing/testLaunch.ts";

beforeEach((t) => void useNewProfile(t as TestContext));

async function setUp(t: TestContext, { hasLoopback = false } = {}) {
  // Only `setTimeout` is mocked, so ticking does not move `Date.now`. The timeout test replaces
  // the clock separately.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const zorbel = await startSignIn();
  if (hasLoopback) zorbel.loopback.registerWindowsAppAuthLoopbackHandler(() => true);
  t.after(() => zorbel.loopback.closeWindowsAppAuthLoopback());
  return zorbel;
}

test("opens nothing unless the checkpoint is saved, and names the cause", async (t) => {
  const zorbel = await setUp(t, { hasLoopback: true });
  zorbel.setDiskWritable(false);
  assert.match(String(await zorbel.begin().outcome), /free disk space/);
  zorbel.setDiskWritable(true);

  credentialStoreControls.forceLocked(true);
  t.after(() => credentialStoreControls.forceLocked(false));
  assert.match(String(await zorbel.begin().outcome), /credential store/);
  // The first attempt fails after the loopback step and the second before it, yet neither is
  // presented or leaves the server running.
  assert.deepEqual([zorbel.presented, zorbel.pending.list(), zorbel.loopback.port], [[], [], undefined]);
});

test("a sign-in that replaces another during the loopback start keeps the server", async (t) => {
  const zorbel = await setUp(t, { hasLoopback: true });
  const first = zorbel.begin();
  // The first attempt is still waiting for the server here, so it is not in `pending` and only the
  // generation check can stop it.
  zorbel.cancelPendingPalvixOAuth();
  const second = zorbel.begin();
  assert.match(String(await first.outcome), /^AbortError/);
  // The state's third part is the port. A single entry shows that only the second attempt was
  // presented.
  assert.deepEqual(
    zorbel.presented.map((state) => state.split(".")[2]),
    [String(zorbel.loopback.port)],
  );

  assert.equal(zorbel.cancelPendingPalvixOAuth("Replaced"), true);
  assert.equal(await second.outcome, "AbortError: Replaced");
  assert.deepEqual([zorbel.loopback.port, zorbel.listCheckpoints()], [undefined, []]);
  assert.equal(zorbel.cancelPendingPalvixOAuth(), false);
});

test("refuses to start if the loopback server is the only way back and cannot listen", async (t) => {
  const zorbel = await setUp(t, { hasLoopback: true });
  t.mock.method(Server.prototype, "listen", function (this: Server) {
    // The error is emitted on the next tick, after the caller of `listen` has had time to attach
    // its handlers.
    process.nextTick(() => this.emit("error", new Error("EACCES")));
  });
  assert.match(String(await zorbel.begin().outcome), /could not start its secure sign-in callback/);
  assert.deepEqual(zorbel.listCheckpoints(), []);
});

test("a presenter's failure ends the sign-in, unless the callback has already arrived", async (t) => {
  const zorbel = await setUp(t);
  zorbel.setPalvixOAuthPresenter({ present: () => Promise.reject(new Error("No browser")) });
  assert.equal(await zorbel.begin().outcome, "Error: No browser");
  assert.deepEqual(zorbel.listCheckpoints(), []);

  zorbel.setPalvixOAuthPresenter({
    async present(_url, { state }) {
      // The code arrives before the throw, so the request has an exchange running and the
      // presenter's error must not end it.
      zorbel.sendCode(state);
      throw new Error("Window closed");
    },
  });
  zorbel.begin();
  await flush();
  assert.deepEqual([zorbel.pending.list().length, zorbel.listCheckpoints()], [1, ["code"]]);
});

test("times out after 25 minutes, also across a sleep, but not during the exchange", async (t) => {
  const zorbel = await setUp(t);
  const clock = t.mock.method(Date, "now", () => 1000);
  const [waiting, exchanging] = [zorbel.begin(), zorbel.begin()];
  zorbel.sendCode(exchanging.state);
  assert.ok(zorbel.getPendingPalvixOAuthSignInUrl()?.endsWith(waiting.state));

  // The sign-ins expire at 1000 + 1,500,000 = 1,501,000. The clock now shows 1,500,999, so the
  // rearmed timer has 1 ms left: tick 0 leaves it pending and tick 1 ends it.
  clock.mock.mockImplementation(() => 1000 + 25 * 60_000 - 1);
  zorbel.rearmPendingPalvixOAuthTimeouts();
  t.mock.timers.tick(0);
  assert.ok(zorbel.isPalvixOAuthRequestPending(waiting.state));
  t.mock.timers.tick(1);
  assert.equal(await waiting.outcome, "TimeoutError: Google sign-in timed out. Try again.");

  t.mock.timers.tick(25 * 60_000);
  assert.deepEqual([zorbel.settled, zorbel.listCheckpoints()], [[waiting.state], ["code"]]);
  assert.equal(zorbel.getPendingPalvixOAuthSignInUrl(), null);
});

test("a cancel of all sign-ins that cannot be saved throws, and still ends them", async (t) => {
  const zorbel = await setUp(t);
  const { state, outcome } = zorbel.begin();
  zorbel.setDiskWritable(false);
  assert.throws(() => zorbel.cancelPendingPalvixOAuth("Cancelled"));
  assert.equal(await outcome, "AbortError: Cancelled");
  assert.doesNotThrow(() => zorbel.cancelSignIn(state));
});
