import assert from "node:assert/strict";
import { test } from "node:test";
import type { SignedInAccount } from "../../../service/scriptedSignIn.ts";
import { JONAH, MARA } from "../../../service/users.ts";
import { PALVIX_ACCOUNT_DISCONNECTED, PALVIX_PENDING_LOGIN_STARTED } from "../../store/actions.shared.ts";
import {
  PAGE,
  service,
  signInLinked,
  startAccounts,
  startWithAccounts,
} from "../../testing/accounts/testAccounts.ts";

type Zorbel = Awaited<ReturnType<typeof startWithAccounts>>;

/** Returns a function that commits the pending login. */
function startSignIn(zorbel: Zorbel, { refreshToken, ...account }: SignedInAccount): () => void {
  const request = { ...account, pendingLoginId: "attempt" };
  zorbel.dispatch({ type: PALVIX_PENDING_LOGIN_STARTED, payload: { ...request, refreshToken } });
  return () => assert.ok(zorbel.commitPendingLogin(PAGE, request));
}

function completeSignIn(zorbel: Zorbel, account: SignedInAccount): void {
  startSignIn(zorbel, account)();
}

async function drainRevocations(zorbel: Zorbel): Promise<void> {
  const queue = await zorbel.load<typeof import("./revocationQueue.ts")>(
    "../palvix/tokens/revocationQueue.ts",
  );
  await queue.retryPendingPalvixRevocations();
}

const listLiveUsers = ({ refreshToken }: SignedInAccount) =>
  service.authority.sessions.find(({ refreshTokens }) => refreshTokens.includes(refreshToken))
    ?.liveUserHashes;

test("signing in again ends the account's old session", async (t) => {
  const old = await service.signIn(MARA.userHash);
  const zorbel = await startWithAccounts(t, [old]);
  const fresh = await service.signIn(MARA.userHash);
  completeSignIn(zorbel, fresh);
  await drainRevocations(zorbel);
  assert.deepEqual([old, fresh].map(listLiveUsers), [[], [MARA.userHash]]);
});

test("a session that a linked account still uses is not touched until one of them signs out", async (t) => {
  const [mara, jonah] = [MARA.userHash, JONAH.userHash];
  for (const [signedOut, remaining] of [
    [mara, [[jonah], []]],
    [jonah, [[], [mara]]],
    [undefined, [[], []]],
  ] as const) {
    const [old, linked] = await signInLinked(mara, jonah);
    const zorbel = await startWithAccounts(t, [old, linked]);
    const [fresh] = await signInLinked(mara, jonah);
    const commit = startSignIn(zorbel, fresh);
    const request = { userHash: mara, pendingLoginId: "attempt" };
    assert.ok((await zorbel.discoverLinkedAccounts(PAGE, request)).ok);
    commit();
    assert.deepEqual(zorbel.readPersistedPalvixRevocationJobs(), []);

    const { remoteRevocation } = signedOut
      ? await zorbel.disconnectAccount(PAGE, { userHash: signedOut, partitions: [] })
      : await zorbel.logoutAllAccounts(PAGE);
    assert.equal(remoteRevocation, "complete");
    await drainRevocations(zorbel);
    assert.deepEqual([old, fresh].map(listLiveUsers), remaining);
  }
});

test("a crash right after the new sign-in is saved does not lose the old session's revocation", async (t) => {
  const old = await service.signIn(MARA.userHash);
  const zorbel = await startWithAccounts(t, [old]);
  const commit = startSignIn(zorbel, await service.signIn(MARA.userHash));
  const store = await zorbel.load<typeof import("../../store/store.shared.ts")>("../store/store.shared.ts");
  const queued: string[] = [];
  store.subscribeBeforeDispatch(() => {
    queued.push(...zorbel.readPersistedPalvixRevocationJobs().map(({ refreshToken }) => refreshToken));
  });
  commit();
  assert.deepEqual(queued, [old.refreshToken]);
});

