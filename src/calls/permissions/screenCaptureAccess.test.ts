/*
 * Drives the Screen Recording flow and its recovery dialog with simulated time, message boxes and
 * media access. setUp denies screen access and creates a separate access object for each test, so
 * that a pending request or a stale state does not carry over. The tests let the grace period
 * pass, answer the open box by its button label, and change the OS status between answers.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { claimTerminalAction, releaseTerminalAction } from "../../lifecycle/terminalAction.ts";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";
import { showPermissionRecoveryDialog } from "./permissionRecoveryDialog.ts";
import { createScreenCaptureAccess } from "./screenCaptureAccess.ts";

/**
 * Has no onRetry, so a dialog built from this alone offers no "Try again".
 */
const RECOVERY = { parent: undefined, title: "Title", message: "Message", detail: "", settingsUrl: "a:b" };

async function setUp(t: TestContext, platform: NodeJS.Platform = "darwin") {
  const { advanceTime, listMessageBoxes, log } = await startTestProcess(t);
  mockProcess(t, { platform });
  controls.preferences.setMediaAccess("screen", "denied");
  // Replaces the native request, so that a test can make it throw or count its calls.
  const askMacOs = t.mock.fn();
  return {
    ...createScreenCaptureAccess(askMacOs),
    askMacOs: askMacOs.mock,
    advanceTime,
    listMessageBoxes,
    log,
    /** Answers the only open dialog and returns it. */
    async answer(button: string, checkboxChecked?: boolean) {
      while (listMessageBoxes().length === 0) await advanceTime();
      const [box, ...others] = listMessageBoxes();
      // A second open box fails the test, which also shows that concurrent requests share one.
      assert.ok(box && others.length === 0);
      controls.messageBoxes.answer(box.id, { button, checkboxChecked });
      // Lets the dialog loop act on the answer, and perhaps open its next box, before the test
      // goes on.
      await advanceTime();
      return box;
    },
  };
}

test("shows no dialog if the user allows the system's prompt in time", async (t) => {
  const { ensureScreenCaptureAccess, advanceTime } = await setUp(t);
  const result = ensureScreenCaptureAccess();
  // 1400 + 100 ms make up the grace period of 1500 ms, so access is granted just before the check
  // that would otherwise lead to the dialog.
  await advanceTime(1400);
  controls.preferences.setMediaAccess("screen", "granted");
  await advanceTime(100);
  assert.equal(await result, true);
});

test("concurrent requests share a dialog, which returns until access is granted", async (t) => {
  const { ensureScreenCaptureAccessResult: ensure, askMacOs, advanceTime, answer } = await setUp(t);
  // The throw is logged by the flow, which must still go on to the dialog.
  askMacOs.mockImplementation(() => assert.fail("The native module is missing"));
  const results = Promise.all([ensure(), ensure()]);
  await advanceTime(1500);
  const { buttons } = await answer("Open Settings");
  assert.match(buttons.join(), /^Open Settings,Try again,Restart \S+,Cancel$/);
  assert.match(controls.systemShell.readOpenedUrls().at(-1)!, /\?Privacy_ScreenCapture$/);
  // Access is still denied, so this retry is refused and the box returns for the second one.
  await answer("Try again");
  controls.preferences.setMediaAccess("screen", "granted");
  await answer("Try again");
  assert.deepEqual(await results, ["granted", "granted"]);
});

test("explains a stale entry once the user says that the app is enabled, and from then on", async (t) => {
  const { ensureScreenCaptureAccessResult: ensure, askMacOs, advanceTime, answer } = await setUp(t);
  const cancelled = ensure();
  await advanceTime(1500);
  // The tick counts only together with "Try again". Cancelling with it set leaves the ordinary
  // result, and the next request raises the system prompt again.
  await answer("Cancel", true);
  assert.equal(await cancelled, "permission-recovery-cancelled");

  const first = ensure();
  await advanceTime(1500);
  await answer("Try again", true);
  assert.match((await answer("Cancel")).message, /^Remove /);
  assert.equal(await first, "stale-permission-recovery-cancelled");

  // The stale state outlives the cancelled request. The next one therefore skips the system prompt
  // and the wait of 1500 ms, and its box opens with the stale texts and the checkbox ticked.
  askMacOs.resetCalls();
  const second = ensure();
  const { message, checkbox } = await answer("Cancel");
  assert.deepEqual([message.startsWith("Remove "), checkbox?.checked, askMacOs.callCount()], [true, true, 0]);
  assert.equal(await second, "stale-permission-recovery-cancelled");
});

test("on Windows the recovery dialog offers no restart, and survives a retry that throws", async (t) => {
  const { answer, log } = await setUp(t, "win32");
  const result = showPermissionRecoveryDialog({ ...RECOVERY, onRetry: () => assert.fail("No answer") });
  await answer("Try again");
  const { buttons, cancelButton } = await answer("Cancel");
  // Without Restart, Cancel is the last of three buttons, so its index is 2.
  assert.deepEqual([buttons, cancelButton], [["Open Settings", "Try again", "Cancel"], 2]);
  assert.deepEqual([await result, log], [false, ["Permission recovery retry failed:"]]);
});

test("the recovery dialog gives up once the app is quitting", async (t) => {
  const { answer, listMessageBoxes } = await setUp(t);
  const result = showPermissionRecoveryDialog({ ...RECOVERY, onRetry: () => true });
  // Claimed while the box is open, so the answer is ignored although the retry would return true.
  // The second call must return without opening a box.
  claimTerminalAction("quit");
  t.after(() => releaseTerminalAction("quit"));
  await answer("Try again");
  assert.deepEqual([await result, await showPermissionRecoveryDialog(RECOVERY)], [false, false]);
  assert.deepEqual(listMessageBoxes(), []);
});

test("the recovery dialog's Restart button relaunches the app", async (t) => {
  const { answer } = await setUp(t);
  const relaunch = t.mock.method(app, "relaunch", () => {});
  // Stubbed so that the relaunch cannot end the test process.
  for (const method of ["quit", "exit"] as const) t.mock.method(app, method, () => {});
  t.after(() => releaseTerminalAction("relaunch"));
  const result = showPermissionRecoveryDialog({ ...RECOVERY, appName: "Zorbel" });
  await answer("Restart Zorbel");
  assert.deepEqual([await result, relaunch.mock.callCount()], [false, 1]);
});
