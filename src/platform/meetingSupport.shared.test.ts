import assert from "node:assert/strict";
import { test } from "node:test";
import { supportsExternalMeetingAppDetection } from "./meetingSupport.shared.ts";

test("supports app detection on Windows, and on macOS 14.2 or later outside the App Store", () => {
  const cases: [platform: string, isMacAppStore: boolean, version: string, isSupported: boolean][] = [
    ["win32", false, "10.0.19045", true],
    ["darwin", false, "14.1.2", false],
    ["darwin", false, "14.2", true],
    ["darwin", false, "14.2-beta", true],
    ["darwin", false, "15", true],
    ["darwin", false, "15.x", false],
    ["darwin", true, "15.0", false],
    ["darwin", false, "unknown", false],
    ["linux", false, "6.1.0", false],
  ];
  for (const [platform, isMacAppStore, version, isSupported] of cases) {
    const answer = supportsExternalMeetingAppDetection(platform, isMacAppStore, version);
    assert.equal(answer, isSupported, `${platform} ${version}`);
  }
});
