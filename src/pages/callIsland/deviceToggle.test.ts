/*
 * Checks on a mocked clock how long the user's switch outranks the reported state: 1.5 seconds, or
 * 8 while the change is pending.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DeviceToggle } from "./deviceToggle.ts";

test("shows a device as the user switched it until the page confirms that or takes too long", (t) => {
  const ON = { isOff: false, isDisabled: false, isPending: false };
  for (const [name, age, reported, isOff, lasts] of [
    ["just switched", 1499, ON, true, true],
    ["not confirmed", 1500, ON, false, false],
    ["pending", 7999, { ...ON, isPending: true }, true, true],
    ["pending for too long", 8000, { ...ON, isPending: true }, false, false],
    ["confirmed", 10, { ...ON, isOff: true }, true, false],
    ["disabled", 10, { ...ON, isDisabled: true }, false, false],
  ] as const) {
    t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
    let renders = 0;
    const toggle = new DeviceToggle(() => (renders += 1));
    // Switching from on asks for off, so `isOff` is true as long as that wish holds.
    toggle.toggle(ON);
    t.mock.timers.tick(age);
    assert.equal(toggle.resolve(reported), isOff, name);
    const before = renders;
    // Longer than both limits: a wish still held must cause another render, a dropped one must
    // not.
    t.mock.timers.tick(10_000);
    assert.equal(renders > before, lasts, name);
    t.mock.timers.reset();
  }
});
