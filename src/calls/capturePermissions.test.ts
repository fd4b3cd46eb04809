/*
 * Checks, under a faked platform, which macOS pane opens for system audio, and that Linux needs no
 * permission and has no page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  getCapturePermissionSettingsUrl,
  getDeviceAccessStatus,
  openCapturePermissionSettings,
} from "./capturePermissions.ts";

test("uses the dedicated system audio settings pane on macOS 14.2 and later", (t) => {
  t.mock.property(process, "platform", "darwin");
  for (const [version, pane] of [
    ["14.1.2", "Privacy_ScreenCapture"],
    ["14.2", "Privacy_AudioCapture"],
  ]) {
    // Electron adds this method to `process` and plain Node lacks it, so it is assigned, and it
    // stays there after the test.
    Object.assign(process, { getSystemVersion: () => version });
    assert.equal(getCapturePermissionSettingsUrl("system")?.split("?")[1], pane);
  }
});

test("on Linux, microphone access is always granted and there is no settings page", async (t) => {
  t.mock.property(process, "platform", "linux");
  assert.equal(getDeviceAccessStatus("microphone"), "granted");
  assert.equal(await openCapturePermissionSettings("microphone"), false);
});
