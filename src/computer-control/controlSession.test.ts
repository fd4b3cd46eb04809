/*
 * Drives a ControlSession against a fake runner whose dispatches stay pending until the test
 * releases them, under a mocked clock, so that queueing, stops, the hold and the linger can be
 * checked to the millisecond. A test starts commands with execute, lets them reach the runner,
 * then ticks or stops, and releases them through finishAll. The enabled setting and the policy
 * lock are shared by the tests in this process, so createSession turns the setting on and the lock
 * is released after its test.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { setIsComputerControlEnabled } from "../state/settings/settings.shared.ts";
import { lockRendererAtomWritesToPolicy } from "../store/atomSync.shared.ts";
import { ControlSession } from "./controlSession.ts";

/** A session whose commands run until the test finishes them. */
function createSession(t: TestContext, activityGuard = () => true) {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  // The session times its hold with performance.now, which the mocked timers do not cover here.
  // Tying it to the mocked Date makes tick() move both.
  t.mock.method(performance, "now", Date.now);
  setIsComputerControlEnabled(true);
  const running: (() => void)[] = [];
  const session = new ControlSession({
    runner: {
      async dispatch(_command, assertAuthorized) {
        await new Promise<void>((resolve) => running.push(resolve));
        // Checked after the wait, so a command that was stopped while pending rejects with the
        // "before this step finished" message once it is released.
        assertAuthorized();
        return {};
      },
      stop() {},
      isInstalled: async () => true,
    },
    activityGuard,
    isSessionLocked: async () => false,
    runWithIndicatorClickThrough: (run) => run(),
  });
  const execute = async (url = "https://team.palvix.test/") =>
    String((await session.execute({ action: "screenshot" }, url)).error ?? "ok");
  async function finishAll(): Promise<void> {
    // setImmediate is not mocked, so each settle is a real turn of the event loop, in which the
    // next queued command can reach dispatch.
    for (await settle(); running.length > 0; await settle()) {
      assert.equal(running.length, 1, "one command runs at a time");
      running.pop()!();
    }
  }
  // Both must start together: execute alone would wait forever for its release.
  const executeWhole = async () => (await Promise.all([execute(), finishAll()]))[0];
  return { session, execute, finishAll, executeWhole };
}

test("runs eight outstanding commands one at a time and refuses a ninth", async (t) => {
  const { execute, finishAll } = createSession(t);
  // All nine calls are admitted or refused in this same task, before anything finishes, so the
  // ninth finds eight pending.
  const answers = Array.from({ length: 9 }, () => execute());
  await finishAll();
  assert.deepEqual(await Promise.all(answers), [
    ...Array(8).fill("ok"),
    "Computer-control command queue is full",
  ]);
});

// The queued command gets the hold message after stopByUser because the session checks the hold
// before the generation.
for (const [stop, queued, later] of [
  ["stopByUser", /pressed Stop/, /pressed Stop/],
  ["stop", /before this step ran/, /^ok$/],
] as const) {
  test(`a stop ${stop === "stopByUser" ? "by the user holds for 15 s" : "for another reason has no hold"} and voids admitted commands`, async (t) => {
    const { session, execute, finishAll, executeWhole } = createSession(t);
    const [first, second] = [execute(), execute()];
    await settle();
    session[stop]();
    await finishAll();
    assert.match(await first, /before this step finished/);
    assert.match(await second, queued);
    assert.equal(session.isActive(), false);
    // The hold is compared with "less than": 14,999 ms after the stop a command is refused, and at
    // 15,000 ms it runs.
    t.mock.timers.tick(14_999);
    assert.match(await executeWhole(), later);
    t.mock.timers.tick(1);
    assert.equal(await executeWhole(), "ok");
  });
}

test("stays active while a slow command runs, and for 20 s after it", async (t) => {
  const { session, execute, finishAll } = createSession(t);
  const slow = execute();
  await settle();
  // The 20 s timer fires during this tick and rearms itself because a command is pending.
  // Finishing at 24 s rearms it again, so activity ends at 44 s.
  t.mock.timers.tick(24_000);
  assert.equal(session.isActive(), true);
  await Promise.all([finishAll(), slow]);
  t.mock.timers.tick(19_999);
  assert.equal(session.isActive(), true);
  t.mock.timers.tick(1);
  assert.equal(session.isActive(), false);
});

test("turning off under an administrator's lock stops the agent, reports failure and keeps a hold", async (t) => {
  const { session, executeWhole } = createSession(t);
  lockRendererAtomWritesToPolicy(["isComputerControlEnabled"]);
  t.after(() => lockRendererAtomWritesToPolicy([]));
  await executeWhole();
  assert.deepEqual([session.turnOff(), session.isActive()], [false, false]);
  // turnOff clears the hold only when the setting really went off, so under the lock the hold
  // survives.
  session.stopByUser();
  session.turnOff();
  assert.match(await executeWhole(), /pressed Stop/);
});

test("refuses commands without a kill switch, a workspace or the setting", async (t) => {
  const { session, execute } = createSession(t, () => false);
  // The guard refuses throughout this test, so the next two messages also show that the workspace
  // and the setting are checked before it.
  assert.match(await execute(), /could not reserve its stop shortcut/);
  assert.match(await execute("about:blank"), /needs an open Zorbel workspace/);
  assert.equal(session.turnOff(), true);
  assert.match(await execute(), /is off on this computer/);
});
