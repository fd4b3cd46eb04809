/*
 * Tests how the state row is saved, encrypted, read back and migrated, using database files in a
 * profile on disk. Each test takes a new profile and runs one or more launches in turn, ending one
 * before it starts the next, to see what survives a restart. The credential store is controlled
 * from outside the launches, so it can be locked or lose its key at a chosen point. Some helpers
 * read or plant the raw envelope, bypassing the code under test, while `readPalvix` goes through
 * the normal read.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { credentialStoreControls } from "../../../runtime/shell/system/safeStorage.ts";
import { launch, loseCredentialKey, useNewProfile } from "../../testing/testLaunch.ts";

type Zorbel = Awaited<ReturnType<typeof launch>>;

const preferences = { rootDomain: "palvix.example", hiddenWorkspaceIds: ["hidden"] };

/**
 * Without arguments this is a signed-out slice with the same preferences. With "a" it has one
 * account whose token is "token of a", a text that can be searched for on disk.
 */
function signedIn(...userHashes: string[]) {
  const accounts = userHashes.map((userHash) => ({ userHash, refreshToken: `token of ${userHash}` }));
  return { ...preferences, accessToken: null, refreshToken: null, accounts, pendingLogin: null };
}

function readEnvelope(zorbel: Zorbel): { values: Record<string, unknown>; [key: string]: unknown } {
  const row = zorbel.getRawRow(zorbel.openDatabase(), "state", 10_000_000);
  return row.kind === "ok" ? JSON.parse(row.value) : assert.fail(row.kind);
}

/**
 * A string is stored as it is, so that broken JSON can be planted. The limit is higher than the
 * one for reading, so that an oversized row can be planted too.
 */
function writeEnvelope(zorbel: Zorbel, envelope: unknown): void {
  const text = typeof envelope === "string" ? envelope : JSON.stringify(envelope);
  zorbel.writeRawRow(zorbel.openDatabase(), "state", text, 10_000_000);
}

function readPalvix(zorbel: Zorbel): unknown {
  const read = zorbel.readStateRow(zorbel.openDatabase());
  return read.kind === "ok" ? read.values.palvix : assert.fail(read.kind);
}

test("encrypts the account slice and stores only its preferences as plaintext", async (t) => {
  useNewProfile(t);
  const first = await launch();
  first.writeStateRow(first.openDatabase(), { servers: [], palvix: signedIn("a"), isMenuBarEnabled: true });
  // The list has no `needsStorageSanitization`, so an ordinary save leaves no cleanup pending.
  assert.deepEqual(Object.keys(readEnvelope(first)), ["format", "values", "protectedPalvix"]);
  assert.deepEqual(readEnvelope(first).values, { servers: [], isMenuBarEnabled: true, palvix: preferences });
  first.end();
  const second = await launch();
  assert.deepEqual(readPalvix(second), signedIn("a"));
  second.end();
});

test("keeps stored sign-ins while the credential store is locked", async (t) => {
  useNewProfile(t);
  // The lock outlasts a launch, so it is released even if an assertion fails.
  t.after(() => credentialStoreControls.forceLocked(false));
  const save = (zorbel: Zorbel, palvix: unknown) => zorbel.writeStateRow(zorbel.openDatabase(), { palvix });

  const first = await launch();
  save(first, signedIn("a", "b"));
  credentialStoreControls.forceLocked(true);
  save(first, signedIn("a", "b", "new"));
  save(first, { ...signedIn("a", "b", "new"), hiddenWorkspaceIds: [] });
  // Two saves were made under the lock, but the warning appears once.
  assert.deepEqual(first.log, [
    "warn: Zorbel cannot protect sign-ins on this launch; a new sign-in lasts until Zorbel quits",
  ]);
  first.end();

  const locked = await launch();
  // The accounts cannot be decrypted now, so only the plaintext preferences load. Their empty list
  // comes from the last save, which shows that preferences are still stored under the lock.
  assert.deepEqual(readPalvix(locked), { ...preferences, hiddenWorkspaceIds: [] });
  // A signed-out slice saved under the lock must not erase the accounts that this launch could not
  // read.
  save(locked, { ...signedIn(), rootDomain: "palvix.test" });
  locked.end();

  credentialStoreControls.forceLocked(false);
  const unlocked = await launch();
  // The encrypted slice wins as a whole: `palvix.example` and `hidden` return with the two
  // accounts, not the later plaintext `palvix.test`. The account `new` was never encrypted, so it
  // is gone.
  assert.deepEqual(readPalvix(unlocked), signedIn("a", "b"));
  credentialStoreControls.forceLocked(true);
  save(unlocked, signedIn("b"));
  unlocked.end();

  credentialStoreControls.forceLocked(false);
  const last = await launch();
  // Removing `a` under the lock could not be stored either, so both accounts are back.
  assert.deepEqual(readPalvix(last), signedIn("a", "b"));
  last.end();
});

