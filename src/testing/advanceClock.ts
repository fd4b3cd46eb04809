import type { TestContext } from "node:test";
import { setImmediate as settle } from "node:timers/promises";

/** Advances the mocked clock in steps, so that promises settle between the timers. Runs timers of 0 ms too. */
export async function advanceClock(test: TestContext, milliseconds: number, stepMs: number): Promise<void> {
  let left = milliseconds;
  await settle();
  do {
    test.mock.timers.tick(Math.min(left, stepMs));
    left -= stepMs;
    await settle();
  } while (left > 0);
}
