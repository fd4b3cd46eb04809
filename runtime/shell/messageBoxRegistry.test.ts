/*
 * Opens message boxes through Electron's `dialog`, settles them through the registry's controls or
 * an abort signal, and compares what the promises yield. The registry is shared by the tests, so
 * each has to leave no box open and no answer waiting for the next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { dialog } from "electron";
import { messageBoxControls as boxes } from "./messageBoxRegistry.ts";

test("several boxes stay open side by side and are answered in any order", async () => {
  const first = dialog.showMessageBox({ message: "First", buttons: ["Yes", "No"] });
  const second = dialog.showMessageBox({ message: "Second", checkboxLabel: "Again", checkboxChecked: true });
  const [firstBox, secondBox] = boxes.list();
  assert.deepEqual([firstBox?.message, secondBox?.message], ["First", "Second"]);
  // Without `buttons` the box has a lone "OK" at index 0, and the check box keeps its initial
  // state because the answer does not mention it.
  boxes.answer(secondBox!.id, { button: "OK" });
  assert.deepEqual(await second, { response: 0, checkboxChecked: true });
  assert.equal(boxes.list().length, 1);
  // The unknown button is refused before the box closes, so the box can still be answered below.
  assert.throws(() => boxes.answer(firstBox!.id, { button: "Maybe" }), /Yes, No/);
  boxes.answer(firstBox!.id, { button: 0 });
  assert.deepEqual(await first, { response: 0, checkboxChecked: false });
});

test("Escape presses the cancel button and keeps the check box", async () => {
  // An explicit `cancelId` wins, then the first label that reads "Cancel" or "No", then index 0.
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

test("a signal closes its box as Escape does, also one that was aborted before", async () => {
  const abort = new AbortController();
  const options = { message: "?", buttons: ["Go", "Cancel"], signal: abort.signal };
  const open = dialog.showMessageBox(options);
  abort.abort();
  assert.equal((await open).response, 1);
  assert.equal((await dialog.showMessageBox(options)).response, 1);
  assert.deepEqual(boxes.list(), []);
});

test("answers given beforehand go to the next boxes, one each", async () => {
  // The empty second answer counts as Escape, which finds "No" at index 2.
  boxes.answerNext({ button: 1 }, {});
  const show = () => dialog.showMessageBox({ message: "?", buttons: ["A", "B", "No"] });
  assert.deepEqual([(await show()).response, (await show()).response], [1, 2]);
});
