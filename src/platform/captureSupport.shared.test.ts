import assert from "node:assert/strict";
import { test } from "node:test";
import {
  supportsCaptureExclusion,
  supportsNativeClipCameraOverlay,
  supportsPillCaptureExclusion,
  supportsScreenShareSystemAudio,
  usesWaylandScreenCapture,
} from "./captureSupport.shared.ts";

test("knows what each OS version can do in a capture", () => {
  const supported = (platform: string, version: string) => [
    supportsScreenShareSystemAudio(platform, version),
    supportsCaptureExclusion(platform, version),
    supportsPillCaptureExclusion(platform, version),
    supportsNativeClipCameraOverlay(platform, version, false),
  ];
  const cases: [platform: string, version: string, ...supported: boolean[]][] = [
    ["darwin", "12.7", false, false, false, true],
    ["darwin", "13.0", true, false, false, true],
    ["darwin", "26.3", true, false, false, true],
    ["darwin", "27.0", true, false, true, true],
    ["darwin", "", false, false, false, true],
    ["win32", "10.0.19040", true, false, false, false],
    ["win32", "10.0.19041", true, true, true, true],
    ["linux", "6.8.0", false, false, false, true],
  ];
  for (const [platform, version, ...expected] of cases) {
    assert.deepEqual(supported(platform, version), expected, `${platform} ${version}`);
  }
});

test("expects the desktop portal exactly where WebRTC uses it", () => {
  const cases: [sessionType: string | undefined, waylandDisplay: string | undefined, isPortal: boolean][] = [
    ["wayland", "wayland-0", true],
    ["wayland", undefined, false],
    ["x11", "wayland-0", false],
    [undefined, "wayland-0", false],
  ];
  for (const [XDG_SESSION_TYPE, WAYLAND_DISPLAY, isPortal] of cases) {
    const environment = { XDG_SESSION_TYPE, WAYLAND_DISPLAY };
    assert.equal(usesWaylandScreenCapture("linux", environment), isPortal);
    assert.equal(usesWaylandScreenCapture("darwin", environment), false);
  }
});
