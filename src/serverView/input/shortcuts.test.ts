/*
 * Feeds made-up key input to the shortcut handler and compares whether the key was consumed and
 * which tabs are left. Without a page argument, `press` acts like the root page, so the key
 * applies to the selected workspace. An asterisk marks the active tab, and a list without one
 * means that the home tab is active.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Input, webContents } from "electron";
import { setCurrentViewState } from "../../state/settings/currentView.shared.ts";
import {
  answerMessageBoxes,
  CANCEL,
  CONFIRM,
  HERE,
  loadTabs,
  readTabs,
  TestPage,
} from "../../testing/testPages.ts";
import { handleTabShortcutInput } from "./shortcuts.ts";

/** Returns true if the key was consumed with `preventDefault`. */
async function press(input: Partial<Input>, page?: TestPage): Promise<boolean> {
  let isConsumed = false;
  const event = { preventDefault: () => (isConsumed = true), defaultPrevented: false };
  handleTabShortcutInput(event, { type: "keyDown", ...input } as Input, page?.id);
  // The handler returns nothing to await, so this lets an answered confirmation and the reload
  // after it run first.
  await new Promise(setImmediate);
  return isConsumed;
}

setCurrentViewState({ url: HERE });

test("passes a shortcut on to the page when it has nothing to act on", async (t) => {
  t.mock.property(process, "platform", "linux");
  // With three tabs, "4" gives index 2, the last one, while "5" gives index 3 and is passed on.
  // "9" without tabs gives index -1, the home tab, and is consumed.
  for (const [before, key, isConsumed, after] of [
    [[], "Tab", false, []],
    [["a"], "Tab", true, ["a*"]],
    [["a", "b*"], "PageDown", true, ["a", "b"]],
    [["a", "b"], "PageUp", true, ["a", "b*"]],
    [[], "9", true, []],
    [["a", "b", "c"], "4", true, ["a", "b", "c*"]],
    [["a", "b", "c"], "5", false, ["a", "b", "c"]],
    [["a"], "w", true, ["a"]],
    [["a*"], "w", true, []],
    [["a*"], "r", false, ["a*"]],
    [["a*"], "+", false, ["a*"]],
  ] as const) {
    loadTabs(...before);
    assert.deepEqual(
      [await press({ key, control: true }), readTabs()],
      [isConsumed, after],
      `${before}: ${key}`,
    );
  }
  assert.equal(await press({ key: "3", control: true, shift: true }), false, "there is no third workspace");
});

test("on macOS, leaves Cmd+W to the menu when the home tab is active", async (t) => {
  t.mock.property(process, "platform", "darwin");
  loadTabs("a");
  assert.equal(await press({ key: "w", meta: true }), false);
  // A repeat is consumed before the tabs are looked at, so the same state gives a different result
  // here.
  assert.equal(
    await press({ key: "w", meta: true, isAutoRepeat: true }),
    true,
    "an auto-repeat after closing the last tab is swallowed",
  );
});

test("reloads only after confirmation, and not on auto-repeat", async (t) => {
  t.mock.property(process, "platform", "linux");
  loadTabs();
  assert.equal(await press({ key: "F5" }), true, "F5 is swallowed even with no page to reload");
  // Hidden, as behind an error screen.
  const page = new TestPage(t).joinMeeting();
  t.mock.method(webContents, "fromId", () => page.contents);
  const asked = answerMessageBoxes(t, (count) => (count === 1 ? CANCEL : CONFIRM));
  // The first question is cancelled and the next two are confirmed, hence two loads from three
  // questions. The second row has no page id and goes through the active tab instead.
  for (const [input, from] of [
    [{ key: "F5", shift: true }, page],
    [{ key: "F5", shift: true }, undefined],
    [{ key: "r", control: true }, page],
    [{ key: "r", control: true, isAutoRepeat: true }, page],
  ] as const) {
    assert.equal(await press(input, from), true);
  }
  assert.deepEqual([page.loads, asked.length], [["reload ignoring the cache", "reload"], 3]);
});
