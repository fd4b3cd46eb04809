/*
 * Drives a MeetingDetector with mocked time and a fake source of microphone users, and checks when
 * it polls and what it reports. Each test changes the shared state object, lets seconds pass, and
 * then takes the recorded polls or detections, which also empties the record. Times are seconds
 * since the detector was created, so expected values can be read as a timeline.
 */
import assert from "node:assert/strict";
import { mock, type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { ActiveInputProcess } from "./detectedMeeting.ts";
import { MeetingDetector } from "./meetingDetector.ts";
import { selectBestMeetingProcess } from "./meetingProcesses.ts";

const MINUTE = 60_000;
const RETENTION = 5 * MINUTE;

mock.method(console, "error", () => {});

/**
 * The pid is the same for all, so the tests tell applications apart by name and bundle identifier
 * only.
 */
const toProcess = (name: string): ActiveInputProcess => ({ pid: 1, name, bundleIdentifier: `app.${name}` });

function createDetector(t: TestContext, { isWatched = false } = {}) {
  const { timers } = t.mock;
  // Must come before the detector is created, so that its timers and dates are the mocked ones.
  // setImmediate stays real, which lets settle wait for pending promise callbacks.
  timers.enable({ apis: ["setTimeout", "Date"], now: 1_700_000_000_000 });
  const startedAt = Date.now();
  const getTime = () => (Date.now() - startedAt) / 1000;
  const state = {
    active: [] as string[] | undefined,
    isNativeOwnershipDetectionUnsupported: false,
    nativeHelperRetryAfter: 0,
    isUnattended: false,
    detectsUnknown: false,
    polls: [] as number[],
    detected: [] as string[],
    availability: [] as string[],
    reportChange: () => {},
  };
  const detector = new MeetingDetector({
    microphoneUsers: {
      // A getter, like the one below, so that the detector sees changes a test makes after the
      // start.
      get isNativeOwnershipDetectionUnsupported() {
        return state.isNativeOwnershipDetectionUnsupported;
      },
      get nativeHelperRetryAfter() {
        return state.nativeHelperRetryAfter;
      },
      resetNativeHelperBackoff() {
        state.nativeHelperRetryAfter = 0;
      },
      async detectActiveInputProcesses() {
        // Recorded before the answer, so polls that end without a list count too.
        state.polls.push(getTime());
        return state.active?.map(toProcess);
      },
      watch(onChange) {
        state.reportChange = onChange;
        return { isReady: () => isWatched, stop: () => {} };
      },
      dispose() {},
    },
    shouldDetectUnknownApps: () => state.detectsUnknown,
    isUnattended: () => state.isUnattended,
    onAvailabilityChanged: (availability) => state.availability.push(availability),
  });
  return {
    detector,
    state,
    async start() {
      detector.start(({ platform }) => state.detected.push(`${getTime()} ${platform}`));
      await settle();
    },
    /** Lets seconds pass, and changes which applications use the microphone first. */
    async wait(seconds: number, active = state.active) {
      state.active = active;
      // Time moves in single seconds because the next timer is set only after an asynchronous poll
      // has ended. One large tick would run past the polls that should follow.
      for (let count = 0; count < seconds; count += 1) {
        timers.tick(1000);
        await settle();
      }
    },
    takeDetected: () => state.detected.splice(0),
    takePolls: () => state.polls.splice(0),
  };
}

test("reports an application at once, and again only after a minute's break", async (t) => {
  const { detector, state, start, wait, takeDetected } = createDetector(t);
  state.active = ["zoom.us", "Dictation"];
  await start();
  assert.deepEqual(takeDetected(), ["0 Zoom"]);
  assert.deepEqual(detector.describeSource(toProcess("Zoom")), { key: "known:zoom", sessionStartedAt: 0 });
  // A break of 30 seconds is under a minute, so the return of Zoom is not new. The later break of
  // 80 seconds is long enough.
  await wait(30, []);
  await wait(60, ["Zoom"]);
  assert.deepEqual(takeDetected(), []);
  await wait(80, []);
  await wait(10, ["Zoom"]);
  assert.equal(takeDetected().length, 1);
  // What was reported stays known while the detector is stopped.
  detector.stop();
  await wait(10);
  await start();
  assert.deepEqual(takeDetected(), []);
  // Zoom has not paused here. Forgetting it is enough to have it reported again.
  detector.forgetSource(toProcess("Zoom"));
  await wait(10);
  assert.equal(takeDetected().length, 1);
  detector.stop();
});

test("reports a browser once it has used the microphone for 20 seconds", async (t) => {
  const { detector, start, wait, takeDetected } = createDetector(t);
  await start();
  await wait(10, []);
  await wait(15, ["Google Chrome"]);
  await wait(4, []);
  // The 15 seconds before the pause do not count: 15 and 19 make 34, yet nothing is reported. Five
  // more seconds bring the second stretch to 24, past the limit of 20.
  await wait(19, ["Google Chrome"]);
  assert.deepEqual(takeDetected(), []);
  await wait(5);
  assert.equal(takeDetected().length, 1);
  detector.stop();
});

test("a retained application is reported after a break and the end of the retention", async (t) => {
  const { detector, state, start, wait, takeDetected } = createDetector(t);
  state.active = ["Zoom"];
  await start();
  takeDetected();
  detector.retainSource(toProcess("Zoom"), RETENTION);
  await wait(100, []);
  // Zoom returns at 100 seconds, after a long enough break, but the retention lasts until 300.
  // Nothing is reported by 290, and the report has come by 310.
  await wait(190, ["Zoom"]);
  assert.deepEqual(takeDetected(), []);
  await wait(20);
  assert.equal(takeDetected().length, 1);

  // Teams is seen for the first time, but belongs to the take that has just ended.
  detector.retainActiveSourcesOnNextPoll(RETENTION);
  // The 400 seconds outlast the retention of 300, but Teams has used the microphone without a
  // break, so it stays unreported.
  await wait(400, ["Zoom", "Teams"]);
  assert.deepEqual(takeDetected(), []);
  detector.stop();
});

test("reports one application at a time, known ones first", async (t) => {
  const { detector, state, start, wait, takeDetected } = createDetector(t);
  state.active = ["Zoom", "Audio Tool", "Microsoft Teams"];
  state.detectsUnknown = true;
  await start();
  await wait(60);
  // Audio Tool sorts first by name but is not a known meeting application. The two that were
  // passed over are not reported later either.
  assert.deepEqual(takeDetected(), ["0 Teams"]);
  detector.stop();
  // "Á" and "a" compare as equal here, and the stable sort keeps their input order, so "Á" comes
  // first.
  assert.equal(selectBestMeetingProcess(["b", "Á", "a"].map(toProcess))?.name, "Á");
  assert.equal(selectBestMeetingProcess([]), undefined);
});

test("polls more often while something changes, and rarely while nobody is there", async (t) => {
  const { detector, state, start, wait, takePolls } = createDetector(t);
  await start();
  await wait(30);
  assert.deepEqual(takePolls(), [0, 10, 20, 30]);
  await wait(16, ["Chrome"]);
  // The poll at 40 finds Chrome, whose 20 seconds are not over yet, so the next ones follow after
  // 3 seconds each.
  assert.deepEqual(takePolls(), [40, 43, 46]);
  await wait(30);
  takePolls();
  state.isUnattended = true;
  // The timer still fires every 10 seconds, but the microphone is asked only once a minute has
  // passed since the last time. A reported change skips that wait.
  await wait(125);
  assert.equal(takePolls().length, 2);
  state.reportChange();
  await settle();
  assert.equal(takePolls().length, 1);

  detector.suppressFor(30_000);
  state.reportChange();
  await wait(29);
  assert.deepEqual(takePolls(), []);
  detector.stop();
});

test("with a watch, polls once a minute and when a session is due", async (t) => {
  const { detector, state, start, wait, takePolls } = createDetector(t, { isWatched: true });
  await start();
  await wait(60);
  assert.deepEqual(takePolls(), [0, 60]);
  state.active = ["Chrome"];
  state.reportChange();
  await settle();
  await wait(21);
  // Chrome is seen at 60 and due at 80. The margin added to the due time moves the poll just past
  // 80, which the one-second ticks record as 81.
  assert.deepEqual(takePolls(), [60, 81]);
  assert.equal(state.detected.length, 1);
  detector.stop();
});

test("reports whether the OS tells, waits after failures, and ends where it never will", async (t) => {
  const { detector, state, start, wait, takePolls } = createDetector(t);
  await start();
  state.active = undefined;
  state.nativeHelperRetryAfter = Date.now() + 60_000;
  await wait(59);
  // The poll at 10 fails and the retry time is 60, so the usual poll at 20 is left out.
  assert.deepEqual(takePolls(), [0, 10]);
  await wait(1, []);
  assert.deepEqual(state.availability, ["available", "unavailable", "available"]);

  state.isNativeOwnershipDetectionUnsupported = true;
  state.active = undefined;
  // The next poll gets no list and finds detection unsupported, so the detector stops itself. The
  // later start then does nothing.
  await wait(20);
  takePolls();
  await wait(600);
  await start();
  assert.deepEqual(takePolls(), []);
  detector.dispose();
});
