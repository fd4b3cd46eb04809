/*
 * Tests what happens to a take once it streams: when it ends by itself, when it asks whether to go
 * on, how pauses, locks and sleep affect it, and how its token is renewed. Each test starts its
 * own transcriber, lets simulated time pass with `advance` or `talk`, and compares state, cards
 * and recorded events. Sounds and errors are fed in through the capture's callbacks, sleep and
 * locks through the shell controls. Tests that send commands or raise power events call
 * `orchestrator.start()` first.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { controls } from "../../../runtime/shell/controls.ts";
import { createToken, startTestTranscriber, ZOOM } from "../../testing/media/testTranscriber.ts";
import type { ManualStartOptions } from "./manualStart.ts";

type Transcriber = Awaited<ReturnType<typeof startTestTranscriber>>;

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

const DETECTED: ManualStartOptions = { meeting: ZOOM, startMode: "detected" };
/**
 * Cards are compared as one line of text: title, body and buttons. The first button is answered as
 * "primary" and the second as "secondary", so here "primary" keeps the take going and "secondary"
 * ends it.
 */
const ASK_IDLE = "Still transcribing? | No app has used your microphone for a while | Keep going, Stop";
const ASK_ELAPSED =
  "Still transcribing? | Transcription has been running for over an hour | Keep going, Stop";
const ASK_QUIET = "Still transcribing? | Nothing has been heard for a while | Keep going, Stop";

/**
 * The default of 0.5 is above both limits of the audio watch, 0.03 for something audible and 0.005
 * for system audio, so a call without a level counts as sound from either side.
 */
const speak = ({ capture }: Transcriber, source: "mic" | "system", level = 0.5) =>
  capture.callbacks!.onAudioLevel!(source, level);

/** Lets time pass, at most until the take ends, while these sides can be heard. */
async function talk(zorbel: Transcriber, milliseconds: number, ...sources: ("mic" | "system")[]) {
  const isRunning = () => zorbel.readState().status === "streaming";
  // The step must not exceed one second: the audio watch adds up microphone time only between loud
  // moments at most 1000 ms apart. Sounds come at the start of a step, so 70 seconds means sounds
  // at seconds 0 to 69. The status is checked before each step, so an ended take is fed no more
  // levels.
  for (let passed = 0; passed < milliseconds && isRunning(); passed += SECOND) {
    for (const source of sources) speak(zorbel, source);
    await zorbel.advance(SECOND);
  }
}

/**
 * One way for a take to end. `act` leads a streaming take there, and the loop below checks the
 * same aftermath for each. Without `start` the take is started with the defaults; without `card`,
 * no card may be left at all.
 */
interface End {
  readonly name: string;
  readonly start?: ManualStartOptions;
  readonly act: (zorbel: Transcriber) => unknown;
  /** The card that the user finds afterwards. */
  readonly card?: string;
}

