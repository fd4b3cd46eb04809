/*
 * Tests how pending browser sign-ins and unconfirmed sign-outs are stored in the `kv` table,
 * merged with plaintext rows, retired and deleted. Calling `launch` again within a test acts as a
 * restart on the same profile, which matters because rows are reconciled when the database is
 * opened and some are deleted only after failing on two launches. Many tests compare the stored
 * keys as well as the decoded records, since a leftover plaintext or fence row shows up only
 * there. The credential store controls outlast a launch, so tests that use them register a reset
 * with `t.after`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { credentialStoreControls } from "../../../runtime/shell/system/safeStorage.ts";
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { launch, loseCredentialKey, useNewProfile } from "../../testing/testLaunch.ts";
import type { PersistedPalvixOAuthRequest } from "./oauthCheckpoints.ts";
import type { PersistedPalvixRevocationJob } from "./revocationJobs.ts";

type Zorbel = Awaited<ReturnType<typeof launch>>;

const CHECKPOINTS = "palvix-oauth-pending-v2";
const REVOCATIONS = "palvix-session-revocations-v2";
/**
 * Fixed once for the whole file, so that records built separately from the same arguments compare
 * as equal.
 */
const now = Date.now();

/**
 * Builds a valid checkpoint without a callback code that expires 25 minutes after `now`. The cast
 * lets tests override fields with invalid values.
 */
function checkpoint(state: string, fields: Partial<PersistedPalvixOAuthRequest> = {}) {
  return {
    version: 2,
    provider: "google",
    appHandler: "ai.palvix.desktop://",
    state,
    rootDomain: PRODUCTION_ROOT,
    codeVerifier: `verifier of ${state}`,
    exchangeNonce: "nonce",
    refreshDeliveryVerifier: "delivery",
    createdAt: now,
    expiresAt: now + 1_500_000,
    ...fields,
  } as PersistedPalvixOAuthRequest;
}

/**
 * Repeating one letter 43 times satisfies the id pattern. The empty access token is valid only
 * because the refresh token is not empty.
 */
function job(letter: string, fields: Partial<PersistedPalvixRevocationJob> = {}) {
  return {
    version: 1,
    id: letter.repeat(43),
    rootDomain: PRODUCTION_ROOT,
    userHash: "someone",
    accessToken: "",
    refreshToken: `token ${letter}`,
    attemptCount: 0,
    createdAt: now,
    status: "pending",
    ...fields,
  } as PersistedPalvixRevocationJob;
}

/**
 * Stores records under the bare key, as earlier versions did. The size limit passed here is above
 * that of both credential rows, so it does not interfere.
 */
function writePlaintext(zorbel: Zorbel, key: string, records: unknown): void {
  zorbel.writeRawRow(zorbel.openDatabase(), key, JSON.stringify(records), 10_000_000);
}

function storedKeys(zorbel: Zorbel): string[] {
  const rows = zorbel.openDatabase().prepare("SELECT key FROM kv ORDER BY key").all();
  return rows.map(({ key }) => String(key));
}

/**
 * Any read that is not "ok" gives an empty list, so an empty result does not tell a missing row
 * from an unreadable one.
 */
function readStates(zorbel: Zorbel): string[] {
  const read = zorbel.getSecretRow(zorbel.openDatabase(), zorbel.OAUTH_CHECKPOINT_ROW);
  const list: PersistedPalvixOAuthRequest[] = read.kind === "ok" ? JSON.parse(read.value) : [];
  return list.map(({ state, cancelledAt }) => (cancelledAt === undefined ? state : `${state} (cancelled)`));
}

