/*
 * Drives the updater on a mocked clock and asserts when checks start and what the user gets to
 * see. A test sets `client.feed` to the outcome of the next checks: null for no update, a string
 * for a version, an Error for a failure, or a promise for a slow answer. `client.checks` records
 * start times, while `offers` and the message boxes show the results. Times add up across the
 * waits of a test, so an extra wait shifts later expectations.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { app, powerMonitor } from "electron";
import { MS_PER_DAY as DAY, MS_PER_HOUR as HOUR } from "../lang/time.shared.ts";
import { openDialogAtom } from "../rootWindow/overlay/openDialog.shared.ts";
import { wireOpenDialogMirror } from "../rootWindow/overlay/openDialogMirror.ts";
import * as settings from "../state/settings/updateSettings.shared.ts";
import {
  UPDATES_CHECK_FOR_UPDATES_REQUESTED as CHECK,
  UPDATE_DIALOG_DISMISSED as DISMISS,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED as PICK,
  UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED as REMIND,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED as SHARE,
  UPDATE_DIALOG_SKIP_UPDATE_CLICKED as SKIP,
} from "../store/actions.shared.ts";
import { desktopStore, internalDispatch } from "../store/store.shared.ts";
import { TestPage } from "../testing/testPages.ts";
import { startTestUpdater } from "../testing/testUpdater.ts";
import { cancelOutgoingCallIntent, prepareOutgoingCall } from "../workspaceContents/callIntents.ts";

const STARTUP = 30_000;

const readReminder = () =>
  [settings.updateReminderDeadlineAtom, settings.updateReminderNextAttemptAtAtom].map((atom) =>
    desktopStore.get(atom),
  );

test("checks after start-up and every 6 hours, until it is switched off or the app quits", async (t) => {
  const updater = await startTestUpdater(t);
  updater.client.feed = null;
  await updater.wait(12 * HOUR);
  assert.equal(updater.getStatus(), "up-to-date");
  // The timer at 18 h fires with the setting off. It is switched on again before the quit, so that
  // the quit alone can explain the missing check at 24 h.
  settings.setDoCheckForUpdatesOnStartup(false);
  await updater.wait(6 * HOUR);
  settings.setDoCheckForUpdatesOnStartup(true);
  app.quit();
  await updater.wait(6 * HOUR);
  assert.deepEqual(updater.client.checks, [STARTUP, 6 * HOUR, 12 * HOUR]);
  assert.deepEqual(updater.readMessageBoxes(), []);
});

test("checks 20 s after a resume, unless a check has succeeded within 6 hours", async (t) => {
  // Starts a day after the epoch, because the time of the last check begins at 0: at a clock near
  // 0, the first resume would find less than 6 hours elapsed.
  const updater = await startTestUpdater(t, { prepare: () => t.mock.timers.setTime(DAY) });
  updater.client.feed = new Error("Offline");
  await updater.wait(STARTUP);
  updater.client.feed = null;
  // In round one the failed check does not count, and both events share one timer, so one check
  // runs 20 s later. In round two about an hour has passed since that success, so none runs.
  for (let count = 0; count < 2; count += 1) {
    powerMonitor.emit("resume");
    powerMonitor.emit("resume");
    await updater.wait(HOUR);
  }
  assert.deepEqual(updater.client.checks, [DAY + STARTUP, DAY + STARTUP + 20_000]);

  // The last success now lies about 23 hours in the future, which must not block checks until the
  // clock catches up.
  t.mock.timers.setTime(HOUR);
  powerMonitor.emit("resume");
  await updater.wait(20_000);
  assert.equal(updater.client.checks.at(-1), HOUR + 20_000, "the clock was set back by a day");
});

test("a slow manual check says so once, and its result waits for that notice to be closed", async (t) => {
  const updater = await startTestUpdater(t);
  const answer = Promise.withResolvers<null>();
  updater.client.feed = answer.promise;
  // Round one passes the 30 s limit and opens the notice. Round two joins the same check at 40.1
  // s, finds it slow and must not open a second box.
  for (let count = 0; count < 2; count += 1) {
    await updater.send(CHECK);
    await updater.wait(40_000);
  }
  assert.equal(updater.getStatus(), "checking");
  answer.resolve(null);
  await updater.wait();
  assert.deepEqual(updater.readMessageBoxes(), ["Still Checking for Updates"]);
  await updater.answerMessageBox(0);
  assert.deepEqual(updater.readMessageBoxes(), ["Up to Date"]);
  assert.equal(updater.client.checks.length, 1);
});

const skipped = () => settings.setSkippedUpdateVersion("9.0.0");
const manualResults: [string, feed: string, Parameters<typeof startTestUpdater>[1], box: RegExp][] = [
  ["an empty version", "", {}, /Check for Updates: Update metadata did not include a valid version/],
  ["a version that is not one", "latest", {}, /Check for Updates: Invalid Version/],
  ["an older version", "1.0.0", {}, /Up to Date/],
  ["a fixed skip", "9.0.0", { prepare: skipped, isEachUpdatesSettingConfigurable: false }, /Up to Date/],
  ["an unpackaged build", "9.0.0", { canInstallUpdates: false }, /only be installed from a packaged/],
];

for (const [name, feed, options, box] of manualResults) {
  test(`${name} is not offered, and only a manual check reports it`, async (t) => {
    const updater = await startTestUpdater(t, options);
    updater.client.feed = feed;
    await updater.send(CHECK);
    await updater.wait(6 * HOUR);
    // These are the manual check, which cancels the start-up one, and the periodic check at 6 h.
    // The second meets the same feed but adds no message box.
    assert.equal(updater.client.checks.length, 2);
    assert.equal(updater.readMessageBoxes().length, 1);
    assert.match(updater.readMessageBoxes()[0]!, box);
    assert.deepEqual([updater.offers, updater.getStatus()], [[], "idle"]);
  });
}

test("an offer waits while a call starts and until it ends, unless the user asked for it", async (t) => {
  const updater = await startTestUpdater(t);
  const { contents } = new TestPage(t);
  const callIntent = prepareOutgoingCall(contents, "voice")!;
  await updater.wait(STARTUP);
  assert.deepEqual(updater.offers, []);
  // The call begins before the intent is cancelled, so there is no moment in between at which the
  // offer could get through.
  updater.setInCall(true);
  cancelOutgoingCallIntent(contents, callIntent);
  await updater.wait(HOUR);
  assert.deepEqual(updater.offers, []);
  updater.setInCall(false);
  // The gate looks again every 30 s, so one such wait is enough.
  await updater.wait(30_000);
  assert.deepEqual(updater.offers, ["9.0.0"]);

  updater.setInCall(true);
  // The time is 1 h 1 min here, so this wait passes the periodic check at 6 h, whose offer is held
  // back by the call.
  await updater.wait(5 * HOUR);
  await updater.send(CHECK);
  await updater.wait(100);
  assert.equal(updater.offers.length, 2);
  updater.setInCall(false);
  await updater.wait(60_000);
  assert.equal(updater.offers.length, 2, "The manual check replaces the offer that was waiting");
});

test("an offer that waits for the screen picker waits for the end of the share too", async (t) => {
  t.after(wireOpenDialogMirror());
  const getOpenDialog = () => desktopStore.get(openDialogAtom);
  const updater = await startTestUpdater(t);
  internalDispatch({ type: SHARE, payload: { kind: "screen", includeSystemAudio: false } });
  await updater.send(CHECK);
  await updater.wait(100);
  // The offer has been made, yet the picker keeps its place as the open dialog.
  assert.deepEqual([updater.offers.length, getOpenDialog()], [1, "screen-sharing"]);

  internalDispatch({ type: PICK, payload: { sourceId: "screen:1:0", includeSystemAudio: false } });
  // Shorter than the gate's 30 s, so the call begins before the held offer gets its next chance.
  await updater.wait(20_000);
  assert.equal(getOpenDialog(), null);
  updater.setInCall(true);
  await updater.wait(HOUR);
  assert.equal(getOpenDialog(), null);
  updater.setInCall(false);
  await updater.wait(30_000);
  assert.equal(getOpenDialog(), "update");
  await updater.send(DISMISS);
});

test("a closed offer stays closed for a day, and a skipped one until a newer version appears", async (t) => {
  const updater = await startTestUpdater(t);
  await updater.wait(STARTUP);
  await updater.send(DISMISS);
  // Ends at 24 h 30 s. The last periodic check before that, at 24 h, is 30 s short of a day after
  // the dismissal, so the one at 30 h is the first to offer again.
  await updater.wait(DAY);
  assert.equal(updater.offers.length, 1);
  await updater.wait(6 * HOUR);
  assert.equal(updater.offers.length, 2);

  // This is not the version on offer, so nothing is stored.
  await updater.send(SKIP, "8.0.0");
  assert.equal(desktopStore.get(settings.skippedUpdateVersionAtom), null);
  await updater.send(SKIP, "9.0.0");
  // The check at 36 h finds the skipped 9.0.0 and stays silent, and the one at 42 h finds 9.0.1.
  await updater.wait(6 * HOUR);
  updater.client.feed = "9.0.1";
  await updater.wait(6 * HOUR);
  assert.deepEqual(updater.offers, ["9.0.0", "9.0.0", "9.0.1"]);
});

test("a reminder checks after 4 hours, holds back other checks, and retries hourly", async (t) => {
  const updater = await startTestUpdater(t);
  await updater.wait(3 * HOUR);
  await updater.send(REMIND);
  updater.client.feed = new Error("Offline");
  // Runs until 8 h. The reminder set at 3 h is due at 7 h. The attempts at 7 h and 8 h fail, so
  // the next is at 9 h while the deadline stays at 7 h. The periodic check at 6 h is absent from
  // the list below because the reminder held it back.
  await updater.wait(5 * HOUR);
  assert.deepEqual(readReminder(), [7 * HOUR, 9 * HOUR]);
  updater.client.feed = "9.0.0";
  await updater.wait(2 * HOUR);
  assert.deepEqual(updater.client.checks, [STARTUP, 7 * HOUR, 8 * HOUR, 9 * HOUR]);
  assert.equal(updater.offers.length, 2);
  assert.deepEqual(readReminder(), [null, null]);
});

test("a reminder that became due while the machine slept offers the update at the check after the resume", async (t) => {
  const updater = await startTestUpdater(t);
  await updater.wait(3 * HOUR);
  await updater.send(DISMISS);
  await updater.send(CHECK);
  await updater.wait(HOUR);
  await updater.send(REMIND);
  // Saved before `Date.now` is replaced, or the replacement would call itself. The reminder set at
  // 4 h is due at 8 h. The clock is about to read 12 h, while the reminder's timer still has 4
  // hours to run.
  const getAwakeTime = Date.now;
  // Unlike the clock, the reminder's timer stood still.
  t.mock.method(Date, "now", () => getAwakeTime() + 8 * HOUR);
  powerMonitor.emit("resume");
  await updater.wait(20_000);
  assert.equal(updater.offers.length, 3);
});

/**
 * Large enough that a deadline 31 days earlier is still a positive time.
 */
