/*
 * Checks when a page blocked by `beforeunload` may unload, when the user is asked and when nothing
 * happens. Each test reports a departure as the bridge would, emits 'will-prevent-unload' and
 * looks at whether the event was prevented, which in Electron lets the page unload. The agreement
 * to leave and the last noted attempt carry over between these steps, so their order is what the
 * tests are about.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { PAGE_LEAVING_CHANNEL } from "../ipc/pageLeaving.shared.ts";
import { answerMessageBoxes, CANCEL, CONFIRM, HERE, TestPage, THERE } from "../testing/testPages.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import { isWorkspaceReloadAllowed, leaveDocument } from "../workspaceContents/pageConsent.ts";
import { askBeforeLosingWork } from "./unsavedWork.ts";

function openPage(t: TestContext) {
  const page = new TestPage(t);
  const openedElsewhere: string[] = [];
  // Stands in for the navigation guard: a URL outside `HERE` is recorded and counts as taken over.
  askBeforeLosingWork(page.contents, (url) => !url.startsWith(HERE) && openedElsewhere.push(url) > 0);
  return {
    page,
    openedElsewhere,
    // A `null` URL stands for a departure without a known destination, such as a form submission.
    reportLeaving: (url: string | null) =>
      page.ipc.emit(PAGE_LEAVING_CHANNEL, { senderFrame: page.mainFrame }, url),
    /** Simulates the page's `beforeunload` handler blocking the navigation. */
    async preventUnload(): Promise<"unloads" | "stays"> {
      const preventDefault = t.mock.fn();
      page.emit("will-prevent-unload", { preventDefault });
      // The event is decided synchronously. This turn lets a prompt, and the repeated navigation
      // after it, finish before the test goes on.
      await new Promise(setImmediate);
      return preventDefault.mock.callCount() > 0 ? "unloads" : "stays";
    },
  };
}

test("the user's confirmation overrides beforeunload, but does not carry over to later actions", async (t) => {
  const { page, reportLeaving, preventUnload } = openPage(t);
  page.work = "unsaved";
  const asked = answerMessageBoxes(t, () => CONFIRM);
  // Each step between the confirmation and the blocked unload should cancel the agreement, except
  // the first, which does nothing. No attempt is noted in these cases, so "stays" comes without a
  // further question.
  for (const [name, intervene, outcome] of [
    ["nothing", () => {}, "unloads"],
    ["a new document", () => page.navigate(), "stays"],
    ["the consent check before a discard", () => isWorkspaceReloadAllowed(page.contents), "stays"],
    ["a form submission", () => reportLeaving(null), "stays"],
  ] as const) {
    await confirmWorkspaceDocumentDisruption("navigate", page.contents);
    await intervene();
    assert.equal(await preventUnload(), outcome, name);
  }
  // One question for each confirmation, and none from the blocked unloads.
  assert.equal(asked.length, 4);
});

test("asks when beforeunload refuses a reload that needed no dialog, and repeats that reload", async (t) => {
  const { page, reportLeaving, preventUnload } = openPage(t);
  const asked = answerMessageBoxes(t, () => CONFIRM);
  // A navigation of the page's own that never started must not be taken for the refused one.
  reportLeaving(`${HERE}stale`);
  await confirmWorkspaceDocumentDisruption("reload", page.contents);
  leaveDocument(page.contents, "reload", page.reload);
  // The first block asks, and the confirmed answer repeats the reload. That agreement lets the
  // second block through, which gives two loads but one question.
  assert.deepEqual([await preventUnload(), await preventUnload()], ["stays", "unloads"]);
  assert.deepEqual([page.loads, asked.length], [["reload", "reload"], 1]);
});

test("prompts when beforeunload blocks the page's own navigation, and leaves if confirmed", async (t) => {
  const { page, reportLeaving, preventUnload } = openPage(t);
  page.show();
  const asked = answerMessageBoxes(t, (count) => (count === 1 ? CANCEL : CONFIRM));
  for (const path of ["declined", "agreed"]) {
    reportLeaving(HERE + path);
    assert.equal(await preventUnload(), "stays");
  }
  // Only the second path is loaded. Its confirmation still holds, so the block that this load
  // would meet no longer stops it.
  assert.deepEqual([page.loads, await preventUnload(), asked.length], [[`${HERE}agreed`], "unloads", 2]);
});

test("does not prompt for a hidden page, a link that opens elsewhere, or a stale destination", async (t) => {
  const { page, openedElsewhere, reportLeaving, preventUnload } = openPage(t);
  const asked = answerMessageBoxes(t, () => CONFIRM);
  // The page has not been shown yet, so the attempt is dropped without a question.
  reportLeaving(HERE);
  await preventUnload();
  page.show();
  reportLeaving(THERE);
  await preventUnload();
  reportLeaving(THERE);
  // A main-frame navigation to a new document clears the noted attempt. The second report of
  // `THERE` is therefore not diverted, and `openedElsewhere` keeps a single entry.
  page.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false });
  await preventUnload();
  assert.deepEqual([asked, page.loads, openedElsewhere], [[], [], [THERE]]);
});
