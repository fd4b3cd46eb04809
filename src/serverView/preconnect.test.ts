/*
 * Calls `preconnectWorkspace` under a mocked clock and records what it asks of a fake session. The
 * rows share the module's record of past preconnects, so their order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { session } from "electron";
import { networkSuspendedWorkspacePartitions } from "../state/live/suspendedPartitions.ts";
import { preconnectWorkspace } from "./preconnect.ts";

test("preconnects one socket to the workspace's origin, at most every 30 seconds per partition", (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const opened: unknown[] = [];
  t.mock.method(session, "fromPartition", () => ({ preconnect: (request: unknown) => opened.push(request) }));
  // The first three rows are rejected before a time is recorded, so the fourth still connects. At
  // 29,999 ms partition a is refused, while b has its own window. One more millisecond makes
  // 30,000, and a connects again.
  for (const [after, url, partition, origin] of [
    [0, "http://here.example/", "persist:a"],
    [0, "no address", "persist:a"],
    [0, "https://here.example/", "persist:../a"],
    [0, "https://here.example/inbox?a=b", "persist:a", "https://here.example"],
    [29_999, "https://here.example/", "persist:a"],
    [0, "http://127.0.0.1:8080/", "persist:b", "http://127.0.0.1:8080"],
    [1, "https://here.example/", "persist:a", "https://here.example"],
  ] as const) {
    t.mock.timers.tick(after);
    preconnectWorkspace(url, partition);
    assert.deepEqual(opened.splice(0), origin ? [{ url: origin, numSockets: 1 }] : [], `${url} ${partition}`);
  }

  networkSuspendedWorkspacePartitions.add("persist:paused");
  preconnectWorkspace("https://here.example/", "persist:paused");
  assert.equal(opened.length, 0);
  networkSuspendedWorkspacePartitions.clear();
  preconnectWorkspace("https://here.example/", "persist:paused");
  assert.equal(opened.length, 1, "a skipped preconnect must not use up the 30 seconds");

  // Uses a new partition, or the 30-second limit would return before the throwing call is reached.
  t.mock.method(session, "fromPartition", () => assert.fail());
  assert.doesNotThrow(() => preconnectWorkspace("https://here.example/", "persist:c"));
});
