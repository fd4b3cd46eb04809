/*
 * Runs `PcmTransport` against scripted sockets and a mocked clock, with no real network or
 * waiting. `createTransport` builds a transport whose sockets, statuses and failures are collected
 * in arrays, and returns helpers that play the service's part by accepting connections and sending
 * ready, ack and drained messages. The single tests walk through streaming, reconnecting, token
 * rotation and stopping. Two tables then pair causes with the outcome they must have, either a
 * reconnect with a given close reason or a failure with a given message. Timers fire when a test
 * calls `clock.tick`.
 */
import assert from "node:assert/strict";
import { beforeEach, type TestContext, test } from "node:test";
import { MS_PER_HOUR } from "../../lang/time.shared.ts";
import { TestSocket } from "../../testing/media/testTranscription.ts";
import { flush } from "../../testing/testFetch.ts";
import { PcmTransport, type PcmTransportConfig } from "./pcmTransport.shared.ts";

const SESSION = "2f1c6e0a-9a55-4f0e-8d0c-0a6f3a1b2c3d";
/**
 * Bytes in a usual test frame. It is even and below the 65,536 limit, so one append makes one
 * frame, and frame n starts at n * 9600.
 */
const FRAME = 9600;

let clock: TestContext["mock"]["timers"];

/** Half of the longest delay, so that each reconnect takes a known time. */
function useEvenRandomness(bytes: Uint32Array): Uint32Array {
  // Divided by 2 ** 32 this gives 0.5, so the first reconnect waits floor(500 * 0.5) = 250 ms.
  return bytes.fill(2 ** 31);
}

beforeEach((context) => {
  const { mock } = context as TestContext;
  clock = mock.timers;
  clock.enable({ apis: ["setTimeout", "setInterval", "Date"], now: 1_700_000_000_000 });
  mock.method(crypto, "getRandomValues", useEvenRandomness as never);
});

/**
 * Builds a transport with its recorded effects and the helpers that answer for the service.
 * `options` come last in the config and so replace the defaults. The URL already has a
 * `resume_from`, which the transport must replace rather than repeat.
 */
function createTransport(options: Partial<PcmTransportConfig> = {}) {
  const sockets: TestSocket[] = [];
  const log: string[] = [];
  const failures: string[] = [];
  const transport = new PcmTransport({
    url: "wss://acme.palvix.test/ws/transcribe/m33t?other_speaker=0&resume_from=7",
    label: "mic",
    accessToken: "first",
    userId: 42,
    sessionId: SESSION,
    sessionStartedAt: "2026-01-01T00:00:00.000Z",
    openSocket: (url, protocol) => {
      const socket = new TestSocket(url, protocol);
      sockets.push(socket);
      return socket;
    },
    onStatus: (status) => log.push(status),
    onAuthExpired: () => log.push("auth expired"),
    onFatal: ({ message }) => failures.push(message),
    ...options,
  });
  const getSocket = () => sockets.at(-1)!;
  const ready = (fields: object = {}) =>
    getSocket().receive("transcribe:ready", {
      session_id: SESSION,
      committed_byte_end: 0,
      frame_version: 1,
      max_pcm_bytes: 65_536,
      ...fields,
    });
  return {
    transport,
    sockets,
    log,
    failures,
    getSocket,
    ready,
    ack: (committed_byte_end: unknown, sequence: unknown, session_id = SESSION) =>
      getSocket().receive("transcribe:ack", { session_id, committed_byte_end, sequence }),
    drained: (committed_byte_end: number) =>
      getSocket().receive("transcribe:drained", { session_id: SESSION, committed_byte_end }),
    /** Starts the transport and lets the service accept it. */
    connect(fields?: object) {
      transport.start().catch(() => {});
      getSocket().accept();
      ready(fields);
    },
    /** Waits for the next connection and accepts it. */
    reconnect(fields?: object) {
      const count = sockets.length;
      // The clock advances in small steps until the reconnect timer has opened a socket. This
      // needs a pending reconnect, as the loop would not end without one.
      while (sockets.length === count) clock.tick(50);
      getSocket().accept();
      ready(fields);
    },
    listFrames: () =>
      getSocket().frames.map(({ sequence, byteStart, payload }) => [sequence, byteStart, payload.length]),
  };
}

/**
 * The bytes count up and wrap after 255, so that a payload shifted by a few bytes does not compare
 * equal.
 */
const audio = (length = FRAME) => new Uint8Array(length).map((_, index) => index);

