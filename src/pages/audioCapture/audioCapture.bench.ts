/*
 * Times how long the capture pipeline needs for a minute of audio at three sample rates. One 10 ms
 * chunk goes 6000 times through downmixing, resampling, 16-bit conversion, batching and framing,
 * with no socket involved, and each finished batch counts as committed at once. The fastest of
 * five runs is compared with 1 % of the real duration.
 */
import { encodePcmFrame, PcmFrameQueue } from "../../external-meeting/capture/pcmFrameQueue.shared.ts";
import { type AudioChunk, downmixToMono, floatToPcm16, PcmBatcher } from "./pcm.shared.ts";
import { Resampler48k } from "./resampler.shared.ts";

const SECONDS = 60;
const CHUNKS_PER_SECOND = 100;
const AIM = 0.01;

/** 10 ms of a stereo tone, as Chromium delivers it. */
function createChunk(sampleRate: number): AudioChunk {
  // Gives 441, 480 or 960 frames for the three rates measured below, all whole numbers.
  const numberOfFrames = sampleRate / CHUNKS_PER_SECOND;
  const plane = Float32Array.from({ length: numberOfFrames }, (_, index) =>
    Math.sin((2 * Math.PI * 440 * index) / sampleRate),
  );
  return {
    format: "f32-planar",
    numberOfChannels: 2,
    numberOfFrames,
    sampleRate,
    allocationSize: () => plane.byteLength,
    copyTo: (destination) => new Float32Array(destination).set(plane),
  };
}

function captureMinute(sampleRate: number): number {
  const chunk = createChunk(sampleRate);
  const [resampler, batcher, frames] = [new Resampler48k(), new PcmBatcher(), new PcmFrameQueue()];
  const start = performance.now();
  for (let count = 0; count < SECONDS * CHUNKS_PER_SECOND; count += 1) {
    const batch = batcher.add(floatToPcm16(resampler.process(downmixToMono(chunk), sampleRate)));
    // The batcher returns nothing until enough samples have gathered.
    if (!batch) continue;
    frames.append(batch, 0);
    for (const frame of frames.getUnsent(1)) {
      encodePcmFrame(frame);
      frames.markSent(frame, 1, 0);
    }
    frames.reconcileCommittedOffset(frames.byteEnd);
  }
  return performance.now() - start;
}

export default async function benchAudioCapture() {
  return [44_100, 48_000, 96_000].map((sampleRate) => {
    const fastest = Math.min(...Array.from({ length: 5 }, () => captureMinute(sampleRate)));
    // The allowance is 600 ms, so a fastest run of 300 ms gives a ratio of 0.5.
    return {
      name: `resampling and framing a minute of ${sampleRate / 1000} kHz audio, against 1 % of its duration`,
      ratio: fastest / (SECONDS * 1000 * AIM),
      detail: `${fastest.toFixed(1)} ms`,
    };
  });
}
