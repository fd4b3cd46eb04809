/*
 * Runs the cookie migration and the later re-encryption against real temporary profile folders,
 * with `process.platform` replaced to choose the branch. The two steps communicate through marker
 * files in the profile root, so a test plants a marker to set up a launch and then checks which
 * files are left. The re-encryption tests also plant cookies in Electron sessions and look at what
 * became of them. The last test checks the path length warnings at their exact thresholds.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { session } from "electron";
import { listCookies, recordLog } from "../../../testing/accounts/testPartitions.ts";
import { encryptPlaintextZorbelCookies } from "./cookieReencryption.ts";
import {
  COOKIE_REENCRYPTION_PENDING_MARKER,
  COOKIE_RESET_MARKER,
  CookieStorageMigrationError,
  migrateCookieStorage,
} from "./cookieStorageMigration.ts";
import { warnOnInsufficientPartitionPathBudget } from "./partitionPathBudget.ts";

/**
 * The profile is a subfolder of the temporary folder, so that siblings such as `../foreign` or a
 * link beside it are removed with it. Without `files`, the profile folder itself is not created.
 */
function createProfile(t: TestContext, platform: NodeJS.Platform, ...files: string[]) {
  t.mock.property(process, "platform", platform);
  const folder = fs.mkdtempSync(join(tmpdir(), "zorbel-cookies-"));
  t.after(() => fs.rmSync(folder, { recursive: true }));
  const root = join(folder, "profile");
  const write = (file: string, text = "") => {
    fs.mkdirSync(dirname(join(root, file)), { recursive: true });
    fs.writeFileSync(join(root, file), text);
  };
  for (const file of files) write(file);
  return { root, write, has: (file: string) => fs.existsSync(join(root, file)), log: recordLog(t) };
}

test("deletes every profile's cookie databases once, without following links", (t) => {
  const legacy = [
    "Cookies",
    "Network/Cookies-wal",
    "Partitions/a/Cookies-shm",
    "Partitions/a/Network/Cookies",
  ];
  // The last entry lies outside the profile and is reachable only through the link planted below.
  const kept = ["state.db", "Partitions/a/Preferences", "../foreign/Cookies"];
  const { root, write, has } = createProfile(t, "linux", ...legacy, ...kept);
  fs.symlinkSync(join(root, "../foreign"), join(root, "Partitions/link"));
  migrateCookieStorage(root);
  // `filter` keeps the order, so equality proves both that each legacy file is gone and that each
  // kept file is still there.
  assert.deepEqual([...legacy, ...kept].filter(has), kept);
  assert.equal(fs.statSync(join(root, COOKIE_RESET_MARKER)).mode & 0o777, 0o600);
  // The marker now exists, so a database created after the reset must survive the next launch.
  write("Cookies");
  migrateCookieStorage(root);
  assert.ok(has("Cookies"));
});

test("refuses a session directory that is a link, and a migration that cannot be recorded", (t) => {
  const { root, has } = createProfile(t, "darwin", "Cookies");
  fs.symlinkSync(root, `${root}-link`);
  // The trailing slash matters: `lstat` on the raw path would report the link's target, a real
  // directory.
  assert.throws(() => migrateCookieStorage(`${root}-link/`), /must be a regular directory/);
  assert.ok(has("Cookies"));
  // The path names a file, so creating the directory fails, and that error must arrive wrapped in
  // the migration's own class.
  assert.throws(() => migrateCookieStorage(join(root, "Cookies")), CookieStorageMigrationError);
  // Deleting databases only logs its failures, so the error expected here comes from creating the
  // marker.
  t.mock.method(fs, "openSync", () => assert.fail("disk full"));
  assert.throws(() => migrateCookieStorage(root), /Could not durably record/);
});

async function plantCookies(partition: string) {
  const own = session.fromPartition(partition);
  const url = "https://team.palvix.test";
  // Electron takes seconds since the epoch, not milliseconds. The other two cookies have no expiry
  // and are session cookies.
  const expirationDate = Date.now() / 1000 + 60;
  await own.cookies.set({ url, name: "zorbel_refresh_token", secure: true, httpOnly: true, expirationDate });
  await own.cookies.set({ url, name: "zorbel_user_hash", domain: "palvix.test", sameSite: "strict" });
  await own.cookies.set({ url, name: "theme" });
  return own;
}

