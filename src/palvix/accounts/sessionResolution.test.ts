/*
 * Runs session resolution against a test service and checks what reaches the page, the state and
 * the disk. The cases cover shared rotations, a sign-out or a failed save in the middle of one,
 * pending logins, and discovery that overlaps a rotation. Several use a network hook that runs
 * just before the service answers, which places the competing change exactly inside the request.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JONAH, MARA } from "../../../service/users.ts";
import { PALVIX_PENDING_LOGIN_STARTED } from "../../store/actions.shared.ts";
import {
  PAGE,
  service,
  signInLinked,
  startAccounts,
  startWithAccounts,
} from "../../testing/accounts/testAccounts.ts";

const { userHash } = MARA;

test("concurrent requests share one rotation, which reaches the disk for the whole lineage", async (t) => {
  const accounts = await signInLinked(userHash, JONAH.userHash);
  const zorbel = await startWithAccounts(t, accounts);
  const [first, second] = await Promise.all([1, 2].map(() => zorbel.resolveAuthSession(PAGE, { userHash })));
  assert.ok(first?.ok && second?.ok);
  assert.equal(second.value.accessToken, first.value.accessToken);
  // Pins the exact fields of the answer, so that a refresh token added to it by mistake fails the
  // test.
  assert.deepEqual(Object.keys(first.value), ["accessToken", "expiresAt", "refreshTokenStatus", "userHash"]);
  assert.equal(zorbel.listRotations().length, 1);

  // Ending this run and starting another makes the next read come from the disk instead of memory.
  zorbel.end();
  const newest = service.authority.sessions.at(-1)?.refreshTokens.at(-1);
  assert.notEqual(newest, accounts[0].refreshToken);
  assert.deepEqual(
    (await startAccounts(t)).readAccounts().map(({ refreshToken }) => refreshToken),
    [newest, newest],
  );
});

test("a rotation that is overtaken by a disconnect is not stored", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(userHash)]);
  // The disconnect runs after the request was sent and before its answer arrives, so the account
  // is gone by the time the tokens could be saved.
  zorbel.network.beforeAnswer = () => zorbel.disconnectAccount(PAGE, { userHash, partitions: [] });
  assert.deepEqual(await zorbel.resolveAuthSession(PAGE, { userHash }), {
    ok: false,
    error: {
      status: 409,
      code: "AUTH_STATE_CHANGED",
      message: "Zorbel auth state changed while validation was in flight.",
    },
  });
  assert.deepEqual(zorbel.listUsers(), []);
});

test("a rotation that cannot be saved is reported and leaves the state unchanged", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(userHash)]);
  const before = zorbel.getState();
  zorbel.failStateWrites();
  const result = await zorbel.resolveAuthSession(PAGE, { userHash });
  assert.equal(!result.ok && result.error.code, "LOCAL_AUTH_PERSIST_FAILED");
  // Compares identity, not content: the state must be the very same object, so no update may have
  // been applied.
  assert.equal(zorbel.getState(), before);
});

test("a pending login is rotated, stages its linked accounts and commits only its own tokens", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(userHash)]);
  const stored = zorbel.readAccounts();
  // A second session of the user who already has a stored account, so that a mix-up between stored
  // and pending tokens shows.
  const [signedIn] = await signInLinked(userHash, JONAH.userHash);
  const pendingLoginId = "attempt";
  zorbel.dispatch({
    type: PALVIX_PENDING_LOGIN_STARTED,
    payload: { ...signedIn, email: null, pendingLoginId },
  });

  const stale = await zorbel.resolveAuthSession(PAGE, { userHash, pendingLoginId: "abandoned" });
  assert.equal(!stale.ok && stale.error.status, 409, "must not fall back to the stored account");
  const resolved = await zorbel.resolveAuthSession(PAGE, { userHash, pendingLoginId });
  assert.ok(resolved.ok);
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash, pendingLoginId })).ok);
  // Neither the rotation nor the discovery may touch the stored accounts before the commit.
  assert.deepEqual(zorbel.readAccounts(), stored);

  const { accessToken, expiresAt } = resolved.value;
  const request = { accessToken, expiresAt, userHash, pendingLoginId, email: MARA.email };
  const before = zorbel.getState();
  // Each entry spoils a valid request in one way. The last adds a field that the page has no
  // business sending, which must be refused as well.
  for (const change of [
    { accessToken: "other" },
    { userHash: JONAH.userHash },
    { pendingLoginId: "abandoned" },
    { refreshToken: "" },
  ]) {
    assert.equal(zorbel.updatePendingLoginFromPage(PAGE, { ...request, ...change }), false);
    assert.equal(zorbel.commitPendingLogin(PAGE, { ...request, ...change }), false);
  }
  assert.equal(zorbel.getState(), before);

  assert.ok(zorbel.updatePendingLoginFromPage(PAGE, { ...request, email: null }));
  assert.ok(zorbel.commitPendingLogin(PAGE, request));
  // After the commit both users hold the pending session's latest token, which has replaced the
  // older session of the first user.
  const newest = service.authority.sessions.at(-1)?.refreshTokens.at(-1);
  assert.deepEqual(
    zorbel.readAccounts().map(({ refreshToken }) => refreshToken),
    [newest, newest],
  );
});

test("discovery survives a linked account's rotation, and keeps the newest refresh token", async (t) => {
  const zorbel = await startWithAccounts(t, await signInLinked(MARA.userHash, JONAH.userHash));
  await zorbel.resolveAuthSession(PAGE, { userHash: MARA.userHash });
  // Jonah's account shares Mara's session, so this rotation replaces the refresh token that the
  // running discovery started with.
  zorbel.network.beforeAnswer = () => zorbel.resolveAuthSession(PAGE, { userHash: JONAH.userHash });
  assert.ok((await zorbel.discoverLinkedAccounts(PAGE, { userHash: MARA.userHash })).ok);
  // The sign-in's token is at index 0, Mara's rotation added index 1 and Jonah's index 2. Had
  // discovery written back what it started with, the accounts would hold index 1.
  const newest = service.authority.sessions.at(-1)?.refreshTokens[2];
  assert.deepEqual(
    zorbel.readAccounts().map(({ refreshToken }) => refreshToken),
    [newest, newest],
  );
});