const ends: End[] = [
  {
    name: "its application has released the microphone for a minute",
    start: DETECTED,
    // The user's own voice does not hold a take whose application is gone; only system audio heard
    // within the last minute does. 70 seconds leave 10 to spare after that minute.
    act: (zorbel) => talk(zorbel, 70 * SECOND, "mic"),
    card: "Transcript ready | Zoom | Open",
  },
  {
    name: "the other side falls silent, long after its application has released the microphone",
    start: DETECTED,
    // System audio carries the take past 5 minutes, when the question comes up. Answering
    // "primary" does not replace that audio: after one more silent minute the last sound is too
    // old to hold the take.
    async act(zorbel) {
      await talk(zorbel, 5 * MINUTE + 10 * SECOND, "system");
      await zorbel.answerCard("primary");
      await zorbel.advance(MINUTE);
    },
    card: "Transcript ready | Zoom | Open",
  },
  {
    name: "nobody answers whether it should go on",
    // Six minutes bring up the question, and two more without an answer end the take. Talking on
    // does not count as an answer.
    async act(zorbel) {
      await talk(zorbel, 6 * MINUTE, "mic");
      assert.deepEqual(zorbel.readCards(), [ASK_IDLE]);
      await talk(zorbel, 2 * MINUTE, "mic");
    },
    card: "Transcription stopped: no one answered | Your transcription | Open",
  },
  {
    name: "the user answers that it should not go on",
    // The user has chosen this end and needs no notice of it, so no card is expected.
    async act(zorbel) {
      await talk(zorbel, 6 * MINUTE, "mic");
      await zorbel.answerCard("secondary");
    },
  },
  {
    name: "it has been paused for 8 minutes",
    async act(zorbel) {
      zorbel.orchestrator.start();
      zorbel.command("pause");
      await zorbel.advance(8 * MINUTE);
    },
    card: "Transcription ended after a long pause | Your transcription | Open",
  },
  {
    name: "it has run for 4 hours without its pauses",
    // Zoom uses the microphone, which keeps the question about an unused one away. After the pause
    // of 5 minutes, 3 h 59 min of talk make 4 h 4 min since the start, yet the take still streams:
    // the pause is not counted. The last 90 seconds bring the counted time to 4 h 30 s, past the
    // limit.
    async act(zorbel) {
      zorbel.orchestrator.start();
      zorbel.microphoneUsers.use("Zoom");
      zorbel.command("pause");
      await zorbel.advance(5 * MINUTE);
      zorbel.command("resume");
      await talk(zorbel, 4 * HOUR - MINUTE, "mic");
      assert.equal(zorbel.readState().status, "streaming");
      await talk(zorbel, MINUTE + 30 * SECOND, "mic");
    },
    card: "Transcription ended after 4 hours | Your transcription | Open",
  },
  {
    name: "the meeting ends on the service",
    act: ({ capture }) => capture.callbacks!.onError("mic: transcription integrity stopped (MEETING_ENDED)"),
    card: "Transcription ended | Your transcription | Open, Start again",
  },
  {
    name: "the service ends the meeting after a long silence",
    async act(zorbel) {
      zorbel.microphoneUsers.use("Zoom");
      // The same error as in the case above gets another title, because nothing was heard before
      // it. Nine minutes are already enough for the title that speaks of 10.
      await zorbel.advance(9 * MINUTE);
      zorbel.capture.callbacks!.onError("mic: transcription integrity stopped (MEETING_ENDED)");
    },
    card: "Transcription ended after 10 minutes of silence | Your transcription | Open, Start again",
  },
  {
    name: "its last audio cannot be sent",
    // Only "stop" is answered with a failure. The request is not awaited, since the loop's own
    // `advance` lets it finish. The take must still become idle and close its meeting.
    act({ capture, orchestrator }) {
      capture.answer = (call) => call === "stop" && Promise.reject(new Error("mic: did not drain"));
      void orchestrator.stopTranscription("toolbar-stop-click");
    },
    card: "Transcription Stopped | Zorbel couldn’t connect to the transcription service. Check your connection and try again. | Try again",
  },
];

for (const { name, start, act, card } of ends) {
  test(`ends a take when ${name}`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    await zorbel.startStreaming(start);
    await act(zorbel);
    await zorbel.advance();
    // The whole list is compared, so a question or warning left over from the take fails the test
    // too.
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", card ? [card] : []]);
    // Idle is the last event, so the request that closes the meeting has gone out before the
    // workspace is told of the end.
    assert.equal(zorbel.events.at(-1), "acme: idle");
    assert.ok(zorbel.events.includes("POST new1/close"));
  });
}

for (const command of ["pause", "open"] as const) {
  test(`the command "${command}" doesn't answer the question whether a take should go on`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    zorbel.orchestrator.start();
    await zorbel.startStreaming();
    await talk(zorbel, 6 * MINUTE, "mic");
    // Neither command takes the question away: the card is still there afterwards, and the take
    // still ends because no one answered, even while it is paused.
    zorbel.command(command);
    await zorbel.advance();
    assert.deepEqual(zorbel.readCards(), [ASK_IDLE]);
    await talk(zorbel, 2 * MINUTE, "mic");
    assert.match(zorbel.readCards().join(), /^Transcription stopped: no one answered/);
  });
}

