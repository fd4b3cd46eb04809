/*
 * Checks which sentence each error text leads to, on macOS and on Windows. The table gives the
 * expected key for each text, and the test compares the result with the translation of that key.
 * Since many texts match several rules, the rows also fix the order of those rules, so moving a
 * rule can break rows that seem unrelated to it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { externalMeeting } from "../../../i18n/en/externalMeeting.shared.ts";
import { setUpTranslator, t } from "../../../i18n/translate.shared.ts";
import { getUserFacingTranscriptionFailureDetail } from "./failureDetails.ts";

type Failure = keyof (typeof externalMeeting)["failure"];

void setUpTranslator();

/** Errors as they reach this code. Many contain words of more than one kind. */
const cases: [error: string, onMac: Failure, onWindows?: Failure][] = [
  ["Audio capture start timed out; check capture permissions and try again", "captureTimeout"],
  ["Audio capture page timed out while loading", "captureTimeout"],
  ["Screen Recording permission is required for system audio on this macOS version", "screenPermission"],
  [
    "No screen is currently available for system-audio capture. Unlock your computer and try again.",
    "locked",
  ],
  ["Unlock your computer before starting system-audio transcription.", "locked"],
  ["mic: transcription integrity stopped (MEETING_ENDED)", "meetingEnded"],
  ["system: transcription integrity stopped (MEETING_NOT_FOUND)", "meetingNotFound"],
  ["system: transcription integrity stopped (FORBIDDEN)", "notAttendee"],
  ["Token refresh failed: Error: Token refresh returned a different Zorbel account", "workspace"],
  ["Token refresh failed: Error: Zorbel sign-out is in progress", "workspace"],
  ["Token refresh failed: Error: Token refresh timed out", "connection"],
  ["mic: transcription service did not become ready within 30s", "connection"],
  ["system: transcription audio did not drain within 30s", "connection"],
  ["system: transcription authorization was rejected", "connection"],
  ["mic: unacknowledged transcription audio exceeded 30s", "connection"],
  ["Audio capture did not acknowledge the pause change", "connection"],
  ["Meeting creation failed: This operation was aborted", "connection"],
  ["system: NotAllowedError: Permission denied", "systemPermission", "systemCapture"],
  [
    "system: no live loopback audio track was provided; check System Audio Recording permission and your audio output",
    "systemPermission",
    "systemCapture",
  ],
  ["Zorbel could not enumerate a screen for system-audio capture. Try again.", "systemCapture"],
  ["Audio capture failed: Microphone permission denied", "microphonePermission"],
  ["Audio capture failed: NotAllowedError: Permission denied", "microphonePermission"],
  ["Audio capture failed: OverconstrainedError: ", "noMicrophone"],
  ["No active workspace view found — open a workspace first", "workspace"],
  ["Zorbel workspace account identity changed", "workspace"],
  ["Audio capture failed: NotReadableError: Could not start", "microphoneBusy", "microphoneBlockedWindows"],
  ["mic: transcription integrity stopped: mic: audio track ended unexpectedly", "capture"],
  ["Audio capture process exited unexpectedly (crashed); transcription integrity stopped.", "capture"],
  ["Something else", "unknown"],
];

// For example, "Token refresh returned a different Zorbel account" contains "token", a word of the
// connection rule, but the account rule is asked earlier and gives "workspace". Likewise "Audio
// capture start timed out; check capture permissions" is a timeout, not a denied permission.
test("each error has its sentence", () => {
  const before = process.platform;
  // A row with one key expects the same sentence on both systems, because `onWindows` falls back
  // to `onMac`.
  for (const [error, onMac, onWindows = onMac] of cases) {
    for (const [platform, failure] of [
      ["darwin", onMac],
      ["win32", onWindows],
    ] as const) {
      // Redefined as a property, because a plain assignment does not change `process.platform`.
      // The classification reads it on each call, so the new value takes effect at once.
      Object.defineProperty(process, "platform", { value: platform });
      const sentence = getUserFacingTranscriptionFailureDetail(error);
      assert.equal(sentence, t(`externalMeeting.failure.${failure}`), `${error} on ${platform}`);
    }
  }
  // Gives the real platform back to whatever runs later in this process.
  Object.defineProperty(process, "platform", { value: before });
});
