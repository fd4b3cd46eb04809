import assert from "node:assert/strict";
import { test } from "node:test";
import { formatOwnershipLine, formatReleaseDate } from "./releaseDate.ts";

test("formats valid YYYY-MM-DD dates and returns undefined for anything else", () => {
  assert.equal(formatReleaseDate("2026-11-13", "en"), "Nov 13, 2026");
  assert.equal(formatReleaseDate("2026-11-13", "en-GB"), "13 Nov 2026");
  assert.match(formatReleaseDate("2026-11-13", "not a language") ?? "", /2026/);
  for (const date of ["2026-02-30", "2026-13-01", "2026-2-3", "2026-11", "2026-11-13T10:00", ""]) {
    assert.equal(formatReleaseDate(date, "en"), undefined, date);
  }
});

test("builds the ownership line from the notice's owner and the release year", () => {
  for (const [notice, date, line] of [
    ["Copyright © 2019-2024 Example Ltd", "2026-11-13", "© 2026 Example Ltd"],
    ["Example Ltd", "2026-02-30", "© Example Ltd"],
    ["", "2026-11-13", undefined],
  ] as const) {
    assert.equal(formatOwnershipLine(notice, date), line);
  }
});