test("goes on without the application while the other side is heard, and asks after 5 minutes", async (t) => {
  const zorbel = await startTestTranscriber(t);
  await zorbel.startStreaming(DETECTED);
  // The take belongs to Zoom, so Teams does not count as its application. Only the system audio
  // keeps it going.
  zorbel.microphoneUsers.use("Teams");
  await talk(zorbel, 4 * MINUTE, "system");
  assert.deepEqual(zorbel.readCards(), []);
  await talk(zorbel, MINUTE + 10 * SECOND, "system");
  assert.deepEqual(zorbel.readCards(), [ASK_IDLE]);
  // When Zoom uses the microphone again, the open question is withdrawn without an answer.
  zorbel.microphoneUsers.use("Zoom");
  await zorbel.advance(10 * SECOND);
  assert.deepEqual(zorbel.readCards(), []);
  // With the 10 seconds above, the silence now lasts about 5 min 20 s, over the limit of 5
  // minutes. Since Zoom is back, the question is about silence and no longer about the microphone.
  await zorbel.advance(5 * MINUTE + 10 * SECOND);
  assert.deepEqual(zorbel.readCards(), [ASK_QUIET]);
});

for (const start of [{}, DETECTED]) {
  test(`a ${start.startMode ?? "manual"} take goes on when the clock is set forward`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    await zorbel.startStreaming(start);
    // 35 and 25 seconds make 60, less than the 70 after which a detected take without its
    // application is expected to have ended.
    await talk(zorbel, 35 * SECOND, "mic");
    // The current function is kept because the replacement calls it: the clock keeps moving, only
    // 5 hours ahead. That exceeds the limit of 4 hours, so a take that measured its length with
    // `Date.now()` would end here.
    const now = Date.now;
    t.mock.method(Date, "now", () => now() + 5 * HOUR);
    await talk(zorbel, 25 * SECOND, "mic");
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["streaming", []]);
  });
}

test("asks during a long silence of a meeting that its application still holds", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.microphoneUsers.use("Zoom");
  await zorbel.startStreaming(DETECTED);
  // Because Zoom still uses the microphone, silence leads to a question and not to the end of the
  // take.
  await zorbel.advance(5 * MINUTE + 30 * SECOND);
  assert.deepEqual(zorbel.readCards(), [ASK_QUIET]);
});

/**
 * Three ways to get no answer: `undefined`, a rejected promise and, for macOS 14.1, a function
 * that throws as soon as it is called.
 */
const unknownUsers: [why: string, systemVersion: string, list: () => Promise<undefined>][] = [
  ["the OS does not tell", "15.1", async () => undefined],
  ["the OS cannot be asked", "15.1", () => Promise.reject(new Error("The helper is broken"))],
  ["this version of macOS must not be asked", "14.1", () => assert.fail("asked")],
];

for (const [why, systemVersion, list] of unknownUsers) {
  test(`asks after an hour if ${why} who uses the microphone, and then rests`, async (t) => {
    const zorbel = await startTestTranscriber(t, "darwin", systemVersion);
    zorbel.microphoneUsers.detectActiveInputProcesses = list;
    await zorbel.startStreaming();
    // 59 minutes pass without a card, although a take without a microphone user is otherwise asked
    // after 5 or 6. Unknown is not the same as unused, so only the running time leads to a
    // question.
    await talk(zorbel, HOUR - MINUTE, "mic");
    assert.deepEqual(zorbel.readCards(), []);
    await talk(zorbel, MINUTE, "mic");
    assert.deepEqual(zorbel.readCards(), [ASK_ELAPSED]);
    await zorbel.answerCard("primary");
    // After "Keep going" the question rests for about 15 minutes: there is none after 14, and it
    // is back after 15 and a half.
    await talk(zorbel, 14 * MINUTE, "mic");
    assert.deepEqual(zorbel.readCards(), []);
    await talk(zorbel, 90 * SECOND, "mic");
    assert.deepEqual(zorbel.readCards(), [ASK_ELAPSED]);
  });
}

