/*
 * Checks the gate's timing and notifications with mocked timers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createTimedGate } from "./timedGate.ts";

test("a gate opens a delay after its first subscription, and again after a restart", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const gate = createTimedGate(4000);
  const seen: boolean[] = [];
  t.mock.timers.tick(10_000);
  gate.subscribe(() => seen.push(gate.isOpen()));
  t.mock.timers.tick(3999);
  gate.subscribe(() => {});
  assert.deepEqual([...seen], []);
  t.mock.timers.tick(1);
  // The gate is already open, so this notifies nobody and adds no entry to `seen`.
  gate.open();
  gate.restart();
  t.mock.timers.tick(4000);
  assert.deepEqual(seen, [true, false, true]);
});
