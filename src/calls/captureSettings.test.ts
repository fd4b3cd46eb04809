/*
 * Pins the macOS settings pane for system audio on both sides of 14.2, and the Linux answers for
 * the microphone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  getCapturePermissionSettingsUrl,
  getMicrophoneAccessStatus,
  openCapturePermissionSettings,
} from "./captureSettings.ts";

test("macOS has a page of its own for system audio from 14.2 on", (t) => {
  t.mock.property(process, "platform", "darwin");
  for (const [version, pane] of [
    ["14.1.2", "Privacy_ScreenCapture"],
    ["14.2", "Privacy_AudioCapture"],
  ]) {
    Object.assign(process, { getSystemVersion: () => version });
    // The part after the question mark names the pane, so the URL before it may change without
    // failing this test.
    assert.equal(getCapturePermissionSettingsUrl("system")?.split("?")[1], pane);
  }
});

test("Linux grants the microphone, and has no page to open", async (t) => {
  t.mock.property(process, "platform", "linux");
  assert.equal(getMicrophoneAccessStatus(), "granted");
  assert.equal(await openCapturePermissionSettings("microphone"), false);
});
