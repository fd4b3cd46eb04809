/*
 * Damages, locks, fills up or write-protects a profile's `state.db` and checks what the
 * persistence code keeps, repairs or refuses. Most tests create a profile, then call `launch()`
 * once per simulated run of the app; `end()` closes a run, so what a later launch reads has come
 * from disk. Failures are produced either by editing the files between runs or by mocking
 * `fs.renameSync`, `fs.chmodSync` or `db.exec`. Those mocks and changes to `process` are shared by
 * the whole test process, so the helpers undo them in `finally` blocks.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { MS_PER_DAY } from "../../lang/time.shared.ts";
import { renameSyncWithRetry } from "../../platform/files/renameWithRetry.ts";
import { launch, useNewProfile } from "../../testing/testLaunch.ts";
import { hasUnresolvedStateQuarantine } from "./quarantine.ts";

/**
 * Upper bound in bytes (8 MiB) for reading the raw state row. It has to exceed the
 * 500,000-character value of the disk-full test, or an overwritten row would come back as
 * oversized instead of with its text.
 */
const STATE_LIMIT = 8_388_608;

test("quarantines a file that is not a database, logs it and creates a new one", async (t) => {
  const profile = useNewProfile(t);
  const garbage = Buffer.alloc(9000, "not a database ");
  fs.writeFileSync(join(profile, "state.db"), garbage);
  // With the clock fixed, the time in the quarantine file's name is predictable. The next line
  // occupies that name, so the quarantine has to pick a free one by appending `-1` and must not
  // overwrite the older file.
  t.mock.timers.enable({ apis: ["Date"], now: 1_700_000_000_000 });
  fs.writeFileSync(join(profile, "state.db.corrupt-1700000000000"), "of another time");

  const zorbel = await launch();
  const db = zorbel.openDatabase();
  assert.deepEqual(zorbel.readStateRow(db), { kind: "missing" });
  assert.deepEqual(zorbel.log, ["error: Quarantined unreadable state database and recreated it"]);
  // Reading the flag also clears it: the first call reports the repair, the second returns false.
  assert.deepEqual(
    [zorbel.consumePersistedStateRepairRequired(), zorbel.consumePersistedStateRepairRequired()],
    [true, false],
  );
  const quarantined = join(profile, "state.db.corrupt-1700000000000-1");
  assert.deepEqual(fs.readFileSync(quarantined), garbage);
  assert.equal(await hasUnresolvedStateQuarantine(), true);

  // The empty name stands for the profile folder itself. This has to run before `end()`, because
  // SQLite removes the `-wal` and `-shm` files when the last connection closes cleanly.
  const modes = ["", "state.db", "state.db-wal", "state.db-shm", "state.db.corrupt-1700000000000-1"].map(
    (name) => (fs.statSync(join(profile, name)).mode & 0o777).toString(8),
  );
  assert.deepEqual(modes, ["700", "600", "600", "600", "600"]);
  zorbel.end();
});

for (const [state, damage] of [
  ["a missing", fs.rmSync],
  ["an empty", fs.truncateSync],
  ["a cut", (file: string) => fs.truncateSync(file, 99)],
] as const) {
  test(`restores ${state} database from its intact WAL`, async (t) => {
    const profile = useNewProfile(t);
    const first = await launch();
    first.writeStateRow(first.openDatabase(), { isMenuBarEnabled: false });
    // Copied while the database is still open: closing it moves the WAL's content into `state.db`
    // and removes the WAL. The copy is put back after the damage, so it is the only intact source
    // of the saved value.
    const wal = fs.readFileSync(join(profile, "state.db-wal"));
    first.end();
    damage(join(profile, "state.db"));
    fs.writeFileSync(join(profile, "state.db-wal"), wal);

    const zorbel = await launch();
    // Comes before the first call that needs the saved values. At this point the setting cannot be
    // read from the damaged file and the result is null; `getPersistedValues` then recovers it
    // from the WAL.
    assert.equal(zorbel.readStartupSetting("isMenuBarEnabled"), null);
    assert.deepEqual(zorbel.getPersistedValues(), { isMenuBarEnabled: false });
    zorbel.end();
  });
}

