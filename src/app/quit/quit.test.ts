/*
 * Drives the quit flow in a test process and checks how and when it ends. The tests install the
 * handlers with `ownShutdown`, raise a quit or session event, and advance the time so that pending
 * promises and deadlines can run before the assertions. They cover the confirmation, a quit during
 * start-up, permission withdrawal, takeover by an update or an OS shutdown, a failing quit, and
 * the flush on `query-session-end`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { app, session, type WebContents } from "electron";
import { startPersistPartitionCookieFlush } from "../../palvix/partitions/storage/partitionCookieFlush.ts";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";
import { captureWorkspacePermissionLifetime } from "../../workspaceContents/documentLifetimes.ts";

const [CONFIRM, CANCEL] = [0, 1];

test("in a call, shows one confirmation for repeated quits and asks again after a cancel", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  zorbel.setInCall(true);
  // Cancelling comes first: the second round gets its box only if the cancel has cleared the mark
  // of a quit in progress.
  for (const answer of [CANCEL, CONFIRM]) {
    app.quit();
    app.quit();
    await zorbel.advanceTime();
    assert.equal(zorbel.listMessageBoxes().length, 1);
    assert.equal(zorbel.countDrains(), 0);
    await zorbel.answerMessageBox(answer);
  }
  assert.equal(zorbel.platform.end?.by, "quit");
});

test("during start-up, quits without confirmation and waits at most 40 s for a hung step", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown({ didHandOff: false });
  // Being in a call would normally bring up the confirmation. Nobody answers one here, so the
  // process can end only if start-up skips it.
  zorbel.setInCall(true);
  zorbel.holdDrain();
  app.quit();
  await zorbel.advanceTime(41_000);
  // The step's limit is max(1000, 45000 − 5000) = 40000 ms. Ending at exactly that time also shows
  // that the later steps added no wait.
  assert.deepEqual(zorbel.platform.end, { by: "quit", at: 40_000 });
  assert.match(zorbel.log.join(), /In-flight bootstrap integrity task reached its shutdown deadline/);
});

test("withdraws the pages' pending permission requests as soon as a quit begins", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  zorbel.holdDrain();
  const isPermitted = captureWorkspacePermissionLifetime({ isDestroyed: () => false } as WebContents);
  assert.ok(isPermitted());
  app.quit();
  await zorbel.advanceTime();
  // The drain has begun but is still held, so the permission was withdrawn without waiting for it.
  assert.deepEqual([zorbel.countDrains(), isPermitted()], [1, false]);
});

test("a staged update takes over a confirmed quit, and an OS shutdown preempts the update", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  zorbel.setConfirmedQuitUpdateInstaller(() => zorbel.beginUpdateInstallShutdown(true));
  app.quit();
  await zorbel.advanceTime();
  // The update now owns the terminal action, so this second quit is cancelled without starting a
  // drain.
  app.quit();
  await zorbel.advanceTime();
  assert.ok(zorbel.isTerminalActionOwnedBy("update-install"));
  assert.equal(zorbel.countDrains(), 0);

  assert.ok(zorbel.endSession());
  await zorbel.advanceTime();
  assert.equal(zorbel.platform.end?.by, "quit");
  assert.ok(zorbel.isTerminalActionOwnedBy("quit"));
});

test("exits with code 1 if the quit fails", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  // The throw rejects the quit after its confirmation, which leads to the exit with code 1.
  zorbel.setConfirmedQuitUpdateInstaller(() => assert.fail("Broken"));
  app.quit();
  await zorbel.advanceTime();
  assert.equal(zorbel.platform.end?.by, "exit 1");
});

test("query-session-end runs one flush at a time, for at most 8 s, without starting a shutdown", async (t) => {
  const zorbel = await startTestProcess(t);
  mockProcess(t, { platform: "win32" });
  const flushed = Promise.withResolvers<void>();
  const flushStore = t.mock.method(
    session.fromPartition("persist:a").cookies,
    "flushStore",
    () => flushed.promise,
  );
  startPersistPartitionCookieFlush(["persist:a"]);
  zorbel.ownShutdown();

  zorbel.window.emit("query-session-end");
  await zorbel.advanceTime(7900);
  // At 7.9 s the first flush is still running, so this signal starts no other. At 7900 + 100 =
  // 8000 ms it is given up, and the next signal may start a second.
  zorbel.window.emit("query-session-end");
  assert.equal(flushStore.mock.callCount(), 1);
  await zorbel.advanceTime(100);
  assert.deepEqual(zorbel.log, ["[Main query-session-end] Reversible persistence flush exceeded 8000ms"]);
  zorbel.window.emit("query-session-end");
  flushed.resolve();
  await zorbel.advanceTime();
  assert.equal(flushStore.mock.callCount(), 2);
  assert.ok(!zorbel.isTerminalActionActive());
});
