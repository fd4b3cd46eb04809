/*
 * Emits Electron's `child-process-gone` events in a test process and checks which relaunches,
 * prompts and messages follow. `watchGpu` simulates the platform, arguments and environment before
 * it installs the handler, and `advanceTime` moves the clock that governs both the crash window
 * and the 5-second prompt timer. Tests start a new process, because the handler keeps its crash
 * state in module variables.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app } from "electron";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";

const [RESTART, LATER] = [0, 1];

async function watchGpu(t: TestContext, launch: Parameters<typeof mockProcess>[1] = {}) {
  const zorbel = await startTestProcess(t);
  // Must come before setup, which reads `process.argv` to decide whether to listen for crashes at
  // all.
  mockProcess(t, launch);
  const gpu = await zorbel.load<typeof import("./gpuRecovery.ts")>(import.meta.resolve("./gpuRecovery.ts"));
  gpu.setupGpuCrashHandler();
  return zorbel;
}

function emitChildProcessGone(type = "GPU", reason = "crashed", exitCode = 139): void {
  app.emit("child-process-gone", {}, { type, reason, exitCode });
}

test("relaunches only after a second GPU process crash within a minute", async (t) => {
  const zorbel = await watchGpu(t, { platform: "darwin" });
  t.mock.getter(app, "isPackaged", () => true);
  emitChildProcessGone();
  // This and the next three events must not count: 8704 is 34 << 8, the second form of the
  // context-lost code. If one counted, it would be the second crash within a minute and cause a
  // relaunch.
  emitChildProcessGone("GPU", "clean-exit");
  emitChildProcessGone("Utility");
  emitChildProcessGone("GPU", "crashed", 34);
  emitChildProcessGone("GPU", "abnormal-exit", 8704);
  await zorbel.advanceTime(61_000);
  // Comes 61 seconds after the first crash, so it starts a new window. The one 59 seconds later
  // falls inside it.
  emitChildProcessGone();
  await zorbel.advanceTime(59_000);
  assert.equal(zorbel.platform.relaunches.length, 0);
  emitChildProcessGone();
  await zorbel.advanceTime();
  assert.deepEqual(zorbel.platform.relaunches, [["--disable-gpu"]]);
});

test("an unpackaged relaunch keeps custom switches but drops one-time arguments", async (t) => {
  const given = ["--lang=en-GB", "--reset-app-data", "--ozone-platform=wayland", "ai.palvix.desktop://open"];
  const zorbel = await watchGpu(t, { platform: "darwin", argv: [process.execPath, ".", ...given] });
  emitChildProcessGone();
  emitChildProcessGone();
  await zorbel.advanceTime();
  // Of the four given arguments only `--lang=en-GB` survives, placed after the new switch.
  assert.deepEqual(zorbel.platform.relaunches, [[app.getAppPath(), "--disable-gpu", "--lang=en-GB"]]);
});

test("on Linux, relaunches on X11 if there is an X server", async (t) => {
  for (const [DISPLAY, switches] of [
    [":0", ["--disable-gpu", "--ozone-platform=x11"]],
    ["", ["--disable-gpu"]],
  ] as const) {
    const zorbel = await watchGpu(t, { platform: "linux", env: { DISPLAY } });
    emitChildProcessGone();
    emitChildProcessGone();
    await zorbel.advanceTime();
    assert.deepEqual(zorbel.platform.relaunches, [[app.getAppPath(), ...switches]]);
  }
});

test("does not relaunch if the GPU is already disabled", async (t) => {
  const zorbel = await watchGpu(t, { argv: [process.execPath, "--disable-gpu"] });
  emitChildProcessGone();
  emitChildProcessGone();
  await zorbel.advanceTime();
  assert.deepEqual(zorbel.platform.relaunches, []);
});

test("defers the prompt until a call ends, and prompts again after Later and another crash", async (t) => {
  const zorbel = await watchGpu(t);
  zorbel.setInCall(true);
  // The first crash is only logged, the second arms the prompt timer and the third finds it
  // already armed.
  for (let crashes = 0; crashes < 3; crashes += 1) emitChildProcessGone();
  await zorbel.advanceTime(20_000);
  assert.equal(zorbel.listMessageBoxes().length, 0);

  zorbel.setInCall(false);
  await zorbel.advanceTime(5000);
  assert.match(zorbel.listMessageBoxes()[0]!.detail, /during your call/);
  await zorbel.answerMessageBox(LATER);
  await zorbel.advanceTime(10_000);
  assert.equal(zorbel.listMessageBoxes().length, 0);

  zorbel.setInCall(true);
  // One crash is enough, because only 35 seconds (20 + 5 + 10) have passed since the last one.
  emitChildProcessGone();
  zorbel.setInCall(false);
  await zorbel.advanceTime(5000);
  // A new call starts while the dialog is open. The restart waits for it even though the user confirms.
  zorbel.setInCall(true);
  await zorbel.answerMessageBox(RESTART);
  // Answers the second question, which asks about the call that has started meanwhile.
  await zorbel.answerMessageBox(RESTART);
  assert.equal(zorbel.platform.relaunches.length, 0);
  zorbel.setInCall(false);
  await zorbel.advanceTime(5000);
  await zorbel.answerMessageBox(RESTART);
  assert.equal(zorbel.platform.relaunches.length, 1);
});

test("explains a failed relaunch only if the user asked for it", async (t) => {
  const zorbel = await watchGpu(t, {
    platform: "darwin",
    execPath: "/Downloads/Zorbel.app/Contents/MacOS/Zorbel",
  });
  const askForRestart = t.mock.fn(async (_isCommandLost: boolean) => {});
  zorbel.setManualRestartNotice(askForRestart);
  emitChildProcessGone();
  emitChildProcessGone();
  await zorbel.advanceTime();
  assert.ok(zorbel.log.includes("Failed to relaunch application"));
  assert.equal(askForRestart.mock.callCount(), 0);

  zorbel.setInCall(true);
  // Goes through the prompt this time, so the relaunch counts as requested by the user.
  emitChildProcessGone();
  zorbel.setInCall(false);
  await zorbel.advanceTime(5000);
  await zorbel.answerMessageBox(RESTART);
  await zorbel.advanceTime();
  assert.deepEqual(askForRestart.mock.calls[0]?.arguments, [true]);
});

test("retries on the next crash if the relaunch did not go ahead", async (t) => {
  const zorbel = await watchGpu(t);
  zorbel.beginUpdateInstallShutdown();
  emitChildProcessGone();
  emitChildProcessGone();
  await zorbel.advanceTime();
  zorbel.releaseTerminalAction("update-install");
  // Comes within a minute of the refused attempt, so it relaunches at once.
  emitChildProcessGone();
  await zorbel.advanceTime();
  assert.equal(zorbel.platform.relaunches.length, 1);
});
