/*
 * Drives a test root window through crashes, hangs and failed loads on a controlled clock, then
 * checks the page loads, log entries, message boxes and quits that follow. The helpers start a
 * shell with its load count reset, run whole crash-and-reload cycles and press dialog buttons. The
 * tests go from recoveries that are allowed, to the limit that brings up the restart dialog, to
 * what happens after each answer.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { controls, createTestRootWindow, settle, type TestRootWindow } from "../../testing/testRootWindow.ts";

async function startShell(t: TestContext): Promise<TestRootWindow> {
  const root = await createTestRootWindow(t);
  await root.show();
  // Forget the first load, so that the counts below are reloads only.
  root.page.loads.length = 0;
  return root;
}

async function crashAndRecover(root: TestRootWindow, times: number): Promise<void> {
  for (let count = 0; count < times; count += 1) {
    root.page.emitRenderProcessGone("crashed");
    // The reload has to finish before the next crash, because a crash during a recovery does not
    // start another one.
    await root.finishLoad();
  }
}

async function answer(button: string | number): Promise<void> {
  await settle();
  // Takes the first box in the list. The settling before lets the box appear, and the settling
  // after lets the code that awaits the answer run on.
  controls.messageBoxes.answer(controls.messageBoxes.list()[0]!.id, { button });
  await settle();
}

test("counts crashes for one minute, ignoring clean exits and crashes during shutdown", async (t) => {
  const root = await startShell(t);
  root.page.emitRenderProcessGone("clean-exit");
  await crashAndRecover(root, 1);
  await root.advanceTime(30_000);
  await crashAndRecover(root, 2);
  // The first crash is now 61 s old and no longer counts, while the two at 30 s are 31 s old. The
  // next crash is therefore the third within a minute and still gets a reload, the fourth in all.
  await root.advanceTime(31_000);
  await crashAndRecover(root, 1);
  assert.equal(root.page.loads.length, 4);

  root.claimTerminalAction("quit");
  root.page.emitRenderProcessGone("crashed");
  assert.deepEqual([root.page.loads.length, controls.messageBoxes.list()], [4, []]);
});

test("kills and reloads a renderer that stays unresponsive for 10 s", async (t) => {
  const root = await startShell(t);
  root.page.emit("unresponsive");
  await root.advanceTime(9000);
  root.page.emit("responsive");
  root.page.emit("unresponsive");
  await root.advanceTime(9999);
  // A repeated event must not restart the countdown: the kill is still due 10 s after the hang
  // began, which is 1 ms from here.
  root.page.emit("unresponsive");
  assert.equal(root.page.loads.length, 0);
  await root.advanceTime(1);
  assert.equal(root.countLogged("render-process-gone:killed"), 1);
  await root.finishLoad();

  // When the kill throws, no crash event follows, so the recovery has to start directly, with
  // "unresponsive" as its reason. The quotes in the search below keep it from matching the warning
  // about the failed kill.
  t.mock.method(root.page, "forcefullyCrashRenderer", () => assert.fail("Cannot kill the renderer"));
  root.page.emit("unresponsive");
  await root.advanceTime(10_000);
  assert.deepEqual([root.countLogged('"unresponsive"'), root.page.loads.length], [1, 2]);
});

test("shows the restart dialog instead of reloading forever when every load crashes", async (t) => {
  const root = await startShell(t);
  root.page.emitRenderProcessGone("crashed");
  // Nine loads are three recoveries of three attempts each. The 500 ms step covers both the pause
  // between attempts and the delay before the next recovery, so everything falls within one minute
  // and the fourth recovery is refused.
  for (let load = 0; load < 9; load += 1) {
    await root.finishDocument();
    root.page.emitRenderProcessGone("crashed");
    await settle();
    assert.equal(root.page.loads.length, load + 1);
    await root.advanceTime(500);
  }
  assert.equal(root.page.loads.length, 9);
  assert.equal(controls.messageBoxes.list()[0]?.title, "Zorbel Needs to Restart");
});

test("reloads the shell after a minute if the user cancels the restart during a screen share", async (t) => {
  const root = await startShell(t);
  root.publishNativeScreenSharingState({ ...root.NO_SCREEN_SHARING, isSharing: true });
  // Three crashes are answered with reloads and the fourth opens the dialog, hence three loads
  // below.
  await crashAndRecover(root, 4);
  await answer("Restart Zorbel");
  await answer(1);
  // One millisecond short of the minute nothing may happen. At exactly 60 s the earlier recoveries
  // have expired, so the reload is admitted instead of showing the dialog again.
  await root.advanceTime(59_999);
  assert.deepEqual([root.relaunch.callCount(), root.quit.callCount(), root.page.loads.length], [0, 0, 3]);
  await root.advanceTime(1);
  assert.deepEqual([root.countLogged("crash-loop-declined"), root.page.loads.length], [1, 4]);
});

/**
 * The two failures take different paths to the same quit: false falls through to the quit after
 * the dialog, while a rejection is caught by the code that offered the restart.
 */
const failedRelaunches = { "doesn't go ahead": async () => false, fails: () => Promise.reject(new Error()) };
for (const [what, relaunch] of Object.entries(failedRelaunches)) {
  test(`quits if the relaunch ${what}`, async (t) => {
    const root = await startShell(t);
    root.relaunch.mockImplementation(relaunch);
    await crashAndRecover(root, 4);
    await answer("Restart Zorbel");
    assert.equal(root.quit.callCount(), 1);
  });
}
