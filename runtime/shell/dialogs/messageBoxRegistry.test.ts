/*
 * These tests open message boxes through Electron's `dialog` and play the user through
 * `messageBoxControls`, then check what the returned promise resolves to. The boxes and the queued
 * answers live in module state that all the tests share. Each test therefore has to answer every
 * box it opens, or a later `list()[0]` would pick up a leftover.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { dialog } from "electron";
import { messageBoxControls as boxes } from "./messageBoxRegistry.ts";

test("several message boxes can be open at once and answered in any order", async () => {
  const first = dialog.showMessageBox({ message: "First", buttons: ["Yes", "No"] });
  const second = dialog.showMessageBox({ message: "Second", checkboxLabel: "Again", checkboxChecked: true });
  const [firstBox, secondBox] = boxes.list();
  assert.deepEqual([firstBox?.message, secondBox?.message], ["First", "Second"]);
  // The second box names no buttons, so it gets the single default button "OK".
  boxes.answer(secondBox!.id, { button: "OK" });
  assert.deepEqual(await second, { response: 0, checkboxChecked: true });
  assert.equal(boxes.list().length, 1);
  // An unknown label throws before the box is closed, so the same box can still be answered below.
  assert.throws(() => boxes.answer(firstBox!.id, { button: "Maybe" }), /Yes, No/);
  boxes.answer(firstBox!.id, { button: 0 });
  assert.deepEqual(await first, { response: 0, checkboxChecked: false });
});

test("Escape selects the cancel button and still reports the checkbox state", async () => {
  const cases = [
    { options: { buttons: ["Save", "Discard", "Back"], cancelId: 2 }, response: 2 },
    { options: { buttons: ["Delete", "Cancel"] }, response: 1 },
    { options: { buttons: ["A", "B"] }, response: 0 },
  ];
  for (const { options, response } of cases) {
    const answer = dialog.showMessageBox({ message: "?", checkboxLabel: "Again", ...options });
    boxes.answer(boxes.list()[0]!.id, { checkboxChecked: true });
    assert.deepEqual(await answer, { response, checkboxChecked: true });
  }
});

test("an abort signal cancels the message box, even if it was already aborted", async () => {
  const abort = new AbortController();
  const options = { message: "?", buttons: ["Go", "Cancel"], signal: abort.signal };
  const open = dialog.showMessageBox(options);
  abort.abort();
  assert.equal((await open).response, 1);
  // The signal fires no second event, so this call resolves only because `aborted` is checked on
  // opening.
  assert.equal((await dialog.showMessageBox(options)).response, 1);
  assert.deepEqual(boxes.list(), []);
});

test("queued answers are used by later message boxes, one each", async () => {
  // The empty answer cancels, which selects "No" at index 2.
  boxes.answerNext({ button: 1 }, {});
  const show = () => dialog.showMessageBox({ message: "?", buttons: ["A", "B", "No"] });
  assert.deepEqual([(await show()).response, (await show()).response], [1, 2]);
});
