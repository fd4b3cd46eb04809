/*
 * Runs the startup restore against a test service and checks which accounts and tokens remain.
 * `beforeAnswer` lets a test change the state while a refresh request is open, which is how the
 * races are produced.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JONAH, MARA, NOOR } from "../../../../service/users.ts";
import { PALVIX_LOGIN_SUCCEEDED } from "../../../store/actions.shared.ts";
import { PAGE, service, signInLinked, startWithAccounts } from "../../../testing/accounts/testAccounts.ts";

/**
 * Mara and Jonah come from one linked sign-in, Noor from her own, so there are three accounts in
 * two lineages.
 */
const signInThree = async () => [
  ...(await signInLinked(MARA.userHash, JONAH.userHash)),
  await service.signIn(NOOR.userHash),
];

test("rotates linked accounts one after another, without a replay", async (t) => {
  const zorbel = await startWithAccounts(t, await signInThree());
  await zorbel.seedWorkspaceCookiesFromPersistedState();
  // Three accounts mean three rotations. Had Jonah's refresh used the token that Mara's had
  // already replaced, one would be a replay.
  assert.deepEqual(
    zorbel.listRotations().map(({ isReplay }) => isReplay),
    [false, false, false],
  );
  assert.ok(zorbel.readAccounts().every(({ accessToken }) => accessToken));
});

test("disconnects every member of a revoked lineage and no other account", async (t) => {
  const zorbel = await startWithAccounts(t, await signInThree());
  for (const { userHash } of [MARA, JONAH]) service.authority.revoke(userHash);
  await zorbel.seedWorkspaceCookiesFromPersistedState();
  assert.deepEqual(zorbel.listUsers(), [NOOR.userHash]);
});

test("a late rejection of the old session does not disconnect an account that has signed in again", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  service.authority.revoke(MARA.userHash);
  const again = await service.signIn(MARA.userHash);
  // The new sign-in is stored after the old token was sent but before its rejection arrives.
  zorbel.network.beforeAnswer = () => zorbel.dispatch({ type: PALVIX_LOGIN_SUCCEEDED, payload: again });
  await zorbel.seedWorkspaceCookiesFromPersistedState();
  assert.deepEqual(zorbel.readAccounts(), [again]);
});

test("does not write back an account that is signed out during its refresh", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  zorbel.network.beforeAnswer = () => zorbel.logoutAllAccounts(PAGE);
  await zorbel.seedWorkspaceCookiesFromPersistedState();
  assert.deepEqual(zorbel.listUsers(), []);
});

test("holds the shell back for 8 s at most, and finishes in the background", async (t) => {
  const account = await service.signIn(MARA.userHash);
  const zorbel = await startWithAccounts(t, [account]);
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // `resolve()` returns undefined, so `??` goes on to `answer.promise`: the hook reports the
  // request and then holds it open.
  zorbel.network.beforeAnswer = () => asked.resolve() ?? answer.promise;
  // Only `setTimeout` is mocked, so the `setImmediate` below still lets pending promises run.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const mayStart = t.mock.fn();
  void zorbel.seedWorkspaceCookiesFromPersistedState().then(mayStart);
  await asked.promise;
  // The ticks add up: nothing at 7999 ms, released at 8000 ms.
  for (const [milliseconds, callCount] of [
    [7999, 0],
    [1, 1],
  ] as const) {
    t.mock.timers.tick(milliseconds);
    await new Promise(setImmediate);
    assert.equal(mayStart.mock.callCount(), callCount);
  }
  answer.resolve();
  await zorbel.waitForBackgroundWorkspaceSeeding(2500);
  // A changed token proves that the refresh was completed after the shell had been let go.
  assert.notEqual(zorbel.readAccounts()[0]?.refreshToken, account.refreshToken);
});