/**
 * XOR with 1 toggles the lowest bit, so a 2 becomes 3 and a 0 becomes 1. `fill` changes the buffer
 * in place and returns it. Byte 39 is the last byte of SQLite's big-endian free page count, so
 * there the flip makes the count wrong by exactly one.
 */
const flipBit = (byte: number) => (file: Buffer) => file.fill(file[byte]! ^ 1, byte, byte + 1);
const cutOff = (bytes: number) => (file: Buffer) => file.subarray(0, -bytes);

// The rows are written in the order early, state, late, so a cut at the end of the file hits
// `late` first. Losing 1500 or 4096 bytes damages only that row of 8600 bytes, while losing 10,000
// reaches past it into `state`. The two header errors leave all three rows intact.
for (const [what, damage, keptKeys] of [
  ["a wrong bit in its format version", flipBit(18), ["early", "state", "late"]],
  ["a wrong number of free pages", flipBit(39), ["early", "state", "late"]],
  ["its last 1500 bytes missing", cutOff(1500), ["early", "state"]],
  ["its last page missing", cutOff(4096), ["early", "state"]],
  ["half of the state row missing", cutOff(10_000), ["early"]],
] as const) {
  test(`keeps only the intact rows of a database with ${what}, and can save again`, async (t) => {
    const profile = useNewProfile(t);
    // Longer than two 4096-byte pages, so the value is spread over several pages and a cut can
    // destroy part of it.
    const values = { skippedUpdateVersion: "9".repeat(8500) };
    const first = await launch();
    const db = first.openDatabase();
    first.writeRawRow(db, "early", "e".repeat(8600), 8600);
    first.writeStateRow(db, values);
    first.writeRawRow(db, "late", "l".repeat(8600), 8600);
    first.end();
    const file = join(profile, "state.db");
    fs.writeFileSync(file, damage(fs.readFileSync(file)));

    const repaired = await launch();
    const keepsState = keptKeys.some((key) => key === "state");
    assert.deepEqual(repaired.getPersistedValues(), keepsState ? values : {});
    const rows = repaired
      .openDatabase()
      .prepare("SELECT key FROM kv WHERE key <> 'state' ORDER BY key")
      .all();
    assert.deepEqual(
      rows.map(({ key }) => key),
      keptKeys.filter((key) => key !== "state"),
    );
    assert.equal(await hasUnresolvedStateQuarantine(), true);
    // The next launch must find exactly this value and log nothing, which shows that the repaired
    // file is an ordinary database again and is not repaired twice.
    repaired.invalidatePersistedPalvixCredentials({ isMenuBarEnabled: false });
    repaired.end();

    const next = await launch();
    assert.deepEqual([next.getPersistedValues(), next.log], [{ isMenuBarEnabled: false }, []]);
    next.end();
  });
}

test("finishes a repair that could not put the new database in place", async (t) => {
  const profile = useNewProfile(t);
  const file = join(profile, "state.db");
  const first = await launch();
  first.writeStateRow(first.openDatabase(), { isMenuBarEnabled: true });
  // Taken between the two writes, so this WAL holds `true` but not the later `false`. If the next
  // launch replayed it over the repaired database, the outdated value would come back and the
  // final assertion would fail.
  const oldWal = fs.readFileSync(`${file}-wal`);
  first.writeStateRow(first.openDatabase(), { isMenuBarEnabled: false });
  first.end();
  fs.writeFileSync(file, flipBit(18)(fs.readFileSync(file)));

  const { renameSync } = fs;
  // Only the step that moves the finished `.new` file into place fails; other renames still reach
  // the real function, which was saved above because the mock replaces the property.
  const rename = t.mock.method(fs, "renameSync", (from: string, to: string) => {
    if (from.endsWith(".new")) throw new Error("EBUSY");
    renameSync(from, to);
  });
  const interrupted = await launch();
  assert.throws(() => interrupted.openDatabase(), /EBUSY/);
  rename.mock.restore();
  // A kill can also leave the damaged database's WAL where it was.
  fs.writeFileSync(`${file}-wal`, oldWal);

  const next = await launch();
  assert.deepEqual(next.getPersistedValues(), { isMenuBarEnabled: false });
  // The repair is reported by the launch that completes it, although an earlier launch found the
  // damage.
  assert.equal(next.consumePersistedStateRepairRequired(), true);
  next.end();
});

