/*
 * Checks how both walks treat objects that are reachable along several paths.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { containsNonEmptyRefreshTokenField, omitRefreshTokenFields } from "./refreshTokenFields.shared.ts";

test("reads an object once, however many paths lead to it", () => {
  let reads = 0;
  let shared: unknown = Object.defineProperty({}, "leaf", { enumerable: true, get: () => ++reads });
  for (let level = 0; level < 10; level += 1) shared = [shared, shared, shared];
  assert.equal(containsNonEmptyRefreshTokenField(shared), false);
  omitRefreshTokenFields(shared);
  // One read by each walk, although 3^10 = 59,049 paths lead to the getter.
  assert.equal(reads, 2);
});

test("finds a token in a shared object whose first path is too deep", () => {
  const holder = { account: { refreshToken: "secret" } };
  // Eleven arrays put `holder` at depth 12 and its account at 13, past the limit; the direct path
  // reaches `holder` at depth 1.
  let deep: unknown = holder;
  for (let level = 0; level < 11; level += 1) deep = [deep];
  assert.equal(containsNonEmptyRefreshTokenField({ deep, holder }), true);
  assert.deepEqual(omitRefreshTokenFields({ deep, holder }).holder, { account: {} });
});