test("keeps the four newest OAuth checkpoints and restores them after a restart", async (t) => {
  useNewProfile(t);
  const first = await launch();
  first.persistPalvixOAuthRequest(checkpoint("expired", { createdAt: 1, expiresAt: 2 }));
  // The first of these saves drops the expired checkpoint. Saving "a" again replaces it and moves
  // it to the end, so a, b, c becomes b, c, a.
  for (const state of ["a", "b", "c", "a"]) first.persistPalvixOAuthRequest(checkpoint(state));
  assert.deepEqual(readStates(first), ["b", "c", "a"]);
  // Saving "c" again gives b, a, c. Adding "d" fills the four places, and "e" then pushes out "b",
  // the oldest.
  first.persistPalvixOAuthRequest(checkpoint("c", { callbackCode: "code" }));
  for (const state of ["d", "e"]) first.persistPalvixOAuthRequest(checkpoint(state));
  first.end();

  const second = await launch();
  assert.deepEqual(readStates(second), ["a", "c", "d", "e"]);
  assert.deepEqual(storedKeys(second), [`${CHECKPOINTS}:dpapi`]);
  assert.equal(second.readPersistedPalvixOAuthRequest("d")?.codeVerifier, "verifier of d");
  assert.equal(second.readPersistedPalvixOAuthRequest("b"), null);

  assert.equal(second.clearPersistedPalvixOAuthRequest("b"), false);
  assert.equal(second.clearPersistedPalvixOAuthRequest("a"), true);
  // Without an argument, this clears every checkpoint except "c", whose callback code may still
  // produce tokens to revoke. Clearing "c" by its state afterwards removes it and the row itself.
  assert.equal(second.clearPersistedPalvixOAuthRequest(), true);
  assert.deepEqual(readStates(second), ["c (cancelled)"]);
  assert.equal(second.clearPersistedPalvixOAuthRequest("c"), true);
  assert.deepEqual(storedKeys(second), []);
  second.end();
});

test("rejects malformed checkpoints and revocation jobs without writing anything", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  // Each case breaks one rule, several of them just past the limit: 129 characters where 128 are
  // allowed, or an expiry equal to the creation time.
  for (const fields of [
    { provider: "other" },
    { state: "" },
    { state: "s".repeat(129) },
    { rootDomain: "elsewhere.example" },
    { appHandler: "zorbel://" },
    { cancelledAt: now - 1 },
    { expiresAt: now },
    { createdAt: 1.5 },
    { callbackCode: "" },
  ]) {
    assert.throws(
      () => zorbel.persistPalvixOAuthRequest(checkpoint("a", fields as never)),
      /Refused to persist an invalid Zorbel OAuth checkpoint/,
      JSON.stringify(fields),
    );
  }
  // The cases are a repeated id, a job without tokens, a negative count and 101 jobs. The padded
  // ids in the last case are distinct and well formed, so only the length is wrong.
  for (const jobs of [
    [job("a"), job("a")],
    [job("a", { refreshToken: "" })],
    [job("a", { attemptCount: -1 })],
    Array.from({ length: 101 }, (_, index) => job("a", { id: String(index).padStart(43, "0") })),
  ]) {
    assert.throws(() => zorbel.persistPalvixRevocationJobs(jobs), /Refused to persist an invalid/);
  }
  assert.deepEqual(storedKeys(zorbel), []);
  zorbel.end();
});

test("writes no plaintext and loses no encrypted rows while the credential store is locked", async (t) => {
  useNewProfile(t);
  const first = await launch();
  first.persistPalvixOAuthRequest(checkpoint("a"));
  first.persistPalvixRevocationJobs([job("a")]);
  first.end();

  credentialStoreControls.forceLocked(true);
  t.after(() => credentialStoreControls.forceLocked(false));
  // Three launches are more than the two after which unreadable rows are deleted. Failures while
  // the store is locked must not count towards that.
  for (let run = 1; run <= 3; run += 1) {
    const locked = await launch();
    assert.deepEqual(locked.readPersistedPalvixOAuthRequests(), []);
    assert.throws(() => locked.readPersistedPalvixRevocationJobs(), /cannot read its revocation queue/);
    assert.throws(() => locked.persistPalvixOAuthRequest(checkpoint("b")), /on this launch/);
    assert.throws(() => locked.persistPalvixRevocationJobs([job("b")]), /on this launch/);
    // An empty queue is refused too, because it would replace a job that this launch cannot read.
    assert.throws(() => locked.persistPalvixRevocationJobs([]), /on this launch/);
    locked.end();
  }

  credentialStoreControls.forceLocked(false);
  const unlocked = await launch();
  assert.deepEqual(readStates(unlocked), ["a"]);
  assert.deepEqual(unlocked.readPersistedPalvixRevocationJobs(), [job("a")]);
  assert.deepEqual(unlocked.log, []);
  unlocked.end();
});