for (const moment of ["before", "after"]) {
  test(`cancelling a sign-in ${moment} its linked accounts are found ends its session only`, async (t) => {
    const old = await service.signIn(MARA.userHash);
    const zorbel = await startWithAccounts(t, [old]);
    const [fresh] = await signInLinked(MARA.userHash, JONAH.userHash);
    startSignIn(zorbel, fresh);
    const cancel = () => zorbel.cancelPendingLogin("attempt");
    const request = { userHash: MARA.userHash, pendingLoginId: "attempt" };
    if (moment === "after") assert.ok((await zorbel.discoverLinkedAccounts(PAGE, request)).ok);
    assert.deepEqual([cancel(), cancel()], [true, false]);
    await drainRevocations(zorbel);
    assert.deepEqual([old, fresh].map(listLiveUsers), [[MARA.userHash], []]);
    assert.deepEqual([zorbel.listUsers(), zorbel.getState().palvix.pendingLogin], [[MARA.userHash], null]);
  });
}

test("a linked account that is signed out after another sign-in does not come back", async (t) => {
  const zorbel = await startWithAccounts(t, await signInLinked(MARA.userHash, JONAH.userHash));
  const [fresh] = await signInLinked(MARA.userHash, JONAH.userHash);
  const { userHash } = MARA;
  const commit = startSignIn(zorbel, fresh);
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash, pendingLoginId: "attempt" })).ok);
  commit();
  await drainRevocations(zorbel);
  assert.ok((await zorbel.resolveAuthSession(PAGE, { userHash: JONAH.userHash })).ok);
  await zorbel.disconnectAccount(PAGE, { userHash: JONAH.userHash, partitions: [] });
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash })).ok);
  assert.deepEqual(zorbel.listUsers(), [userHash]);
});

test("signing out during another sign-in also ends the sessions that it would have left behind", async (t) => {
  for (const [signedOut, remaining] of [
    [JONAH.userHash, [MARA.userHash]],
    [MARA.userHash, []],
  ] as const) {
    const zorbel = await startWithAccounts(t, await signInLinked(MARA.userHash, JONAH.userHash));
    const [fresh] = await signInLinked(MARA.userHash, JONAH.userHash);
    startSignIn(zorbel, fresh);
    await zorbel.disconnectAccount(PAGE, { userHash: signedOut, partitions: [] });
    await drainRevocations(zorbel);
    assert.deepEqual(listLiveUsers(fresh), remaining);
  }
});

test("a sign-out is not reported as refused because the account had left another session before", async (t) => {
  const [mara, jonah] = [MARA.userHash, JONAH.userHash];
  const zorbel = await startWithAccounts(t, await signInLinked(mara, jonah));
  const signOut = () => zorbel.disconnectAccount(PAGE, { userHash: jonah, partitions: [] });
  await signOut();
  completeSignIn(zorbel, await service.signIn(jonah));
  assert.equal((await signOut()).remoteRevocation, "complete");
});

test("a linked account whose old session has ended gets the session of the new sign-in", async (t) => {
  const [mara, jonah] = [MARA.userHash, JONAH.userHash];
  const zorbel = await startWithAccounts(t, await signInLinked(mara, jonah));
  for (const userHash of [mara, jonah]) service.authority.revoke(userHash);
  const [fresh] = await signInLinked(mara, jonah);
  const commit = startSignIn(zorbel, fresh);
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash: mara, pendingLoginId: "attempt" })).ok);
  commit();
  await drainRevocations(zorbel);
  assert.ok(!(await zorbel.resolveAuthSession(PAGE, { userHash: jonah })).ok);
  const sessionEnd = { type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: jonah } };
  assert.ok((await zorbel.commitPageAction(PAGE, sessionEnd)).success);
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash: mara })).ok);
  assert.ok((await zorbel.resolveAuthSession(PAGE, { userHash: jonah })).ok);
});

