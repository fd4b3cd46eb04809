/*
 * Checks the clock format against a table of durations, options and expected texts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formatClockDuration } from "./clockDuration.shared.ts";

test("formats a duration as a clock", () => {
  // 3725 seconds are 62 minutes and 5 seconds, or 1:02:05 with hours.
  for (const [seconds, options, text] of [
    [65.9, {}, "1:05"],
    [65.9, { padMinutes: true }, "01:05"],
    [3725, {}, "1:02:05"],
    [3725, { rollHours: false }, "62:05"],
    [-3, {}, "0:00"],
    [Number.POSITIVE_INFINITY, {}, "0:00"],
  ] as const) {
    assert.equal(formatClockDuration(seconds, options), text);
  }
});
