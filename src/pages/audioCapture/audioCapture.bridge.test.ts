/*
 * Runs the capture bridge against fake microphones, fake system audio and fake sockets, all on a
 * mocked clock. `openPage` loads the script and returns its API with helpers. Time passes and the
 * service answers only through `finish` and `run`, so the order of these calls matters. Results
 * are read from the bytes that `Service` has counted, from the state of the opened tracks, and
 * from `takeReports`, which empties its list with each call.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { AudioCaptureApi } from "../../external-meeting/capture/audioCapture.shared.ts";
import {
  TestMediaDevices,
  type TestMicrophone,
  TestTrackProcessor,
} from "../../testing/media/testMicrophones.ts";
import { TestSocket } from "../../testing/media/testTranscription.ts";
import { loadBridge, settle } from "../../testing/testBridge.ts";

const DEFAULT_CHOICE = { micDeviceId: null, micLabel: null };
const START = {
  ...DEFAULT_CHOICE,
  wsBaseUrl: "wss://acme.palvix.test",
  meetingHash: "m/t",
  accessToken: "first",
  userId: "42",
};
/**
 * Counted in samples. Each becomes two bytes, so one batch arrives as 9600 bytes. This much is
 * sent at once, while the 100 samples used elsewhere stay behind until a stop or a pause sends
 * them.
 */
const BATCH = 4800;

/** Answers everything on its sockets, and counts the bytes that each source has sent. */
class Service {
  readonly sockets: TestSocket[] = [];
  readonly received = { mic: 0, system: 0 };
  readonly tokens: unknown[] = [];
  /**
   * While true, frames and messages stay on the sockets, so the client gets no acknowledgement, as
   * with a service that has stalled.
   */
  isSilent = false;

  readonly open = (url: string, protocol: string) => {
    const socket = new TestSocket(url, protocol);
    this.sockets.push(socket);
    return socket;
  };

  /** Returns the latest connection of a source. */
  find(source: "mic" | "system"): TestSocket {
    return this.sockets.findLast((socket) => getSource(socket) === source)!;
  }

  /**
   * Acknowledges frames before it reads messages, so a request to drain is answered after the
   * audio that came ahead of it.
   */
  answer(): void {
    if (this.isSilent) return;
    // Frames left unanswered on a closed socket are not counted, so audio that is sent again on a
    // new connection adds to the total once.
    for (const socket of this.sockets.filter(({ readyState }) => readyState !== TestSocket.CLOSED)) {
      if (socket.readyState === 0) socket.accept();
      const session_id = socket.url.searchParams.get("session_id");
      // `splice(0)` empties the list, so a later answer does not count the same frames again. A
      // frame of 9600 bytes from offset 9600 is acknowledged up to 19200.
      for (const { sequence, byteStart, payload } of socket.frames.splice(0)) {
        this.received[getSource(socket)] += payload.length;
        const committed_byte_end = byteStart + payload.length;
        socket.receive("transcribe:ack", { session_id, sequence, committed_byte_end });
      }
      // An answer can make the client send the next message.
      for (let message = socket.messages.shift(); message; message = socket.messages.shift()) {
        const { type, data } = message;
        this.tokens.push(data.token);
        if (type === "transcribe:drain") {
          socket.receive("transcribe:drained", { session_id, committed_byte_end: data.final_byte_end });
        } else {
          const limits = { frame_version: 1, max_pcm_bytes: 65_536 };
          socket.receive("transcribe:ready", { session_id, committed_byte_end: 0, ...limits });
        }
      }
    }
  }
}

const getSource = ({ url }: TestSocket) => (url.searchParams.get("other_speaker") === "0" ? "mic" : "system");

interface PageOptions {
  readonly microphones?: TestMicrophone[];
  readonly platform?: NodeJS.Platform;
}

