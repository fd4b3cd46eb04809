/*
 * Checks the path from captured chunks to batched PCM: downmixing to mono, conversion to 16-bit
 * samples, and batching by byte count. The fake chunks keep their planes as raw bytes, so the
 * downmix has to reinterpret them according to the format.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type AudioChunk, downmixToMono, floatToPcm16, PcmBatcher } from "./pcm.shared.ts";

function createChunk(
  format: string | null,
  planes: ArrayLike<number>[],
  channels = planes.length,
): AudioChunk {
  const types = { f32: Float32Array, s16: Int16Array, s32: Int32Array, u8: Uint8Array };
  // A null format is stored as floats. An unlisted one such as "s24" falls back to bytes, so the
  // chunk can still be built and the error comes from `downmixToMono`.
  const Type = types[(format?.replace("-planar", "") ?? "f32") as keyof typeof types] ?? Uint8Array;
  const stored = planes.map((plane) => new Uint8Array(Type.from(plane).buffer));
  const isPlanar = format?.endsWith("planar");
  return {
    format,
    numberOfChannels: channels,
    numberOfFrames: isPlanar ? planes[0]!.length : planes[0]!.length / channels,
    sampleRate: 48_000,
    allocationSize: ({ planeIndex }) => stored[planeIndex]!.length,
    copyTo: (destination, { planeIndex }) => new Uint8Array(destination).set(stored[planeIndex]!),
  };
}

test("mixes every sample format and layout to mono", () => {
  // Values are chosen to come out exact. For "u8", silence is 128, so 192 gives (192 - 128) / 128
  // = 0.5.
  const cases: [format: string, planes: number[][], channels: number, mono: number[]][] = [
    [
      "f32-planar",
      [
        [1, -0.5],
        [0, 0.5],
      ],
      2,
      [0.5, 0],
    ],
    ["f32", [[1, 0, -0.5, 0.5]], 2, [0.5, 0]],
    ["s16-planar", [[32_767, 0, -32_767]], 1, [1, 0, -1]],
    ["s16", [[32_767, 32_767, 0, -32_767]], 2, [1, -0.5]],
    ["s32-planar", [[2_147_483_647], [0]], 2, [0.5]],
    ["u8", [[128, 0, 192]], 1, [0, -1, 0.5]],
  ];
  for (const [format, planes, channels, mono] of cases) {
    assert.deepEqual([...downmixToMono(createChunk(format, planes, channels))], mono, format);
  }
  assert.equal(downmixToMono(createChunk(null, [[1]])).length, 0);
  assert.throws(() => downmixToMono(createChunk("s24", [[1]])), /s24/);
});

test("converts to signed 16-bit little-endian samples", () => {
  const pcm = floatToPcm16(Float32Array.of(0, 1, 2, -1, -2, 0.5, -0.5, Number.NaN));
  const samples = Array.from({ length: pcm.length / 2 }, (_, index) =>
    Buffer.from(pcm).readInt16LE(2 * index),
  );
  // Out-of-range input is clamped and fractions are cut off: 0.5 * 32767 = 16383.5 becomes 16383.
  // NaN is stored as 0.
  assert.deepEqual(samples, [0, 32_767, 32_767, -32_768, -32_768, 16_383, -16_384, 0]);
});

test("hands audio on in batches of at least 100 ms", () => {
  const batcher = new PcmBatcher();
  assert.equal(batcher.add(Uint8Array.of(1, 2)), undefined);
  // With the two bytes already held this makes exactly 9600, the smallest size that is handed on.
  const batch = batcher.add(new Uint8Array(9598).fill(3));
  assert.deepEqual([batch?.length, batch?.[1], batch?.[2]], [9600, 2, 3]);
  batcher.add(Uint8Array.of(4, 5));
  assert.deepEqual([batcher.take().length, batcher.take().length], [2, 0]);
});