test("does not wait at quit for another program that reads the database", async (t) => {
  const profile = useNewProfile(t);
  const zorbel = await launch();
  zorbel.persistValues({ isMenuBarEnabled: false });
  const backup = new DatabaseSync(join(profile, "state.db"));
  // `BEGIN` alone takes no lock in SQLite; the `SELECT` starts the read transaction, which stays
  // open until `backup.close()`.
  backup.exec("BEGIN; SELECT * FROM kv");
  // Leaves a save pending, so the flush below has something to write while the reader is active.
  zorbel.persistValuesSoon({ isMenuBarEnabled: true }, () => {});
  const startedAt = performance.now();
  zorbel.flushPendingStatePersistence();
  // SQLite waits 5 s for a lock.
  assert.ok(performance.now() - startedAt < 5000);
  backup.close();
  zorbel.end();
  const next = await launch();
  assert.deepEqual(next.getPersistedValues(), { isMenuBarEnabled: true });
  next.end();
});

test("does not quarantine a locked database, and opens it once the lock is released", async (t) => {
  const profile = useNewProfile(t);
  const first = await launch();
  first.writeStateRow(first.openDatabase(), { isMenuBarEnabled: false });
  first.end();

  const other = new DatabaseSync(join(profile, "state.db"));
  // In WAL mode `BEGIN EXCLUSIVE` by itself still admits readers. Setting the exclusive locking
  // mode first keeps other connections out entirely.
  other.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
  const zorbel = await launch();
  assert.throws(() => zorbel.openDatabase(), /database is locked/);
  assert.deepEqual(
    fs.readdirSync(profile).filter((name) => name.includes("corrupt")),
    [],
  );

  other.close();
  // Uses the same launch that failed before, so a failed open must not be remembered.
  const read = zorbel.readStateRow(zorbel.openDatabase());
  assert.deepEqual(read, { kind: "ok", values: { isMenuBarEnabled: false } });
  zorbel.end();
});

/** Simulates a profile owned by another user: readable, but not writable, and `chmod` fails. */
function withoutWritePermission(t: TestContext, profile: string, use: () => void): void {
  fs.chmodSync(join(profile, "state.db"), 0o444);
  fs.chmodSync(profile, 0o555);
  // Root ignores file modes, so run as "nobody", who needs permission to traverse the parent directory.
  const isRoot = process.geteuid?.() === 0;
  if (isRoot) fs.chmodSync(dirname(profile), fs.statSync(dirname(profile)).mode | 0o011);
  // Installed only after the real `chmod` calls above, which would otherwise fail as well.
  const chmod = t.mock.method(fs, "chmodSync", () => assert.fail("Operation not permitted"));
  if (isRoot) process.seteuid?.("nobody");
  try {
    use();
  } finally {
    // Only the effective user was changed, so the process can switch back to root. That and
    // restoring the real `chmodSync` must come before the modes are reset.
    if (isRoot) process.seteuid?.(0);
    chmod.mock.restore();
    fs.chmodSync(profile, 0o700);
    fs.chmodSync(join(profile, "state.db"), 0o600);
  }
}