test("streams the audio and ends once the service has committed it", async () => {
  const { transport, getSocket, log, ready, ack, drained, ...service } = createTransport();
  const started = transport.start();
  const socket = getSocket();
  // The `resume_from=7` of the configured URL is gone, and the three parameters of the transport
  // stand at the end. `other_speaker` is kept.
  assert.deepEqual(
    [socket.url.href, socket.protocol, socket.binaryType],
    [
      `wss://acme.palvix.test/ws/transcribe/m33t?other_speaker=0&session_started_at=2026-01-01T00%3A00%3A00.000Z&session_id=${SESSION}&resume_from=0`,
      "transcribe-ws-v1",
      "arraybuffer",
    ],
  );
  transport.append(audio());
  socket.accept();
  assert.deepEqual(service.listFrames(), []);
  ready();
  await started;
  transport.append(audio());
  assert.deepEqual(service.listFrames(), [
    [0, 0, FRAME],
    [1, FRAME, FRAME],
  ]);
  assert.deepEqual(new Uint8Array(socket.frames[0]!.payload), audio());

  const stopped = transport.stop();
  assert.equal(transport.stop(), stopped);
  assert.throws(() => transport.append(audio()), { message: "mic: PCM transport is stopping" });
  ack(FRAME, 0);
  // The one message is the authentication. The drain request has to wait, because the second frame
  // is still uncommitted.
  assert.equal(socket.messages.length, 1);
  ack(2 * FRAME, 1);
  drained(2 * FRAME);
  await stopped;
  assert.deepEqual(socket.messages, [
    { type: "authenticate", data: { token: "first", user_id: 42 } },
    { type: "transcribe:drain", data: { session_id: SESSION, final_byte_end: 2 * FRAME } },
  ]);
  assert.deepEqual(log, ["connecting", "connected", "draining", "stopped"]);
  assert.deepEqual(socket.closedWith, [1000, "capture drained"]);
  await assert.rejects(transport.start(), { message: "mic: PCM transport is stopping" });
});

test("after a reconnect, sends again only what the service has not committed", () => {
  const { transport, connect, reconnect, getSocket, log, ack, ...service } = createTransport();
  connect();
  for (let count = 0; count < 4; count += 1) transport.append(audio());
  ack(FRAME, 0);
  getSocket().drop();
  transport.append(audio());
  // The service has committed frame 1 as well, but no acknowledgement of it arrived. The URL still
  // asks for 9600, since the transport learns of 19,200 from the ready message.
  reconnect({ committed_byte_end: 2 * FRAME });
  assert.equal(getSocket().url.searchParams.get("resume_from"), String(FRAME));
  assert.deepEqual(service.listFrames(), [
    [2, 2 * FRAME, FRAME],
    [3, 3 * FRAME, FRAME],
    [4, 4 * FRAME, FRAME],
  ]);
  // Repeated acknowledgements change nothing.
  ack(FRAME, 0);
  ack(2 * FRAME, 1);
  // "reconnecting" comes twice, once when the timer is set and once when the socket is opened.
  assert.deepEqual(log, ["connecting", "connected", "reconnecting", "reconnecting", "connected"]);
  assert.deepEqual(service.failures, []);
});

test("cuts waiting frames to the limit of a new connection", () => {
  const { transport, connect, reconnect, getSocket, ack, ...service } = createTransport();
  connect();
  transport.append(audio(10));
  transport.append(audio(10));
  getSocket().drop();
  // A limit of 7 is rounded down to 6, so that no 16-bit sample is split. Each waiting 10-byte
  // frame becomes 6 + 4 bytes, and the numbering restarts at the first frame that is cut.
  reconnect({ max_pcm_bytes: 7 });
  transport.append(audio(8));
  assert.deepEqual(service.listFrames(), [
    [0, 0, 6],
    [1, 6, 4],
    [2, 10, 6],
    [3, 16, 4],
    [4, 20, 6],
    [5, 26, 2],
  ]);
  ack(28, 5);
  assert.deepEqual(service.failures, []);
});

test("rotates the token on the open connection and pauses until it is accepted", async () => {
  const { transport, connect, getSocket, ready, ...service } = createTransport();
  connect();
  await transport.reauthenticate("first");
  const second = transport.reauthenticate("second");
  // Arrives while the answer to "second" is outstanding, so it is held back until the next ready
  // message.
  const third = transport.reauthenticate("third");
  transport.append(audio());
  ready();
  await second;
  // The first ready message answers "second" and leads at once to the authentication with "third",
  // so the audio still waits.
  assert.deepEqual(service.listFrames(), []);
  ready();
  await third;
  assert.equal(service.listFrames().length, 1);
  assert.deepEqual(
    getSocket().messages.map(({ data }) => data.token),
    ["first", "second", "third"],
  );
  await assert.rejects(transport.reauthenticate(""), { message: "Transcription token is empty" });

  const late = transport.reauthenticate("fourth");
  // Keeps the health check from reconnecting.
  service.ack(FRAME, 0);
  clock.tick(30_000);
  await assert.rejects(late, { message: "mic: token rotation was not acknowledged within 30s" });
  assert.deepEqual(service.failures, []);
});

