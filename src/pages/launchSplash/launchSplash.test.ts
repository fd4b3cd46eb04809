/*
 * Checks the splash's timing functions and its fragment parser without a canvas or a page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ZORBEL_SPLASH_SETTLE_BUDGET_MS } from "../../rootWindow/launchSplash/launchSplashTimes.shared.ts";
import { readSplashFragment } from "./fragment.ts";
import { getScene, planSettle } from "./motion.ts";

test("settling from any point is continuous, stays within its budget and ends with a full bowl", () => {
  // The limit is 0.8 * 0.34 = 0.272 s, so 0.27 gives no plan and the loop's first value, 0.28,
  // does.
  assert.equal(planSettle(0.27), undefined);
  for (let time = 0.28; time < 12; time += 0.02) {
    const settle = planSettle(time)!;
    const end = settle.start + settle.duration;
    // A plan must not change the scene at the moment it is made, or the liquid would jump.
    assert.deepEqual(getScene(time, settle), getScene(time));
    assert.ok((end - time) * 1000 <= ZORBEL_SPLASH_SETTLE_BUDGET_MS);
    assert.equal(getScene(end + 0.001, settle).waves, undefined);
  }
});

test("readSplashFragment accepts only a valid version and bar height", () => {
  // `%2B` decodes to a plus sign and the leading space is trimmed. The second case exceeds both
  // limits, with 33 characters and a height of 100.
  const cases = [
    ["#v=%202.7.2%2Bbeta-1&bar=40", "2.7.2+beta-1", 40],
    [`#v=${"1".repeat(33)}&bar=100`, undefined, undefined],
    ["#v=%3Cb%3E&bar=38.5", undefined, undefined],
    ["", undefined, undefined],
  ] as const;
  for (const [hash, version, chromeBarHeight] of cases) {
    assert.deepEqual(readSplashFragment(hash), { version, chromeBarHeight });
  }
});
