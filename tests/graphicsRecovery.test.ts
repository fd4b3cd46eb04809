/*
 * Reports GPU crashes to the application and checks how it restarts with software rendering. It
 * relaunches at once when no workspace is open, asks first when one is, and holds the question
 * back during a meeting.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Application, startApplication } from "./support/application.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/**
 * The events are only emitted, so no real GPU process has to crash. Two in a row are what these
 * tests use to trigger the recovery.
 */
async function crashGpuTwice({ automation }: Application): Promise<void> {
  const crash = { type: "GPU", reason: "crashed", exitCode: 139 };
  await automation.application.emitChildProcessGone(crash);
  await automation.application.emitChildProcessGone(crash);
}

async function assertRestartsWithoutGpu(application: Application): Promise<void> {
  await application.waitForRelaunch();
  // The output spans both launches, so the message must occur twice: once before the relaunch and
  // once after it. The `s` flag lets the pattern run across lines.
  await application.waitForOutput(/initialization completed.*initialization completed/s);
  assert.equal(await application.automation.application.readSwitch("disable-gpu"), "");
  assert.equal(await application.automation.application.readSwitch("ozone-platform"), "x11");
}

test("without a workspace, two GPU crashes relaunch with software rendering immediately", async () => {
  await using application = await startApplication();
  await application.waitForOutput(/initialization completed/);
  await crashGpuTwice(application);
  await assertRestartsWithoutGpu(application);
});

test("with a workspace open, the user is asked before the relaunch and the workspace reopens", async () => {
  const application = await startSignedIn();
  await (await application.page("Larkspur")).waitFor("document.readyState === 'complete'");
  await crashGpuTwice(application);
  const box = await createUser(application).waitForMessageBox();
  assert.equal(box.message, "Restart Zorbel to recover graphics");
  assert.match(box.detail, /Finish anything you’re typing first/);
  await application.automation.messageBoxes.answer(box.id, { button: "Restart" });
  await assertRestartsWithoutGpu(application);
  await application.page("Larkspur");
});

test("during a meeting, the restart prompt is deferred until the meeting ends", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.click("a", { text: /^Meetings/ });
  await page.click("button", { text: "Join meeting" });
  // The crashes are sent again on each attempt until the output shows that the restart was
  // deferred.
  await application.waitFor("the restart to be deferred", async () => {
    await crashGpuTwice(application);
    return application.output.includes("deferring the recovery restart until the call ends");
  });
  await page.click("button", { text: "Leave meeting" });
  // The wording about the call tells this delayed prompt apart from the one shown outside a
  // meeting.
  assert.match((await createUser(application).waitForMessageBox()).detail, /during your call/);
});
