/*
 * Runs the capture loop and the PCM transport together and checks that memory stays flat. Each
 * simulated second plays 48,000 samples, lets the loop send them, acknowledges the resulting
 * frames and then moves the mocked clock on. Memory is measured after two minutes and again an
 * hour later.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { PcmTransport } from "../../external-meeting/capture/pcmTransport.shared.ts";
import { TestStream, TestTrack, TestTrackProcessor } from "../../testing/media/testMicrophones.ts";
import { TestSocket } from "../../testing/media/testTranscription.ts";
import { flush } from "../../testing/testFetch.ts";
import { SourceLoop } from "./sourceLoop.bridge.ts";

// The `SourceLoop` constructor looks this global up and throws if it is undefined.
Object.assign(globalThis, { MediaStreamTrackProcessor: TestTrackProcessor });

// The flag affects contexts created afterwards, so `gc` is taken from a new one.
setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

async function measureMemory(): Promise<number> {
  // The memory of array buffers is released some time after their objects.
  for (let count = 0; count < 3; count += 1) {
    collectGarbage();
    await flush();
  }
  // `heapUsed` leaves out the contents of array buffers, which is where the PCM is.
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return heapUsed + arrayBuffers;
}

test("an hour of audio leaves nothing behind in memory", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"], now: 1_700_000_000_000 });
  let socket!: TestSocket;
  const transport = new PcmTransport({
    url: "wss://acme.palvix.test/",
    label: "mic",
    accessToken: "token",
    userId: 42,
    sessionId: "session",
    sessionStartedAt: "now",
    openSocket: (url, protocol) => {
      socket = new TestSocket(url, protocol);
      return socket;
    },
    onFatal: (error) => assert.fail(error),
  });
  // Not awaited yet, because the socket must first accept and report ready. `socket` is used on
  // the next line, so `start` has to open it before returning.
  const accepted = transport.start();
  socket.accept();
  const session = { session_id: "session", frame_version: 1, max_pcm_bytes: 65_536 };
  socket.receive("transcribe:ready", { ...session, committed_byte_end: 0 });
  await accepted;

  const track = new TestTrack("audio", "default");
  let isActive = true;
  const loop = new SourceLoop({
    source: "mic",
    stream: new TestStream(track) as unknown as ConstructorParameters<typeof SourceLoop>[0]["stream"],
    isActive: () => isActive,
    isPaused: () => false,
    shouldDrainTail: () => false,
    send: (pcm) => transport.append(pcm),
    reportLevel: () => {},
    onPaused: () => {},
  });

  let received = 0;
  const captureMinutes = async (minutes: number) => {
    for (let second = 0; second < minutes * 60; second += 1) {
      track.play(48_000);
      await flush();
      // Emptying the list acknowledges each frame once and keeps the test socket from holding the
      // audio itself.
      for (const { sequence, byteStart, payload } of socket.frames.splice(0)) {
        received = byteStart + payload.length;
        socket.receive("transcribe:ack", { ...session, sequence, committed_byte_end: received });
      }
      t.mock.timers.tick(1000);
    }
  };
  // What is allocated only once at the start thus counts towards the baseline.
  await captureMinutes(2);
  const before = await measureMemory();
  await captureMinutes(60);
  const growth = (await measureMemory()) - before;
  // 62 minutes of 48,000 two-byte samples a second are 357,120,000 bytes.
  assert.equal(received, 62 * 60 * 96_000);
  assert.ok(growth < 2_000_000, `kept ${growth} of ${received} bytes`);
  // Must come before `cancel`, or the loop would take the end of its stream for a lost source and
  // reject.
  isActive = false;
  loop.cancel();
  await loop.finished;
});
