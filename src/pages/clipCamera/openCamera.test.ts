/*
 * Runs openCamera against a fake navigator.mediaDevices that records the cameras opened and
 * stopped, in order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openCamera } from "./openCamera.ts";

/** Two cameras, whose labels are hidden until one of them has been opened. */
function connectCameras() {
  const opened: string[] = [];
  const stopped: string[] = [];
  const mediaDevices = {
    enumerateDevices: async () =>
      ["Front", "Back "].map((label) => ({
        kind: "videoinput",
        deviceId: label.trim().toLowerCase(),
        label: opened.length > 0 ? label : "",
      })),
    async getUserMedia({ video }: { video: { deviceId?: { exact: string } } }) {
      // Without an exact device the fake opens "front", which plays the part of the default
      // camera.
      const deviceId = video.deviceId?.exact ?? "front";
      opened.push(deviceId);
      const tracks = [{ getSettings: () => ({ deviceId }), stop: () => stopped.push(deviceId) }];
      return { getTracks: () => tracks, getVideoTracks: () => tracks };
    },
  };
  // Each call installs a fresh fake, so no test sees another's records and labels start out hidden
  // again.
  Object.assign(navigator, { mediaDevices });
  return { opened, stopped };
}

// "Back" is found only after the default camera has revealed the labels, so "front" is opened and
// stopped first. "Front" turns out to be open already and is not opened twice.
for (const [label, opened, stopped] of [
  ["", ["front"], []],
  ["Front", ["front"], []],
  ["Back", ["front", "back"], ["front"]],
] as const) {
  test(`opens the camera "${label}", though labels are hidden at first`, async () => {
    const cameras = connectCameras();
    await openCamera(label, () => {});
    assert.deepEqual(cameras, { opened, stopped });
  });
}

test("releases the default camera if the wanted one is missing", async () => {
  const { stopped } = connectCameras();
  await assert.rejects(
    openCamera("Side", () => {}),
    /^Error: The selected camera is unavailable/,
  );
  assert.deepEqual(stopped, ["front"]);
});
