/*
 * Checks the placement arithmetic with plain numbers, each rectangle written as x, y, width and
 * height. The cases cover ordinary displays and ones too small for the window.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Rectangle } from "electron";
import { getPipInitialBounds, getPipTargetBounds } from "./pipBounds.ts";
import type { PipLayout } from "./pipProtocol.shared.ts";

const toRectangle = ([x, y, width, height]: readonly number[]) => ({ x, y, width, height }) as Rectangle;

test("opens in the corner of the work area, and inside it", () => {
  // In the second row the margin would put the window at -1934, -14, outside the area, so it moves
  // to -1920, 0.
  for (const [width, height, area, expected] of [
    [580, 328, [0, 25, 1440, 875], [836, 548, 580, 328]],
    [460, 300, [-1920, 0, 470, 310], [-1920, 0, 460, 300]],
    [460, 300, [0, 0, 400, 200], [0, 0, 400, 200]],
  ] as const) {
    assert.deepEqual(getPipInitialBounds({ width, height }, toRectangle(area)), toRectangle(expected));
  }
});

test("a change of layout keeps the area and the centre where the display allows it", () => {
  const wide = [0, 0, 1920, 1080];
  // The last row shows the display winning over the minimum width: a height of 400 leaves 278,
  // below 320.
  const cases: [number[], PipLayout, number[], number[]][] = [
    [[500, 400, 460, 300], "vertical", wide, [570, 320, 320, 460]],
    [[570, 320, 320, 460], "horizontal", wide, [493, 395, 475, 310]],
    [[100, 100, 800, 600], "vertical", wide, [211, 0, 578, 831]],
    [[900, 300, 460, 300], "vertical", [0, 0, 1366, 400], [991, 0, 278, 400]],
  ];
  for (const [current, layout, area, expected] of cases) {
    assert.deepEqual(
      getPipTargetBounds(toRectangle(current), layout, toRectangle(area)),
      toRectangle(expected),
      `${current} ${layout}`,
    );
  }
});
