/*
 * Runs the discard scheduler on mocked timers and compares the ordered log of requests, discards
 * and failures. Each test gets its own scheduler and log from `setUp`, registers views as idle,
 * then moves the clock with `after`. Since `after` empties the log, each assertion sees only what
 * happened since the one before.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { createViewDiscardScheduler } from "./viewDiscardScheduler.ts";

function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const scheduler = createViewDiscardScheduler({ maxWarmViews: 2, idleMs: 1000, retryMs: 100 });
  const log: string[] = [];
  const register = (key: string, answer: () => Promise<boolean> | boolean = () => true) =>
    scheduler.register(key, {
      async requestDiscard() {
        log.push(`${key}?`);
        return answer();
      },
      onDiscarded: () => log.push(`${key} gone`),
      onError: () => log.push(`${key} failed`),
    });
  /** Advances the clock and returns the entries logged since the previous call. */
  const after = async (milliseconds: number) => {
    t.mock.timers.tick(milliseconds);
    // The tick fires due timers synchronously, but the scheduler goes on in promise callbacks.
    // Only `setTimeout` is mocked, so this real `setImmediate` lets them finish before the log is
    // read.
    await settle();
    return log.splice(0);
  };
  return { register, after };
}

test("retries an idle view until it is discarded, and skips a view that is shown in time", async (t) => {
  const { register, after } = setUp(t);
  // One answer per attempt: refused at 1000 ms, rejected at 1100 ms, accepted at 1200 ms.
  const answers = [() => false, () => Promise.reject(new Error()), () => true];
  register("idle", () => answers.shift()!());
  const show = register("shown");
  assert.deepEqual(await after(999), []);
  show();
  assert.deepEqual(await after(1), ["idle?"]);
  assert.deepEqual(await after(100), ["idle?", "idle failed"]);
  assert.deepEqual(await after(100), ["idle?", "idle gone"]);
  assert.deepEqual(await after(10_000), []);
});

test("over the limit, discards the oldest views one at a time and skips those that refuse", async (t) => {
  const { register, after } = setUp(t);
  register("a");
  register("busy", () => false);
  // Registering "a" again moves it behind "busy". With four idle views and a limit of 2, "busy"
  // refuses and stays, "a" and "b" go, and "c" is never asked.
  register("a");
  for (const key of ["b", "c"]) register(key);
  assert.deepEqual(await after(0), ["busy?", "a?", "a gone", "b?", "b gone"]);
});

test("sends one request per view at a time and ignores the result if the view was shown meanwhile", async (t) => {
  const { register, after } = setUp(t);
  const answer = Promise.withResolvers<boolean>();
  const show = register("slow", () => answer.promise);
  assert.deepEqual(await after(1000), ["slow?"]);
  register("a");
  // This third view exceeds the limit, but "slow" already has a request in flight, so no second
  // "slow?" is logged.
  register("b");
  show();
  answer.resolve(true);
  assert.deepEqual(await after(0), []);
  assert.deepEqual(await after(999), []);
});
