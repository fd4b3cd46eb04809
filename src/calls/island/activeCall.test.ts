/*
 * Checks how `sanitizeActiveCall` treats a page's report: a bad meeting hash or start refuses it
 * whole, while other bad fields get a fallback or are brought into range. `parse` lays the changes
 * over a minimal valid report, so each case shows the effect of its own fields.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sanitizeActiveCall } from "./activeCall.ts";

const parse = (changes: object) => sanitizeActiveCall({ meetingHash: "daily", joinedAt: 5, ...changes });

test("refuses a report without a valid meeting or start", () => {
  for (const changes of [
    { meetingHash: "" },
    { meetingHash: "a".repeat(32) },
    { meetingHash: "a/b" },
    { joinedAt: 0 },
    { joinedAt: Number.NaN },
    { joinedAt: "5" },
  ]) {
    assert.equal(parse(changes), undefined, JSON.stringify(changes));
  }
});

test("replaces the other invalid fields of a report", () => {
  for (const [changes, expected] of [
    [{ title: ` ${"t".repeat(300)}` }, { title: "t".repeat(200) }],
    [{ title: 7 }, { title: "" }],
    [
      { isMicMuted: 1, isCameraOff: true },
      { isMicMuted: false, isCameraOff: true },
    ],
    [{ participantCount: -3 }, { participantCount: 0 }],
    [{ participantCount: 2.7 }, { participantCount: 2 }],
    [{ participantCount: 1e9 }, { participantCount: 100_000 }],
    [{ activeSpeakers: "all" }, { activeSpeakers: [] }],
    [
      { activeSpeakers: [7, { name: " Ana " }, { name: 1, avatarUrl: "https://a.example/" }] },
      {
        activeSpeakers: [
          { name: "Ana", avatarUrl: null },
          { name: "", avatarUrl: "https://a.example/" },
        ],
      },
    ],
    [
      { activeSpeakers: [{ name: "Ana", avatarUrl: "http://a.example/" }] },
      { activeSpeakers: [{ name: "Ana", avatarUrl: null }] },
    ],
  ] as const) {
    // Laying `expected` over the result changes nothing only if those fields already match, so the
    // other fields need not be listed.
    assert.deepEqual({ ...parse(changes), ...expected }, parse(changes), JSON.stringify(changes));
  }
  // Empty objects are still records, so each becomes a nameless speaker until the cap of four.
  assert.equal(parse({ activeSpeakers: Array(5).fill({}) })?.activeSpeakers.length, 4);
  // The longest possible array, all holes: visiting each index would stall the test.
  assert.deepEqual(parse({ activeSpeakers: Array(2 ** 32 - 1) })?.activeSpeakers, []);
});
