import assert from "node:assert/strict";
import { test } from "node:test";
import { truncateByCodePoint } from "./text.shared.ts";

test("truncateByCodePoint stays within the limit and keeps characters whole", () => {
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
