import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { launch, start, useNewProfile } from "../testing/testLaunch.ts";

type Zorbel = Awaited<ReturnType<typeof launch>>;

/**
 * Mocks `setTimeout` and `performance.now`, which the debounce uses. Returns a function that advances both.
 */
function useClock(t: TestContext): (milliseconds: number) => void {
  // Both clocks must move together: the save timer runs on `setTimeout`, but its delay is computed
  // from `performance.now`.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let now = 0;
  t.mock.method(performance, "now", () => now);
  return (milliseconds) => {
    // Advance the time before the timers, so that a callback fired by the tick already sees the
    // new time.
    now += milliseconds;
    t.mock.timers.tick(milliseconds);
  };
}

/**
 * Bypasses the normal loading code. The result is undefined both when the row cannot be read and
 * when it holds no `value`.
 */
function readSaved(zorbel: Zorbel): unknown {
  const row = zorbel.getRawRow(zorbel.openDatabase(), "state", 1_000_000);
  return row.kind === "ok" ? JSON.parse(row.value).values.value : undefined;
}

test("debounces saves by 400 ms, with a maximum wait of two seconds", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const advance = useClock(t);
  const settled: unknown[] = [];
  const change = (value: number) =>
    zorbel.persistValuesSoon({ value }, (isSaved) => settled.push([value, isSaved]));

  change(1);
  advance(399);
  assert.equal(readSaved(zorbel), undefined);
  advance(1);
  assert.equal(readSaved(zorbel), 1);

  // Changes 100 ms apart never let the 400 ms debounce run out. Value 21 arrives 1900 ms after
  // value 2, so its timer gets only the remaining 100 ms and fires at the two-second limit.
  for (let value = 2; value <= 21; value += 1) {
    change(value);
    advance(100);
  }
  assert.equal(readSaved(zorbel), 21);
  change(22);
  advance(399);
  assert.equal(readSaved(zorbel), 21, "a new burst restarts the debounce");
  zorbel.flushPendingStatePersistence();
  assert.equal(readSaved(zorbel), 22);
  advance(5000);
  // Values 2 to 20 were replaced and 22 was flushed, so none of them reports a result.
  assert.deepEqual(settled, [
    [1, true],
    [21, true],
  ]);
  zorbel.end();
});

test("a durable write cancels the pending save, and reschedules it on failure", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const advance = useClock(t);
  const db = zorbel.openDatabase();
  zorbel.persistValuesSoon({ value: "older" }, () => {});
  zorbel.persistValuesDurably({ value: "durable" });
  // Long enough for the older save to have overwritten the durable one, had it still been pending.
  advance(5000);
  assert.equal(readSaved(zorbel), "durable");

  zorbel.persistValuesSoon({ value: "pending" }, () => {});
  db.exec("PRAGMA query_only = ON");
  assert.throws(() => zorbel.persistValuesDurably({ value: "refused" }), /readonly/);
  db.exec("PRAGMA query_only = OFF");
  // The failed durable write schedules the pending save anew, so it waits the full 400 ms again.
  advance(399);
  assert.equal(readSaved(zorbel), "durable");
  advance(1);
  assert.equal(readSaved(zorbel), "pending");
  zorbel.end();
});

test("retries a failed save on flush", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const advance = useClock(t);
  const db = zorbel.openDatabase();
  db.exec("PRAGMA query_only = ON");
  zorbel.persistValuesSoon({ value: "last" }, () => {});
  // The timer fires and the save fails. It then stays pending without a timer, which leaves it to
  // the flush below.
  advance(400);
  db.exec("PRAGMA query_only = OFF");
  assert.equal(readSaved(zorbel), undefined);
  zorbel.flushPendingStatePersistence();
  assert.equal(readSaved(zorbel), "last");
  zorbel.end();
});

test("refuses to save a sign-out whose account slice still holds credentials", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  for (const palvix of [
    { accessToken: "" },
    { refreshToken: "x" },
    { accounts: [{}] },
    { pendingLogin: {} },
  ]) {
    assert.throws(() => zorbel.invalidatePersistedPalvixCredentials({ palvix }), /refused to persist/);
  }
  // The check throws before the database is touched, so no refused value reaches the row.
  assert.equal(readSaved(zorbel), undefined);
  zorbel.end();
});

test("warns once per run, after three consecutive failed saves", async (t) => {
  useNewProfile(t);
  const warn = t.mock.fn();
  const zorbel = await start({ onRepeatedFailure: warn });
  const advance = useClock(t);
  const db = zorbel.openDatabase();
  let isShown = false;
  // Flipping the setting makes every round a real change, and running out the debounce keeps the
  // rounds from merging into one save.
  const saveChanges = (count: number) => {
    for (let change = 0; change < count; change += 1) {
      isShown = !isShown;
      zorbel.setIsFlashFrameEnabled(isShown);
      advance(400);
    }
  };
  db.exec("PRAGMA query_only = ON");
  saveChanges(2);
  db.exec("PRAGMA query_only = OFF");
  // A successful save resets the count, so the two failures on either side of it stay below the
  // limit of three.
  saveChanges(1);
  db.exec("PRAGMA query_only = ON");
  saveChanges(2);
  assert.equal(warn.mock.callCount(), 0);
  // Further failures after the warning must not repeat it.
  saveChanges(5);
  assert.equal(warn.mock.callCount(), 1);
  zorbel.end();
});

test("does not write when only transient state changes or a change is reverted", async (t) => {
  useNewProfile(t);
  const zorbel = await start();
  const advance = useClock(t);
  // `total_changes()` counts the rows modified through this connection, so it also reveals a write
  // that stores identical content.
  const count = () => zorbel.openDatabase().prepare("SELECT total_changes() AS rows").get()?.rows;
  const before = count();
  // `isSyncing` is always persisted as false, so this action leaves the persisted slices
  // unchanged.
  zorbel.dispatch({ type: "palvix/set-sync-state", payload: { isSyncing: true } });
  zorbel.dispatch({ type: "palvix/login-requested" });
  // Both calls fall within one debounce window, so only the final values are compared with those
  // already saved.
  zorbel.setIsFlashFrameEnabled(true);
  zorbel.setIsFlashFrameEnabled(false);
  advance(5000);
  assert.equal(count(), before);
  zorbel.end();
});