function openPage(context: TestContext, { microphones, platform = "darwin" }: PageOptions = {}) {
  const { timers } = context.mock;
  // Comes before the bridge is loaded, because the timer functions and `Date` handed to it below
  // must be the mocked ones.
  timers.enable({ apis: ["setTimeout", "setInterval", "Date"], now: 1_700_000_000_000 });
  const mediaDevices = new TestMediaDevices();
  if (microphones) mediaDevices.microphones = microphones;
  const service = new Service();
  const userActivation = { isActive: true };
  const { window, takeMessages } = loadBridge("../pages/audioCapture/audioCapture.bridge.ts", {
    process: { platform },
    globals: {
      AbortController,
      // In a page, a `DOMException` is an `Error`.
      Error,
      ...{ setInterval, clearInterval, setTimeout, clearTimeout, Date, Promise },
      performance: { now: () => Date.now() },
      navigator: { mediaDevices, userActivation },
      MediaStreamTrackProcessor: TestTrackProcessor,
      // An arrow function could not be called with `new`. Because this one returns an object, `new
      // WebSocket(...)` yields that `TestSocket`.
      WebSocket: function openSocket(url: string, protocol: string) {
        return service.open(url, protocol);
      },
    },
  });
  const capture: AudioCaptureApi = window.audioCapture;

  /** Runs the page, its clock and the service until the promise has settled. */
  async function finish<Result>(work: Promise<Result>, stepMs = 50): Promise<Result> {
    let isSettled = false;
    const end = () => {
      isSettled = true;
    };
    // Handles both outcomes, so a rejection also ends the loop and reaches the caller through the
    // returned promise instead of counting as unhandled.
    work.then(end, end);
    // Each round answers before it moves the clock, so a request that gets its answer does not run
    // into its timeout. Thirty seconds take 600 rounds at 50 ms, or 120 at 250 ms.
    for (await settle(); !isSettled; await settle()) {
      service.answer();
      await settle();
      if (!isSettled) timers.tick(stepMs);
    }
    return work;
  }

  // `findTrack` treats each source other than "system" as a microphone, so "mic" finds a track
  // from "default" as well as one from "d1". `takeReports` joins the arguments of a message, which
  // gives "all prepared", and falls back to the channel name if there are none.
  return {
    capture,
    mediaDevices,
    userActivation,
    service,
    finish,
    /** Returns the source's latest track. */
    findTrack: (source: "mic" | "system") =>
      mediaDevices.opened.findLast(
        (track) => track.kind === "audio" && (track.source === "system") === (source === "system"),
      )!,
    /** Returns the messages since the last call, without the levels. */
    takeReports: () =>
      takeMessages()
        .filter(([channel]) => channel !== "external-meeting/audio-level")
        .map(([channel, ...args]) => args.join(" ") || channel),
    // Answers once, then moves the clock once. What the client sends after that answer waits for
    // the next call, so some tests call this twice in a row.
    async run(milliseconds = 0) {
      await settle();
      service.answer();
      timers.tick(milliseconds);
      await settle();
    },
  };
}

/**
 * Strict `deepEqual` also compares prototypes, and a JSON round trip leaves only plain objects and
 * arrays to compare.
 */
const plain = (value: unknown) => JSON.parse(JSON.stringify(value));

test("streams what it has opened, and sends the rest when it stops", async (t) => {
  const { capture, service, finish, findTrack, mediaDevices, takeReports, run } = openPage(t);
  const prepared = await capture.prepare(DEFAULT_CHOICE);
  assert.deepEqual(plain(prepared), { label: "Built-in", fallback: null });
  await finish(capture.start(START));
  // Starting adds no tracks to those that `prepare` has opened. The video track that comes with
  // the system audio is ended, and the audio track lives on.
  assert.deepEqual(
    mediaDevices.opened.map(({ source, kind, readyState }) => `${source} ${kind} ${readyState}`),
    ["system audio live", "system video ended", "default audio live"],
  );
  assert.deepEqual(takeReports(), [
    "all prepared",
    "mic connecting",
    "system connecting",
    "mic connected",
    "system connected",
    "all started",
  ]);
  const [mic, system] = [service.find("mic"), service.find("system")];
  assert.equal(mic.url.pathname, "/ws/transcribe/m%2Ft");
  assert.equal(mic.url.searchParams.get("session_id"), system.url.searchParams.get("session_id"));

  findTrack("mic").play(BATCH);
  findTrack("system").play(100);
  await run();
  await run();
  // The mic's 4800 samples fill a batch and arrive as 9600 bytes. The system's 100 samples stay
  // behind until the stop below sends them as 200 bytes.
  assert.deepEqual(service.received, { mic: 2 * BATCH, system: 0 });
  await finish(capture.stop());
  assert.deepEqual(service.received, { mic: 2 * BATCH, system: 200 });
  assert.equal(takeReports().at(-1), "all stopped");
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
});