test("a session that one account has left ends when the service ends it for the other", async (t) => {
  const [mara, jonah] = [MARA.userHash, JONAH.userHash];
  const [shared, linked] = await signInLinked(mara, jonah);
  const zorbel = await startWithAccounts(t, [shared, linked]);
  completeSignIn(zorbel, await service.signIn(mara));
  service.authority.revoke(jonah);
  const sessionEnd = { type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: jonah } };
  assert.ok((await zorbel.commitPageAction(PAGE, sessionEnd)).success);
  await drainRevocations(zorbel);
  assert.deepEqual(listLiveUsers(shared), []);
});

test("the old session may rotate during the sign-in without taking the new one with it", async (t) => {
  const old = await service.signIn(MARA.userHash);
  const zorbel = await startWithAccounts(t, [old]);
  const fresh = await service.signIn(MARA.userHash);
  const commit = startSignIn(zorbel, fresh);
  const { userHash } = MARA;
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash, pendingLoginId: "attempt" })).ok);
  assert.ok((await zorbel.resolveAuthSession(PAGE, { userHash })).ok);
  commit();
  await drainRevocations(zorbel);
  assert.deepEqual([old, fresh].map(listLiveUsers), [[], [userHash]]);
});

test("a sign-in that is completed twice does not revoke its own session", async (t) => {
  const account = await service.signIn(MARA.userHash);
  const zorbel = await startWithAccounts(t, [account]);
  await zorbel.resolveAuthSession(PAGE, { userHash: MARA.userHash });
  completeSignIn(zorbel, account);
  assert.deepEqual(zorbel.readPersistedPalvixRevocationJobs(), []);
});

test("a late rejection of the old token is not reported as the end of the new session", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  service.authority.revoke(MARA.userHash);
  const fresh = await service.signIn(MARA.userHash);
  zorbel.network.beforeAnswer = () => completeSignIn(zorbel, fresh);
  const result = await zorbel.resolveAuthSession(PAGE, { userHash: MARA.userHash });
  assert.equal(!result.ok && result.error.code, "AUTH_STATE_CHANGED");
});

test("the end of the old session does not drop the pending login that replaces it", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  service.authority.revoke(MARA.userHash);
  startSignIn(zorbel, await service.signIn(MARA.userHash));
  const result = await zorbel.resolveAuthSession(PAGE, { userHash: MARA.userHash });
  assert.equal(!result.ok && result.error.code, "AUTH_STATE_CHANGED");
  zorbel.flushPendingStatePersistence();
  zorbel.end();

  const next = await startAccounts(t);
  await next.seedWorkspaceCookiesFromPersistedState();
  assert.ok(next.getState().palvix.pendingLogin);
});

test("a sign-in that the browser answers while the ended account is being removed is kept", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  const fresh = await service.signIn(MARA.userHash);
  const sessionEnd = { type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: MARA.userHash } };
  const removal = zorbel.commitPageAction(PAGE, sessionEnd);
  const commit = startSignIn(zorbel, fresh);
  assert.deepEqual(await removal, { success: false });
  commit();
  assert.deepEqual(zorbel.listUsers(), [MARA.userHash]);
});

test("a pending login whose session has ended is dropped, and the user's other session is kept", async (t) => {
  const { userHash } = MARA;
  const ended = await service.signIn(userHash);
  service.authority.revoke(userHash);
  const zorbel = await startWithAccounts(t, [await service.signIn(userHash)]);
  startSignIn(zorbel, ended);
  const result = await zorbel.resolveAuthSession(PAGE, { userHash, pendingLoginId: "attempt" });
  assert.equal(!result.ok && result.error.code, "REFRESH_TOKEN_REVOKED");
  assert.equal(zorbel.getState().palvix.pendingLogin, null);
  assert.ok((await zorbel.resolveAuthSession(PAGE, { userHash })).ok);
});