test("keeps sign-ins that cannot be decrypted until a new sign-in replaces them", async (t) => {
  useNewProfile(t);
  const first = await launch();
  first.writeStateRow(first.openDatabase(), { palvix: signedIn("a") });
  const { protectedPalvix } = readEnvelope(first);
  first.end();
  loseCredentialKey(t);

  const second = await launch();
  const db = second.openDatabase();
  assert.deepEqual(readPalvix(second), preferences);
  second.writeStateRow(db, { palvix: signedIn() });
  // Saving a signed-out slice keeps the unreadable text exactly as it was, in case the key
  // returns.
  assert.equal(readEnvelope(second).protectedPalvix, protectedPalvix);

  // SQLite does not set this limit below the current size of the database, so 1 means that the
  // file cannot grow. The large value below then has no room.
  db.exec("PRAGMA max_page_count = 1");
  const large = "x".repeat(100_000);
  assert.throws(() => second.writeStateRowDurably(db, { palvix: signedIn("b"), large }), /full/);
  // The failed save must not count as a replacement in memory either, or this signed-out save
  // would drop the old text.
  second.writeStateRow(db, { palvix: signedIn() });
  assert.equal(readEnvelope(second).protectedPalvix, protectedPalvix, "a failed write replaces nothing");

  db.exec("PRAGMA max_page_count = 10000");
  second.writeStateRowDurably(db, { palvix: signedIn("b") });
  second.end();
  const third = await launch();
  assert.deepEqual(readPalvix(third), signedIn("b"));
  third.end();
});

test("encrypts plaintext credentials from earlier versions and erases them from disk", async (t) => {
  const profile = useNewProfile(t);
  // A commit may be in the database file or still in the WAL, so both are searched. Decoding as
  // latin1 maps each byte to one character, which keeps ASCII tokens findable in binary pages.
  const readDisk = () =>
    ["state.db", "state.db-wal"].map((name) => readFileSync(join(profile, name), "latin1")).join("");

  const first = await launch();
  writeEnvelope(first, { format: "zorbel-local-state-v2", values: { palvix: signedIn("a") } });
  first.writeRawRow(
    first.openDatabase(),
    "palvix-session-revocations-v2",
    '[{"refreshToken":"token b"}]',
    99,
  );
  // Shows that the search finds plaintext tokens, without which the later check for their absence
  // would prove nothing.
  for (const token of [/token of a/, /token b/]) assert.match(readDisk(), token);
  first.end();

  const second = await launch();
  assert.deepEqual(readPalvix(second), signedIn("a"));
  assert.doesNotMatch(readDisk(), /token of a|token b/);
  // The flag is gone, so the cleanup was completed and not put off to a later start.
  assert.equal(readEnvelope(second).needsStorageSanitization, undefined);
  second.end();

  const legacy = await launch();
  const hiddenWorkspaceIds = Array.from({ length: 1500 }, (_, index) => `id ${index}`);
  writeEnvelope(legacy, {
    format: "zorbel-secure-state-v1",
    values: { isMenuBarEnabled: false, palvix: signedIn("stale") },
    palvixPreferences: { rootDomain: "palvix.test", hiddenWorkspaceIds: [...hiddenWorkspaceIds, "", 7] },
  });
  legacy.writeRawRow(legacy.openDatabase(), "palvix-oauth-pending-v1", "stale", 99);
  // The account slice in `values` is ignored in favor of `palvixPreferences`. The invalid entries
  // "" and 7 are dropped before the list is cut to its last 1000, which leaves "id 500" to "id
  // 1499". Cutting first would leave only 998 valid ids.
  assert.deepEqual(legacy.readStateRow(legacy.openDatabase()), {
    kind: "ok",
    values: {
      isMenuBarEnabled: false,
      palvix: { rootDomain: "palvix.test", hiddenWorkspaceIds: hiddenWorkspaceIds.slice(-1000) },
    },
  });
  // Nothing was saved explicitly: opening and reading were enough to convert the row.
  assert.equal(readEnvelope(legacy).format, "zorbel-local-state-v2");
  assert.equal(legacy.hasRawRow(legacy.openDatabase(), "palvix-oauth-pending-v1"), false);
  assert.doesNotMatch(readDisk(), /stale/);
  legacy.end();
});

test("reports an invalid state row as corrupt", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const format = "zorbel-local-state-v2";
  for (const [envelope, line] of [
    ["{", "is not valid JSON:"],
    ["[]", "is not an object"],
    [{ format, values: [] }, "uses an unknown format"],
    [{ format: "zorbel-local-state-v3", values: {} }, "uses an unknown format"],
    ["x".repeat(8_388_609), "exceeds the 8388608-byte limit (8388609 bytes)"],
  ] as const) {
    writeEnvelope(zorbel, envelope);
    // The caller learns only that the row is corrupt; the reason goes to the log. `pop` removes
    // that line, so each round checks its own message.
    assert.deepEqual(zorbel.readStateRow(zorbel.openDatabase()), { kind: "corrupt" });
    assert.equal(zorbel.log.pop(), `error: Persisted state row ${line}`);
  }
  // The envelope itself is valid, so a `palvix` of the wrong type costs only that key.
  writeEnvelope(zorbel, { format, values: { isMenuBarEnabled: true, palvix: "x" } });
  assert.deepEqual(zorbel.readStateRow(zorbel.openDatabase()), {
    kind: "ok",
    values: { isMenuBarEnabled: true },
  });
  assert.equal(zorbel.consumePersistedStateRepairRequired(), true);
  zorbel.end();
});

test("saves the user's own value for a policy-locked setting", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  // These are the stored values to keep while a policy overrides them; undefined stands for a
  // setting with no stored value.
  zorbel.setPolicyLockedStoredValues(
    new Map<string, unknown>([
      ["isMenuBarEnabled", true],
      ["isReportEnabled", undefined],
    ]),
  );
  const live = { isMenuBarEnabled: false, isReportEnabled: true, isSideBarEnabled: false };
  zorbel.writeStateRow(zorbel.openDatabase(), live);
  // `isMenuBarEnabled` is saved as true from the map although the live value is false.
  // `isReportEnabled` is left out, and `isSideBarEnabled` is not locked, so its live value is
  // saved.
  assert.deepEqual(readEnvelope(zorbel).values, { isMenuBarEnabled: true, isSideBarEnabled: false });
  zorbel.end();
});