const DESK = { deviceId: "d1", label: "Desk Mic (USB)" };
const HEADSET = { deviceId: "d2", label: "Headset", groupId: "card" };
const LINE_IN = { deviceId: "d4", label: "Line in", groupId: "card" };
/**
 * Has the same label as `HEADSET` but another ID, which makes a search by label ambiguous.
 */
const TWIN = { deviceId: "d3", label: "Headset" };
/**
 * Shares its group with both the headset and the line input, so only the end of its label tells
 * which of them it stands for.
 */
const CALLS = { deviceId: "communications", label: "Communications - Headset", groupId: "card" };

/**
 * An unknown ID falls back on the label: "Headset " matches once it is trimmed, and "Desk Mic
 * (046d:0a44)" matches "Desk Mic (USB)" despite the different text in brackets. Two microphones
 * with the same label count as no match, so the default is opened with the reason "missing",
 * whereas a microphone that is found but does not open gives "failed".
 */
const CHOICES: [
  choice: [micDeviceId: string | null, micLabel: string | null],
  microphones: TestMicrophone[],
  broken: string[],
  opened: string,
  fallback: string | null,
][] = [
  [["d1", null], [DESK, HEADSET], [], "d1", null],
  [["old", "Headset "], [DESK, HEADSET], [], "d2", null],
  [["old", "Desk Mic (046d:0a44)"], [DESK, HEADSET], [], "d1", null],
  [["old", "Headset"], [HEADSET, TWIN], [], "default", "missing"],
  [["old", null], [HEADSET], [], "default", "missing"],
  [["d2", "Headset"], [HEADSET], ["d2"], "default", "failed"],
  [["default", "Headset"], [HEADSET], [], "default", null],
  [[null, null], [CALLS, LINE_IN, HEADSET], [], "d2", null],
  [[null, null], [CALLS, HEADSET], ["d2"], "default", null],
  [[null, null], [CALLS, DESK], [], "communications", null],
];

// With no choice made, the communications alias leads to the device behind it, here `d2`. If that
// one is broken, the default opens without a fallback notice, and if no device matches, the alias
// itself is opened.
for (const [[micDeviceId, micLabel], microphones, broken, opened, reason] of CHOICES) {
  const names = microphones.map(({ deviceId }) => deviceId).join(" and ");
  test(`opens ${opened} for ${micDeviceId}, "${micLabel}" among ${names}, with "${broken}" broken`, async (t) => {
    const { capture, mediaDevices, findTrack } = openPage(t, { microphones });
    mediaDevices.refuse = (source) => (broken.includes(source) ? new Error("Broken") : undefined);
    const { fallback } = await capture.prepare({ micDeviceId, micLabel });
    assert.equal(findTrack("mic").source, opened);
    // A null reason makes the whole expression null, which stands for no fallback. For `["old",
    // null]` the label is expected as an empty string.
    assert.deepEqual(plain(fallback), reason && { chosenLabel: micLabel?.trim() ?? "", reason });
  });
}

