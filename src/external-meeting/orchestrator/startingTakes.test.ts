/*
 * Tests how a take starts: which steps it goes through, and what happens when a stop, a sign-out
 * or another start comes in between. Steps are held back with `hold`, so that a test can act while
 * a start or stop is unfinished and release it afterwards. The recorded events then show the order
 * of the steps and whether a created meeting was closed again. The last test covers the answers
 * that workspace pages get.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { controls } from "../../../runtime/shell/controls.ts";
import { startTestTranscriber } from "../../testing/media/testTranscriber.ts";
import type { ManualStartOptions } from "./manualStart.ts";

type Transcriber = Awaited<ReturnType<typeof startTestTranscriber>>;

const MEETING = { platform: "External Meeting", processName: "manual", zorbelMeetingHash: "weekly" };

/**
 * The first row lists every event in order: the capture is prepared before the meeting is created,
 * and starts only after the tab has been added. The other rows list only requests and tabs. A
 * meeting that has not begun is started, one that is live is not, and a start from the meeting's
 * own page adds no tab.
 */
const starts: [name: string, meetingStatus: string, options: ManualStartOptions, steps: string[]][] = [
  [
    "by hand",
    "",
    {},
    [
      "accepted",
      "dock: starting",
      "dock: starting",
      "acme: starting",
      "capture prepare",
      "creating",
      "POST external-transcription",
      "capturing",
      "tab/added ?meetingScope=live_meeting",
      "capture start",
      "streaming",
      "dock: streaming",
      "acme: streaming",
    ],
  ],
  [
    "in a meeting that has not begun",
    "DELAYED",
    { meeting: MEETING },
    ["GET weekly/detail", "POST weekly/start", "tab/added ?meetingScope=live_meeting"],
  ],
  ["in a meeting of others", "LIVE", { meeting: MEETING }, ["GET weekly/detail", "tab/added"]],
  [
    "on the meeting's own page",
    "LIVE",
    { meeting: { ...MEETING, isStartedOnMeetingPage: true } },
    ["GET weekly/detail"],
  ],
];

for (const [name, meetingStatus, options, steps] of starts) {
  test(`starts a take ${name}`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    zorbel.takeEvents();
    zorbel.service.meetingStatus = meetingStatus;
    // The start is awaited only after time has been advanced, because it may itself be waiting for
    // that time to pass.
    const started = zorbel.requests.manualStart(options);
    await zorbel.advance();
    await started;
    const events = zorbel.takeEvents();
    // The first row has 13 steps and is compared with all events; the others have at most 3 and
    // are compared with the filtered ones. A new row with 10 or more steps would need the full
    // list.
    const isPartial = steps.length < 10;
    assert.deepEqual(isPartial ? events.filter((event) => /^(GET|POST|tab)/.test(event)) : events, steps);
    assert.deepEqual(zorbel.readCards(), []);
  });
}

/** Holds one step of the start back, and returns the function that lets it finish. */
function hold({ capture, service }: Transcriber, held: string): () => void {
  // One promise serves the capture and the service, so `held` can name a step of either. Other
  // steps get `undefined`. Both handlers stay installed after the release, but the settled promise
  // then no longer holds anything up.
  const { promise, resolve } = Promise.withResolvers<undefined>();
  const answer = (step: string) => (step === held ? promise : undefined);
  capture.answer = answer;
  service.refuse = answer as typeof service.refuse;
  return () => resolve(undefined);
}

for (const step of ["permission", "prepare", "POST external-transcription", "start"]) {
  test(`a take that is stopped during "${step}" leaves nothing behind`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    const release = hold(zorbel, step);
    // Access has to be undecided, or the start would have no reason to ask for permission and
    // nothing would be held.
    if (step === "permission") controls.preferences.setMediaAccess("microphone", "not-determined");
    const started = zorbel.requests.manualStart();
    await zorbel.advance();
    const stopped = zorbel.orchestrator.stopTranscription("toolbar-stop-click");
    // The state is idle at once, before any time has passed and while the held step is still open.
    assert.equal(zorbel.readState().status, "idle");
    await zorbel.advance();
    await stopped;
    release();
    controls.preferences.setMediaAccess("microphone", "granted");
    await zorbel.advance();
    await started;

    // Only "POST external-transcription" and "start" get as far as requesting a meeting. In the
    // first of these the meeting comes into being after the stop, and must be closed all the same.
    const hadMeeting = zorbel.events.includes("POST external-transcription");
    assert.deepEqual(
      zorbel.events.filter((event) => event.endsWith("/close")),
      hadMeeting ? ["POST new1/close"] : [],
    );
    assert.equal(zorbel.events.includes("streaming"), false);
    assert.deepEqual(zorbel.readCards(), []);
    await zorbel.startStreaming();
    assert.equal(zorbel.readState().status, "streaming");
  });
}

