/*
 * Tests how transcript rows become lines and which pages are read to get the last of them. Pages
 * come from `parseTranscriptPage` with made-up rows, and `readTranscriptTail` gets a function that
 * serves them, so no request is sent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseTranscriptPage, readTranscriptTail } from "./transcript.ts";

/**
 * The spaces around the text check that lines are trimmed; `fields` can override the id and text.
 */
const row = (id: unknown, fields: object = {}) => ({
  meeting_transcription_id: id,
  text: ` line ${id} `,
  ...fields,
});

test("reads a page's spoken lines and tells the user's own from the others'", () => {
  const transcriptions = [
    row(1, { user: { user_hash: "ada" }, speaker_name: "Ada" }),
    row(2, { user: { user_hash: "bob" } }),
    row(3, { user: { user_hash: "ada" }, speaker_name: "OTHER_SPEAKER:2" }),
    row(4, { user: { user_hash: "ada" }, speaker_name: "OTHER_SPEAKERS" }),
    row(5, { status: "deleted" }),
    row(6, { text: "  " }),
    row("7"),
    null,
  ];
  const page = parseTranscriptPage({ data: { transcriptions, total: 8 } }, "ada");
  // The total is the service's count of rows, so it stays 8 although only four rows become lines.
  assert.equal(page.total, 8);
  assert.deepEqual(page.lines, [
    { id: 1, text: "line 1", isSelf: true },
    { id: 2, text: "line 2", isSelf: false },
    { id: 3, text: "line 3", isSelf: false },
    { id: 4, text: "line 4", isSelf: true },
  ]);
  // Without an account hash row 2 counts as the user's own too; row 3 is still excluded by its
  // speaker name.
  assert.deepEqual(
    parseTranscriptPage({ data: { transcriptions } }, null).lines.map(({ isSelf }) => isSelf),
    [true, true, false, true],
  );
  assert.deepEqual(parseTranscriptPage({ data: { transcriptions: "none" } }, "ada"), {
    lines: [],
    total: null,
  });
});

test("reads as few pages as it takes to show the last eight lines", async () => {
  // A page has 16 rows. With 34 rows, page 3 holds just 33 and 34, so page 2 is read too and the
  // tail starts at 27. A known total of 0 starts at page 1, and an outdated 40 starts at page 3,
  // whose total of 10 leads back to page 1.
  const cases: [rows: number, knownTotal: number, pages: number[], from: number][] = [
    [40, 0, [1, 3], 33],
    [34, 34, [3, 2], 27],
    [34, 0, [1, 3, 2], 27],
    [10, 40, [3, 1], 3],
    [5, 0, [1], 1],
  ];
  for (const [rows, knownTotal, pages, from] of cases) {
    const read: number[] = [];
    const tail = await readTranscriptTail(async (page) => {
      read.push(page);
      const ids = Array.from({ length: rows }, (_, index) => index + 1).slice((page - 1) * 16, page * 16);
      return parseTranscriptPage({ data: { transcriptions: ids.map((id) => row(id)), total: rows } }, null);
    }, knownTotal);
    assert.deepEqual(read, pages);
    assert.equal(tail?.total, rows);
    assert.deepEqual([tail.lines[0]?.id, tail.lines.at(-1)?.id], [from, rows]);
  }
});

test("reading the end of a transcript needs its last page, but not the one before that", async () => {
  const page = parseTranscriptPage({ data: { transcriptions: [row(17)], total: 17 } }, null);
  assert.equal(await readTranscriptTail(async () => undefined, 0), undefined);
  // Row 17 is alone on page 2. Page 1 is wanted to fill up the tail, but its absence only makes
  // the result shorter.
  const lastOnly = await readTranscriptTail(async (number) => (number === 2 ? page : undefined), 17);
  assert.deepEqual(lastOnly, { lines: page.lines, total: 17 });
});