test("asks for a user gesture where Chromium would refuse to capture the system audio", async (t) => {
  const { capture, userActivation, takeReports } = openPage(t);
  // Without a gesture, the request to activate the page has to come before "all prepared".
  userActivation.isActive = false;
  await capture.prepare(DEFAULT_CHOICE);
  assert.deepEqual(takeReports(), ["external-meeting/activate-capture-page", "all prepared"]);
});

test("closes both sources if either is refused, and says which", async (t) => {
  const { capture, mediaDevices, takeReports, finish } = openPage(t);
  // The last column is what `start` puts in front of the message that `prepare` gives. It is empty
  // for the system audio, whose message already names its source.
  const refused: [source: string, error: Error, message: string, started: string][] = [
    [
      "default",
      new DOMException("Permission denied", "NotAllowedError"),
      "NotAllowedError: Permission denied",
      "Audio capture failed: ",
    ],
    ["system", new DOMException("No", "NotAllowedError"), "NotAllowedError: system: NotAllowedError: No", ""],
  ];
  for (const [source, error, message, prefix] of refused) {
    mediaDevices.refuse = (opened) => (opened === source ? error : undefined);
    await assert.rejects(capture.prepare(DEFAULT_CHOICE), { message });
    await assert.rejects(finish(capture.start(START)), { message: prefix + message });
    assert.deepEqual(takeReports(), [message, prefix + message]);
  }
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
});

test("a later call takes the place of one that is still opening its sources", async (t) => {
  const { capture, mediaDevices, takeReports, finish } = openPage(t);
  const first = capture.prepare(DEFAULT_CHOICE);
  const second = capture.prepare(DEFAULT_CHOICE);
  await assert.rejects(first, { message: "AbortError: Audio capture acquisition was cancelled" });
  await second;
  assert.deepEqual(takeReports(), ["all prepared"]);
  const live = mediaDevices.opened.filter(({ readyState }) => readyState === "live");
  // Only the system audio and the microphone of the second call are live, so nothing of the first
  // call is left open.
  assert.equal(live.length, 2);

  // Nothing answers the sockets yet, so this start is still pending when the stop arrives and
  // makes it reject.
  const started = capture.start(START);
  await settle();
  const stopped = finish(capture.stop());
  await assert.rejects(started, { message: "Audio capture start was cancelled by Stop" });
  await stopped;
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
  assert.equal(takeReports().at(-1), "all stopped");
});

test("goes on with another microphone up to five times, in the same stream", async (t) => {
  const { capture, service, finish, findTrack, takeReports, run } = openPage(t);
  await finish(capture.start(START));
  takeReports();
  // Each round delivers one batch and then loses the microphone. The new track feeds the same
  // socket, so after five losses there are still two sockets, and 48000 bytes have arrived.
  for (let count = 0; count < 5; count += 1) {
    findTrack("mic").play(BATCH);
    await run();
    findTrack("mic").unplug();
    await run();
    assert.equal(findTrack("mic").readyState, "live");
  }
  assert.deepEqual([service.sockets.length, service.received.mic, takeReports()], [2, 5 * 2 * BATCH, []]);
  // Losses are counted for each source, so the system audio can still be replaced after the
  // microphone has used up its five.
  findTrack("system").unplug();
  await run();
  assert.equal(findTrack("system").readyState, "live");

  // The sixth loss is one too many. It ends the capture as a whole, the system audio included.
  findTrack("mic").unplug();
  await run();
  assert.deepEqual(takeReports(), [
    "mic stopped",
    "mic: transcription integrity stopped: mic: audio track ended unexpectedly",
  ]);
  assert.equal(findTrack("system").readyState, "ended");
});