const NOW = 100 * DAY;
/**
 * All three numbers are offsets from `NOW`. A first check at `STARTUP` means that the reminder was
 * dropped.
 */
const savedReminders: [string, deadline: number, next: number | null, firstCheck: number][] = [
  ["continues in place of the start-up check", HOUR, HOUR, HOUR],
  ["continues with its next attempt", -DAY, 2 * HOUR, 2 * HOUR],
  ["ignores an attempt before its deadline", 2 * HOUR, HOUR, 2 * HOUR],
  ["may be several days away", 2 * DAY, null, 2 * DAY],
  ["is dropped after 30 days", -31 * DAY, HOUR, STARTUP],
  ["is dropped if it is too far ahead", 31 * DAY, 31 * DAY, STARTUP],
];

for (const [title, deadline, next, firstCheck] of savedReminders) {
  test(`a saved reminder ${title}`, async (t) => {
    const updater = await startTestUpdater(t, {
      prepare() {
        t.mock.timers.setTime(NOW);
        settings.setUpdateReminderDeadline(NOW + deadline);
        settings.setUpdateReminderNextAttemptAt(next === null ? null : NOW + next);
      },
    });
    await updater.wait(firstCheck);
    // For a reminder that was kept, the single entry also proves that the start-up check and the
    // periodic checks before the deadline were held back.
    assert.deepEqual(updater.client.checks, [NOW + firstCheck]);
  });
}

test("the ARM64 build is offered once, after 2 minutes and not during a call", async (t) => {
  const updater = await startTestUpdater(t, {
    prepare: () => t.mock.getter(app, "runningUnderARM64Translation", () => true),
  });
  updater.setInCall(true);
  // Well past the 2 minutes, so the call alone holds the box back.
  await updater.wait(5 * 60_000);
  assert.deepEqual(updater.readMessageBoxes(), []);
  updater.setInCall(false);
  await updater.wait(30_000);
  assert.deepEqual(updater.readMessageBoxes(), ["Zorbel for ARM"]);
  await updater.answerMessageBox(1);
  assert.ok(desktopStore.get(settings.hasArm64BuildOfferShownAtom));
});
