/*
 * Opens the playground page in a signed-in application on a simulated platform and checks when the
 * page may use the microphone or the camera. `start` gathers the helpers for one run. The tests
 * compare requests made through the page's buttons with requests that a script makes without a
 * click, and set the OS's own answer through `automation.preferences`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { StartOptions } from "./support/application.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/**
 * Builds an expression that turns both outcomes into a string: the kinds of the tracks, such as
 * "audio", or the name of the error, such as "NotAllowedError". The tracks are stopped at once, so
 * that a successful request does not keep the device in use during the next step.
 */
const CAPTURE = (device: string) => `navigator.mediaDevices.getUserMedia({ ${device}: true }).then(
  (stream) => stream.getTracks().map((track) => (track.stop(), track.kind)).join(), ({ name }) => name)`;

async function start(platform: StartOptions["platform"]) {
  const application = await startSignedIn({ platform });
  const { automation, waitFor } = application;
  const playground = await openPlayground(application);
  const { page } = playground;
  return {
    ...playground,
    application,
    automation,
    user: createUser(application),
    windowId: (await automation.windows.list())[0]!.id,
    captureByScript: (device: "audio" | "video") => page.evaluate<string>(CAPTURE(device)),
    waitForPrompt: () =>
      waitFor("the OS prompt", async () => (await automation.preferences.readOpenPrompts())[0]),
    /** Loads a new document, which has no gesture and holds no device. */
    async reload() {
      // The mark is set on the old document's window and vanishes with it. Waiting for the
      // playground element alone could succeed on the old page, before the reload has taken place.
      await page.evaluate("window.isOld = true, location.reload()");
      await page.waitFor(`!window.isOld && document.querySelector(".playground") !== null`);
    },
    waitForOpenedUrl: () =>
      waitFor("a settings page", async () => (await automation.systemShell.readOpenedUrls())[0]),
  };
}

test("on Linux a page gets a device only after a click, or for a call that the user started", async () => {
  const { application, automation, windowId, page, click, result, captureByScript, reload } =
    await start("linux");
  assert.equal(await captureByScript("audio"), "NotAllowedError");
  await click("microphone");
  await result("microphone", /^Live: Fake/);
  await click("camera");
  await result("camera", /^Live: fake/);

  await reload();
  assert.equal(await captureByScript("audio"), "NotAllowedError");
  // A key press counts as a gesture too, but not once the window has lost the focus. The same key
  // without the blur, below, gets the microphone.
  await page.press("Shift");
  await automation.windows.blur(windowId);
  await automation.windows.focus(windowId);
  assert.equal(await captureByScript("audio"), "NotAllowedError");
  await page.press("Shift");
  assert.equal(await captureByScript("audio"), "audio");

  await click("start-call");
  const call = await application.shownPage(({ url, loading }) => url.includes("call=voice") && !loading);
  // The call was started as a voice call, so its page gets the microphone without a click of its
  // own, but not the camera.
  assert.equal(await call.evaluate(CAPTURE("video")), "NotAllowedError");
  assert.equal(await call.evaluate(CAPTURE("audio")), "audio");
});

test("on macOS the OS's prompt decides, is remembered, and a denial offers the settings", async () => {
  const { automation, windowId, user, click, result, captureByScript, ...mac } = await start("darwin");
  const { setMediaAccess } = automation.preferences;
  await setMediaAccess("microphone", "not-determined");
  // Not awaited yet, because the request stays pending while the prompt is open. Minimizing the
  // window in the meantime withdraws it, so it fails although the OS then grants access; the next
  // request succeeds without a click.
  const withdrawn = captureByScript("audio");
  await mac.waitForPrompt();
  await automation.windows.minimize(windowId);
  await automation.windows.restore(windowId);
  await setMediaAccess("microphone", "granted");
  assert.equal(await withdrawn, "NotAllowedError");
  assert.equal(await captureByScript("audio"), "audio");

  await setMediaAccess("camera", "denied");
  assert.equal(await captureByScript("video"), "NotAllowedError");
  await click("camera");
  assert.match(await user.answer("Open Settings"), /^Camera access is currently disabled/);
  assert.match(await mac.waitForOpenedUrl(), /\?Privacy_Camera$/);
  await result("camera", /NotAllowedError|denied/);
});

test("on Windows a grant is remembered for the run, and a denial offers the settings", async () => {
  const { automation, user, click, result, captureByScript, reload, waitForOpenedUrl } = await start("win32");
  assert.equal(await captureByScript("audio"), "NotAllowedError");
  await click("microphone");
  await result("microphone", /^Live/);
  await reload();
  // Unlike on Linux, the microphone is still granted after the reload. The camera was never
  // clicked, so its refusal shows that a grant covers one device only.
  assert.deepEqual(
    [await captureByScript("audio"), await captureByScript("video")],
    ["audio", "NotAllowedError"],
  );

  await automation.preferences.setMediaAccess("camera", "denied");
  await click("camera");
  await user.answer("Open Settings");
  assert.equal(await waitForOpenedUrl(), "ms-settings:privacy-webcam");
  // Opening the settings grants nothing by itself, so the page's request still ends in an error.
  await result("camera", /NotAllowedError|denied/);
});