test("the dock follows silence and lost connections", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.microphoneUsers.use("Zoom");
  await zorbel.startStreaming();
  const { onStatus } = zorbel.capture.callbacks!;
  // `takeEvents` also empties the record, so each comparison sees only what has happened since the
  // one before.
  const takeStates = () => zorbel.takeEvents().filter((event) => event.startsWith("dock"));
  await talk(zorbel, 30 * SECOND, "mic");
  // The last sound comes at second 29 of the stream. The check that runs every 10 seconds finds
  // 301 seconds of silence at second 330, just over the limit of 300. The next sound is noticed
  // only by the following check, hence the 10 seconds after it.
  await zorbel.advance(5 * MINUTE);
  speak(zorbel, "system");
  await zorbel.advance(10 * SECOND);
  assert.deepEqual(takeStates(), ["dock: quiet", "dock: streaming"]);
  // Both sides lose their connection, but the dock is told once. The return of the microphone's
  // connection changes nothing as long as the other side is still reconnecting.
  onStatus!("mic", "reconnecting");
  onStatus!("system", "reconnecting");
  onStatus!("mic", "connected");
  assert.deepEqual(takeStates(), ["dock: reconnecting"]);
  // The repeated report finds the dock already streaming and publishes nothing.
  onStatus!("system", "connected");
  onStatus!("system", "connected");
  assert.deepEqual(takeStates(), ["dock: streaming"]);
});

test("warns once if only the user is heard", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.microphoneUsers.use("Zoom");
  zorbel.orchestrator.start();
  await zorbel.startStreaming();
  await talk(zorbel, 2 * MINUTE, "mic", "system");
  // The other side is last heard at second 119. The microphone then speaks at seconds 120 to 297,
  // at most 178 seconds later, which is below the 180 that the warning needs.
  await talk(zorbel, 3 * MINUTE - 2 * SECOND, "mic");
  assert.deepEqual(zorbel.readCards(), []);
  // These sounds come at seconds 298, 299 and 300. The one at 299 is 180 seconds after the last
  // system audio and raises the card.
  await talk(zorbel, 3 * SECOND, "mic");
  assert.match(zorbel.readCards()[0]!, /^Zorbel can’t hear the other side/);
  await zorbel.answerCard("primary");
  // A pause resets the measured times but not the fact that the user has been warned. Four more
  // minutes of the microphone alone, over the limit of three, therefore bring no second card.
  zorbel.command("pause");
  await zorbel.advance();
  zorbel.command("resume");
  await zorbel.advance();
  await talk(zorbel, 4 * MINUTE, "mic");
  assert.deepEqual(zorbel.readCards(), []);
});

