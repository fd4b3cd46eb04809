import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { powerMonitor } from "electron";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { enterLinuxSession } from "../testing/nativePrograms/testLinuxSession.ts";
import { isSessionLocked, SessionLockWatch } from "./sessionLock.ts";

async function waitUntil(isTrue: () => boolean): Promise<void> {
  while (!isTrue()) await sleep(5);
}

function startSession(t: TestContext) {
  const session = enterLinuxSession(t);
  const events: string[] = [];
  const watch = new SessionLockWatch({
    onLock: () => events.push("lock"),
    onUnlock: () => events.push("unlock"),
  });
  t.after(() => watch.setActive(false));
  return { session, events, watch };
}

test("on Linux, reports the lock that logind, its Lock signal or a screen saver announces", async (t) => {
  const { session, events, watch } = startSession(t);
  // A watch that begins in a locked session reports that once it follows the signals.
  session.setLocked(true);
  assert.equal(await isSessionLocked(), true);
  watch.setActive(true);
  await waitUntil(() => events.includes("lock"));

  const changes: [change: () => void, event: string][] = [
    [() => session.setLocked(false), "unlock"],
    [() => session.requestLock(), "lock"],
    [() => session.setScreenSaverActive(false), "unlock"],
    [() => session.setScreenSaverActive(true), "lock"],
  ];
  for (const [change, event] of changes) {
    events.length = 0;
    change();
    await waitUntil(() => events.length > 0);
    assert.deepEqual(events, [event]);
  }
  assert.equal(await isSessionLocked(), false);
});

test("on Linux, finds a locker that only getSystemIdleState knows, also without any D-Bus tool", async (t) => {
  const { events, watch } = startSession(t);
  process.env.PATH = "/nowhere";
  const warnings: string[] = [];
  t.after(registerLoggerSink({ onLog: (_level, _scope, values) => void warnings.push(values.join(" ")) }));
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"] });
  let idleState: "active" | "locked" = "active";
  t.mock.method(powerMonitor, "getSystemIdleState", () => idleState);
  watch.setActive(true);
  for (const state of ["active", "locked", "locked", "active"] as const) {
    idleState = state;
    t.mock.timers.tick(5000);
  }
  assert.deepEqual(events, ["lock", "unlock"]);
  while (warnings.length < 2) {
    t.mock.timers.tick(1000);
    await new Promise((resolve) => setImmediate(resolve));
  }
  assert.match(warnings.toSorted().join(), /^dbus-monitor does not keep running.*,gdbus does not/);
});
