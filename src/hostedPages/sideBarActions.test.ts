import assert from "node:assert/strict";
import { test } from "node:test";
import { type BrowserWindow, clipboard } from "electron";
import {
  SERVER_TAB_URL_UPDATED,
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
} from "../store/actions.shared.ts";
import { dispatch, getState } from "../store/store.shared.ts";
import { answerMessageBoxes, CANCEL, CONFIRM, HERE, loadTabs, TestPage } from "../testing/testPages.ts";
import { registerWorkspaceActionListeners } from "./sideBarActions.ts";

registerWorkspaceActionListeners({ isDestroyed: () => true } as BrowserWindow);

async function choose(type: string): Promise<void> {
  dispatch({ type, payload: HERE });
  await new Promise(setImmediate);
}

test("keeps a workspace if a prompt is declined or its pages change during the prompts", async (t) => {
  loadTabs("a", "b");
  const [home, tab] = [new TestPage(t).joinMeeting(), new TestPage(t, "a").joinMeeting()];
  const atSecondQuestion = {
    declined: () => CANCEL,
    "an already confirmed page navigates": () => Object.assign(home, { url: `${HERE}on` }) && CONFIRM,
    "a tab opens": () => new TestPage(t, "b") && CONFIRM,
    "a tab closes": () => tab.destroy() ?? CONFIRM,
  };
  for (const [name, answer] of Object.entries(atSecondQuestion)) {
    const asked = answerMessageBoxes(t, (count) => (count === 1 ? CONFIRM : answer()));
    await Promise.all([choose(SIDE_BAR_SERVER_REMOVE), choose(SIDE_BAR_SERVER_REMOVE)]);
    assert.deepEqual([asked.length, getState().servers[0]?.url], [2, HERE], name);
  }
});

test("reloads the active tab's page, falling back to the home page", async (t) => {
  loadTabs("a*");
  const [home, tab] = [new TestPage(t), new TestPage(t, "a").joinMeeting()];
  answerMessageBoxes(t, (count) => (count === 1 ? CANCEL : CONFIRM));
  await choose(SIDE_BAR_SERVER_RELOAD);
  tab.show();
  await choose(SIDE_BAR_SERVER_RELOAD);
  await choose(SIDE_BAR_SERVER_RELOAD);
  assert.deepEqual([home.loads, tab.loads], [["reload"], ["reload"]]);
});

test("copies the active tab's last URL, without userhash, when the workspace has no view", async () => {
  loadTabs("a*");
  dispatch({
    type: SERVER_TAB_URL_UPDATED,
    payload: { serverUrl: HERE, tabId: "a", url: `${HERE}b?userhash=mara` },
  });
  await choose(SIDE_BAR_SERVER_COPY_URL);
  assert.equal(await clipboard.readText(), `${HERE}b`);
});
