import assert from "node:assert/strict";
import { test } from "node:test";
import { getHue, getInitials } from "./speakers.ts";

test("takes the initials of the first two words", () => {
  for (const [name, initials] of [
    ["ana  maria  silva", "AM"],
    ["Øyvind", "Ø"],
    ["🦊 fox", "🦊F"],
    ["", "?"],
  ] as const) {
    assert.equal(getInitials(name), initials, name);
  }
});

test("gives each name the hue that the hosted application gives it", () => {
  for (const [name, hue] of [
    ["", 135],
    ["Ana Silva", 255],
    ["Tomás Ferreira", 45],
  ] as const) {
    assert.equal(getHue(name), hue, name);
  }
});