test("on Windows, an earlier build's marker has our cookies stored again, unchanged", async (t) => {
  const { root, has } = createProfile(t, "win32", COOKIE_RESET_MARKER, "Cookies");
  const { cookies } = await plantCookies("persist:plain");
  const before = new Set(await cookies.get({}));
  // Without a replacement the mock calls through and only counts. It is installed after planting,
  // so the three planting writes are not included.
  const writes = t.mock.method(cookies, "set").mock;
  // The first launch turns the reset marker into the pending marker and re-encrypts. The second
  // finds neither marker and must write nothing.
  for (let launch = 1; launch <= 2; launch += 1) {
    migrateCookieStorage(root);
    await encryptPlaintextZorbelCookies(root, ["persist:plain", "persist:plain"]);
  }
  // One write for each of the two `zorbel_` cookies: `theme` is left alone, and the repeated
  // partition name adds none.
  assert.equal(writes.callCount(), 2);
  // Sets compare without regard to order, which storing a cookie again may change.
  assert.deepEqual(new Set(await cookies.get({})), before);
  assert.deepEqual(["Cookies", COOKIE_RESET_MARKER, COOKIE_REENCRYPTION_PENDING_MARKER].filter(has), [
    "Cookies",
  ]);
});

test("gives up re-encrypting at the third launch, and removes the plaintext refresh cookie", async (t) => {
  const { root, has, log } = createProfile(t, "win32", COOKIE_REENCRYPTION_PENDING_MARKER);
  const own = await plantCookies("persist:failing");
  t.mock.method(own.cookies, "set", () => Promise.reject(new Error("refused")));
  // Each row is one launch: whether the marker remains, how many of the three cookies remain, and
  // the last log line.
  for (const [isPending, cookieCount, lastLine] of [
    [true, 3, /^warn: Some Zorbel cookies/],
    [true, 3, /^warn: Some Zorbel cookies/],
    [false, 2, /^warn: Gave up/],
  ] as const) {
    await encryptPlaintextZorbelCookies(root, ["persist:failing"]);
    assert.equal(has(COOKIE_REENCRYPTION_PENDING_MARKER), isPending);
    assert.equal((await listCookies(own)).length, cookieCount);
    assert.match(log.at(-1)!, lastLine);
  }
  assert.deepEqual(await own.cookies.get({ name: "zorbel_refresh_token" }), []);
});

test("after a third attempt that broke off, removes every refresh cookie that it can", async (t) => {
  const { root, write, has, log } = createProfile(t, "win32", COOKIE_REENCRYPTION_PENDING_MARKER);
  const [broken, own] = [await plantCookies("persist:broken"), await plantCookies("persist:interrupted")];
  t.mock.method(broken.cookies, "get", () => Promise.reject(new Error("unreadable")));
  const writes = t.mock.method(own.cookies, "set").mock;
  // Two attempts are already on record, so the next call is the third.
  write(COOKIE_REENCRYPTION_PENDING_MARKER, "2");
  await assert.rejects(encryptPlaintextZorbelCookies(root, ["persist:broken"]), /unreadable/);
  // This call comes after the third attempt, so it writes nothing back. The partition that cannot
  // be read must not keep the other from losing its refresh cookie.
  await encryptPlaintextZorbelCookies(root, ["persist:broken", "persist:interrupted"]);
  assert.deepEqual([writes.callCount(), has(COOKIE_REENCRYPTION_PENDING_MARKER)], [0, false]);
  assert.deepEqual(
    (await own.cookies.get({})).map(({ name }) => name),
    ["zorbel_user_hash", "theme"],
  );
  assert.match(log.at(-1)!, /^warn: Gave up/);
});

test("on Windows, logs a profile path that leaves partitions little or no room", (t) => {
  const { log } = createProfile(t, "win32");
  // Each character of the path costs one of headroom, so `room` is what an empty path would leave,
  // and a path of `room - 19` characters leaves exactly 19.
  const room = warnOnInsufficientPartitionPathBudget("x")!.headroom + 1;
  for (const [headroom, levels] of [
    [20, []],
    [19, ["warn"]],
    [0, ["warn"]],
    [-1, ["error"]],
  ] as const) {
    warnOnInsufficientPartitionPathBudget("x".repeat(room - headroom));
    assert.deepEqual(
      log.splice(0).map((line) => line.split(":")[0]),
      levels,
    );
  }
});
