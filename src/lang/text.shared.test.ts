import assert from "node:assert/strict";
import { test } from "node:test";
import { truncateText } from "./text.shared.ts";

test("truncateText stays within the limit and keeps characters whole", () => {
  const cases: [Parameters<typeof truncateText>, string][] = [
    [["abcd", 4], "abcd"],
    [["abcde", 4], "abc…"],
    [["ab😀cd", 4], "ab…"],
    [["ab cde", 4, "…", { trimEnd: true }], "ab…"],
    [["abcde", 2, "..."], ".."],
    [["abcde", 0], ""],
  ];
  for (const [args, expected] of cases) assert.equal(truncateText(...args), expected);
});