test("fails to load a read-only profile without treating it as corrupt", async (t) => {
  const profile = useNewProfile(t);
  const first = await launch();
  first.writeStateRow(first.openDatabase(), { isMenuBarEnabled: false });
  first.end();

  const zorbel = await launch();
  withoutWritePermission(t, profile, () => {
    assert.throws(() => zorbel.getPersistedValues(), /readonly|unable to open|EACCES/);
    assert.equal(zorbel.persistValues({ isMenuBarEnabled: true }), false);
  });
  // Neither a quarantined copy nor a leftover `-wal` or `-shm` file may exist.
  assert.deepEqual(fs.readdirSync(profile), ["state.db"]);
  assert.deepEqual(zorbel.getPersistedValues(), { isMenuBarEnabled: false });
  assert.equal(zorbel.consumePersistedStateRepairRequired(), false);
  zorbel.end();
});

test("measures row limits in UTF-8 bytes and does not load oversized values", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const db = zorbel.openDatabase();
  // Each "ä" takes two bytes in UTF-8, so five of them fill the 10-byte limit exactly, and the
  // extra "a" below makes 11.
  zorbel.writeRawRow(db, "row", "ä".repeat(5), 10);
  assert.deepEqual(zorbel.getRawRow(db, "row", 10), { kind: "ok", value: "äääää" });
  assert.deepEqual(zorbel.getRawRow(db, "row", 9), { kind: "oversized", byteLength: 10 });
  assert.throws(() => zorbel.writeRawRow(db, "row", "äääääa", 10), /exceeded the 10-byte limit/);
  zorbel.writeRawRow(db, "empty", "", 0);
  assert.deepEqual(
    [zorbel.hasRawRow(db, "row"), zorbel.hasRawRow(db, "empty"), zorbel.hasRawRow(db, "absent")],
    [true, true, false],
  );
  zorbel.end();
});

test("keeps the saved state when the disk is full, and saves again once there is space", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const db = zorbel.openDatabase();
  const small = { skippedUpdateVersion: "1" };
  const large = { skippedUpdateVersion: "2".repeat(500_000) };
  zorbel.writeStateRow(db, small);
  const stored = zorbel.getRawRow(db, "state", STATE_LIMIT);

  // Simulates a full disk: ten pages of 4096 bytes hold about 40 KB, far less than the 500,000
  // characters of `large`.
  db.exec("PRAGMA max_page_count = 10");
  assert.throws(() => zorbel.writeStateRow(db, large), /full/);
  assert.throws(() => zorbel.writeStateRowDurably(db, large), /full/);
  assert.deepEqual(zorbel.getRawRow(db, "state", STATE_LIMIT), stored);
  // A durable write that fails must still put `synchronous` back to 1 (NORMAL). `node:sqlite`
  // returns rows without a prototype, and the strict comparison checks prototypes, hence
  // `Object.create(null)`.
  assert.deepEqual(
    db.prepare("PRAGMA synchronous").get(),
    Object.assign(Object.create(null), { synchronous: 1 }),
  );

  db.exec("PRAGMA max_page_count = 100000");
  zorbel.writeStateRowDurably(db, large);
  assert.deepEqual(zorbel.log, []);
  zorbel.end();
});

test("commits nothing if a nested transaction cannot be rolled back", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const db = zorbel.openDatabase();
  const exec = db.exec.bind(db);
  // `ROLLBACK TO` undoes a nested savepoint. Only that statement fails here; a plain `ROLLBACK` of
  // the outer transaction still works.
  t.mock.method(db, "exec", (sql: string) => {
    if (sql.startsWith("ROLLBACK TO")) throw new Error("disk I/O error");
    exec(sql);
  });
  const writeNested = () =>
    zorbel.runDurableTransaction(db, () => {
      zorbel.writeRawRow(db, "inner", "", 0);
      throw new Error("refused");
    });
  assert.throws(() =>
    zorbel.runDurableTransaction(db, () => {
      zorbel.writeRawRow(db, "outer", "", 0);
      // The outer callback swallows the inner error and finishes normally. If the outer
      // transaction then committed, the refused `inner` row would be saved too, so it must throw
      // and store neither row.
      assert.throws(writeNested, /refused/);
    }),
  );
  assert.deepEqual([zorbel.hasRawRow(db, "outer"), zorbel.hasRawRow(db, "inner")], [false, false]);
  zorbel.end();
});

