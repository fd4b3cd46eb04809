import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { PAGE_LEAVING_CHANNEL } from "../ipc/pageLeaving.shared.ts";
import { answerQuestions, GO_AHEAD, HERE, STAY, TestPage, THERE } from "../testing/testPages.ts";
import { confirmWorkspaceDocumentDisruption } from "../workspaceContents/disruptionGuard.ts";
import { isWorkspaceReloadAllowed } from "../workspaceContents/pageConsent.ts";
import { askBeforeLosingWork } from "./unsavedWork.ts";

function openPage(t: TestContext) {
  const page = new TestPage(t);
  const openedBeside: string[] = [];
  askBeforeLosingWork(page.contents, (url) => !url.startsWith(HERE) && openedBeside.push(url) > 0);
  return {
    page,
    openedBeside,
    setOut: (url: string | null) => page.ipc.emit(PAGE_LEAVING_CHANNEL, { senderFrame: page.mainFrame }, url),
    /** The page's handler refuses. */
    async refuse(): Promise<"goes" | "stays"> {
      const preventDefault = t.mock.fn();
      page.emit("will-prevent-unload", { preventDefault });
      await new Promise(setImmediate);
      return preventDefault.mock.callCount() > 0 ? "goes" : "stays";
    },
  };
}

test("an agreement overrules the page's handler, but not for whatever comes later", async (t) => {
  const { page, setOut, refuse } = openPage(t);
  const asked = answerQuestions(t, () => STAY);
  for (const [name, comeBetween, outcome] of [
    ["nothing", () => {}, "goes"],
    ["another document", () => page.navigate(), "stays"],
    ["the question before it is put away", () => isWorkspaceReloadAllowed(page.contents), "stays"],
    ["a form that it sends", () => setOut(null), "stays"],
  ] as const) {
    await confirmWorkspaceDocumentDisruption("navigate", page.contents);
    await comeBetween();
    assert.equal(await refuse(), outcome, name);
  }
  assert.deepEqual(asked, []);
});

test("a page that sets out by itself and refuses goes once the person says so", async (t) => {
  const { page, setOut, refuse } = openPage(t);
  page.show();
  const asked = answerQuestions(t, (count) => (count === 1 ? STAY : GO_AHEAD));
  for (const path of ["declined", "agreed"]) {
    setOut(HERE + path);
    assert.equal(await refuse(), "stays");
  }
  assert.deepEqual([page.loads, await refuse(), asked.length], [[`${HERE}agreed`], "goes", 2]);
});

test("nobody is asked for a page that isn't shown, a link that opens beside it, or a way long given up", async (t) => {
  const { page, openedBeside, setOut, refuse } = openPage(t);
  const asked = answerQuestions(t, () => GO_AHEAD);
  setOut(HERE);
  await refuse();
  page.show();
  setOut(THERE);
  await refuse();
  setOut(THERE);
  page.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false });
  await refuse();
  assert.deepEqual([asked, page.loads, openedBeside], [[], [], [THERE]]);
});
