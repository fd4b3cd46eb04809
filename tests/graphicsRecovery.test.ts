import assert from "node:assert/strict";
import { test } from "node:test";
import { type Application, startApplication } from "./support/application.ts";
import { startSignedIn } from "./support/signedIn.ts";

async function crashGpuTwice({ automation }: Application): Promise<void> {
  const crash = { type: "GPU", reason: "crashed", exitCode: 139 };
  await automation.application.endChildProcess(crash);
  await automation.application.endChildProcess(crash);
}

function waitForQuestion({ automation, waitFor }: Application) {
  return waitFor("the question", async () => (await automation.messageBoxes.list())[0]);
}

async function assertRestartsWithoutGpu(application: Application): Promise<void> {
  await application.waitForReplacement();
  await application.waitForOutput(/initialization completed.*initialization completed/s);
  assert.equal(await application.automation.application.readSwitch("disable-gpu"), "");
  assert.equal(await application.automation.application.readSwitch("ozone-platform"), "x11");
}

test("without a workspace, two crashes of the GPU process bring software rendering at once", async () => {
  await using application = await startApplication();
  await application.waitForOutput(/initialization completed/);
  await crashGpuTwice(application);
  await assertRestartsWithoutGpu(application);
});

test("with a workspace the person is asked first, and finds it open again", async () => {
  const application = await startSignedIn();
  await (await application.page("Larkspur")).waitFor("document.readyState === 'complete'");
  await crashGpuTwice(application);
  const box = await waitForQuestion(application);
  assert.equal(box.message, "Restart Zorbel to recover graphics");
  assert.match(box.detail, /Finish anything you’re typing first/);
  await application.automation.messageBoxes.answer(box.id, { button: "Restart" });
  await assertRestartsWithoutGpu(application);
  await application.page("Larkspur");
});

test("in a meeting the question waits until that is over", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.click("a", { text: /^Meetings/ });
  await page.click("button", { text: "Join meeting" });
  await application.waitFor("the deferral", async () => {
    await crashGpuTwice(application);
    return application.output.includes("deferring the recovery restart until the call ends");
  });
  await page.click("button", { text: "Leave meeting" });
  assert.match((await waitForQuestion(application)).detail, /during your call/);
});
