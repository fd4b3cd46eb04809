/*
 * Closes tabs through the request functions and checks which ones remain. The pages are in a
 * meeting where a question is wanted, and `answerQuestions` plays the user, sometimes changing the
 * tabs before it answers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import {
  answerQuestions,
  GO_AHEAD,
  HERE,
  loadTabs,
  readTabs,
  STAY,
  TestPage,
} from "../../testing/testPages.ts";
import { requestWorkspaceTabClose, requestWorkspaceTabsClose } from "./workspaceTabs.ts";

test("only a tab that is there can be closed: by its id, or as the active one", async () => {
  loadTabs("a", "b*");
  assert.equal(await requestWorkspaceTabClose(HERE, HOME_TAB_ID), false);
  assert.equal(await requestWorkspaceTabClose("https://nowhere.example/", "a"), false);
  assert.equal(await requestWorkspaceTabsClose("https://nowhere.example/", undefined), false);
  // Without an id the active tab `b` is closed, and `a` becomes active.
  assert.equal(await requestWorkspaceTabClose(HERE, undefined), true);
  assert.deepEqual(readTabs(), ["a*"]);
});

test("a yes doesn't close a page that took the place of the one that was asked about", async (t) => {
  loadTabs("a*");
  const page = new TestPage(t, "a").joinMeeting();
  answerQuestions(t, () => {
    page.destroy();
    // The new page has the same tab id, so the id alone can't show that the answer was meant for
    // another page.
    new TestPage(t, "a").joinMeeting();
    return GO_AHEAD;
  });
  // True although the tab stays open: the result doesn't tell whether it was closed.
  assert.equal(await requestWorkspaceTabClose(HERE, "a"), true);
  assert.deepEqual(readTabs(), ["a*"]);
});

test("of several tabs the one that was active is asked about last, and a no keeps that one alone", async (t) => {
  for (const [keep, atEachQuestion, left] of [
    ["c", ["a b c* d", "a c* d", "a c*"], ["a", "c*"]],
    [undefined, ["a* b c d", "a* d", "a*"], ["a*"]],
  ] as const) {
    loadTabs("a*", "b", "c", "d");
    // `c` gets no page, so the second row closes it without a question.
    for (const id of ["a", "b", "d"]) new TestPage(t, id).joinMeeting();
    const seen: string[] = [];
    // `push` returns the new length, so the first two questions get a yes and the third a no.
    answerQuestions(t, () => (seen.push(readTabs().join(" ")) < 3 ? GO_AHEAD : STAY));
    assert.equal(await requestWorkspaceTabsClose(HERE, keep), true);
    assert.deepEqual([seen, readTabs()], [atEachQuestion, left]);
  }
});
