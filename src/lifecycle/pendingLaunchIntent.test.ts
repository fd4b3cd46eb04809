/*
 * Tests the file that carries launch requests from one process to the next: saving, expiry,
 * validation, deletion and saving again. Before each test the clock is fixed at `NOW`, a new
 * profile is set up and the state that the module keeps in variables is cleared. Tests of unusual
 * content write to `file` directly and then consume it, while the others go through the save
 * functions.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { beforeEach, type TestContext, test } from "node:test";
import { MS_PER_DAY, MS_PER_MINUTE } from "../lang/time.shared.ts";
import { useNewProfile } from "../testing/testLaunch.ts";
import {
  clearPendingLaunchIntent,
  consumePendingUpdateLaunchIntent,
  keepWaitingLinksAcrossRelaunch,
  markPendingLaunchIntentRouted,
  persistInterruptedAuthenticationDuringShutdown,
  persistPendingUpdateLaunchIntent,
  repersistUnroutedPendingLaunchIntent,
} from "./pendingLaunchIntent.ts";

const NOW = 1_800_000_000_000;
const [A, B] = ["https://a.palvix.test/", "https://b.palvix.test/"];
const CALLBACK = `ai.palvix.desktop://auth-callback#error=access_denied&state=${"s".repeat(32)}`;
const NOTHING = { args: [], authenticationInterrupted: false, reopen: false };
const REOPEN = { ...NOTHING, reopen: true };
/**
 * The order of the keys matters, because the first test compares the file with this object as
 * text. It is also the valid base that the validation cases alter.
 */
const SAVED = { createdAt: NOW, args: [A], expiresAt: NOW + MS_PER_DAY, reopen: true, version: 2 };

let file: string;

beforeEach((hook) => {
  const context = hook as TestContext;
  context.mock.timers.enable({ apis: ["Date"], now: NOW });
  file = path.join(useNewProfile(context), "pending-update-launch-intents.json");
  // Without this, links collected by one test would appear in the next: the clock is back at
  // `NOW`, so they would not have expired.
  clearPendingLaunchIntent();
});

test("accumulates saves in one owner-only file and starts over after a day", (context) => {
  fs.writeFileSync(`${file}.tmp`, "left by a process that was killed");
  persistPendingUpdateLaunchIntent([A]);
  assert.equal(fs.readFileSync(file, "utf8"), JSON.stringify(SAVED));
  assert.equal(fs.statSync(file).mode & 0o777, 0o600);
  assert.deepEqual(fs.readdirSync(path.dirname(file)), [path.basename(file)]);

  // One millisecond before `expiresAt` the saves still join the first one and keep its two
  // timestamps.
  context.mock.timers.tick(MS_PER_DAY - 1);
  persistPendingUpdateLaunchIntent([B, A], { authenticationInterrupted: true });
  // An empty save rewrites the file from what was collected, so the flag set by the previous call
  // stays true.
  persistPendingUpdateLaunchIntent([]);
  assert.equal(
    fs.readFileSync(file, "utf8"),
    `{"createdAt":${NOW},"args":["${A}","${B}"],"expiresAt":${SAVED.expiresAt},"authenticationInterrupted":true,"reopen":true,"version":2}`,
  );

  // The clock now equals `expiresAt`, which already counts as expired, so A and the flag are
  // discarded.
  context.mock.timers.tick(1);
  persistPendingUpdateLaunchIntent([B]);
  assert.deepEqual(consumePendingUpdateLaunchIntent(), { ...REOPEN, args: [B] });
});

test("keeps the previous file when a save fails or is too large", (context) => {
  persistPendingUpdateLaunchIntent([A]);
  const rename = context.mock.method(fs, "renameSync", () => assert.fail("The disk is full"));
  assert.equal(persistPendingUpdateLaunchIntent([B]), false);
  rename.mock.restore();
  // With A and B this makes 32 arguments of at most 8002 characters, which passes the limits on
  // count and length. At three bytes for each "€" the text has over 720,000 bytes, more than the
  // 524,288 allowed.
  const heavy = Array.from({ length: 30 }, (_, number) => `${number}${"€".repeat(8000)}`);
  assert.equal(persistPendingUpdateLaunchIntent(heavy), false);
  // The collected list in memory already holds B and the heavy links, but consuming reads the
  // file, which the failed saves left alone.
  assert.deepEqual(consumePendingUpdateLaunchIntent().args, [A]);
  assert.deepEqual(fs.readdirSync(path.dirname(file)), []);
});

