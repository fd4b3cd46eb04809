/*
 * Checks which menu entries `fitMenuItems` shortens, fills in or drops.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fitMenuItems, menuHeader, menuItem, SEPARATOR } from "./popupMenu.ts";

test("cuts long labels between characters, fills blank ones and drops items whose id does not fit", () => {
  const items = [
    menuHeader(`${"a".repeat(198)}🦉 and more`),
    menuItem("blank", " \n"),
    menuItem("x".repeat(513), "Too long an id"),
    SEPARATOR,
  ];
  // The owl takes two UTF-16 units, so it goes as a whole and 198 letters remain before the
  // ellipsis.
  assert.deepEqual(fitMenuItems(items), [
    menuHeader(`${"a".repeat(198)}…`),
    menuItem("blank", "…"),
    SEPARATOR,
  ]);
});
