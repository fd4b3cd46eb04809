/*
 * Checks text shortening and initials against tables of inputs and expected results.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getInitialsFromWords, truncateByCodePoint } from "./text.shared.ts";

test("truncateByCodePoint stays within the limit and keeps characters whole", () => {
  // For "ab😀cd" the ellipsis leaves 3 units: "ab" and half of the emoji, which is dropped. The
  // result is therefore shorter than the limit.
  const cases: [Parameters<typeof truncateByCodePoint>, string][] = [
    [["abcd", 4], "abcd"],
    [["abcde", 4], "abc…"],
    [["ab😀cd", 4], "ab…"],
    [["ab cde", 4, "…", { trimEnd: true }], "ab…"],
    [["abcde", 2, "..."], ".."],
    [["abcde", 0], ""],
  ];
  for (const [args, expected] of cases) assert.equal(truncateByCodePoint(...args), expected);
});

test("takes the initials of the first two words", () => {
  for (const [name, initials] of [
    ["ana  maria  silva", "AM"],
    ["Øyvind", "Ø"],
    ["🦊 fox", "🦊F"],
    ["", ""],
  ] as const) {
    assert.equal(getInitialsFromWords(name), initials, name);
  }
});