test("a pause stops the clock, and a failed resume can be tried again", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.orchestrator.start();
  await zorbel.startStreaming();
  const startedAt = Date.now();
  for (const pause of [60, 30]) {
    // The second command has no effect: the list of capture calls below holds one pause for both.
    zorbel.command("pause");
    zorbel.command("pause");
    await zorbel.advance(pause * SECOND);
    assert.equal(zorbel.readState().pausedAt, Date.now() - pause * SECOND);
    if (pause === 30) {
      // In the second round resuming fails twice. That leaves one card, not two, and the take
      // stays paused so that its button can try again.
      zorbel.capture.answer = (call) => call === "resume" && Promise.reject(new Error("NotFoundError"));
      zorbel.command("resume");
      await zorbel.advance();
      zorbel.command("resume");
      await zorbel.advance();
      assert.deepEqual(
        zorbel.readCards().map((card) => card.split(" | ")[0]),
        ["Couldn’t Resume Transcription"],
      );
      // The capture has to work again before the card is answered, because the answer resumes the
      // take.
      zorbel.capture.answer = () => undefined;
      await zorbel.answerCard("primary");
    } else {
      zorbel.command("resume");
      await zorbel.advance();
    }
  }
  const { pausedAt, startedAt: effectiveStart } = zorbel.readState();
  // The start moves forward by the length of each pause, 60 + 30 = 90 seconds, so the time since
  // `startedAt` is the running time without pauses.
  assert.deepEqual([pausedAt, effectiveStart], [null, startedAt + 90 * SECOND]);
  assert.deepEqual(
    zorbel.events.filter((event) => event.startsWith("capture")),
    // A failed resume is followed by a pause, because it may have opened the microphone.
    ["pause", "resume", "pause", "resume", "pause", "resume", "pause", "resume"].map(
      (call) => `capture ${call}`,
    ),
  );
  assert.deepEqual(zorbel.readCards(), []);
});

function lock(): void {
  controls.power.raise("lock-screen");
  // The OS may report the new state later than the event.
  setImmediate(() => controls.power.setIdleState("locked"));
}

/**
 * The state changes before the event, in the reverse order of `lock`, so that a handler that asks
 * for the idle state already finds "active".
 */
function unlock(): void {
  controls.power.setIdleState("active");
  controls.power.raise("unlock-screen");
}

test("a screen lock pauses a take until the unlock, but not one that the user has paused", async (t) => {
  const zorbel = await startTestTranscriber(t, "win32", "10.0.26100");
  zorbel.orchestrator.start();
  await zorbel.startStreaming();
  const isPaused = () => zorbel.readState().pausedAt !== null;
  lock();
  // A minute covers two rechecks of `SystemPresence`, which come every 30 seconds. They must not
  // end the pause while the screen is still locked.
  await zorbel.advance(MINUTE);
  assert.equal(isPaused(), true);
  unlock();
  await zorbel.advance();
  assert.equal(isPaused(), false);

  // The pause is held open so that the unlock arrives before it is done. The take must not stay
  // paused once the pause completes, as no further unlock would follow.
  const pausing = Promise.withResolvers<void>();
  zorbel.capture.answer = (call) => call === "pause" && pausing.promise;
  lock();
  await zorbel.advance();
  unlock();
  pausing.resolve();
  await zorbel.advance();
  assert.equal(isPaused(), false, "after a lock that was shorter than the pause took");

  zorbel.capture.answer = () => undefined;
  zorbel.microphoneUsers.use("Zoom");
  lock();
  await zorbel.advance();
  assert.equal(isPaused(), false, "in a meeting that goes on");
  unlock();

  // Without an answer about who uses the microphone, a running meeting cannot be assumed, and the
  // lock pauses the take as usual.
  zorbel.microphoneUsers.detectActiveInputProcesses = () => Promise.reject(new Error("The helper is broken"));
  lock();
  await zorbel.advance();
  assert.equal(isPaused(), true, "if the meeting's application cannot be found out");
  unlock();
  await zorbel.advance();

  // This pause comes from the user, so the lock and unlock that follow must leave it in place.
  zorbel.command("pause");
  await zorbel.advance();
  lock();
  await zorbel.advance();
  unlock();
  await zorbel.advance();
  assert.equal(isPaused(), true);
});

test("an unlock does not resume a take that is being stopped", async (t) => {
  const zorbel = await startTestTranscriber(t, "win32", "10.0.26100");
  zorbel.orchestrator.start();
  await zorbel.startStreaming();
  lock();
  await zorbel.advance();
  // The stop is not awaited yet, so the unlock arrives while it is under way. A "capture resume"
  // among the calls below would mean that an ending take had begun to listen again.
  const stopped = zorbel.orchestrator.stopTranscription("workspace-identity-changed");
  unlock();
  await stopped;
  assert.deepEqual(
    zorbel.events.filter((event) => event.startsWith("capture")),
    ["capture pause", "capture stop"],
  );
});

