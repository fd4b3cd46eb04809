import assert from "node:assert/strict";
import { test } from "node:test";
import { app } from "electron";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";

const [GO_AHEAD, STAY] = [0, 1];

test("in a call the person is asked once, however often they quit, and again after staying", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  zorbel.setInCall(true);
  for (const answer of [STAY, GO_AHEAD]) {
    app.quit();
    app.quit();
    await zorbel.passTime();
    assert.equal(zorbel.listBoxes().length, 1);
    assert.equal(zorbel.countDrains(), 0);
    await zorbel.answerBox(answer);
  }
  assert.equal(zorbel.platform.end?.by, "quit");
});

test("during start-up nobody is asked, and a step that hangs holds the quit up for 40 s", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown({ didHandOff: false });
  zorbel.setInCall(true);
  zorbel.holdDrain();
  app.quit();
  await zorbel.passTime(41_000);
  assert.deepEqual(zorbel.platform.end, { by: "quit", at: 40_000 });
  assert.match(zorbel.log.join(), /In-flight bootstrap integrity task reached its shutdown deadline/);
});

test("a staged update takes a confirmed quit over, and gives way to the end of the session", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  zorbel.setConfirmedQuitUpdateInstaller(() => zorbel.beginUpdateInstallShutdown(true));
  app.quit();
  await zorbel.passTime();
  app.quit();
  await zorbel.passTime();
  assert.ok(zorbel.isTerminalActionOwnedBy("update-install"));
  assert.equal(zorbel.countDrains(), 0);

  assert.ok(zorbel.endSession());
  await zorbel.passTime();
  assert.equal(zorbel.platform.end?.by, "quit");
  assert.ok(!zorbel.isUpdateInstallShutdownPending());
});

test("a quit that goes wrong ends with code 1", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.ownShutdown();
  zorbel.setConfirmedQuitUpdateInstaller(() => assert.fail("Broken"));
  app.quit();
  await zorbel.passTime();
  assert.equal(zorbel.platform.end?.by, "exit 1");
});

test("Windows' question is answered by one flush at a time, of 8 s at most, which ends nothing", async (t) => {
  const zorbel = await startTestProcess(t);
  mockProcess(t, { platform: "win32" });
  const { trackSessions } = await zorbel.load<typeof import("./sessionCookies.ts")>(
    import.meta.resolve("./sessionCookies.ts"),
  );
  trackSessions();
  const flushStore = t.mock.fn(() => new Promise(() => {}));
  app.emit("session-created", { storagePath: "/partition", cookies: { flushStore } });
  zorbel.ownShutdown();

  zorbel.window.emit("query-session-end");
  await zorbel.passTime(7900);
  zorbel.window.emit("query-session-end");
  assert.equal(flushStore.mock.callCount(), 1);
  await zorbel.passTime(100);
  assert.deepEqual(zorbel.log, ["[Main query-session-end] Reversible persistence flush exceeded 8000ms"]);
  zorbel.window.emit("query-session-end");
  assert.equal(flushStore.mock.callCount(), 2);
  assert.ok(!zorbel.isTerminalActionActive());
});