test("asks for a new token when the old one expires, and gives up after the fourth time", () => {
  const { connect, sockets, getSocket, log, failures } = createTransport();
  connect();
  log.length = 0;
  for (let round = 0; round < 3; round += 1) {
    getSocket().drop(1008, "KEY:EXPIRED at noon");
    const count = sockets.length;
    // Half of the longest delay would be 250, 500 and 1000 ms in the three rounds, but an expired
    // token waits at least 1000 ms.
    clock.tick(999);
    assert.equal(sockets.length, count);
    while (sockets.length === count) clock.tick(50);
    // No ready message follows, so the count of expirations is not reset.
    getSocket().accept();
  }
  assert.deepEqual(log.slice(0, 3), ["reconnecting", "auth expired", "reconnecting"]);
  getSocket().drop(1008, "KEY:EXPIRED");
  assert.deepEqual(failures, ["mic: transcription authorization expired and could not be renewed"]);

  const recovering = createTransport();
  recovering.connect();
  for (let round = 0; round < 6; round += 1) {
    recovering.getSocket().drop(1008, "KEY:EXPIRED");
    // Here each reconnect ends with a ready message, which resets the count, so even six
    // expirations are no failure.
    recovering.reconnect();
  }
  assert.deepEqual(recovering.failures, []);
});

test("sends the last audio with a new token if the old one expires", async () => {
  const { transport, connect, reconnect, getSocket, ack, drained } = createTransport();
  connect();
  transport.append(audio());
  const stopped = transport.stop();
  getSocket().drop(1008, "KEY:EXPIRED");
  const accepted = transport.reauthenticate("second");
  reconnect();
  await accepted;
  ack(FRAME, 0);
  drained(FRAME);
  await stopped;
  assert.equal(getSocket().messages[0]!.data.token, "second");
  await assert.rejects(transport.reauthenticate("third"), { message: "mic: PCM transport is stopping" });
});

test("sends the last audio after the machine has slept", async (t) => {
  const { transport, connect, reconnect, getSocket, ack, drained, failures } = createTransport();
  connect();
  transport.append(audio());
  const stopped = transport.stop();
  const wakeTime = Date.now() + MS_PER_HOUR;
  // The wall clock jumps by an hour while the timers do not, as on a machine that wakes up. The
  // next health check adds just 250 ms to the transport's own clock, so no 30 s limit is reached.
  t.mock.method(Date, "now", () => wakeTime);
  clock.tick(250);
  assert.deepEqual(failures, []);
  getSocket().drop();
  reconnect();
  ack(FRAME, 0);
  drained(FRAME);
  await stopped;
});

test("waits longer for each reconnect, up to four seconds on average", () => {
  const { connect, sockets, getSocket } = createTransport();
  connect();
  const delays: number[] = [];
  for (let attempt = 0; attempt < 6; attempt += 1) {
    const count = sockets.length;
    const droppedAt = Date.now();
    getSocket().drop();
    while (sockets.length === count) clock.tick(10);
    delays.push(Date.now() - droppedAt);
  }
  // No new connection gets a ready message, so the attempts add up. The longest delays are 500,
  // 1000, 2000, 4000, 8000 and 8000 ms, and the mocked randomness halves them.
  assert.deepEqual(delays, [250, 500, 1000, 2000, 4000, 4000]);
});

type Transport = ReturnType<typeof createTransport>;

/**
 * Each cause must make the transport close the connection with code 4002 and the given reason,
 * then open another without failing.
 */
const RECONNECTS: [reason: string, cause: (transport: Transport) => void][] = [
  [
    "PCM send failed",
    ({ transport, getSocket }) => {
      getSocket().isBroken = true;
      transport.append(audio());
    },
  ],
  [
    "drain request failed",
    ({ transport, getSocket }) => {
      getSocket().isBroken = true;
      transport.stop().catch(() => {});
    },
  ],
  [
    "authentication send failed",
    ({ transport, getSocket }) => {
      getSocket().isBroken = true;
      transport.reauthenticate("second").catch(() => {});
    },
  ],
  [
    "PCM acknowledgement stalled",
    ({ transport }) => {
      transport.append(audio());
      // The frame counts as stalled when it has waited more than 12,000 ms, so the first 250 ms
      // check that sees this is at 12,250.
      clock.tick(12_250);
    },
  ],
  [
    "transcription service retry requested",
    ({ getSocket }) => getSocket().receive("error", { error: { key: "BUSY" } }),
  ],
];