test("without another microphone, waits half a minute for the lost one, and sends the system audio", async (t) => {
  const { capture, mediaDevices, service, finish, findTrack, takeReports, run } = openPage(t);
  // The name of the error decides what follows: after "NotFoundError" the script keeps trying,
  // after "NotAllowedError" it gives up at once.
  const lose = async (name: string) => {
    mediaDevices.refuse = (source) => (source === "default" ? new DOMException("None", name) : undefined);
    findTrack("mic").unplug();
    await run();
  };
  // Moves in steps of a second, so that an attempt to open the microphone can settle before more
  // time passes.
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) await run(1000);
  };
  await finish(capture.start(START));
  takeReports();
  // More failed attempts than there may be losses.
  await lose("NotFoundError");
  await pass(29);
  findTrack("system").play(BATCH);
  // Lets the microphone open again after 29 s, just inside the limit of 30 s.
  mediaDevices.refuse = () => undefined;
  await pass(1);
  findTrack("mic").play(BATCH);
  await pass(1);
  // The mic's bytes come from its replacement, and the system's were played while the microphone
  // was missing. The empty list shows that neither the loss nor the return is reported.
  assert.deepEqual([service.received, takeReports()], [{ mic: 2 * BATCH, system: 2 * BATCH }, []]);

  await lose("NotFoundError");
  // The microphone is still missing here, yet the stop must succeed.
  await finish(capture.stop());
  assert.equal(takeReports().at(-1), "all stopped");

  const failure = "mic: transcription integrity stopped: mic: audio track ended unexpectedly";
  for (const [error, timeout] of [
    ["NotFoundError", 30],
    ["NotAllowedError", 0],
  ] as const) {
    mediaDevices.refuse = () => undefined;
    await finish(capture.start(START));
    await lose(error);
    let seconds = 0;
    // Each check sees only the reports that the last second brought. A count of zero means that
    // the loss alone was enough to end the capture.
    for (; !takeReports().includes(failure); seconds += 1) await pass(1);
    assert.equal(seconds, timeout, error);
  }
});

test("stops without waiting for a lost microphone that is just opening, and closes it afterwards", async (t) => {
  const { capture, mediaDevices, finish, findTrack, run } = openPage(t);
  await finish(capture.start(START));
  const { getUserMedia } = mediaDevices;
  // Holds back the replacement microphone until after the stop has settled. If the stop waited for
  // it, `finish` would never return.
  const opening = Promise.withResolvers<void>();
  mediaDevices.getUserMedia = async (constraints) => {
    await opening.promise;
    return getUserMedia(constraints);
  };
  const lost = findTrack("mic");
  lost.unplug();
  await run();
  await finish(capture.stop());
  opening.resolve();
  await run();
  // Proves that the late microphone did open, so the check below covers it as well.
  assert.notEqual(findTrack("mic"), lost);
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
});

test("on Windows, follows the default output, and opens the system audio again after a long silence", async (t) => {
  const { capture, mediaDevices, service, finish, findTrack, run } = openPage(t, { platform: "win32" });
  await finish(capture.start(START));
  // Compares the latest system track before and after the change. Three seconds are enough for a
  // reopening that is due, and the old track has to be closed by then.
  const expectReopened = async (isReopened: boolean, change: () => unknown) => {
    const before = findTrack("system");
    await change();
    await run(3000);
    await run();
    assert.equal(findTrack("system") !== before, isReopened);
    assert.equal(before.readyState, isReopened ? "ended" : "live");
  };
  const notify = () => mediaDevices.dispatchEvent(new Event("devicechange"));
  await expectReopened(false, notify);
  // More often than a source that fails may be opened again.
  for (let count = 1; count <= 6; count += 1) {
    // While no output is known, the old track stays. Only the next change, which names a new
    // output, leads to a reopening.
    await expectReopened(false, () => {
      mediaDevices.output = undefined;
      notify();
    });
    await expectReopened(true, () => {
      mediaDevices.output = `headset ${count}`;
      notify();
    });
    findTrack("system").play(BATCH);
    await run();
    await run();
    assert.equal(service.received.system, count * 2 * BATCH);
  }
  // The meeting still plays on the old device.
  await expectReopened(false, async () => {
    mediaDevices.output = "monitor";
    notify();
    await run(2000);
    findTrack("system").play(BATCH);
    await run(1000);
  });
  // A minute of silence reopens the source once. The second silent minute must not do so again, or
  // a quiet meeting would keep restarting its capture.
  await expectReopened(true, () => run(60_000));
  await expectReopened(false, () => run(60_000));
  await finish(capture.stop());
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
});

