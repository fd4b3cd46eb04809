/*
 * Runs the closing functions against the store, with test pages in a meeting and scripted answers
 * to the message boxes. The tab lists show what was closed and, in the last test, in which order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import {
  answerMessageBoxes,
  CANCEL,
  CONFIRM,
  HERE,
  loadTabs,
  readTabs,
  TestPage,
} from "../../testing/testPages.ts";
import { requestWorkspaceTabClose, requestWorkspaceTabsClose } from "./closeTabs.ts";

test("closes an existing tab by id or the active tab, and returns false for any other", async () => {
  loadTabs("a", "b*");
  assert.equal(await requestWorkspaceTabClose(HERE, HOME_TAB_ID), false);
  assert.equal(await requestWorkspaceTabClose("https://nowhere.example/", "a"), false);
  assert.equal(await requestWorkspaceTabsClose("https://nowhere.example/", undefined), false);
  assert.equal(await requestWorkspaceTabClose(HERE, undefined), true);
  assert.deepEqual(readTabs(), ["a*"]);
});

test("does not close a page that replaced the one the user confirmed", async (t) => {
  loadTabs("a*");
  const page = new TestPage(t, "a").joinMeeting();
  // The swap happens while the question is open. The tab id still exists, but its contents differ
  // from those confirmed, so nothing is removed.
  answerMessageBoxes(t, () => {
    page.destroy();
    new TestPage(t, "a").joinMeeting();
    return CONFIRM;
  });
  // True says that the tab was found, not that it was closed.
  assert.equal(await requestWorkspaceTabClose(HERE, "a"), true);
  assert.deepEqual(readTabs(), ["a*"]);
});

test("closes the active tab last, and keeps only the tab whose prompt was declined", async (t) => {
  // In both rounds a was active at the start, so the order is b, c, d, a, without c where it is
  // kept. Tab c has no page and closes without a question.
  for (const [keep, atEachQuestion, left] of [
    ["c", ["a b c* d", "a c* d", "a c*"], ["a", "c*"]],
    [undefined, ["a* b c d", "a* d", "a*"], ["a*"]],
  ] as const) {
    loadTabs("a*", "b", "c", "d");
    for (const id of ["a", "b", "d"]) new TestPage(t, id).joinMeeting();
    const seen: string[] = [];
    // `push` returns the new length, so the first two questions are confirmed and the third, about
    // a, is declined.
    answerMessageBoxes(t, () => (seen.push(readTabs().join(" ")) < 3 ? CONFIRM : CANCEL));
    assert.equal(await requestWorkspaceTabsClose(HERE, keep), true);
    assert.deepEqual([seen, readTabs()], [atEachQuestion, left]);
  }
});