for (const [reason, cause] of RECONNECTS) {
  test(`reconnects after "${reason}"`, () => {
    const transport = createTransport();
    transport.connect();
    const socket = transport.getSocket();
    cause(transport);
    assert.deepEqual(socket.closedWith, [4002, reason]);
    transport.reconnect();
    assert.deepEqual(transport.failures, []);
  });
}

const sendTwo = ({ transport }: Transport) => {
  transport.append(audio());
  transport.append(audio());
};

/**
 * Each cause must end the transport with the message, here without its "mic: " prefix. A message
 * can occur more than once with different causes, which is why the test names also carry the
 * index.
 */
const FAILURES: [message: string, cause: (transport: Transport) => void][] = [
  ["PCM payload length must be even", ({ transport }) => transport.append(audio(9601))],
  [
    "transcription reconnect buffer reached its 4 MiB integrity limit",
    ({ transport }) => {
      transport.append(audio(4 * 2 ** 20));
      transport.append(audio(2));
    },
  ],
  [
    "transcription reconnect buffer reached its 4 MiB integrity limit",
    ({ transport, getSocket, reconnect }) => {
      getSocket().drop();
      reconnect({ max_pcm_bytes: 2 });
      // With 2-byte frames the audio needs 16,385 of them, one more than the queue may hold,
      // though it has just 32,770 bytes.
      transport.append(audio(2 * 16_385));
    },
  ],
  [
    "negotiated PCM frame limit exceeds the bounded reconnect buffer",
    ({ transport, getSocket, reconnect }) => {
      transport.append(audio(2 * 16_385));
      getSocket().drop();
      reconnect({ max_pcm_bytes: 2 });
    },
  ],
  [
    "server PCM frame limit changed while audio was in flight",
    ({ transport, ready }) => {
      transport.append(audio());
      transport.reauthenticate("second").catch(() => {});
      // 9599 is rounded down to 9598, which is too small for the 9600-byte frame already sent on
      // this same connection.
      ready({ max_pcm_bytes: FRAME - 1 });
    },
  ],
  [
    "unexpected binary server response",
    ({ getSocket }) => getSocket().onmessage!({ data: new ArrayBuffer(2) }),
  ],
  ["malformed transcription response", ({ getSocket }) => getSocket().onmessage!({ data: "[]" })],
  ["malformed transcription response", ({ getSocket }) => getSocket().onmessage!({ data: "{" })],
  ["unexpected ready acknowledgement", ({ ready }) => ready()],
  [
    "ready session mismatch",
    ({ getSocket, reconnect }) => {
      getSocket().drop();
      reconnect({ session_id: "other" });
    },
  ],
  ...[
    { frame_version: 2 },
    { max_pcm_bytes: 1 },
    { max_pcm_bytes: 65_537 },
    { max_pcm_bytes: 9.5 },
    { committed_byte_end: 1 },
    { committed_byte_end: "0" },
  ].map((fields): (typeof FAILURES)[number] => [
    "invalid ready contract",
    ({ getSocket, reconnect }) => {
      // A new connection is needed, because a second ready message on the accepted one would be
      // refused before its fields are checked.
      getSocket().drop();
      reconnect(fields);
    },
  ]),
  [
    "invalid committed PCM watermark",
    ({ getSocket, reconnect }) => {
      getSocket().drop();
      reconnect({ committed_byte_end: 2 });
    },
  ],
  // The service can't have audio that was never sent.
  [
    "invalid committed PCM watermark",
    ({ transport, getSocket, reconnect }) => {
      getSocket().drop();
      transport.append(audio());
      reconnect({ committed_byte_end: FRAME });
    },
  ],
  [
    "invalid committed PCM watermark",
    (transport) => {
      sendTwo(transport);
      transport.ack(FRAME, 0);
      transport.getSocket().drop();
      // The service may not go back behind the 9600 bytes that it has committed, since the
      // transport no longer holds them.
      transport.reconnect({ committed_byte_end: 0 });
    },
  ],
  [
    "committed PCM watermark split a frame",
    (transport) => {
      sendTwo(transport);
      transport.getSocket().drop();
      // 9602 has been sent, but it lies inside frame 1 and no frame ends there.
      transport.reconnect({ committed_byte_end: FRAME + 2 });
    },
  ],
  ["ACK session mismatch", ({ ack }) => ack(0, 0, "other")],
  ["malformed PCM ACK", ({ ack }) => ack(1, 0)],
  ["malformed PCM ACK", ({ ack }) => ack(0, 2 ** 32)],
  [
    "stale PCM ACK sequence mismatch",
    (transport) => {
      sendTwo(transport);
      transport.ack(FRAME, 0);
      transport.ack(FRAME, 1);
    },
  ],
  [
    "non-contiguous PCM ACK",
    (transport) => {
      sendTwo(transport);
      transport.ack(FRAME, 1);
    },
  ],
  [
    "non-contiguous PCM ACK",
    ({ transport, getSocket, ack }) => {
      // The socket's buffer is at the limit, so the frame stays unsent and can't be acknowledged.
      getSocket().bufferedAmount = 262_144;
      transport.append(audio());
      ack(FRAME, 0);
    },
  ],
  ["invalid drain acknowledgement", ({ drained }) => drained(0)],
  [
    "invalid drain acknowledgement",
    ({ transport, drained }) => {
      transport.append(audio());
      transport.stop().catch(() => {});
      drained(FRAME);
    },
  ],
  [
    "unacknowledged transcription audio exceeded 30s",
    ({ transport, getSocket }) => {
      getSocket().drop();
      transport.append(audio());
      // The age must exceed 30,000 ms, while the drain deadline in the next case is already met at
      // 30,000. Hence the different times.
      clock.tick(30_250);
    },
  ],
  [
    "transcription audio did not drain within 30s",
    ({ transport }) => {
      transport.stop().catch(() => {});
      clock.tick(30_000);
    },
  ],
  [
    "transcription integrity stopped (MEETING_ENDED)",
    ({ getSocket }) => getSocket().receive("error", { error: { key: "MEETING_ENDED" } }),
  ],
  [
    "transcription integrity stopped (TRANSCRIPTION_AUDIO_GAP)",
    ({ getSocket }) => getSocket().receive("error", { error: { key: "TRANSCRIPTION_AUDIO_GAP" } }),
  ],
  ["transcription authorization was rejected", ({ getSocket }) => getSocket().drop(1008, "KEY:EXPIREDNOW")],
  ["transcription authorization was rejected", ({ getSocket }) => getSocket().drop(1008, "")],
];