test("a take whose screen is locked while it starts is left alone", async (t) => {
  const zorbel = await startTestTranscriber(t, "win32", "10.0.26100");
  zorbel.orchestrator.start();
  const streaming = Promise.withResolvers<void>();
  zorbel.capture.answer = (call) => call === "start" && streaming.promise;
  void zorbel.requests.manualStart();
  await zorbel.advance();
  lock();
  await zorbel.advance();
  streaming.resolve();
  // The first round does nothing and checks the take while the screen is still locked; the second
  // checks it after the unlock.
  for (const event of [() => {}, unlock]) {
    event();
    await zorbel.advance();
    const { status, pausedAt } = zorbel.readState();
    assert.deepEqual([status, pausedAt], ["streaming", null]);
  }
});

/**
 * In these macOS cases the take is stopped and offered again, whereas the Windows tests above
 * expect a lock to pause it. The card names what interrupted the take.
 */
const interruptions: [version: string, leave: () => void, back: () => void, card: string][] = [
  [
    "15.1",
    () => controls.power.raise("suspend"),
    () => controls.power.raise("resume"),
    "Resume transcribing Zoom? | Transcription stopped while your Mac was asleep | Resume, Not now",
  ],
  [
    "13.6",
    lock,
    unlock,
    "Resume transcribing Zoom? | Transcription stopped while your screen was locked | Resume, Not now",
  ],
];

for (const [version, leave, back, card] of interruptions) {
  test(`offers a take back: ${card}`, async (t) => {
    const zorbel = await startTestTranscriber(t, "darwin", version);
    zorbel.orchestrator.start();
    await zorbel.startStreaming(DETECTED);
    leave();
    await zorbel.advance(MINUTE);
    // The take has ended, but the offer is held back until the user returns.
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
    back();
    await zorbel.advance();
    assert.deepEqual(zorbel.readCards(), [card]);
    await zorbel.answerCard("primary");
    assert.equal(zorbel.readState().status, "streaming");
    // The offer was used up when the user accepted it, so another wake-up must not bring it back.
    controls.power.raise("resume");
    await zorbel.advance();
    assert.deepEqual(zorbel.readCards(), []);
  });
}

const newStarts: [name: string, start: (zorbel: Transcriber) => Promise<void>][] = [
  ["starts anew", ({ startStreaming }) => startStreaming()],
  [
    "accepts on the card of a detected meeting",
    async ({ microphoneUsers, advance, answerCard }) => {
      microphoneUsers.use("Teams");
      await advance();
      await answerCard("primary");
    },
  ],
];

for (const [name, start] of newStarts) {
  test(`a take that the user ${name} closes the offer to resume the last one`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    zorbel.orchestrator.start();
    await zorbel.startStreaming(DETECTED);
    // Time is advanced after each event, so the take has stopped before the computer wakes.
    for (const event of ["suspend", "resume"] as const) {
      controls.power.raise(event);
      await zorbel.advance();
    }
    assert.match(zorbel.readCards().join(), /^Resume transcribing/);
    await start(zorbel);
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["streaming", []]);
  });
}

test("resumes in the take's workspace after the user has moved to another and its page was discarded", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.orchestrator.start();
  await zorbel.startStreaming(DETECTED);
  controls.power.raise("suspend");
  await zorbel.advance(MINUTE);
  controls.power.raise("resume");
  await zorbel.advance();
  const listTabs = () => zorbel.store.getState().servers.map(({ tabs }) => tabs?.length ?? 0);
  const [before] = listTabs();
  Object.assign(zorbel.pages[0]!, { isDestroyed: () => true });
  zorbel.showWorkspace(1);
  await zorbel.answerCard("primary");
  assert.equal(zorbel.readState().status, "streaming");
  // The new tab belongs to the first workspace, although the second one is shown and the first
  // one's page is gone.
  assert.deepEqual(listTabs(), [before! + 1, 0]);
});