test("when one source fails, stopping still sends the other", async (t) => {
  const { capture, service, finish, findTrack, takeReports, run } = openPage(t);
  await finish(capture.start(START));
  // Keeps the mic's batch unacknowledged, so it is still pending when the system source fails.
  service.isSilent = true;
  findTrack("mic").play(BATCH);
  await run();
  service.find("system").receive("error", { error: { key: "MEETING_ENDED" } });
  const failure = "system: transcription integrity stopped (MEETING_ENDED)";
  assert.equal(takeReports().at(-1), `system: transcription integrity stopped: ${failure}`);
  service.isSilent = false;
  // The stop rejects with the system's failure, but by then the mic's 9600 bytes have got through.
  await assert.rejects(finish(capture.stop()), { message: failure });
  assert.equal(service.received.mic, 2 * BATCH);
});

test("a pause closes the sources, and a resume opens new ones in a new session", async (t) => {
  const { capture, service, finish, findTrack, mediaDevices, takeReports, run } = openPage(t);
  await finish(capture.start(START));
  const firstSession = service.find("mic").url.searchParams.get("session_id");
  findTrack("mic").play(100);
  findTrack("system").play(100);
  await run();
  const paused = capture.setPaused(true);
  // Played after the call but before it settles. These samples must not be sent, which is why each
  // source ends at 200 bytes and not at 400.
  findTrack("mic").play(100);
  findTrack("system").play(100);
  await finish(paused);
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
  await run();
  await run();
  assert.deepEqual(service.received, { mic: 200, system: 200 });
  // A paused capture accepts the new token and uses it when it connects again.
  await capture.reauthenticate("second");

  takeReports();
  await finish(capture.setPaused(false));
  const socket = service.find("mic");
  assert.notEqual(socket.url.searchParams.get("session_id"), firstSession);
  assert.equal(service.tokens.at(-1), "second");
  assert.deepEqual(takeReports(), [
    "mic connecting",
    "system connecting",
    "mic connected",
    "system connected",
  ]);
});

test("a resume that follows a pause at once leaves no microphone open", async (t) => {
  const { capture, finish, mediaDevices } = openPage(t);
  await finish(capture.start(START));
  // Both calls are made before either settles, so the resume overlaps the closing of the sources.
  await finish(Promise.all([capture.setPaused(true), capture.setPaused(false)]));
  await finish(capture.stop());
  assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));
});

test("a pause whose audio cannot be sent does not end the capture", async (t) => {
  const { capture, service, finish, findTrack, takeReports, run } = openPage(t);
  await finish(capture.start(START));
  findTrack("mic").play(BATCH);
  await settle();
  service.isSilent = true;
  // Settles before the drain has failed: the pause does not wait for its audio, and the failure
  // shows up during the resume.
  await finish(capture.setPaused(true));
  takeReports();
  // Runs alongside the loop below and moves the clock until the failed drain is reported.
  const resumed = finish(capture.setPaused(false), 250);
  while (!takeReports().includes("all pause-drain-failed")) await settle();
  service.isSilent = false;
  await resumed;
  findTrack("mic").play(BATCH);
  await run();
  await finish(capture.stop());
  // Only the batch played after the resume arrives. The one from before the pause is lost.
  assert.equal(service.received.mic, 2 * BATCH);
});

/**
 * The second entry resumes at once, while the audio of the pause is still unconfirmed.
 */
const lastAudioSenders: [name: string, end: (capture: AudioCaptureApi) => Promise<void>][] = [
  ["stop", (capture) => capture.stop()],
  ["pause", (capture) => capture.setPaused(true).then(() => capture.setPaused(false))],
];

