import assert from "node:assert/strict";
import { test } from "node:test";
import { isFSA, isSingleScoped } from "./actionRecords.shared.ts";

test("action predicates check exact field types and reject look-alikes", () => {
  const type = "test";
  assert.deepEqual([null, [], { type: 1 }, "test", { type }].map(isFSA), [false, false, false, false, true]);
  assert.equal(isSingleScoped({ type, ipcMeta: { scope: "single" } }), false);
  assert.equal(isSingleScoped({ type, ipcMeta: { scope: "single", webContentsId: 3 } }), true);
});
