import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { dialog } from "electron";
import { launch, start, useNewProfile } from "../testing/testLaunch.ts";

type Zorbel = Awaited<ReturnType<typeof launch>>;

/** Both clocks of the save timer: the one that fires it, and the one that measures the burst. */
function useClock(t: TestContext): (milliseconds: number) => void {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let now = 0;
  t.mock.method(performance, "now", () => now);
  return (milliseconds) => {
    now += milliseconds;
    t.mock.timers.tick(milliseconds);
  };
}

function readSaved(zorbel: Zorbel): unknown {
  const row = zorbel.getRawRow(zorbel.openDatabase(), "state", 1_000_000);
  return row.kind === "ok" ? JSON.parse(row.value).values.value : undefined;
}

test("a change is saved when the changes pause, and at the latest after two seconds", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const pass = useClock(t);
  const settled: unknown[] = [];
  const change = (value: number) =>
    zorbel.persistValuesSoon({ value }, (isSaved) => settled.push([value, isSaved]));

  change(1);
  pass(399);
  assert.equal(readSaved(zorbel), undefined);
  pass(1);
  assert.equal(readSaved(zorbel), 1);

  for (let value = 2; value <= 21; value += 1) {
    change(value);
    pass(100);
  }
  assert.equal(readSaved(zorbel), 21);
  change(22);
  pass(399);
  assert.equal(readSaved(zorbel), 21, "a new burst has its own pause");
  zorbel.flushPendingStatePersistence();
  assert.equal(readSaved(zorbel), 22);
  pass(5000);
  assert.deepEqual(settled, [
    [1, true],
    [21, true],
  ]);
  zorbel.end();
});

test("a durable write overtakes the pending save, and gives it back when it fails", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const pass = useClock(t);
  const db = zorbel.openDatabase();
  zorbel.persistValuesSoon({ value: "older" }, () => {});
  zorbel.persistValuesDurably({ value: "durable" });
  pass(5000);
  assert.equal(readSaved(zorbel), "durable");

  zorbel.persistValuesSoon({ value: "pending" }, () => {});
  db.exec("PRAGMA query_only = ON");
  assert.throws(() => zorbel.persistValuesDurably({ value: "refused" }), /readonly/);
  db.exec("PRAGMA query_only = OFF");
  pass(399);
  assert.equal(readSaved(zorbel), "durable");
  pass(1);
  assert.equal(readSaved(zorbel), "pending");
  zorbel.end();
});

test("the last change is not lost because its save failed once", async (t) => {
  useNewProfile(t);
  const zorbel = await launch();
  const pass = useClock(t);
  const db = zorbel.openDatabase();
  db.exec("PRAGMA query_only = ON");
  zorbel.persistValuesSoon({ value: "last" }, () => {});
  pass(400);
  db.exec("PRAGMA query_only = OFF");
  assert.equal(readSaved(zorbel), undefined);
  zorbel.flushPendingStatePersistence();
  assert.equal(readSaved(zorbel), "last");
  zorbel.end();
});

test("signing out never writes a slice that still holds a token", async (t) => {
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
  assert.equal(readSaved(zorbel), undefined);
  zorbel.end();
});

test("after three failed saves in a row the user is told, once in a run", async (t) => {
  useNewProfile(t);
  const boxes = t.mock.fn(async (_options: unknown) => ({ response: 0 }));
  const { showMessageBox } = dialog;
  dialog.showMessageBox = boxes as never;
  t.after(() => {
    dialog.showMessageBox = showMessageBox;
  });
  const zorbel = await start();
  const pass = useClock(t);
  const db = zorbel.openDatabase();
  let isShown = false;
  const saveChanges = (count: number) => {
    for (let change = 0; change < count; change += 1) {
      isShown = !isShown;
      zorbel.setIsFlashFrameEnabled(isShown);
      pass(400);
    }
  };
  db.exec("PRAGMA query_only = ON");
  saveChanges(2);
  db.exec("PRAGMA query_only = OFF");
  saveChanges(1);
  db.exec("PRAGMA query_only = ON");
  saveChanges(2);
  assert.equal(boxes.mock.callCount(), 0);
  saveChanges(5);
  assert.equal(boxes.mock.callCount(), 1);
  const [options] = boxes.mock.calls[0]!.arguments as [Electron.MessageBoxOptions];
  assert.equal(options.type, "warning");
  zorbel.end();
});

test("what belongs to the run alone is not saved", async (t) => {
  useNewProfile(t);
  const zorbel = await start();
  const pass = useClock(t);
  const count = () => zorbel.openDatabase().prepare("SELECT total_changes() AS rows").get()?.rows;
  const before = count();
  zorbel.dispatch({ type: "palvix/set-sync-state", payload: { isSyncing: true } });
  zorbel.dispatch({ type: "palvix/login-requested" });
  zorbel.setIsFlashFrameEnabled(true);
  zorbel.setIsFlashFrameEnabled(false);
  pass(5000);
  assert.equal(count(), before);
  zorbel.end();
});
