import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app } from "electron";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";

const [RESTART, LATER] = [0, 1];

async function watchGpu(t: TestContext, launch: Parameters<typeof mockProcess>[1] = {}) {
  const zorbel = await startTestProcess(t);
  mockProcess(t, launch);
  const gpu = await zorbel.load<typeof import("./gpuRecovery.ts")>(import.meta.resolve("./gpuRecovery.ts"));
  gpu.setupGpuCrashHandler();
  return zorbel;
}

function endChild(type = "GPU", reason = "crashed"): void {
  app.emit("child-process-gone", {}, { type, reason });
}

test("only a second crash of the GPU process within a minute counts", async (t) => {
  const zorbel = await watchGpu(t, { platform: "darwin" });
  t.mock.getter(app, "isPackaged", () => true);
  endChild();
  endChild("GPU", "clean-exit");
  endChild("Utility");
  await zorbel.passTime(61_000);
  endChild();
  await zorbel.passTime(59_000);
  assert.equal(zorbel.platform.successors.length, 0);
  endChild();
  await zorbel.passTime();
  assert.deepEqual(zorbel.platform.successors, [["--disable-gpu"]]);
});

test("a developer's switches go along, but nothing that was meant for one start", async (t) => {
  const given = ["--lang=en-GB", "--reset-app-data", "--ozone-platform=wayland", "ai.palvix.desktop://open"];
  const zorbel = await watchGpu(t, { platform: "linux", argv: [process.execPath, ".", ...given] });
  endChild();
  endChild();
  await zorbel.passTime();
  assert.deepEqual(zorbel.platform.successors, [
    [app.getAppPath(), "--disable-gpu", "--ozone-platform=x11", "--lang=en-GB"],
  ]);
});

test("software rendering has nothing to fall back on", async (t) => {
  const zorbel = await watchGpu(t, { argv: [process.execPath, "--disable-gpu"] });
  endChild();
  endChild();
  await zorbel.passTime();
  assert.deepEqual(zorbel.platform.successors, []);
});

test("a call is never ended for it: the question waits, and is put again after Later and a new crash", async (t) => {
  const zorbel = await watchGpu(t);
  zorbel.setInCall(true);
  for (let crashes = 0; crashes < 3; crashes += 1) endChild();
  await zorbel.passTime(20_000);
  assert.equal(zorbel.listBoxes().length, 0);

  zorbel.setInCall(false);
  await zorbel.passTime(5000);
  assert.match(zorbel.listBoxes()[0]!.detail, /during your call/);
  await zorbel.answerBox(LATER);
  await zorbel.passTime(10_000);
  assert.equal(zorbel.listBoxes().length, 0);

  zorbel.setInCall(true);
  endChild();
  zorbel.setInCall(false);
  await zorbel.passTime(5000);
  // Another call begins under the box; even with the person's yes, it is waited for.
  zorbel.setInCall(true);
  await zorbel.answerBox(RESTART);
  await zorbel.answerBox(RESTART);
  assert.equal(zorbel.platform.successors.length, 0);
  zorbel.setInCall(false);
  await zorbel.passTime(5000);
  await zorbel.answerBox(RESTART);
  assert.equal(zorbel.platform.successors.length, 1);
});

test("after a relaunch that came to nothing, the next crash tries again", async (t) => {
  const zorbel = await watchGpu(t);
  zorbel.beginUpdateInstallShutdown();
  endChild();
  endChild();
  await zorbel.passTime();
  zorbel.preemptUpdateInstallShutdownForSystemShutdown();
  endChild();
  await zorbel.passTime();
  assert.equal(zorbel.platform.successors.length, 1);
});
