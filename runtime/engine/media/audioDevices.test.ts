/*
 * Takes a page through opening, unplugging and replugging a simulated microphone. The same script
 * runs at each stage, and its result is either the track's label or the error's name.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer } from "../fixture.ts";
import { audioControls } from "./audioDevices.ts";

let server: TestServer;

before(async () => {
  server = await serve({ "/": "<title>Listens</title>" });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

test("an unplugged microphone ends its tracks and disappears until it is plugged in", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  // The first run stores the device id in `globalThis.id`. Once the microphone is unplugged,
  // `find` yields undefined, reading `deviceId` throws, and `catch` falls back to the stored id.
  // The exact constraint then names an absent device, hence "OverconstrainedError".
  const open = `navigator.mediaDevices.enumerateDevices()
    .then((devices) => devices.find(({ label }) => label === "Fake Audio Input 1").deviceId)
    .then((id) => (globalThis.id ??= id))
    .catch(() => id)
    .then((exact) => navigator.mediaDevices.getUserMedia({ audio: { deviceId: { exact } } }))
    .then((stream) => {
      const [track] = stream.getAudioTracks();
      globalThis.ended = new Promise((resolve) => track.addEventListener("ended", ({ isTrusted }) => resolve(isTrusted)));
      return track.label;
    }, ({ name }) => name)`;
  assert.equal(await page.executeJavaScript(open), "Fake Audio Input 1");
  await audioControls.unplugMicrophone("Fake Audio Input 1");
  // Resolves to `isTrusted`, so true means that the browser itself fired the event.
  assert.equal(await page.executeJavaScript("ended"), true);
  assert.equal(await page.executeJavaScript(open), "OverconstrainedError");
  audioControls.plugInMicrophone("Fake Audio Input 1");
  assert.equal(await page.executeJavaScript(open), "Fake Audio Input 1");
  page.close();
});