test("a take whose account signs out while it starts is stopped, and its meeting is closed", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.orchestrator.start();
  const release = hold(zorbel, "POST external-transcription");
  const started = zorbel.requests.manualStart();
  // The request for the meeting is now under way. Its answer arrives after the sign-out, and the
  // late meeting must still be left and closed, in this order.
  await zorbel.advance();
  zorbel.signIn("", []);
  release();
  await zorbel.advance();
  await started;
  assert.deepEqual(zorbel.events.slice(-2), ["PATCH new1/left", "POST new1/close"]);
  assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
});

test("a start during a stop waits for it, and another stop request cancels the waiting start", async (t) => {
  const zorbel = await startTestTranscriber(t);
  await zorbel.startStreaming();
  const release = hold(zorbel, "stop");
  void zorbel.orchestrator.stopTranscription("toolbar-stop-click");
  void zorbel.requests.manualStart();
  await zorbel.advance();
  assert.equal(zorbel.readState().status, "accepted");
  void zorbel.orchestrator.stopTranscription("pill-stop-click");
  assert.equal(zorbel.readState().status, "idle");
  // Two requests make one take. Of the 2 meetings counted below, the first belongs to the stopped
  // take and the second to this start; the cancelled start has created none.
  void zorbel.requests.manualStart();
  void zorbel.requests.manualStart();
  release();
  await zorbel.advance();
  assert.equal(zorbel.readState().status, "streaming");
  assert.equal(zorbel.service.createdMeetings, 2);
});

for (const [start, meeting, hash] of [
  ["by hand", null, "new2"],
  ["on a meeting's page", { meetingHash: "weekly", title: "Weekly round" }, "weekly"],
] as const) {
  test(`a start ${start} after a stop waits for the stopped start to clean up`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    const [page] = zorbel.pages;
    const release = hold(zorbel, "POST external-transcription");
    void zorbel.requests.manualStart();
    await zorbel.advance();
    // The stop completes although the meeting's creation is still held. The next start has to wait
    // for that creation, which is why it stays "accepted" until the release.
    await zorbel.orchestrator.stopTranscription("toolbar-stop-click");
    zorbel.requests.declarePageMeeting(page!, meeting);
    void zorbel.requests.startFromToolbar(page!);
    await zorbel.advance();
    assert.equal(zorbel.readState().status, "accepted");
    release();
    await zorbel.advance();
    const { status, meetingHash } = zorbel.readState();
    assert.deepEqual([status, meetingHash], ["streaming", hash]);
  });
}

test("a stop request also cancels a start that waits for a stopped one to clean up", async (t) => {
  const zorbel = await startTestTranscriber(t);
  const release = hold(zorbel, "POST external-transcription");
  void zorbel.requests.manualStart();
  await zorbel.advance();
  void zorbel.orchestrator.stopTranscription("toolbar-stop-click");
  void zorbel.requests.manualStart();
  await zorbel.advance();
  assert.equal(zorbel.readState().status, "accepted");
  void zorbel.orchestrator.stopTranscription("pill-stop-click");
  release();
  await zorbel.advance();
  // The one meeting is that of the first start; the cancelled one never gets to create its own.
  assert.deepEqual([zorbel.readState().status, zorbel.service.createdMeetings], ["idle", 1]);
});

test("a workspace's page can transcribe its meeting, and only its own workspace follows the take", async (t) => {
  const zorbel = await startTestTranscriber(t);
  const { requests, pages } = zorbel;
  const [acme, globex] = pages as [(typeof pages)[0], (typeof pages)[0]];
  const weekly = { meetingHash: "weekly", title: "Weekly round" };
  assert.equal(requests.startForMeeting(globex, weekly), "started");
  // While the take is starting, even its own meeting gets "busy". Only once it streams is the
  // answer "already-transcribing", and another workspace still gets "busy" then.
  assert.equal(requests.startForMeeting(globex, weekly), "busy");
  await zorbel.advance();
  assert.equal(requests.startForMeeting(globex, weekly), "already-transcribing");
  assert.equal(requests.startForMeeting(acme, weekly), "busy");
  assert.deepEqual(requests.getBridgeState(globex), {
    status: "streaming",
    meetingHash: "weekly",
    startedAt: Date.now(),
    pausedAt: null,
    label: "Weekly round",
    micLabel: "Desk microphone",
  });
  // The other workspace neither sees the take nor can stop it.
  assert.deepEqual([requests.getBridgeState(acme), requests.stopFromWorkspace(acme)], [null, false]);
  assert.equal(requests.stopFromWorkspace(globex), true);
  await zorbel.advance();
  assert.equal(
    zorbel.events.some((event) => event.startsWith("acme")),
    false,
  );

  requests.declarePageMeeting(acme, weekly);
  await requests.startFromToolbar(acme);
  await zorbel.advance();
  assert.equal(requests.getBridgeState(acme)?.meetingHash, "weekly");
  requests.stopFromWorkspace(acme);
  await zorbel.advance();
  // Navigation makes the page's declared meeting void, so the next start from the toolbar creates
  // a meeting instead of using "weekly".
  acme.emit("did-navigate");
  await requests.startFromToolbar(acme);
  assert.equal(requests.getBridgeState(acme)?.meetingHash, "new1");
});
