/*
 * Drives the workspace menu through the store: each test dispatches an action and then checks what
 * the registered listeners did to the fake pages, the server list or the clipboard. The listeners
 * are registered once below and stay registered, so all tests share them. `loadTabs` is called
 * before pages are created in the menu tests, while `answerMessageBoxes` scripts the replies to
 * the prompts and collects the questions asked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type BrowserWindow, clipboard } from "electron";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { getServerId } from "../servers/serverIdentity.shared.ts";
import { views } from "../serverView/views/registry.ts";
import { isDeveloperModeEnabledAtom } from "../state/settings/settings.shared.ts";
import {
  SERVER_TAB_URL_UPDATED,
  SERVERS_LOADED,
  SIDE_BAR_REMOVE_SERVER_CLICKED,
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_OPEN_DEV_TOOLS,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
} from "../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../store/store.shared.ts";
import { answerMessageBoxes, CANCEL, CONFIRM, HERE, loadTabs, TestPage } from "../testing/testPages.ts";
import { registerWorkspaceActionListeners } from "./sideBarActions.ts";

registerWorkspaceActionListeners({ isDestroyed: () => true } as BrowserWindow);

/**
 * Dispatching does not return the listener's promise, so the `setImmediate` turn gives its awaited
 * steps time to settle before the caller asserts.
 */
async function choose(type: string): Promise<void> {
  dispatch({ type, payload: HERE });
  await new Promise(setImmediate);
}

test("keeps a workspace if a prompt is declined or its pages change during the prompts", async (t) => {
  loadTabs("a", "b");
  const [home, tab] = [new TestPage(t).joinMeeting(), new TestPage(t, "a").joinMeeting()];
  // The pages are in a meeting, so both raise a question. The closing case has to be last: it
  // destroys a page that the other cases need for their second question.
  const atSecondQuestion = {
    declined: () => CANCEL,
    "an already confirmed page navigates": () => Object.assign(home, { url: `${HERE}on` }) && CONFIRM,
    "a tab opens": () => new TestPage(t, "b") && CONFIRM,
    "a tab closes": () => tab.destroy() ?? CONFIRM,
  };
  for (const [name, answer] of Object.entries(atSecondQuestion)) {
    const asked = answerMessageBoxes(t, (count) => (count === 1 ? CONFIRM : answer()));
    // Chooses the entry twice in the same turn. The second choice is dropped while the first is
    // pending, so two questions are expected instead of four.
    await Promise.all([choose(SIDE_BAR_SERVER_REMOVE), choose(SIDE_BAR_SERVER_REMOVE)]);
    assert.deepEqual([asked.length, getState().servers[0]?.url], [2, HERE], name);
  }
});

test("hides a workspace whose pages change their URL while they are queried, as when they start", async (t) => {
  loadTabs("a");
  const [home, tab] = [new TestPage(t), new TestPage(t, "a")];
  const { executeJavaScript } = tab.mainFrame;
  // Changes both URLs at the moment the tab is queried, which is between the listing of the pages
  // and the final check that they are unchanged.
  tab.mainFrame.executeJavaScript = (code) => {
    for (const page of [home, tab]) page.url = `${HERE}chats`;
    return executeJavaScript(code);
  };
  await choose(SIDE_BAR_SERVER_REMOVE);
  assert.ok(getState().servers.every(({ url }) => url !== HERE));
});

test("hiding a workspace leaves another account's pages of the same workspace open", (t) => {
  // The records differ only in `workspaceUserId`, so this passes only if views are matched by
  // server id and not by URL.
  const servers = [1, 2].map((workspaceUserId) => ({ url: HERE, workspaceUserId }));
  dispatch({ type: SERVERS_LOADED, payload: { servers } });
  const [hidden, kept] = servers.map(getServerId) as [string, string];
  for (const serverId of [hidden, kept]) new TestPage(t, HOME_TAB_ID, serverId, HERE);
  dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: hidden });
  assert.deepEqual(
    Array.from(views.values(), ({ serverId }) => serverId),
    [kept],
  );
});

test("reloads the active tab's page, falling back to the home page", async (t) => {
  loadTabs("a*");
  const [home, tab] = [new TestPage(t), new TestPage(t, "a").joinMeeting()];
  // Three choices give two reloads. The first reaches the home page without a question, because
  // the tab is active but not shown. The second asks about the shown tab and is cancelled, and the
  // third is confirmed.
  answerMessageBoxes(t, (count) => (count === 1 ? CANCEL : CONFIRM));
  await choose(SIDE_BAR_SERVER_RELOAD);
  tab.show();
  await choose(SIDE_BAR_SERVER_RELOAD);
  await choose(SIDE_BAR_SERVER_RELOAD);
  assert.deepEqual([home.loads, tab.loads], [["reload"], ["reload"]]);
});

test("copies the active tab's last URL, without userhash, also if its page is still loading", async (t) => {
  loadTabs("a*");
  // In the first case the tab has no page. In the second its page reports an empty URL, so the
  // stored URL must be used as well.
  for (const [path, mount] of [
    ["b", () => {}],
    ["c", () => Object.assign(new TestPage(t, "a"), { url: "" })],
  ] as const) {
    const url = `${HERE}${path}?userhash=mara`;
    dispatch({ type: SERVER_TAB_URL_UPDATED, payload: { serverUrl: HERE, tabId: "a", url } });
    mount();
    await choose(SIDE_BAR_SERVER_COPY_URL);
    assert.equal(await clipboard.readText(), HERE + path);
  }
});

test("opens DevTools only in developer mode, waiting two seconds at most for a page", async (t) => {
  loadTabs();
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // The wait is 80 tries of 25 ms. A page mounted after 1975 ms is found by the try at 2000 ms,
  // while one mounted after 2000 ms comes too late.
  for (const [isDeveloper, mountedAfterMs, expected] of [
    [false, 0, 0],
    [true, 1975, 1],
    [true, 2000, 0],
  ] as const) {
    const wait = async (milliseconds: number) => {
      // Advances in single steps because the next 25 ms timer is created only after the previous
      // one has fired and its promise has continued. One large tick would complete just one try.
      for (let waited = 0; waited < milliseconds; waited += 25) {
        t.mock.timers.tick(25);
        await new Promise(setImmediate);
      }
    };
    desktopStore.set(isDeveloperModeEnabledAtom, isDeveloper);
    await choose(SIDE_BAR_SERVER_OPEN_DEV_TOOLS);
    await wait(mountedAfterMs);
    const page = Object.assign(new TestPage(t), { openDevTools: t.mock.fn() });
    await wait(25);
    assert.equal(page.openDevTools.mock.callCount(), expected, `after ${mountedAfterMs} ms`);
    // Without this, the next round would find the page at once and never wait.
    page.destroy();
  }
});
