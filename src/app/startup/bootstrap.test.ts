import assert from "node:assert/strict";
import { test } from "node:test";
import { app } from "electron";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";

test("a quit waits for the running integrity task and skips the remaining steps", async (t) => {
  const zorbel = await startTestProcess(t);
  const merge = Promise.withResolvers<void>();
  const started = zorbel.runStartupSteps([
    { name: "window", run: () => zorbel.ownShutdown({ didHandOff: false }) },
    { name: "merge", isIntegrityTask: true, run: () => merge.promise },
    { name: "shell", run: () => assert.fail("Too late") },
  ]);
  await zorbel.advanceTime();
  app.quit();
  await zorbel.advanceTime(5000);
  assert.ok(!zorbel.platform.end);
  merge.resolve();
  assert.equal(await started, false);
  await zorbel.advanceTime();
  assert.deepEqual(zorbel.platform.end, { by: "quit", at: 5000 });
  assert.deepEqual(zorbel.log, ['[Startup] "merge" took 5000 ms']);
});

test("start-up stops for a relaunch but continues if the relaunch fails", async (t) => {
  for (const isPossible of [true, false]) {
    const zorbel = await startTestProcess(t);
    t.mock.getter(app, "isPackaged", () => true);
    mockProcess(t, { env: isPossible ? {} : { APPDIR: "/elsewhere" } });
    const shell = t.mock.fn();
    const isComplete = await zorbel.runStartupSteps([
      { name: "crash", run: () => void zorbel.relaunchApp() },
      { name: "shell", run: shell },
    ]);
    assert.deepEqual([isComplete, shell.mock.callCount()], isPossible ? [false, 0] : [true, 1]);
  }
});

test("only logs a start-up failure if shutdown has already begun", async (t) => {
  const zorbel = await startTestProcess(t);
  const { handleStartupFailure } = await zorbel.load<typeof import("./startupFailure.ts")>(
    import.meta.resolve("./startupFailure.ts"),
  );
  zorbel.beginUpdateInstallShutdown();
  await handleStartupFailure(new Error("Broken"));
  assert.deepEqual(zorbel.log, ["Failed to start application:"]);
  assert.deepEqual([zorbel.listMessageBoxes(), zorbel.platform.end], [[], undefined]);
});

test("background tasks start independently after their delay, and not during shutdown", async (t) => {
  const zorbel = await startTestProcess(t);
  const { scheduleBackgroundStartupTasks: schedule } = await zorbel.load<
    typeof import("./backgroundStartupTasks.ts")
  >(import.meta.resolve("./backgroundStartupTasks.ts"));
  const begun: string[] = [];
  const task = (name: string, work: () => unknown = () => {}) => ({
    name,
    async run() {
      begun.push(name);
      await work();
    },
  });
  schedule(1000, task("cancelled"))();
  schedule(
    5000,
    task("hangs", () => new Promise(() => {})),
    task("fails", () => assert.fail("Broken")),
    task("quits", () => zorbel.claimTerminalAction("quit")),
    task("too late"),
  );
  await zorbel.advanceTime(4900);
  assert.deepEqual(begun, []);
  await zorbel.advanceTime(100);
  assert.deepEqual(begun, ["hangs", "fails", "quits"]);
  assert.deepEqual(zorbel.log, ["[Startup] fails failed"]);
});