test("blocks state writes but not credential writes after a failed load", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const db = zorbel.openDatabase();
  zorbel.blockStateWritesUntilRestart();
  assert.throws(() => zorbel.writeStateRow(db, {}), /Restart Zorbel before saving/);
  assert.throws(() => zorbel.writeStateRowDurably(db, {}), /Restart Zorbel before saving/);
  // An empty queue deletes the revocation row in a durable transaction of its own and never goes
  // through the state row, so it must not throw.
  zorbel.persistPalvixRevocationJobs([]);
  zorbel.end();
});

test("keeps quarantined files for 30 days and reports them as unresolved until then", async (t) => {
  const profile = useNewProfile(t);
  const now = Date.now();
  const create = (names: string[]) => {
    for (const name of names) fs.writeFileSync(join(profile, name), "");
  };
  // One minute past the 30 days, so the files are expired however quickly the test runs.
  const old = now - 30 * MS_PER_DAY - 60_000;
  create([`state.db.corrupt-${old}`, `state.db.corrupt-${old}-2`, `state.db.corrupt-${old}-2-wal`]);
  // Near misses that must survive: a time that is not a number, an extra extension and a prefix.
  // They neither count as quarantined nor get deleted, whereas the expired files are removed by
  // the check itself.
  const others = ["state.db.corrupt-12x", `state.db.corrupt-${old}.bak`, `copy-state.db.corrupt-${old}`];
  create(others);
  assert.equal(await hasUnresolvedStateQuarantine(), false);
  assert.deepEqual(fs.readdirSync(profile).sort(), others.sort());

  create([`state.db.corrupt-${now - 29 * MS_PER_DAY}-shm`]);
  assert.equal(await hasUnresolvedStateQuarantine(), true);
  fs.rmSync(profile, { recursive: true });
  assert.equal(await hasUnresolvedStateQuarantine(), true, "unresolved if the folder cannot be listed");
});

function renameOnWindows(t: TestContext, failures: readonly string[]): number {
  const platform = Object.getOwnPropertyDescriptor(process, "platform")!;
  Object.defineProperty(process, "platform", { ...platform, value: "win32" });
  const rename = t.mock.method(fs, "renameSync", () => {
    // The count does not yet include the call in progress, so it is the index of the current
    // attempt. Past the end of the list `code` is undefined and the rename succeeds.
    const code = failures[rename.mock.callCount()];
    if (code) throw Object.assign(new Error(code), { code });
  });
  // Updates the named ES module exports of `node:fs`, so that code importing `renameSync` by name
  // gets the mock. The same call after the restore gives it the real function back.
  syncBuiltinESMExports();
  try {
    renameSyncWithRetry("from", "to");
  } finally {
    Object.defineProperty(process, "platform", platform);
    rename.mock.restore();
    syncBuiltinESMExports();
  }
  return rename.mock.callCount();
}

test("retries renaming a locked file on Windows, up to six attempts", (t) => {
  // Three failures and then one success make four calls.
  assert.equal(renameOnWindows(t, ["EBUSY", "EPERM", "EACCES"]), 4);
  // A retry would have met EBUSY and then succeeded, so ENOENT surfacing shows that it is not
  // retried.
  assert.throws(() => renameOnWindows(t, ["ENOENT", "EBUSY"]), /ENOENT/);
  // A seventh attempt would succeed, so the throw proves that there is none.
  assert.throws(() => renameOnWindows(t, Array(6).fill("EBUSY")), /EBUSY/);
});