test("a revocation queue that cannot be read back is not committed with the surrounding transaction", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  credentialStoreControls.setDecryptionFails(true);
  t.after(() => credentialStoreControls.setDecryptionFails(false));
  const db = zorbel.openDatabase();
  // The error is caught inside the outer transaction, which therefore still commits. The failed
  // queue write has to be undone on its own, leaving just the "sign-in" row.
  zorbel.runDurableTransaction(db, () => {
    zorbel.writeRawRow(db, "sign-in", "saved", 100);
    assert.throws(() => zorbel.persistPalvixRevocationJobs([job("a")]), /cannot read its revocation queue/);
  });
  assert.deepEqual(storedKeys(zorbel), ["sign-in"]);
  zorbel.end();
});

/**
 * This takes only the type. The module itself is loaded at run time through `load`.
 */
type Reconciliation = typeof import("./credentialReconciliation.ts");

const savesOfSignInRows: [
  what: string,
  save: (zorbel: Zorbel & Reconciliation) => unknown,
  failure: RegExp,
][] = [
  ["a sign-in", (zorbel) => zorbel.persistPalvixOAuthRequest(checkpoint("b")), /did not remain committed/],
  [
    "the end of a sign-in",
    (zorbel) => zorbel.clearPersistedPalvixOAuthRequest("c"),
    /deletion was not committed/,
  ],
  ["a revocation", (zorbel) => zorbel.persistPalvixRevocationJobs([job("b")]), /did not remain committed/],
  [
    "the merge with an earlier version's queue",
    (zorbel) => {
      // The database is already open by now, so the plaintext row has missed the usual
      // preparation, which is therefore run by hand.
      writePlaintext(zorbel, REVOCATIONS, [job("b")]);
      zorbel.prepareCredentialRows(zorbel.openDatabase());
    },
    /migration did not round-trip/,
  ],
];

for (const [what, save, failure] of savesOfSignInRows) {
  test(`reports ${what} that is no longer saved after its commit`, async (t) => {
    useNewProfile(t);
    const zorbel = await launch();
    for (const state of ["a", "c"]) zorbel.persistPalvixOAuthRequest(checkpoint(state));
    zorbel.persistPalvixRevocationJobs([job("a")]);
    const reconciliation = await zorbel.load<Reconciliation>(
      "../state/credentials/credentialReconciliation.ts",
    );
    const db = zorbel.openDatabase();
    // The original method is bound before it is mocked, because calling `db.exec` inside the mock
    // would recurse.
    const exec = db.exec.bind(db);
    t.mock.method(db, "exec", (sql: string) => {
      exec(sql);
      // Emptying the table right after the real commit lets the checks inside the transaction
      // pass, so only a check made after the commit can notice the loss.
      if (sql === "COMMIT") exec("DELETE FROM kv");
    });
    assert.throws(() => save({ ...zorbel, ...reconciliation }), failure);
    zorbel.end();
  });
}

test("deletes rows that fail to decrypt on two launches", async (t) => {
  useNewProfile(t);
  const before = await launch();
  before.persistPalvixOAuthRequest(checkpoint("a"));
  before.persistPalvixRevocationJobs([job("a")]);
  before.end();
  loseCredentialKey(t);

  // The first failure only marks the rows as unresolved, so they are kept and new saves are
  // refused.
  const first = await launch();
  assert.throws(() => first.persistPalvixOAuthRequest(checkpoint("b")), /cannot reconcile/);
  assert.throws(() => first.persistPalvixRevocationJobs([job("b")]), /cannot read its revocation queue/);
  first.end();

  const second = await launch();
  // Opening the database meets the same unreadable rows again and deletes both, with one warning
  // each. New saves then work in this same launch.
  second.openDatabase();
  assert.deepEqual(
    second.log,
    Array(2).fill("warn: Saved sign-in work could not be read on two launches; it was deleted"),
  );
  second.persistPalvixOAuthRequest(checkpoint("b"));
  second.persistPalvixRevocationJobs([job("b")]);
  assert.deepEqual(storedKeys(second), [`${CHECKPOINTS}:dpapi`, `${REVOCATIONS}:dpapi`]);
  second.end();
});

test("throws on a malformed revocation queue, then deletes it", async (t) => {
  useNewProfile(t);
  const first = await launch();
  // `writePlaintext` opens the database before it adds the row, so this launch's preparation never
  // sees it. The second launch is the first to count the failure, and the third deletes the row.
  writePlaintext(first, REVOCATIONS, [{ refreshToken: "secret" }]);
  assert.throws(() => first.readPersistedPalvixRevocationJobs(), /queue is malformed/);
  first.end();
  const second = await launch();
  assert.throws(() => second.readPersistedPalvixRevocationJobs(), /queue is malformed/);
  second.end();

  const third = await launch();
  assert.deepEqual(third.readPersistedPalvixRevocationJobs(), []);
  assert.deepEqual(storedKeys(third), []);
  third.end();
});