for (const [name, end] of lastAudioSenders) {
  test(`the audio before a ${name} arrives although its token has expired`, async (t) => {
    const { capture, service, finish, findTrack, takeReports, run } = openPage(t);
    await finish(capture.start(START));
    service.isSilent = true;
    findTrack("mic").play(BATCH);
    await settle();
    const ended = finish(end(capture));
    // Waits until the drain has begun, so the expiry hits a source that is already ending.
    while (!takeReports().includes("mic draining")) await settle();
    for (const source of ["mic", "system"] as const) service.find(source).drop(1008, "KEY:EXPIRED");
    assert.ok(takeReports().includes("external-meeting/auth-expired"));
    await capture.reauthenticate("second");
    // Leaves only the tokens of later messages, so the first entry shows which one the new
    // connection has used.
    service.tokens.length = 0;
    service.isSilent = false;
    await ended;
    await run();
    assert.deepEqual([service.received.mic, service.tokens[0]], [2 * BATCH, "second"]);
    assert.equal(takeReports().includes("all pause-drain-failed"), false);
  });
}

for (const isConnecting of [false, true]) {
  test(`a pause cancels a resume that is ${isConnecting ? "connecting" : "opening its sources"}`, async (t) => {
    const { capture, service, finish, findTrack, mediaDevices, takeReports, run } = openPage(t);
    await finish(capture.start(START));
    await finish(capture.setPaused(true));
    await run();
    takeReports();
    // To catch the resume while it connects, the microphone opens at once and the silent service
    // leaves the socket unanswered. In the other case `getUserMedia` is held back instead.
    service.isSilent = true;
    const opening = Promise.withResolvers<void>();
    const { getUserMedia } = mediaDevices;
    mediaDevices.getUserMedia = async (constraints) => {
      if (!isConnecting) await opening.promise;
      return getUserMedia(constraints);
    };
    // The pause may make the resume reject. The test needs it only to settle.
    const resumed = capture.setPaused(false).catch(() => {});
    await settle();
    // Confirms which stage the resume has reached before the pause arrives.
    assert.equal(takeReports().includes("mic connecting"), isConnecting);
    await finish(capture.setPaused(true));
    opening.resolve();
    await finish(resumed, 250);
    assert.ok(mediaDevices.opened.every(({ readyState }) => readyState === "ended"));

    service.isSilent = false;
    await finish(capture.setPaused(false));
    findTrack("mic").play(BATCH);
    await run();
    await finish(capture.stop());
    assert.equal(service.received.mic, 2 * BATCH);
  });
}

test("a resume that the service does not answer ends the capture", async (t) => {
  const { capture, service, finish, takeReports } = openPage(t);
  await finish(capture.start(START));
  await finish(capture.setPaused(true));
  service.isSilent = true;
  takeReports();
  const failure = "mic: transcription service did not become ready within 30s";
  await assert.rejects(finish(capture.setPaused(false), 250), { message: failure });
  assert.ok(takeReports().includes(`mic: transcription integrity stopped: ${failure}`));
});

test("without a running capture, only stopping works", async (t) => {
  const { capture, takeReports } = openPage(t);
  const notRunning = { message: "Transcription capture is not running." };
  await assert.rejects(capture.setPaused(true), notRunning);
  await assert.rejects(capture.reauthenticate("second"), notRunning);
  // Succeeds and still reports "all stopped", with no capture to release.
  await capture.stop();
  assert.deepEqual(takeReports(), ["all stopped"]);
});

test("lists the microphones without their aliases", async (t) => {
  const { capture, mediaDevices } = openPage(t, {
    microphones: [DESK, CALLS, { deviceId: "d4", label: " " }],
  });
  // The communications alias and the microphone with a blank label are both left out. If the
  // devices cannot be listed, as below, the result is an empty list and not a rejection.
  assert.deepEqual(plain(await capture.enumerateMicrophones()), [DESK]);
  mediaDevices.enumerateDevices = () => Promise.reject(new Error("Broken"));
  assert.deepEqual(plain(await capture.enumerateMicrophones()), []);
});
