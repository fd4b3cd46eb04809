/*
 * Follows the call buttons on the window's taskbar thumbnail as a meeting is joined, controlled
 * and left. Both tests share one application and run in order: the first leaves the call ended and
 * the window minimised, which is where the second begins.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn({ platform: "win32" });
const { automation, waitFor } = application;
const page = await application.page("Larkspur");
await page.click("a", { text: /^Meetings/ });
const { id } = (await automation.windows.list())[0]!;

const MUTED = ["Unmute microphone", "Turn camera on", "End call"];
const readButtons = async () =>
  (await automation.windows.list())
    .find((window) => window.id === id)!
    .looks.thumbarButtons.map(({ tooltip }) => tooltip);
/**
 * Compares the tooltips as joined text, so their order counts too.
 */
const waitForButtons = (expected: readonly string[]) =>
  waitFor(`the buttons ${expected.join(", ")}`, async () => String(await readButtons()) === String(expected));

test("the window's thumbnail controls the call, also while the window is minimised", async () => {
  assert.deepEqual(await readButtons(), []);
  await page.click("button", { text: "Join meeting" });
  await waitForButtons(MUTED);
  await automation.windows.minimize(id);
  // The number is the button's position: 0 is the microphone, 1 the camera and 2 the end of the
  // call.
  await automation.windows.pressThumbarButton(id, 0);
  await waitForButtons(["Mute microphone", "Turn camera on", "End call"]);
  await automation.windows.pressThumbarButton(id, 1);
  await waitForButtons(["Mute microphone", "Turn camera off", "End call"]);
  await automation.windows.pressThumbarButton(id, 2);
  await waitForButtons([]);
});

test("sets the buttons once the window is in the taskbar and Windows accepts them", async () => {
  // Refusal has to be in place before the call starts, so that the first attempt to set the
  // buttons fails.
  await automation.windows.setThumbarButtonsAccepted(false);
  await automation.windows.restore(id);
  await page.click("button", { text: "Join meeting" });
  await automation.windows.setThumbarButtonsAccepted(true);
  // Acceptance alone brings no buttons; they are expected only after the window has been hidden
  // and shown again.
  assert.deepEqual(await readButtons(), []);
  await automation.windows.hide(id);
  await automation.windows.show(id);
  await waitForButtons(MUTED);
});
