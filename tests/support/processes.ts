import assert from "node:assert/strict";
import { findProcesses } from "../../runtime/processList.ts";
import { sleep } from "../../src/lang/time.shared.ts";

const END_WITHIN_MS = 30_000;

/**
 * Returns a function that waits until no process has one of these texts in its command line. Fails if none is
 * running yet, because a check that cannot find the processes would always pass.
 */
export function watchProcesses(...texts: string[]): (within?: number) => Promise<void> {
  const find = () => texts.flatMap(findProcesses);
  assert.notDeepEqual(find(), [], `no process of ${texts} was found`);
  return async (within = END_WITHIN_MS) => {
    const deadline = Date.now() + within;
    while (find().length > 0 && Date.now() < deadline) await sleep(50);
    assert.deepEqual(find(), []);
  };
}
