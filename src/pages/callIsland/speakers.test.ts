/*
 * Pins getHue to the hues of known names, including the empty name and an accented one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getHue } from "./speakers.ts";

test("gives each name the hue that the hosted application gives it", () => {
  for (const [name, hue] of [
    ["", 135],
    ["Ana Silva", 255],
    ["Tomás Ferreira", 45],
  ] as const) {
    assert.equal(getHue(name), hue, name);
  }
});
