/*
 * Checks how the refresh locks chain tasks by key and wait for them at quit, and how suspending
 * and resuming affects captured seed authority. Each test creates its own instance, so no chain or
 * suspension carries over. Tasks are held open with promises that the test settles itself, which
 * fixes the order of events without real delays.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { flush } from "../../testing/testFetch.ts";
import { createRefreshLocks } from "./refreshLocks.ts";
import { createSeedAuthority } from "./seedAuthority.ts";

test("runs a lineage's tasks in order, also after a failure, and others meanwhile", async () => {
  const { runExclusiveAccountRefresh: run } = createRefreshLocks();
  const started: string[] = [];
  const gate = Promise.withResolvers<void>();
  const first = run("a", () => gate.promise);
  const second = run("a", () => started.push("second"));
  // This await could not finish if both keys shared one chain, because the first task of "a" is
  // still open.
  await run("b", () => started.push("other"));
  gate.reject(new Error("failed"));
  await assert.rejects(first);
  await second;
  assert.deepEqual(started, ["other", "second"]);
});

test("the wait at quit includes refreshes that start meanwhile, up to its timeout", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const locks = createRefreshLocks();
  // Resolves although the mocked clock never moves, so an empty set of locks must not wait for its
  // timeout.
  await locks.waitForInFlightAccountRefreshes(6000);

  const gate = Promise.withResolvers<void>();
  void locks.runExclusiveAccountRefresh("a", () => gate.promise);
  const onDone = t.mock.fn();
  const waiting = locks.waitForInFlightAccountRefreshes(6000).then(onDone);
  // Joins after the wait began and never settles, so once "a" is done only the timeout can end the
  // wait.
  void locks.runExclusiveAccountRefresh("b", () => new Promise(() => {}));
  gate.resolve();
  await flush();
  assert.equal(onDone.mock.callCount(), 0);
  t.mock.timers.tick(6000);
  await waiting;
});

test("a suspension ends earlier authority for good and blocks new authority until every resume", () => {
  const { captureWorkspaceSeedAuthority: capture, suspendWorkspaceAuthSeeding: suspend } =
    createSeedAuthority();
  const [ada, ben] = [capture("ada"), capture("ben")];
  const [resumeFirst, resumeSecond] = [suspend("ada"), suspend("ada")];
  resumeFirst();
  // A repeated resume must not count towards the second suspension.
  resumeFirst();
  assert.deepEqual([capture("ada")(), ben()], [false, true]);
  resumeSecond();
  assert.deepEqual([capture("ada")(), ada()], [true, false]);
  suspend();
  assert.deepEqual([ben(), capture("new")()], [false, false]);
});
