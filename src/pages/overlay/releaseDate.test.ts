/*
 * Checks the date formatter against two locales, a malformed language tag and invalid dates.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formatReleaseDate } from "./releaseDate.ts";

test("formats valid YYYY-MM-DD dates and returns undefined for anything else", () => {
  assert.equal(formatReleaseDate("2026-11-13", "en"), "Nov 13, 2026");
  assert.equal(formatReleaseDate("2026-11-13", "en-GB"), "13 Nov 2026");
  // Matches only the year, because the fallback uses the default locale, which varies between
  // machines.
  assert.match(formatReleaseDate("2026-11-13", "not a language") ?? "", /2026/);
  for (const date of ["2026-02-30", "2026-13-01", "2026-2-3", "2026-11", "2026-11-13T10:00", ""]) {
    assert.equal(formatReleaseDate(date, "en"), undefined, date);
  }
});
