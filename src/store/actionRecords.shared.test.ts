/*
 * Checks that `isFSA` rejects null, arrays, bare strings and non-string types, and needs no
 * payload.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isFSA } from "./actionRecords.shared.ts";

test("an action is a record with a string type", () => {
  const type = "test";
  assert.deepEqual([null, [], { type: 1 }, "test", { type }].map(isFSA), [false, false, false, false, true]);
});
