/*
 * Signs accounts out under unfavourable conditions: offline, with a page that will not close, with
 * failing storage, and with a locked credential store. The tests check both ends, namely what the
 * service was asked to revoke and which accounts remain here. Interrupted sign-outs are simulated
 * by making one step fail, ending the run and starting another on the same saved data. Such a
 * restart finishes its work in the call that seeds the workspace cookies, so the tests make that
 * call before looking at the result.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { session } from "electron";
import { credentialStoreControls } from "../../../runtime/shell/system/safeStorage.ts";
import { JONAH, MARA } from "../../../service/users.ts";
import { PALVIX_ACCOUNT_DISCONNECTED, PALVIX_PENDING_LOGIN_STARTED } from "../../store/actions.shared.ts";
import {
  PAGE,
  saveAccounts,
  service,
  signInLinked,
  startAccounts,
  startWithAccounts,
} from "../../testing/accounts/testAccounts.ts";

/**
 * A function and not a shared value, because each test needs fresh sessions that no earlier test
 * has revoked.
 */
const signInBoth = () => Promise.all([MARA, JONAH].map(({ userHash }) => service.signIn(userHash)));
const BOTH = [MARA.userHash, JONAH.userHash];
/**
 * Serves as the disconnect request, as the payload of a disconnect action and as a request to
 * resolve a session.
 */
const mara = { userHash: MARA.userHash, partitions: [] };
const jonah = { userHash: JONAH.userHash, partitions: [] };

test("signing out of all queues each session once, including a pending login's", async (t) => {
  const zorbel = await startWithAccounts(t, await signInLinked(MARA.userHash, JONAH.userHash));
  const pending = { ...(await service.signIn(MARA.userHash)), pendingLoginId: "attempt" };
  zorbel.dispatch({ type: PALVIX_PENDING_LOGIN_STARTED, payload: pending });
  // Offline, the jobs cannot be completed, so they stay in the queue where they can be counted.
  zorbel.network.isOffline = true;
  assert.deepEqual(await zorbel.logoutAllAccounts(PAGE), { success: true, remoteRevocation: "pending" });
  // Three jobs are expected: one for each linked account, and a third for the pending login, which
  // is a separate session of the first user.
  assert.deepEqual(
    zorbel.readPersistedPalvixRevocationJobs().map(({ userHash }) => userHash),
    [...BOTH, MARA.userHash],
  );
});

test("a held meeting is closed before the session ends, and delays the sign-out by 5 s at most", async (t) => {
  const zorbel = await startWithAccounts(t, await signInBoth());
  // This promise does not settle, so only the timeout can let the sign-out continue.
  const close = t.mock.fn((_userHashes: unknown) => new Promise<void>(() => {}));
  zorbel.prepareForSignOut(close);
  // Only setTimeout is mocked. The real setImmediate below still lets pending promise callbacks
  // run while the mocked clock stands at 4999 ms.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const revocations = service.authority.revocations.length;
  const signOut = zorbel.disconnectAccount(PAGE, mara);
  t.mock.timers.tick(4999);
  await new Promise(setImmediate);
  assert.deepEqual(close.mock.calls[0]?.arguments, [[MARA.userHash]]);
  assert.equal(service.authority.revocations.length, revocations);
  // During the wait the tokens are still valid at the service, yet a refresh must already be
  // refused, or it could store new tokens for an account that is leaving.
  const meanwhile = await zorbel.resolveAuthSession(PAGE, mara);
  assert.equal(!meanwhile.ok && meanwhile.error.message, "Zorbel sign-out is in progress.");
  // Brings the clock to exactly 5000 ms, which ends the wait. The real timers are then restored
  // for the rest of the sign-out.
  t.mock.timers.tick(1);
  t.mock.timers.reset();
  assert.deepEqual(await signOut, { success: true, remoteRevocation: "complete" });
});

test("an account that survives a failed sign-out is refreshed again, and goes at the next start", async (t) => {
  const zorbel = await startWithAccounts(t, await signInBoth());
  const onboarding = session.fromPartition(`persist:zorbel-onboarding-${MARA.userHash}`);
  // Clearing this partition belongs to the local removal, which comes after the revocation was
  // queued. Its failure therefore leaves a queued job together with an account that is still
  // listed.
  const clear = t.mock.method(onboarding, "clearStorageData", () => Promise.reject(new Error("Busy")));
  zorbel.network.isOffline = true;
  await assert.rejects(zorbel.disconnectAccount(PAGE, mara));
  clear.mock.restore();
  zorbel.network.isOffline = false;
  assert.deepEqual(zorbel.listUsers(), BOTH);
  // The failed sign-out must lift its block on refreshes, or the surviving account would be
  // unusable until the next start.
  assert.ok((await zorbel.resolveAuthSession(PAGE, mara)).ok);

  zorbel.end();
  const next = await startAccounts(t);
  await next.seedWorkspaceCookiesFromPersistedState();
  // The restart completes the removal for Mara alone; Jonah had no job in the queue.
  assert.deepEqual(next.listUsers(), [JONAH.userHash]);
});

