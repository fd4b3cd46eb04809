/*
 * Tests when debounced calls run and how their errors surface, first with a mocked `setTimeout`,
 * then through `flush` alone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { debounce } from "./debounce.shared.ts";

test("runs only the last call of a burst and swallows its error", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const calls: number[] = [];
  const call = debounce((value: number) => {
    calls.push(value);
    throw new Error("ignored");
  }, 100);
  for (const value of [1, 2, 3]) {
    call(value);
    // Stops 1 ms short of the wait, which the next call restarts.
    t.mock.timers.tick(99);
  }
  assert.deepEqual(calls, []);
  t.mock.timers.tick(1);
  // Lets the failed run leave the set of runs in flight, so that `flush` finds no error to report.
  await settle();
  await call.flush();
  assert.deepEqual(calls, [3]);
});

test("flush waits for calls made while flushing, then rejects with the first error", async () => {
  const finished: string[] = [];
  const call = debounce(async (name: string) => {
    await settle();
    if (name === "first") call("second");
    finished.push(name);
    throw new Error(name);
  }, 60_000);
  call("first");
  await assert.rejects(call.flush(), { message: "first" });
  assert.deepEqual(finished, ["first", "second"]);
});
