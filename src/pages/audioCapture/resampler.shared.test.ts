import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { createRandom } from "../../../tests/support/random.ts";
import { Resampler48k } from "./resampler.shared.ts";

const createTone = (frequency: number, rate: number, seconds = 1) =>
  Float32Array.from({ length: rate * seconds }, (_, index) =>
    Math.sin((2 * Math.PI * frequency * index) / rate),
  );

function toDecibels(samples: Float32Array): number {
  const settled = samples.subarray(4800);
  const power = settled.reduce((sum, sample) => sum + sample * sample, 0) / settled.length;
  // A full-scale sine is 0 dB.
  return 10 * Math.log10(2 * power);
}

test("at 96 kHz keeps a 1 kHz tone and removes one of 40 kHz", () => {
  const kept = new Resampler48k().process(createTone(1000, 96_000), 96_000);
  const removed = new Resampler48k().process(createTone(40_000, 96_000), 96_000);
  assert.ok(Math.abs(toDecibels(kept)) < 0.1, `${toDecibels(kept)} dB`);
  assert.ok(toDecibels(removed) < -45, `${toDecibels(removed)} dB`);
});

for (const rate of [8000, 44_100, 88_200, 96_000, 192_000]) {
  test(`returns the same samples at ${rate} Hz however the audio is cut into blocks`, () => {
    const tone = createTone(440, rate);
    const whole = new Resampler48k();
    const expected = [...whole.process(tone, rate), ...whole.flush()];
    assert.equal(expected.length, 48_000);
    const reference = createTone(440, 48_000);
    const farthest = Math.max(
      ...expected.slice(100, -100).map((sample, index) => Math.abs(sample - reference[index + 100]!)),
    );
    assert.ok(farthest < 0.06, `${farthest} off`);

    const random = createRandom(rate);
    const inBlocks = new Resampler48k();
    const samples: number[] = [];
    for (let start = 0; start < tone.length; ) {
      const end = start + random.below(1000);
      samples.push(...inBlocks.process(tone.subarray(start, end), rate));
      start = end;
    }
    samples.push(...inBlocks.flush());
    assert.equal(samples.length, expected.length);
    assert.equal(
      samples.findIndex((sample, index) => sample !== expected[index]),
      -1,
    );
  });
}

test("passes 48 kHz through, starts afresh at another rate, and refuses an invalid one", () => {
  const warn = mock.method(console, "warn", () => {});
  const resampler = new Resampler48k();
  const block = createTone(440, 48_000);
  assert.equal(resampler.process(block, 48_000), block);
  assert.equal(resampler.flush().length, 0);
  resampler.process(block, 44_100);
  assert.equal(warn.mock.callCount(), 0);
  assert.equal(resampler.process(block, 48_000), block);
  resampler.process(block, 16_000);
  assert.equal(warn.mock.callCount(), 1);
  for (const rate of [0, Number.NaN, Number.POSITIVE_INFINITY]) {
    assert.throws(() => resampler.process(block, rate), { message: `Invalid audio sample rate: ${rate}` });
  }
});
