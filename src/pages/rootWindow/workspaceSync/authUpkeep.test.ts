/*
 * Runs `AuthUpkeep` against a fake main process and a stub sync that records when it was called.
 * Each sign-in replaces the store state, undoes the previous evaluation and evaluates the new
 * inputs, as the class requires. The tests cover when a sync is due, how retries are spaced, and
 * what happens to a session that has no access token.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Undo } from "../../../lang/undo.shared.ts";
import { getState } from "../../../store/store.shared.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { AuthUpkeep, selectAuthUpkeepInputs } from "./authUpkeep.ts";

const AUTHORITY = "palvix/has-refresh-authority";
const COMMIT = "palvix/commit-auth-action";

function setUp(t: TestContext) {
  const main = fakeMainProcess(t);
  const sync = {
    /** In seconds since the start of the test. */
    times: [] as number[],
    isSuccessful: true,
    lastCleanLoginAccessToken: undefined as string | undefined,
    // Refers to `sync` instead of `this`, because `AuthUpkeep` also passes this method on detached
    // from its object.
    async syncWorkspaces() {
      sync.times.push(Date.now() / 1000);
      return sync.isSuccessful;
    },
  };
  const upkeep = new AuthUpkeep(sync);
  let stop: Undo | undefined;
  async function signInWith(accessToken: string | null, { userLoggedIn = true } = {}): Promise<void> {
    stop?.();
    const servers = [{ url: "https://larkspur.example/", userLoggedIn }];
    main.setState({ isAuthenticated: true, userHash: "mara", accessToken }, servers);
    stop = upkeep.evaluate(selectAuthUpkeepInputs(getState()));
    await main.wait();
  }
  async function waitSeconds(seconds: number): Promise<void> {
    for (let passed = 0; passed < seconds; passed += 1) await main.wait(1000);
  }
  return { main, sync, signInWith, waitSeconds };
}

test("syncs once for each token, and once more when a workspace loses its session", async (t) => {
  const { main, sync, signInWith } = setUp(t);
  sync.lastCleanLoginAccessToken = "signed-in";
  for (const [token, userLoggedIn, total] of [
    ["signed-in", true, 0],
    ["refreshed", true, 1],
    ["refreshed", true, 1],
    ["refreshed", false, 2],
    ["refreshed", true, 2],
    ["refreshed again", true, 3],
  ] as const) {
    await signInWith(token, { userLoggedIn });
    assert.equal(sync.times.length, total);
  }
  // The last loop still listens for the network, but its attempt finds the token in sync and skips
  // `syncWorkspaces`.
  main.setOnline(true);
  assert.equal(sync.times.length, 3);
});

test("backs off up to a minute, also across tokens, and starts over when the network returns", async (t) => {
  const { main, sync, signInWith, waitSeconds } = setUp(t);
  sync.isSuccessful = false;
  await signInWith("first");
  await waitSeconds(16);
  await signInWith("second");
  await waitSeconds(160);
  // The first token fails at 0, 5 and 15, which leaves `retryAttempt` at 3. The second token
  // replaces the pending retry with an attempt at 16, then waits 5 * 2 ** 3 = 40 seconds until 56.
  // The next delay would be 80, so the cap of 60 gives 116 and 176.
  assert.deepEqual(sync.times.splice(0), [0, 5, 15, 16, 56, 116, 176]);

  main.setOnline(false);
  await signInWith("third");
  await waitSeconds(124);
  // The third token made no attempt while offline. The event at 300 resets the count, so the next
  // retry comes after 5 seconds, not 60.
  main.setOnline(true);
  await waitSeconds(5);
  assert.deepEqual(sync.times, [300, 305]);
});

test("without an access token, the session stays if the main process may hold a credential", async (t) => {
  const { main, sync, signInWith } = setUp(t);
  // A failed check proves nothing about the credential, so it causes neither a sync nor a
  // sign-out. The one expected sync comes from the second sign-in.
  main.handlers[AUTHORITY] = () => Promise.reject(new Error("No handler"));
  await signInWith(null);
  main.handlers[AUTHORITY] = () => ({ hasRefreshAuthority: true });
  await signInWith(null);
  assert.deepEqual([sync.times.length, main.listRequests(COMMIT)], [1, []]);
});

test("without any credential, signs out and retries until that is saved", async (t) => {
  const { main, signInWith, waitSeconds } = setUp(t);
  main.handlers[AUTHORITY] = () => ({ hasRefreshAuthority: false });
  // Commits are tried at 0, 5 and 10 seconds, and the third succeeds. After 9 seconds the page
  // must therefore still be signed in.
  main.handlers[COMMIT] = () => ({ success: main.listRequests(COMMIT).length === 3 });
  await signInWith(null);
  await waitSeconds(9);
  assert.equal(getState().palvix.isAuthenticated, true);
  await waitSeconds(20);
  assert.deepEqual([getState().palvix.isAuthenticated, main.listRequests(COMMIT).length], [false, 3]);
});

test("a sign-in during the credential check is not signed out by its answer", async (t) => {
  const { main, signInWith } = setUp(t);
  main.handlers[AUTHORITY] = () => {
    main.setState({ isAuthenticated: true, userHash: "mara", accessToken: "new" });
    return { hasRefreshAuthority: false };
  };
  await signInWith(null);
  assert.deepEqual(main.listRequests(COMMIT), []);
});
