/*
 * Shares a screen and then a camera from the playground page, and follows the small "Clip camera"
 * window through its life. Moving that window reports a new centre to the page, a recording state
 * set by the page shows up as a badge in the window, and losing the window's page sends the page a
 * "stop" command. A second round ends with quitting while sharing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertAccessible } from "./support/accessibility.ts";
import { startCapturing } from "./support/media/capturing.ts";

test("Linux: the camera floats in the clip, is dragged and paused, and the clip ends with it", async () => {
  const { application, automation, playground, user, waitForPicker, waitForPillToGo } = await startCapturing({
    platform: "linux",
  });
  const { page } = playground;
  const findBubble = async () =>
    (await automation.windows.list()).find(({ looks }) => looks.title === "Clip camera");
  async function floatCamera() {
    await playground.click("share-screen");
    await (await waitForPicker()).press("Enter");
    await playground.result("share-screen", /^Live/);
    // No camera is shared yet, so there is no overlay to move and the call gives false.
    assert.equal(await page.evaluate(`Zorbel.setClipCameraOverlay({ position: { x: 0, y: 0 } })`), false);
    await playground.click("share-camera");
    await playground.result("share-camera", /^Centred at 90%, 80%$/);
    return (await findBubble())!;
  }
  const { id } = await floatCamera();
  const camera = await application.page("clip-camera.html");
  await assertAccessible(camera);
  await automation.windows.place(id, { x: -100, y: 446 });
  await playground.result("share-camera", /^Centred at 6%, 50%$/);

  await page.evaluate(`Zorbel.setScreenCapturePurpose("clip")`);
  // The trailing `0` becomes the result of the script, in place of whatever the registration
  // returns.
  await page.evaluate(`Zorbel.onClipRecordingCommand((command) => { globalThis.command = command; }); 0`);
  for (const [status, badge] of [
    ["paused", "Paused"],
    ["recording", ""],
  ]) {
    await page.evaluate(`Zorbel.setClipRecordingState({ status: "${status}", elapsedMs: 1000 })`);
    await camera.waitFor(`document.querySelector("[role=status]").innerText === "${badge}"`);
  }
  await automation.pages.crash(camera.id);
  await page.waitFor(`globalThis.command === "stop"`);
  assert.equal(await findBubble(), undefined);
  await playground.click("share-stop");
  await page.evaluate("Zorbel.setClipRecordingState(null)");
  await waitForPillToGo();

  // Sharing is started again and left running, so that quitting has something to ask about.
  await floatCamera();
  await automation.application.quit();
  await user.answer("Stop and leave");
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});