test("merges plaintext rows from an earlier version into the encrypted rows", async (t) => {
  useNewProfile(t);
  const before = await launch();
  before.persistPalvixOAuthRequest(checkpoint("a"));
  before.persistPalvixRevocationJobs([job("a")]);
  // Only a plaintext checkpoint with a callback code is carried over, and it arrives cancelled.
  // The one without a code is dropped.
  writePlaintext(before, CHECKPOINTS, [
    checkpoint("without code"),
    checkpoint("b", { callbackCode: "code" }),
  ]);
  // The attempt count is not compared when jobs are merged, so "a" is no conflict and keeps the
  // encrypted copy's count of 0.
  writePlaintext(before, REVOCATIONS, [job("a", { attemptCount: 3 }), job("b")]);
  before.end();

  const after = await launch();
  assert.deepEqual(readStates(after), ["a", "b (cancelled)"]);
  assert.deepEqual(after.readPersistedPalvixRevocationJobs(), [job("a"), job("b")]);
  assert.deepEqual(storedKeys(after), [`${CHECKPOINTS}:dpapi`, `${REVOCATIONS}:dpapi`]);

  // The callback code is needed for the conflict: without it, the checkpoint would be dropped
  // before its verifier is compared.
  writePlaintext(after, CHECKPOINTS, [checkpoint("a", { callbackCode: "code", codeVerifier: "another" })]);
  writePlaintext(after, REVOCATIONS, [job("b", { refreshToken: "another" })]);
  after.end();
  const contradicting = await launch();
  contradicting.openDatabase();
  assert.deepEqual([...contradicting.unresolvedCredentialRows], [CHECKPOINTS, REVOCATIONS]);
  contradicting.end();
  // The conflict now fails for the second time. Since the encrypted rows are valid by themselves,
  // the plaintext rows are the ones deleted.
  const resolved = await launch();
  assert.deepEqual(readStates(resolved), ["a", "b (cancelled)"], "the encrypted rows win a conflict");
  assert.deepEqual(resolved.readPersistedPalvixRevocationJobs(), [job("a"), job("b")]);
  resolved.end();
});

test("retires checkpoints that were unreadable at sign-out once they can be decrypted", async (t) => {
  useNewProfile(t);
  t.after(() => credentialStoreControls.forceLocked(false));
  const signOut = (zorbel: Zorbel) =>
    zorbel.runDurableTransaction(zorbel.openDatabase(), () =>
      zorbel.retireOAuthCheckpointsForLogout(zorbel.openDatabase()),
    );
  // The store is locked only during the sign-out, so the checkpoints cannot be decrypted then and
  // a digest of their ciphertext is stored instead.
  const prepare = async () => {
    const zorbel = await launch();
    zorbel.persistPalvixOAuthRequest(checkpoint("a"));
    zorbel.persistPalvixOAuthRequest(checkpoint("b", { callbackCode: "code" }));
    credentialStoreControls.forceLocked(true);
    signOut(zorbel);
    credentialStoreControls.forceLocked(false);
    return zorbel;
  };

  const first = await prepare();
  first.end();
  // Here the digest matches the row, so "a" is dropped and "b" is cancelled. The list of keys
  // shows that the fence row is gone as well.
  const second = await launch();
  assert.deepEqual(readStates(second), ["b (cancelled)"]);
  assert.deepEqual(storedKeys(second), [`${CHECKPOINTS}:dpapi`]);
  second.clearPersistedPalvixOAuthRequest("b");
  second.end();

  // This time the store is unlocked without a restart, so the running process has to honour the
  // fence itself.
  const unlockedWhileRunning = await prepare();
  assert.equal(unlockedWhileRunning.readPersistedPalvixOAuthRequest("a"), null);
  unlockedWhileRunning.persistPalvixOAuthRequest(checkpoint("c"));
  unlockedWhileRunning.end();
  // Saving "c" changed the ciphertext. A fence left behind would no longer match it, and this
  // launch would mark the row unresolved and read no states.
  const last = await launch();
  assert.deepEqual(readStates(last), ["b (cancelled)", "c"]);
  last.end();
});
