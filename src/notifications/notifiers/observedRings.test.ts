/*
 * Feeds short sequences of rings for one workspace to a new `ObservedRings` and compares the
 * outcome of each step with a table. The rings are written as compact text, which `readRing`
 * expands, and an accepted ring yields the workspace's revision, so an unchanged number means that
 * it counted as the same call.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { ObservedRings } from "./observedRings.ts";

/** Reads "meeting call/epoch/order". The later parts may be missing. */
function readRing(text: string): IncomingCallState {
  const [meeting_hash = "", identity = ""] = text.split(" ");
  // For "m1" alone, `identity` is empty and so is `call_id`, and the spreads below then leave the
  // identity fields out altogether.
  const [call_id, call_epoch, order] = identity.split("/");
  return {
    meeting_hash,
    ...(call_id && { call_id }),
    ...(call_epoch && { call_epoch }),
    ...(order && { call_order: Number(order) }),
    kind: "call",
    caller_name: "",
    expires_at: 1,
  };
}

/** Each ring, with the revision after it, or "stale". */
const SEQUENCES: Record<string, [ring: string, expected: number | "stale"][]> = {
  "a newer call replaces the ring, and an older one does not": [
    ["m1 a/e/2", 1],
    ["m2 b/e/1", "stale"],
    ["m2 b/e/2", "stale"],
    ["m2 b/e/3", 2],
  ],
  "a call keeps its meeting and its order": [
    ["m1 a/e/2", 1],
    ["m1 a/e/3", "stale"],
    ["m2 a/e/2", "stale"],
    ["m1 a/e/2", 1],
  ],
  "orders of different epochs are not compared": [
    ["m1 a/e/5", 1],
    ["m2 b/f/1", 2],
    ["m1 a/e/5", 3],
  ],
  "a ring without identity is the same as any other of its meeting": [
    ["m1", 1],
    ["m1 a/e/2", 1],
    ["m1", 1],
    ["m1 b/e/1", "stale"],
    ["m1 b/e/3", 2],
    ["m2", 3],
  ],
};

for (const [title, rings] of Object.entries(SEQUENCES)) {
  test(title, () => {
    const observed = new ObservedRings();
    const seen = rings.map(([text]) => {
      const isCurrent = observed.observeRing("workspace", readRing(text));
      // Checked in one direction only, because a refused ring can still match: "m1 a/e/3" is stale
      // after "m1 a/e/2", yet has the same meeting and call id.
      assert.ok(!isCurrent || observed.isObservedRing("workspace", readRing(text)));
      return [text, isCurrent ? observed.getObservedRingRevision("workspace") : "stale"];
    });
    assert.deepEqual(seen, rings);
    assert.equal(observed.getObservedRingRevision("other"), 0);
  });
}
