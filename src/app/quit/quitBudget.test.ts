/*
 * Checks the time budget of `runDrainSteps` with steps that hang or fail. The table test puts a
 * step that notes the time after each hanging one, signals an OS shutdown at the given seconds,
 * and compares the times and the log. The last test covers failures, which must not delay the
 * steps after them.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { startTestProcess } from "../../testing/testProcess.ts";
import type { DrainStep } from "./quitBudget.ts";

const never = () => new Promise(() => {});

const HANGING_STEPS: readonly DrainStep[] = [
  { name: "capture", drainsWithinMs: 20_000, run: never },
  { name: "transcription", drainsWithinMs: Number.POSITIVE_INFINITY, run: never },
  { name: "refresh", drainsWithinMs: 6000, run: never },
  { name: "cookies", flushesWithinMs: ({ reserveMs }) => reserveMs - 1000, run: never },
  { name: "window", flushesWithinMs: 1000, run: never },
  { name: "state", flushesWithinMs: 1000, run: never },
];

async function startDrain(t: TestContext) {
  const zorbel = await startTestProcess(t);
  return {
    ...zorbel,
    ...(await zorbel.load<typeof import("./quitBudget.ts")>(import.meta.resolve("./quitBudget.ts"))),
  };
}

/**
 * Ordinary quit: drains end by 45 − 5 = 40 s, then the flushes take 4, 1 and 1 s. A notice at 30 s
 * sets the session deadline to 38 s, so drains stop at 38 − 2 = 36 s and flushes at 38 s; the
 * repeat at 35 s moves nothing. A notice at 41 s allows until 49 s, later than the last timeout at
 * 46 s.
 */
const cases: [name: string, noticesAt: number[], timedOutAtSeconds: number[]][] = [
  ["an ordinary quit", [], [20, 40, 40, 44, 45, 46]],
  ["an OS shutdown", [0], [6, 6, 6, 7, 8, 8]],
  ["an OS shutdown signalled twice during a drain", [30, 35], [20, 36, 36, 38, 38, 38]],
  ["an OS shutdown too late to shorten any step", [41], [20, 40, 40, 44, 45, 46]],
];

for (const [name, noticesAt, expected] of cases) {
  test(`${name}: hung steps time out on schedule and are logged by name`, async (t) => {
    const { runDrainSteps, startSystemSessionDeadline, advanceTime, log } = await startDrain(t);
    const timedOutAt: number[] = [];
    // Having no limit, this step runs synchronously as soon as the one before it is given up.
    const noteTime = { name: "time", run: () => timedOutAt.push(Math.floor(Date.now() / 1000)) };
    for (const second of noticesAt) {
      // Second 0 is signalled before the run starts, because the budget is chosen once, at its
      // beginning.
      if (second === 0) startSystemSessionDeadline();
      else setTimeout(startSystemSessionDeadline, second * 1000);
    }
    void runDrainSteps(HANGING_STEPS.flatMap((step) => [step, noteTime]));
    await advanceTime(47_000);
    assert.deepEqual(timedOutAt, expected);
    assert.deepEqual(
      log,
      HANGING_STEPS.map(
        (step) => `[Main before-quit] ${step.name} reached its shutdown deadline; continuing shutdown`,
      ),
    );
  });
}

test("logs a failing step by name and runs the remaining steps without delay", async (t) => {
  const { runDrainSteps, log } = await startDrain(t);
  const fail = () => {
    throw new Error("Broken");
  };
  let isFlushed = false;
  // Covers a synchronous throw and a rejection. The drain with 0 ms is absent from the expected
  // log: its work has already resolved and wins the race against the timer.
  await runDrainSteps([
    { name: "action", run: fail },
    { name: "drain", drainsWithinMs: 1000, run: async () => fail() },
    { name: "drain with no time left", drainsWithinMs: 0, run: async () => {} },
    { name: "flush", flushesWithinMs: 1000, run: fail },
    { name: "last", flushesWithinMs: 1000, run: () => (isFlushed = true) },
  ]);
  assert.ok(isFlushed);
  assert.deepEqual(
    log,
    ["action", "drain", "flush"].map((name) => `[Main before-quit] ${name} failed:`),
  );
});
