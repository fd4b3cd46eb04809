/*
 * Checks how samples become a level, and how often `AudioLevels` passes levels on. The clock is a
 * variable, so each report happens at an exact millisecond.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AudioLevels, computeAudioLevel } from "./audioLevels.shared.ts";

const play = (value: number) => new Float32Array(480).fill(value);

test("computes a level from 0 to 1, whatever the samples", () => {
  const levels = [0, 0.01, 0.1, 1, Number.NaN].map((value) => computeAudioLevel(play(value)).toFixed(2));
  assert.deepEqual(levels, ["0.00", "0.10", "0.51", "1.00", "0.00"]);
  assert.equal(computeAudioLevel(new Float32Array(0)), 0);
});

test("sends the microphone's level in steps and often, and the system's as it is once a second", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  const sent: string[] = [];
  const levels = new AudioLevels((source, level) => sent.push(`${now} ${source} ${level.toFixed(2)}`));
  const steps: [time: number, value: number][] = [
    [0, 0.1],
    [50, 1],
    [90, 0.1],
    [500, 0.1],
    [600, 0],
    [1200, 0],
  ];
  for (const [time, value] of steps) {
    now = time;
    levels.reportAudioLevel("mic", play(value));
    levels.reportAudioLevel("system", play(value));
  }
  // The peak at 50 ms comes too soon after the first report and is not sent. The microphone
  // repeats 0.45 at 500 ms but not its zero at 1200 ms.
  assert.deepEqual(sent, ["0 mic 0.45", "0 system 0.51", "500 mic 0.45", "600 mic 0.00", "1200 system 0.00"]);
  // A reset sends a zero for each source at once, without waiting for its interval.
  levels.reset("mic", "system");
  assert.deepEqual(sent.slice(-2), ["1200 mic 0.00", "1200 system 0.00"]);
});
