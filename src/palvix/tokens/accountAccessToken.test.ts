import assert from "node:assert/strict";
import { beforeEach, type TestContext, test } from "node:test";
import { net } from "electron";
import { MS_PER_DAY, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import type { StoredAccount } from "../../store/accounts/accounts.shared.ts";
import { PALVIX_ACCOUNTS_LOADED, PALVIX_LOGIN_SUCCEEDED } from "../../store/actions.shared.ts";
import { createAccessToken, createRefreshToken, ISSUED_AT } from "../../testing/accounts/tokenFixtures.ts";
import { createTestFetch, flush, refusal } from "../../testing/testFetch.ts";
import { start, useNewProfile } from "../../testing/testLaunch.ts";
import { buildRotatedLineageAccounts } from "./lineageCommit.ts";

beforeEach((t) => void useNewProfile(t as TestContext));

const LINKED = [
  { userId: 1, userHash: "ada" },
  { userId: 2, userHash: "ben" },
];
const lineage = Array.from({ length: 5 }, (_, rotations) => createRefreshToken(LINKED, rotations));
const accessFor = (seconds: number) => createAccessToken(LINKED, { exp: ISSUED_AT + seconds });

function account(userHash: string, rotations: number, accessToken = accessFor(120)): StoredAccount {
  return {
    userHash,
    email: `${userHash}@example.com`,
    accessToken,
    refreshToken: lineage[rotations]!,
    expiresAt: 1,
  };
}

/** Signs in two linked accounts whose access tokens are about to expire. */
async function setUp(t: TestContext, intercept?: (userHash: string) => Promise<Response | undefined>) {
  t.mock.timers.enable({ apis: ["Date", "setTimeout"], now: ISSUED_AT * 1000 });
  const zorbel = await start();
  zorbel.dispatch({ type: PALVIX_LOGIN_SUCCEEDED, payload: account("ada", 0) });
  zorbel.dispatch({ type: PALVIX_ACCOUNTS_LOADED, payload: { accounts: [account("ben", 0)] } });
  const service = { date: new Date() };
  const { fetchImpl, requests } = createTestFetch(async ({ body, headers: sent }) => {
    const next = lineage.indexOf(body.refresh_token!) + 1;
    const userHash = sent["x-user"]!;
    const tokens = {
      access_token: accessFor(3600 + next),
      refresh_token: lineage[next],
      user_hash: userHash,
    };
    const headers = { date: service.date.toUTCString() };
    return (await intercept?.(userHash)) ?? Response.json(tokens, { headers });
  });
  t.mock.method(net, "fetch", fetchImpl);
  const { getFreshAccountAccessToken } = await zorbel.load<typeof import("./accountAccessToken.ts")>(
    "../palvix/tokens/accountAccessToken.ts",
  );
  return {
    ...zorbel,
    ...(await zorbel.load<typeof import("./seedAuthority.ts")>("../palvix/tokens/seedAuthority.ts")),
    ...(await zorbel.load<typeof import("./rotatedAccessTokens.ts")>(
      "../palvix/tokens/rotatedAccessTokens.ts",
    )),
    service,
    getToken: getFreshAccountAccessToken,
    listSpent: () => requests.map(({ body }) => lineage.indexOf(body.refresh_token!)),
  };
}

const listHeld = (zorbel: Awaited<ReturnType<typeof start>>) =>
  zorbel.getState().palvix.accounts.map(({ refreshToken }) => lineage.indexOf(refreshToken));

test("a burst of calls rotates each account once, durably and without a replay", async (t) => {
  const zorbel = await setUp(t);
  const tokens = await Promise.all(["ada", "ben", "ada", "ben", "ada"].map((hash) => zorbel.getToken(hash)));
  assert.deepEqual(tokens, [3601, 3602, 3601, 3602, 3601].map(accessFor));
  assert.deepEqual(zorbel.listSpent(), [0, 1]);
  zorbel.end();
  assert.deepEqual(listHeld(await start()), [2, 2]);
});

test("rotates a token with time left only if the service has rejected that very token", async (t) => {
  const zorbel = await setUp(t);
  const token = await zorbel.getToken("ada");
  assert.equal(await zorbel.getToken("ada", "an older token"), token);
  const replacements = await Promise.all([zorbel.getToken("ada", token), zorbel.getToken("ada", token)]);
  assert.deepEqual(replacements, [accessFor(3602), accessFor(3602)]);
});

test("offers a rotated session for reuse for 20 s", async (t) => {
  const zorbel = await setUp(t);
  const clock = t.mock.method(performance, "now", () => 0);
  const accessToken = await zorbel.getToken("ada");
  assert.equal(zorbel.getRecentlyRotatedStoredSession("ada")?.accessToken, accessToken);
  assert.equal(zorbel.getRecentlyRotatedStoredSession("ben"), undefined);
  clock.mock.mockImplementation(() => 20_000);
  assert.equal(zorbel.getRecentlyRotatedStoredSession("ada"), undefined);
});

test("rotates a token when it expires by the service's clock, however wrong the local one is", async (t) => {
  const zorbel = await setUp(t);
  const clock = t.mock.method(performance, "now", () => 0);
  t.mock.timers.setTime(ISSUED_AT * 1000 + MS_PER_DAY);
  const accessToken = await zorbel.getToken("ada");
  assert.equal(zorbel.getRecentlyRotatedStoredSession("ada")?.accessToken, accessToken);
  t.mock.timers.setTime(ISSUED_AT * 1000 + MS_PER_DAY + 57 * MS_PER_MINUTE);
  assert.equal(await zorbel.getToken("ada"), accessToken);

  // The clock is corrected.
  t.mock.timers.setTime(ISSUED_AT * 1000 + 58 * MS_PER_MINUTE);
  clock.mock.mockImplementation(() => 58 * MS_PER_MINUTE);
  assert.equal(await zorbel.getToken("ada"), accessToken);
  clock.mock.mockImplementation(() => 59 * MS_PER_MINUTE);
  assert.notEqual(await zorbel.getToken("ada"), accessToken);
  assert.deepEqual(zorbel.listSpent(), [0, 1]);
});

test("replaces an expired token that the service has repeated from an earlier answer", async (t) => {
  const zorbel = await setUp(t);
  t.mock.timers.setTime(ISSUED_AT * 1000 + MS_PER_DAY);
  zorbel.service.date = new Date();
  await zorbel.getToken("ada");
  await zorbel.getToken("ada");
  assert.deepEqual(zorbel.listSpent(), [0, 1]);
});

test("shares a failure with callers of the same account, but not with a linked account", async (t) => {
  const zorbel = await setUp(t, async (userHash) => (userHash === "ada" ? refusal(409) : undefined));
  const outcomes = await Promise.allSettled(["ada", "ada", "ben"].map((hash) => zorbel.getToken(hash)));
  assert.deepEqual(
    outcomes.map(({ status }) => status),
    ["rejected", "rejected", "fulfilled"],
  );
  assert.deepEqual(zorbel.listSpent(), [0, 0]);
});

test("drops a rotation that a sign-out or a new sign-in overtook", async (t) => {
  let network = Promise.withResolvers<undefined>();
  const zorbel = await setUp(t, () => network.promise);
  const interrupted = zorbel.getToken("ada");
  await flush();
  const resume = zorbel.suspendWorkspaceAuthSeeding("ada");
  network.resolve(undefined);
  await assert.rejects(interrupted, /auth changed during token refresh/);
  await assert.rejects(zorbel.getToken("ada"), /sign-out is in progress/);
  assert.deepEqual(listHeld(zorbel), [0, 0]);

  resume();
  network = Promise.withResolvers();
  const overtaken = zorbel.getToken("ada");
  await flush();
  zorbel.dispatch({
    type: PALVIX_ACCOUNTS_LOADED,
    payload: { accounts: [account("ada", 3, accessFor(999))] },
  });
  network.resolve(undefined);
  assert.equal(await overtaken, accessFor(999));
  assert.equal(listHeld(zorbel)[0], 3);
});

test("does not use rotated tokens that could not be saved", async (t) => {
  const zorbel = await setUp(t);
  zorbel.openDatabase().exec("PRAGMA query_only = ON");
  await assert.rejects(zorbel.getToken("ada"));
  assert.deepEqual(listHeld(zorbel), [0, 0]);
});

test("moves older linked accounts forward and adopts a linked account's newer token", () => {
  const stranger = { ...account("cy", 0), refreshToken: createRefreshToken([{ userId: 3, userHash: "cy" }]) };
  const commit = (bensRotations: number) =>
    buildRotatedLineageAccounts(
      [account("ada", 1), account("ben", bensRotations), stranger],
      lineage[1]!,
      account("ada", 2),
    );
  assert.deepEqual(commit(0), [account("ada", 2), account("ben", 2)]);
  assert.deepEqual(commit(4), [account("ada", 4)]);
});
