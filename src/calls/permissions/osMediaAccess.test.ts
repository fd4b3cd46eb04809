/*
 * Runs the microphone check against each simulated macOS status, with the OS prompt stubbed to
 * reject, and compares the answers, the message boxes and the log.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { systemPreferences } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { mockProcess, startTestProcess } from "../../testing/testProcess.ts";
import { ensureMicrophoneCaptureAccess } from "./osMediaAccess.ts";

test("microphone access follows the OS's status, and a prompt that fails counts as a refusal", async (t) => {
  const { listMessageBoxes, log } = await startTestProcess(t);
  mockProcess(t, { platform: "darwin" });
  t.mock.method(systemPreferences, "askForMediaAccess", () => Promise.reject(new Error("No prompt")));
  for (const [status, expected] of [
    ["granted", true],
    ["denied", false],
    ["not-determined", false],
  ] as const) {
    controls.preferences.setMediaAccess("microphone", status);
    assert.equal(await ensureMicrophoneCaptureAccess(undefined, { showsRecovery: false }), expected, status);
  }
  // Of the three statuses only "not-determined" raises the prompt, so its rejection is logged
  // once. The denied case opens no box because showsRecovery is false.
  assert.deepEqual([listMessageBoxes(), log], [[], ["Failed to request microphone access:"]]);
});