/**
 * With "SCHEDULED" the take itself starts the weekly meeting and closes it when it stops, so
 * resuming must create another. With "LIVE" the meeting is left open, and resuming only asks for
 * its details.
 */
const resumedMeetings: [status: string, where: string, request: string][] = [
  [
    "SCHEDULED",
    "a new meeting, because the take has closed the one that it had started",
    "POST external-transcription",
  ],
  ["LIVE", "the same meeting, if others had started it", "GET weekly/detail"],
];

for (const [status, where, request] of resumedMeetings) {
  test(`resumes in ${where}`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    zorbel.orchestrator.start();
    zorbel.service.meetingStatus = status;
    const meeting = { platform: "External Meeting", processName: "manual", zorbelMeetingHash: "weekly" };
    await zorbel.startStreaming({ meeting });
    controls.power.raise("suspend");
    await zorbel.advance(MINUTE);
    controls.power.raise("resume");
    await zorbel.advance();
    zorbel.takeEvents();
    await zorbel.answerCard("primary");
    const requests = zorbel.takeEvents().filter((event) => /^(GET|POST)/.test(event));
    assert.deepEqual([zorbel.readState().status, requests], ["streaming", [request]]);
  });
}

/**
 * All three rows fit one rule: renew 2 minutes before the token expires, but after 30 minutes at
 * the latest. So 10 gives 8 minutes, 3.5 gives 90 seconds, and 120 gives 30 minutes instead of
 * 118.
 */
const refreshes: [validForMinutes: number, refreshedAfter: number][] = [
  [10, 8 * MINUTE],
  [3.5, 90 * SECOND],
  [120, 30 * MINUTE],
];

for (const [validForMinutes, refreshedAfter] of refreshes) {
  test(`renews a token that is good for ${validForMinutes} minutes`, async (t) => {
    const zorbel = await startTestTranscriber(t);
    zorbel.microphoneUsers.use("Zoom");
    zorbel.signIn(createToken(validForMinutes));
    await zorbel.startStreaming();
    // The new token is provided only after the start, so the take begins with the old one. The
    // second argument is the number by which the events show which token was sent.
    zorbel.signIn(createToken(12 * 60, 1));
    await talk(zorbel, refreshedAfter - SECOND, "mic", "system");
    assert.equal(zorbel.events.includes("capture token 1"), false);
    await zorbel.advance(SECOND);
    assert.equal(zorbel.events.includes("capture token 1"), true);
  });
}

test("goes on trying to renew a token until it is of no more use", async (t) => {
  const zorbel = await startTestTranscriber(t);
  zorbel.microphoneUsers.use("Zoom");
  zorbel.signIn(createToken(10));
  await zorbel.startStreaming();
  zorbel.signIn("");
  // 594 seconds in, the take still streams. One second later, 5 seconds before the token expires,
  // it must have stopped.
  await talk(zorbel, 10 * MINUTE - 6 * SECOND, "mic");
  assert.equal(zorbel.readState().status, "streaming");
  await zorbel.advance(SECOND);
  assert.equal(zorbel.readState().status, "idle");
  assert.match(zorbel.readCards()[0]!, /^Transcription Stopped/);
});

test("replaces a token that the service has refused", async (t) => {
  const zorbel = await startTestTranscriber(t);
  await zorbel.startStreaming();
  zorbel.capture.expireToken();
  await zorbel.advance();
  assert.deepEqual(zorbel.takeEvents(), [], "the refused token is not sent again");
  // No second refusal is needed: within 5 seconds the new token is found and passed to the
  // capture.
  zorbel.signIn(createToken(12 * 60, 2));
  await zorbel.advance(5 * SECOND);
  assert.deepEqual(zorbel.takeEvents(), ["capture token 2"]);
});
