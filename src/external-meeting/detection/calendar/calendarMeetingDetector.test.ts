/*
 * Tests the calendar detector with a simulated clock and calendar, and the parsing functions with
 * plain values. The detector tests share a harness that holds a mutable calendar state, records
 * reports with their minute and counts reads. A test changes that state, moves time in small steps
 * and then compares what was reported or read. Taking the reports or the count also clears it, so
 * each comparison covers only what happened since the previous one.
 */
import assert from "node:assert/strict";
import { mock, type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { CalendarOccurrence } from "../detectedMeeting.ts";
import { parseUpcomingCalendarEvents } from "./calendarFeed.ts";
import { deriveMeetingPlatform, toEpochMs } from "./calendarItems.ts";
import { CalendarMeetingDetector } from "./calendarMeetingDetector.ts";

/**
 * Months count from zero, so this is 1 June 2026, 10:00 UTC.
 */
const TEN = Date.UTC(2026, 5, 1, 10);
const MINUTE = 60_000;

// Silences console warnings and errors, since some cases fail on purpose.
for (const level of ["warn", "error"] as const) mock.method(console, level, () => {});

const createEvent = (id: string, minute: number, fields: Partial<CalendarOccurrence> = {}) => ({
  id,
  title: id,
  startMs: TEN + minute * MINUTE,
  platform: "Zoom",
  ...fields,
});

/** Starts at 9:30. Times are in minutes from 10:00. */
function createDetector(t: TestContext) {
  const { timers } = t.mock;
  // setImmediate stays real, so settle can let pending promises finish while the simulated clock
  // stands still.
  timers.enable({ apis: ["setTimeout", "Date"], now: TEN - 30 * MINUTE });
  const state = { events: [] as CalendarOccurrence[], isUnattended: false, isBroken: false, fetches: 0 };
  const reported: string[] = [];
  const detector = new CalendarMeetingDetector({
    async fetchUpcomingEvents() {
      // Counted before the failure, so that failed reads show up as well.
      state.fetches += 1;
      if (state.isBroken) throw new Error("broken");
      return state.events;
    },
    isUnattended: () => state.isUnattended,
  });
  return {
    detector,
    state,
    async start() {
      detector.start(({ id }) => reported.push(`${id} at ${(Date.now() - TEN) / MINUTE}`));
      await settle();
    },
    async waitUntil(minute: number) {
      // Small steps with a pause after each let an asynchronous read finish and set its next timer
      // before time moves on. One large tick would run past timers that do not exist yet.
      while (Date.now() < TEN + minute * MINUTE) {
        timers.tick(10_000);
        await settle();
      }
    },
    takeReports: () => reported.splice(0),
    takeFetches() {
      const { fetches } = state;
      state.fetches = 0;
      return fetches;
    },
  };
}

test("reports each meeting once, from a minute before its start", async (t) => {
  const { detector, state, start, waitUntil, takeReports } = createDetector(t);
  state.events = [createEvent("b", 20), createEvent("a", 0, { endMs: TEN + 60 * MINUTE })];
  await start();
  await waitUntil(-2);
  assert.deepEqual(takeReports(), []);
  await waitUntil(50);
  assert.deepEqual(takeReports(), ["a at -1", "b at 19"]);

  // Without an end, a meeting can be reported for half an hour after its start.
  detector.forgetEvent("b");
  // The window of "b" closed at minute 50, so forgetting it brings no second report. That of "a"
  // lasts until its end at minute 60, so at 56 it can be reported again.
  await waitUntil(56);
  assert.deepEqual(takeReports(), []);
  detector.forgetEvent("a");
  detector.pollNow();
  await settle();
  assert.deepEqual(takeReports(), ["a at 56"]);
  detector.stop();
});

test("does not report what starts together with an answered meeting", async (t) => {
  const { detector, state, start, waitUntil, takeReports } = createDetector(t);
  state.events = [createEvent("same", 0.75), createEvent("next", 2)];
  await start();
  // Lasts from 9:30 to 10:01. The window of "same" opens at 9:59:45, so without this it could be
  // reported before it is answered at 10:00.
  detector.suppressFor(31 * MINUTE);
  await waitUntil(0);
  detector.consumeCurrentFireWindow();
  // CalendarContextMemory holds an answer for 30 minutes, so this stops before it lapses. An
  // answer given at 10:00 covers starts up to 10:01, which includes "same" at 10:00:45 but not
  // "next" at 10:02.
  await waitUntil(29);
  assert.deepEqual(
    takeReports().map((report) => report.split(" ")[0]),
    ["next"],
  );
  detector.stop();
});

test("reads the calendar every 30 seconds near a meeting, and rarely otherwise", async (t) => {
  const { detector, state, start, waitUntil, takeReports, takeFetches } = createDetector(t);
  await start();
  await waitUntil(-10);
  // One read at the start and one every five minutes make five by 9:50.
  assert.equal(takeFetches(), 5);
  state.events = [createEvent("a", 0)];
  await waitUntil(-5);
  assert.equal(takeFetches(), 1);

  // Nobody is there, so the calendar is read only to make sure of the meeting. It was cancelled.
  state.isUnattended = true;
  state.events = [];
  await waitUntil(1);
  assert.deepEqual([takeFetches(), takeReports()], [1, []]);
  detector.stop();

  state.isUnattended = false;
  await start();
  // This start has to read. The next one follows with the clock unmoved and can use the list just
  // read, which stays fresh for a minute.
  assert.equal(takeFetches(), 1);
  detector.stop();
  await start();
  assert.equal(takeFetches(), 0);
  detector.stop();
});

test("waits longer after each failure, up to five minutes", async (t) => {
  const { detector, state, start, waitUntil, takeFetches } = createDetector(t);
  state.isBroken = true;
  await start();
  const counts: number[] = [];
  // Each wait ends right at the next expected attempt: the gaps grow from 30 seconds to 1, 2 and 4
  // minutes, then stay at 5. The first count also includes the read at the start.
  for (const minute of [-29.5, -28.5, -26.5, -22.5, -17.5, -12.5]) {
    await waitUntil(minute);
    counts.push(takeFetches());
  }
  assert.deepEqual(counts, [2, 1, 1, 1, 1, 1]);
  detector.stop();
});

test("remembers for each workspace what it has reported", async (t) => {
  const { detector, state, start, waitUntil, takeReports } = createDetector(t);
  state.events = [createEvent("a", 0)];
  // In "acme" the report comes at 9:59 as time passes. "beta" starts at 10:00 with the window
  // already open and reports at once. Back in "acme" the meeting is known and brings no third
  // report.
  for (const workspace of ["acme", "beta", "acme"]) {
    detector.setContext(workspace);
    await start();
    await waitUntil(0);
  }
  assert.deepEqual(takeReports(), ["a at -1", "a at 0"]);
  // Called while "acme" is the context, so it must reach the memory of a workspace that is not the
  // active one.
  detector.forgetEvent("a", "beta");
  detector.setContext("beta");
  await start();
  assert.deepEqual(takeReports(), ["a at 0"]);
  detector.stop();
});

test("matches an application only with a meeting that it must be used for", async (t) => {
  const { detector, state, start } = createDetector(t);
  const find = async (...events: CalendarOccurrence[]) => {
    state.events = events;
    // The clock stands still between the cases, so this must read anew although the last list is
    // still fresh.
    detector.pollNow();
    await settle();
    const only = detector.getOnlyCurrentEvent(new Set(["Zoom", "Teams"]));
    return [detector.getCurrentEvent("Zoom")?.id, only?.id];
  };
  await start();
  const now = -30;
  const teams = createEvent("teams", now, { platform: "Teams" });
  assert.deepEqual(await find(createEvent("a", now)), ["a", "a"]);
  assert.deepEqual(await find(createEvent("a", now), teams), ["a", undefined]);
  // The later start wins for Zoom, but two current meetings leave no single one for the whole set.
  assert.deepEqual(await find(createEvent("a", now), createEvent("b", now - 5)), ["a", undefined]);
  // Equal starts give nothing to choose by, so neither is returned.
  assert.deepEqual(await find(createEvent("a", now), createEvent("b", now)), [undefined, undefined]);
  // Two minutes ahead lies outside the lead of one minute, so only the Teams meeting is current.
  assert.deepEqual(await find(createEvent("a", now + 2), teams), [undefined, "teams"]);
  detector.stop();
});

test("reads times with an offset, and refuses those that could mean several", () => {
  // The number 1000 is taken as seconds and lands in 1970, while TEN * 1000 lies far past 2100.
  // Both fall outside the accepted range.
  const cases: [value: unknown, time: number | undefined][] = [
    [TEN, TEN],
    [TEN / 1000, TEN],
    ["2026-06-01T10:00:00Z", TEN],
    [" 2026-06-01 12:00:00+0200 ", TEN],
    ["2026-06-01", TEN - 600 * MINUTE],
    ["2026-06-01T10:00:00", undefined],
    ["soon", undefined],
    [TEN * 1000, undefined],
    [1000, undefined],
    [Number.NaN, undefined],
    [null, undefined],
  ];
  for (const [value, time] of cases) assert.equal(toEpochMs(value), time, String(value));
});

test("finds out which service a call is held on", () => {
  const cases: [location: unknown, platform: string | undefined][] = [
    [{ location_key: "google_meet" }, "Google Meet"],
    [{ location_key: "custom", value: "https://US02.Zoom.example/j/1" }, "Zoom"],
    [{ location_key: "constructor", value: "https://acme.webex.example/x" }, "Webex"],
    [{ value: "Room 4" }, undefined],
    ["https://zoom.example", undefined],
  ];
  for (const [location, platform] of cases) assert.equal(deriveMeetingPlatform(location), platform);
});

test("turns the service's calendar into occurrences", () => {
  const times = [{ start: "2026-06-01T10:00:00Z", end: "2026-06-01T10:30:00Z" }];
  const own = {
    name: " Weekly ",
    integration_type: "zorbel",
    meeting_type: "meeting",
    meeting_hash: "m33t",
    status: "LIVE",
    location: { location_key: "zoom", value: "https://zoom.example" },
    times,
  };
  const parse = (...items: unknown[]) => parseUpcomingCalendarEvents(items);
  assert.deepEqual(parse({ ...own, event_id: "e1" }), [
    {
      id: `e1:${TEN}`,
      title: "Weekly",
      startMs: TEN,
      endMs: TEN + 30 * MINUTE,
      platform: "Zoom",
      zorbelMeetingHash: "m33t",
    },
  ]);
  // Each change alone must empty the result. The hash of 32 characters is one over the limit.
  for (const change of [
    { status: "CANCELLED" },
    { location: null },
    { meeting_hash: "x".repeat(32) },
    { is_all_day: true },
    { times: [{ start: "later" }, null] },
  ]) {
    assert.deepEqual(parse({ ...own, ...change }), []);
  }
  // An end equal to the start is dropped, and without a name or any id the fallback "untitled" is
  // used.
  const other = parse({ integration_type: "google", times: [{ start: TEN, end: TEN }] });
  assert.deepEqual(
    other.map(({ id, endMs, platform }) => [id, endMs, platform]),
    [[`untitled:${TEN}`, undefined, undefined]],
  );
  // One item is cut from 20 times to 16. Of 60 items 50 are used, which gives 800 occurrences, cut
  // to 100. Identical occurrences are not merged.
  const many = { integration_type: "google", times: Array.from({ length: 20 }, () => times[0]) };
  assert.deepEqual([parse(many).length, parse(...new Array(60).fill(many)).length], [16, 100]);
});