test("saves only the interrupted sign-in flag during OS shutdown", () => {
  assert.equal(persistInterruptedAuthenticationDuringShutdown([A]), false);
  assert.equal(fs.existsSync(file), false);
  assert.equal(persistInterruptedAuthenticationDuringShutdown([A, CALLBACK]), true);
  assert.deepEqual(consumePendingUpdateLaunchIntent(), { ...REOPEN, authenticationInterrupted: true });
});

test("validates the file and deletes it after reading, whatever it contains", () => {
  // Objects are merged over `SAVED`, and strings are written as they are. A clock skew of five
  // minutes is accepted and six are not. `createdAt: NOW - 1` fails because the lifetime is then
  // one millisecond longer than a day. Version 1 ignores `args` and reports a lost sign-in if
  // `encryptedPayload` is present.
  const cases: [content: object | string, intent: object][] = [
    [{ createdAt: NOW + 5 * MS_PER_MINUTE }, { ...REOPEN, args: [A] }],
    [
      { args: [A, 1, A, "--flag", "zorbel://auth-callback"] },
      { args: [A], authenticationInterrupted: true, reopen: true },
    ],
    [{ args: A, authenticationInterrupted: "yes" }, REOPEN],
    [{ version: 1 }, REOPEN],
    [
      { version: 1, encryptedPayload: "" },
      { ...REOPEN, authenticationInterrupted: true },
    ],
    [{ version: 3 }, NOTHING],
    [{ reopen: false }, NOTHING],
    [{ createdAt: NOW + 0.5 }, NOTHING],
    [{ createdAt: NOW + 6 * MS_PER_MINUTE }, NOTHING],
    [{ createdAt: NOW - 1, expiresAt: NOW }, NOTHING],
    [{ createdAt: NOW + 1, expiresAt: NOW + 1 }, NOTHING],
    [{ createdAt: NOW - 1 }, NOTHING],
    [{ padding: " ".repeat(512 * 1024) }, NOTHING],
    ["[]", NOTHING],
    ['{"args":', NOTHING],
  ];
  for (const [number, [content, intent]] of cases.entries()) {
    fs.writeFileSync(file, typeof content === "string" ? content : JSON.stringify({ ...SAVED, ...content }));
    assert.deepEqual(consumePendingUpdateLaunchIntent(), intent, `case ${number}`);
    // A file that cannot be read as an object is removed by the error handling of the read, any
    // other before its content is validated.
    assert.equal(fs.existsSync(file), false);
  }
});

test("removes a symlink at the file's path without following it", () => {
  // The target is a valid intent, so following the link would return A instead of nothing.
  fs.writeFileSync(`${file}.target`, JSON.stringify(SAVED));
  fs.symlinkSync(`${file}.target`, file);
  assert.deepEqual(consumePendingUpdateLaunchIntent(), NOTHING);
  assert.deepEqual(fs.readdirSync(path.dirname(file)), [`${path.basename(file)}.target`]);
});

test("ignores a file that cannot be deleted", (context) => {
  persistPendingUpdateLaunchIntent([A]);
  const unlink = context.mock.method(fs, "unlinkSync", () => assert.fail("It is locked"));
  // The file was read successfully, but its links are withheld because the deletion comes before
  // parsing.
  assert.deepEqual(consumePendingUpdateLaunchIntent(), NOTHING);
  unlink.mock.restore();
});

test("saves links again for another relaunch until they have been routed", () => {
  const waiting = [B];
  // The getter is called at each save, so `waiting.pop()` below takes effect without registering
  // it again. `clearPendingLaunchIntent` does not unregister it.
  keepWaitingLinksAcrossRelaunch(() => waiting);
  // Written directly, so that nothing is collected in memory and A can come only from the consumed
  // intent.
  fs.writeFileSync(file, JSON.stringify(SAVED));
  consumePendingUpdateLaunchIntent();
  repersistUnroutedPendingLaunchIntent();
  assert.deepEqual(consumePendingUpdateLaunchIntent().args, [A, B]);

  waiting.pop();
  // Emptying `waiting` is not enough: an unrouted intent has `reopen` set, which alone would write
  // the file again.
  markPendingLaunchIntentRouted();
  repersistUnroutedPendingLaunchIntent();
  assert.equal(fs.existsSync(file), false);
});