for (const [index, [message, cause]] of FAILURES.entries()) {
  test(`fails with "${message}" (${index})`, async () => {
    const transport = createTransport();
    transport.connect();
    try {
      // Causes that append may get the error thrown at them as well, and it must be the one that
      // `onFatal` received.
      cause(transport);
    } catch (error) {
      assert.deepEqual([(error as Error).message], transport.failures);
    }
    const expected = { message: `mic: ${message}` };
    assert.deepEqual(transport.failures, [expected.message]);
    assert.throws(() => transport.transport.append(audio()), expected);
    await assert.rejects(transport.transport.start(), expected);
    await assert.rejects(transport.transport.stop(), expected);
    // Read before the clock moves on, so the socket has to be closed by the time of the failure
    // and not by a later timer.
    const { readyState } = transport.getSocket();
    clock.tick(60_000);
    assert.equal(readyState, TestSocket.CLOSED);
    assert.deepEqual(transport.failures.length, 1);
  });
}

test("fails if the service is not ready in time, however often it answers", async () => {
  const { transport, sockets, failures } = createTransport();
  const started = transport.start();
  // The deadline of 30 s runs from `start` and is not extended by a new connection. Sockets are
  // dropped before any ready message.
  for (let second = 0; second < 30; second += 1) {
    if (sockets.at(-1)!.readyState !== TestSocket.CLOSED) sockets.at(-1)!.drop();
    clock.tick(1000);
  }
  await assert.rejects(started, { message: "mic: transcription service did not become ready within 30s" });
  assert.equal(failures.length, 1);
});

test("stops at once if it never started, and reports an abort last", async () => {
  const idle = createTransport();
  idle.transport.append(audio());
  await idle.transport.stop();
  assert.deepEqual([idle.log, idle.sockets], [["stopped"], []]);

  const draining = createTransport();
  draining.connect();
  draining.transport.append(audio());
  const stopped = draining.transport.stop();
  draining.transport.abort();
  await assert.rejects(stopped, { message: "mic: PCM transport aborted" });
  assert.deepEqual(draining.getSocket().closedWith, [1000, "capture aborted"]);
  // An abort rejects the promise of `stop` but is not passed to `onFatal`.
  assert.deepEqual([draining.log.at(-1), draining.failures], ["stopped", []]);
  await flush();
});
