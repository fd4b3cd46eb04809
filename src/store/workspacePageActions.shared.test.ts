/*
 * Hands the validator payloads that are tiny in memory but huge as JSON, and checks both its
 * verdict and how much of them it walked. Getters do the counting, because they run only when the
 * measuring reaches them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_VIEW_UNREAD_CHANGED } from "./actions.shared.ts";
import { isValidUntrustedRendererAction } from "./workspacePageActions.shared.ts";

const isAcceptedWith = (extra: unknown) =>
  isValidUntrustedRendererAction({
    type: WORKSPACE_VIEW_UNREAD_CHANGED,
    payload: { url: "https://sales.palvix.example/", badge: 1, extra },
  });

test("stops measuring an action as soon as it exceeds the size limit", () => {
  let reads = 0;
  let doubled: unknown = {
    get leaf() {
      reads += 1;
      return 0;
    },
  };
  // Both elements are the same object, so 22 small arrays spell out 2^22 = 4,194,304 leaves.
  for (let level = 0; level < 22; level += 1) doubled = [doubled, doubled];
  assert.equal(isAcceptedWith(doubled), false);
  assert.ok(reads < 262_144, `${reads} of four million leaves were read`);

  // Integer keys are enumerated before named ones, so a walk in key order reaches this getter only
  // after all 300,000 elements.
  const bytes = Object.defineProperty(new Uint8Array(300_000), "last", {
    enumerable: true,
    get: () => (reads = -1),
  });
  assert.equal(isAcceptedWith(bytes), false);
  assert.notEqual(reads, -1);
  assert.equal(isAcceptedWith("x".repeat(200_000)), true);
});

test("counts keys towards the size limit", () => {
  let reads = 0;
  let doubled: unknown = Object.defineProperty({}, "k".repeat(6000), {
    enumerable: true,
    get: () => ++reads,
  });
  for (let level = 0; level < 12; level += 1) doubled = [doubled, doubled];
  assert.equal(isAcceptedWith(doubled), false);
  // 44 keys of 6000 characters make 264,000, which is already over 262,144.
  assert.ok(reads <= 44, `the long key was serialised ${reads} times`);
});
