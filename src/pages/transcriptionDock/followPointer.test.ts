/*
 * Plays pointer events into the hover and drag code with mocked timers, and records the order of
 * the calls that come out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { followPointer } from "./followPointer.ts";

test("the dock does not open during a drag that begins as soon as the pointer reaches the pill", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const dock = new EventTarget() as HTMLElement;
  const pill = Object.assign(new EventTarget(), {
    getBoundingClientRect: () => ({ top: 0 }),
    setPointerCapture() {},
  }) as unknown as HTMLElement;
  const calls: string[] = [];
  followPointer(dock, pill, {
    setHover: (isHovered) => calls.push(`hover ${isHovered}`),
    moveTo: (screenY) => calls.push(`move to ${screenY}`),
  });
  // The press lies 10 px below the pill's top, which the fake puts at 0. Moving to 320 therefore
  // asks for a top of 320 - 10 = 310, and the 10 px travelled are enough to count as a drag.
  const press = { button: 0, clientY: 10, screenY: 310 };
  dock.dispatchEvent(new Event("pointerenter"));
  pill.dispatchEvent(Object.assign(new Event("pointerdown"), press));
  pill.dispatchEvent(Object.assign(new Event("pointermove"), { screenY: 320 }));
  t.mock.timers.tick(1000);
  assert.deepEqual(calls, ["move to 310"]);
  pill.dispatchEvent(new Event("pointerup"));
  t.mock.timers.tick(1000);
  assert.deepEqual(calls, ["move to 310", "hover true"]);
});
