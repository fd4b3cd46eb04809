/*
 * Drives one transport at a time against a simulated service that randomly drops connections,
 * loses acknowledgements, hangs and refuses tokens. A take alternates between a step of the
 * service and 250 ms of simulated time, while audio is appended and tokens change, and then stops
 * the transport. What the service committed must equal the audio if the transport drained, or be
 * its beginning if it failed. The seed of a take decides its audio and the service's faults, and
 * is named when a check of the result fails.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { type TestContext, test } from "node:test";
import { createRandom, type Random } from "../../../tests/support/random.ts";
import { type ReceivedFrame, TestSocket } from "../../testing/media/testTranscription.ts";
import { PcmTransport } from "./pcmTransport.shared.ts";

const SESSION = "2f1c6e0a-9a55-4f0e-8d0c-0a6f3a1b2c3d";
const TAKES = 60;
const STEPS = 240;
const STEP_MS = 250;

/** How a transport may end if the service is out of reach for too long. */
const ALLOWED_FAILURES = [
  "system: unacknowledged transcription audio exceeded 30s",
  "system: transcription service did not become ready within 30s",
  "system: transcription audio did not drain within 30s",
  "system: transcription authorization expired and could not be renewed",
];

/**
 * The service's side of one stream. It keeps what it has committed, forgets everything else when a connection
 * ends, and fails the test if a frame is out of place.
 */
class Service {
  readonly #random: Random;
  readonly #committed: Buffer[] = [];
  #committedByteEnd = 0;
  #nextSequence = 0;
  /** Received on the current connection, but not committed. */
  #uncommitted: ReceivedFrame[] = [];
  #socket: TestSocket | undefined;
  #readMessages = 0;
  #readFrames = 0;
  #isReady = false;
  /** Connection attempts that are still going to fail. */
  #outage = 0;
  #maxPcmBytes = 65_536;
  validToken = "token 0";
  faults = 0;
  isFaulty = true;

  constructor(random: Random) {
    this.#random = random;
  }

  get stream(): Buffer {
    return Buffer.concat(this.#committed);
  }

  connect(socket: TestSocket): void {
    this.#socket = socket;
    this.#uncommitted = [];
    this.#readMessages = 0;
    this.#readFrames = 0;
    this.#isReady = false;
    // The client may have missed acknowledgements, but never be ahead.
    const resumeFrom = Number(socket.url.searchParams.get("resume_from"));
    assert.ok(resumeFrom <= this.#committedByteEnd);
    // An odd limit such as 481 makes the client round down, since frames must hold whole samples
    // of two bytes: 480 at most.
    this.#maxPcmBytes = this.#random.pick([65_536, 960, 481, 102]);
  }

  #chance(percent: number): boolean {
    // Works in tenths of a percent, so 0.3 hits for 3 of 1000 numbers. No number is drawn while
    // `isFaulty` is off.
    const isHit = this.isFaulty && this.#random.below(1000) < 10 * percent;
    if (isHit) this.faults += 1;
    return isHit;
  }

  #drop(code?: number, reason?: string): void {
    const socket = this.#socket!;
    // Cleared before the drop, so that a socket connected in the course of it would not be
    // overwritten.
    this.#socket = undefined;
    socket.drop(code, reason);
  }