test("a pending login whose sign-out was interrupted is not resumed at the next start", async (t) => {
  const zorbel = await startWithAccounts(t, []);
  const pending = { ...(await service.signIn(MARA.userHash)), pendingLoginId: "attempt" };
  zorbel.dispatch({ type: PALVIX_PENDING_LOGIN_STARTED, payload: pending });
  // Puts the pending login on disk before state writes begin to fail, so that the next start has
  // something to resume.
  zorbel.flushPendingStatePersistence();
  zorbel.network.isOffline = true;
  zorbel.failStateWrites();
  await assert.rejects(zorbel.logoutAllAccounts(PAGE));
  zorbel.end();

  const next = await startAccounts(t);
  // Confirms the starting point: the pending login was indeed loaded again, so its later absence
  // is due to the cleanup.
  assert.ok(next.getState().palvix.pendingLogin);
  await next.seedWorkspaceCookiesFromPersistedState();
  assert.equal(next.getState().palvix.pendingLogin, null);
});

test("a new sign-in is kept at the next start although the user's last sign-out was interrupted", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  const onboarding = session.fromPartition(`persist:zorbel-onboarding-${MARA.userHash}`);
  const clear = t.mock.method(onboarding, "clearStorageData", () => Promise.reject(new Error("Busy")));
  zorbel.network.isOffline = true;
  await assert.rejects(zorbel.disconnectAccount(PAGE, mara));
  clear.mock.restore();
  // A new session for the same user, while the old account is still listed and its revocation is
  // still queued.
  const pending = { ...(await service.signIn(MARA.userHash)), pendingLoginId: "attempt" };
  zorbel.dispatch({ type: PALVIX_PENDING_LOGIN_STARTED, payload: pending });
  zorbel.flushPendingStatePersistence();
  zorbel.end();

  const next = await startAccounts(t);
  await next.seedWorkspaceCookiesFromPersistedState();
  // Cleanup by user alone would remove this login as well, because the queued job carries the same
  // user hash.
  assert.ok(next.getState().palvix.pendingLogin);
});

test("discovery does not bring back a linked account whose revocation is queued or under way", async (t) => {
  // Offline, the revocation is left in the queue before discovery starts. Online, the disconnect
  // runs while the discovery request awaits its answer. In both cases the service's answer may
  // still name Jonah.
  for (const isOffline of [true, false]) {
    const zorbel = await startWithAccounts(t, await signInLinked(MARA.userHash, JONAH.userHash));
    await zorbel.resolveAuthSession(PAGE, mara);
    if (isOffline) {
      zorbel.network.isOffline = true;
      await zorbel.disconnectAccount(PAGE, jonah);
      zorbel.network.isOffline = false;
    } else {
      zorbel.network.beforeAnswer = () => zorbel.disconnectAccount(PAGE, jonah);
    }
    const result = await zorbel.discoverLinkedAccounts(PAGE, mara);
    // Checks the answer to the page and, below, the stored list, as the account could return
    // through either.
    assert.deepEqual(result.ok && result.value.data.accounts.map(({ user_hash }) => user_hash), [
      MARA.userHash,
    ]);
    assert.deepEqual(zorbel.listUsers(), [MARA.userHash]);
  }
});

test("no single account can be removed while the credential store is locked, or was at launch", async (t) => {
  // The lock setting is shared by the tests in this process, so it is released even if an
  // assertion fails midway.
  t.after(() => credentialStoreControls.forceLocked(false));
  await saveAccounts(t, await signInBoth());
  const revocations = service.authority.revocations.length;
  // The first pass starts locked and is unlocked before the attempt, the second does the reverse.
  // Unlocking later is not enough, because the sign-ins could not be read at launch.
  for (const isLockedAtLaunch of [true, false]) {
    credentialStoreControls.forceLocked(isLockedAtLaunch);
    const zorbel = await startAccounts(t);
    credentialStoreControls.forceLocked(!isLockedAtLaunch);
    // The removal is tried by three routes: the sign-out itself, an action sent by a page, and a
    // direct dispatch. Each must refuse on its own.
    await assert.rejects(zorbel.disconnectAccount(PAGE, mara), /credential store/);
    const action = { type: PALVIX_ACCOUNT_DISCONNECTED, payload: mara };
    assert.deepEqual(await zorbel.commitPageAction(PAGE, action), { success: false });
    assert.throws(() => zorbel.dispatch(action), /credential store/);
    // Forces out any write that is still waiting, so that the final check would reveal accounts
    // lost on disk.
    zorbel.flushPendingStatePersistence();
    zorbel.end();
  }
  credentialStoreControls.forceLocked(false);
  assert.deepEqual((await startAccounts(t)).listUsers(), BOTH);
  // The refusal must come before the revocation, or the accounts would stay listed with sessions
  // that have ended.
  assert.equal(service.authority.revocations.length, revocations);
});

test("signing out of all works with a locked store, and reports that the sessions are still active", async (t) => {
  t.after(() => credentialStoreControls.forceLocked(false));
  for (const isLockedAtLaunch of [true, false]) {
    // Saved anew in each pass, since the previous one signed everybody out.
    await saveAccounts(t, await signInBoth());
    credentialStoreControls.forceLocked(isLockedAtLaunch);
    const zorbel = await startAccounts(t);
    credentialStoreControls.forceLocked(true);
    // The sign-out succeeds on this computer, while the second field tells the page that the
    // sessions at the service could not be ended.
    assert.deepEqual(await zorbel.logoutAllAccounts(PAGE), {
      success: true,
      remoteRevocation: "credential-rejected",
    });
    zorbel.end();
    // Unlocked before the restart, so that an empty list means the accounts are gone and not
    // merely unreadable.
    credentialStoreControls.forceLocked(false);
    assert.deepEqual((await startAccounts(t)).listUsers(), []);
  }
});