  /** Does a part of what is due, and sometimes something else. */
  step(): void {
    const socket = this.#socket;
    if (!socket || socket.readyState === TestSocket.CLOSED) return;
    if (this.#outage === 0 && this.#chance(0.3)) this.#outage = this.#random.below(12);
    if (this.#outage > 0 || this.#chance(4)) {
      // Kept from going below 0, where the check for a new outage would never pass again.
      this.#outage = Math.max(0, this.#outage - 1);
      this.#drop();
      return;
    }
    if (socket.readyState === 0) {
      socket.accept();
      return;
    }
    socket.bufferedAmount = this.#chance(5) ? 262_144 : 0;
    this.#receiveFrames(socket);
    this.#answerMessages(socket);
    // Answering may have dropped the connection, and then its frames must not be committed.
    if (this.#socket === socket && this.#isReady) this.#commitSome(socket);
    if (this.#socket === socket && this.#isReady && this.#chance(1)) {
      socket.receive("error", { error: { key: "OVERLOADED" }, committed_byte_end: this.#committedByteEnd });
    }
  }

  #receiveFrames(socket: TestSocket): void {
    for (const frame of socket.frames.slice(this.#readFrames)) {
      const previous = this.#uncommitted.at(-1);
      // Continues from the last uncommitted frame, or else from the committed end. With 1920 bytes
      // committed, the first frame must start at 1920; if it holds 960 bytes, the next starts at
      // 2880. Sequence numbers go on across connections in the same way.
      const byteStart = previous ? previous.byteStart + previous.payload.length : this.#committedByteEnd;
      const sequence = previous ? previous.sequence + 1 : this.#nextSequence;
      assert.deepEqual([frame.byteStart, frame.sequence], [byteStart, sequence], "a gap or a duplicate");
      assert.ok(frame.payload.length <= this.#maxPcmBytes && frame.payload.length % 2 === 0);
      this.#uncommitted.push(frame);
    }
    this.#readFrames = socket.frames.length;
  }

  #answerMessages(socket: TestSocket): void {
    for (const { type, data } of socket.messages.slice(this.#readMessages)) {
      if (this.#socket !== socket) return;
      this.#readMessages += 1;
      if (type === "authenticate") this.#answerAuthentication(socket, data.token);
      else if (!this.#chance(20)) {
        // The client may ask to finish only once all it sent has been committed.
        assert.equal(data.final_byte_end, this.#committedByteEnd);
        socket.receive("transcribe:drained", {
          session_id: SESSION,
          committed_byte_end: this.#committedByteEnd,
        });
      }
    }
  }

  #answerAuthentication(socket: TestSocket, token: unknown): void {
    if (token !== this.validToken) {
      this.#drop(1008, "KEY:EXPIRED");
      return;
    }
    // The service hangs.
    if (this.#chance(2)) return;
    this.#isReady = true;
    socket.receive("transcribe:ready", {
      session_id: SESSION,
      committed_byte_end: this.#committedByteEnd,
      frame_version: 1,
      max_pcm_bytes: this.#maxPcmBytes,
    });
  }

  /** Commits some frames and acknowledges the last of them, unless that acknowledgement is lost. */
  #commitSome(socket: TestSocket): void {
    const frames = this.#uncommitted.splice(0, this.#random.below(this.#uncommitted.length + 1));
    const last = frames.at(-1);
    if (!last) return;
    this.#committed.push(...frames.map(({ payload }) => payload));
    this.#committedByteEnd = last.byteStart + last.payload.length;
    this.#nextSequence = last.sequence + 1;
    // The commit stands although the client does not hear of it, so its next `resume_from` may lag
    // behind.
    if (this.#chance(30)) return;
    socket.receive("transcribe:ack", {
      session_id: SESSION,
      committed_byte_end: this.#committedByteEnd,
      sequence: last.sequence,
    });
  }
}

async function runTake(context: TestContext, seed: number) {
  const random = createRandom(seed);
  const service = new Service(random);
  const appended: Buffer[] = [];
  let failure: string | undefined;
  let tokens = 0;
  let position = 0;
  // Must not be called before `transport` below is assigned. The service's token changes first, so
  // the client is always handed one that is valid at that moment.
  const rotateToken = () => {
    tokens += 1;
    service.validToken = `token ${tokens}`;
    transport.reauthenticate(service.validToken).catch(() => {});
  };
  const transport: PcmTransport = new PcmTransport({
    url: "wss://acme.palvix.test/ws/transcribe/m33t",
    label: "system",
    accessToken: service.validToken,
    userId: 42,
    sessionId: SESSION,
    sessionStartedAt: new Date().toISOString(),
    openSocket: (url, protocol) => {
      const socket = new TestSocket(url, protocol);
      service.connect(socket);
      return socket;
    },
    onAuthExpired: rotateToken,
    onFatal: ({ message }) => {
      failure = message;
    },
  });
  transport.start().catch(() => {});

  const step = () => {
    service.step();
    context.mock.timers.tick(STEP_MS);
  };
  for (let count = 0; count < STEPS && !failure; count += 1) {
    // A running count that wraps at 65,536, so lost, repeated or swapped audio changes the bytes.
    // 999 samples, the most per step, make 1998 bytes, or at least 20 frames at a limit of 102.
    const samples = Uint16Array.from({ length: random.below(1000) }, () => {
      position += 1;
      return position;
    });
    const audio = Buffer.from(samples.buffer);
    transport.append(audio);
    appended.push(audio);
    if (random.below(100) < 3) rotateToken();
    // The service forgets a token before the client has a new one.
    if (random.below(200) === 0) service.validToken = "revoked";
    step();
  }

  let isDrained = false;
  transport.stop().then(
    () => {
      isDrained = true;
    },
    () => {},
  );
  // About half of the takes drain without new faults, though an outage already under way still has
  // to run out.
  service.isFaulty = random.below(2) === 0;
  if (random.below(2) === 0) service.validToken = "revoked";
  // 200 steps make 50 s, more than the 30 s named in the drain failure, so a take should end one
  // way or the other.
  for (let count = 0; count < 200 && !failure && !isDrained; count += 1) {
    step();
    // Gives the callbacks of `stop` a chance to run. Without it the loop would never see
    // `isDrained`.
    await Promise.resolve();
  }
  return {
    sent: Buffer.concat(appended),
    received: service.stream,
    isDrained,
    failure,
    faults: service.faults + tokens,
  };
}

test("the service ends up with exactly the appended audio, or the transport fails", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"], now: 1_700_000_000_000 });
  const delays = createRandom(7);
  // One sequence serves all takes, so a take run by itself may get other numbers than in the full
  // run.
  t.mock.method(crypto, "getRandomValues", (values: Uint32Array) => values.fill(delays.below(2 ** 32)));
  const hash = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

  let [faults, drained] = [0, 0];
  for (let seed = 1; seed <= TAKES; seed += 1) {
    const take = await runTake(t, seed);
    faults += take.faults;
    if (take.isDrained) {
      drained += 1;
      assert.equal(hash(take.received), hash(take.sent), `seed ${seed}`);
    } else {
      assert.ok(ALLOWED_FAILURES.includes(take.failure ?? "no failure"), `seed ${seed}: ${take.failure}`);
      // `subarray` stops at the end of `sent`, so receiving more than was sent fails too.
      assert.ok(take.received.equals(take.sent.subarray(0, take.received.length)), `seed ${seed}`);
    }
  }
  t.diagnostic(`${faults} faults; ${drained} of ${TAKES} takes arrived whole`);
  assert.ok(faults > 1000 && drained > TAKES / 2);
});
