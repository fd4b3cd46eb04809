/*
 * Checks when a reload or navigation request asks the user, loads the page or does nothing. Fake
 * pages record what they are told to load, and message boxes are answered by a callback, which can
 * also change the pages while the box is open.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { BrowserWindow } from "electron";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../palvixProtocol/serviceHostNames.shared.ts";
import { answerMessageBoxes, CANCEL, CONFIRM, HERE, TestPage, THERE } from "../testing/testPages.ts";
import { noteLoadGivenUp } from "../workspaceContents/pageState.ts";
import { navigateView, reloadView } from "./viewRequestHandlers.ts";

const window = { isDestroyed: () => true } as BrowserWindow;
const tab = { serverId: HERE, tabId: "a" };

test("does not reload or navigate a page that replaced the one the user confirmed", async (t) => {
  const pages = [new TestPage(t, "a").joinMeeting()];
  answerMessageBoxes(t, () => {
    // The new page takes over the same tab id while the box is open, so the confirmed contents are
    // no longer the tab's.
    pages.push(new TestPage(t, "a").joinMeeting());
    return CONFIRM;
  });
  await reloadView(tab, window);
  await navigateView({ ...tab, url: `${HERE}on` }, window);
  // Three lists are the first page and one replacement for each box, which also proves that both
  // requests asked.
  assert.deepEqual(
    pages.map(({ loads }) => loads),
    [[], [], []],
  );
});

test("opens a link in a page that moves on by itself before the user is asked anything", async (t) => {
  for (const move of [
    (page: TestPage) => Object.assign(page, { url: `${HERE}latest` }),
    (page: TestPage) => page.navigate(),
  ]) {
    const page = new TestPage(t, "a");
    // Not awaited yet, so that the page moves while the request is still pending.
    const answer = navigateView({ ...tab, url: `${HERE}linked` }, window);
    move(page);
    await answer;
    assert.deepEqual(page.loads, [`${HERE}linked`]);
  }
});

test("prompts only for a navigation to a different URL in the same workspace", async (t) => {
  const page = new TestPage(t, "a").joinMeeting();
  const asked = answerMessageBoxes(t, () => CANCEL);
  // The first URL belongs to another workspace and is dropped, the second equals the shown one but
  // for its slash, and only the third asks. Cancelling it leaves `loads` empty.
  for (const url of [THERE, `${HERE}a/`, `${HERE}b`]) await navigateView({ ...tab, url }, window);
  assert.deepEqual([page.loads, asked.length], [[], 1]);
});

test("loads the URL that a tab already shows only if the page has crashed or failed", async (t) => {
  const url = `${HERE}a`;
  const page = new TestPage(t, "a");
  for (const [state, enter, loads] of [
    ["loaded", () => {}, []],
    ["crashed", () => page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 1 }), [url]],
    ["server error", () => page.emit("did-navigate", {}, url, 503), [url]],
    ["no answer", () => noteLoadGivenUp(page.startLoad(url).contents, { errno: -7 }), [url]],
  ] as const) {
    enter();
    await navigateView({ ...tab, url }, window);
    // `splice` empties the record, so each row sees only its own loads.
    assert.deepEqual(page.loads.splice(0), loads, state);
  }
});

test("loads the page that a tab is leaving, but not one that it is already loading", async (t) => {
  const page = new TestPage(t, "a").startLoad(`${HERE}b`);
  await navigateView({ ...tab, url: `${HERE}b` }, window);
  assert.deepEqual(page.loads, []);
  // The tab still shows this page, but the comparison is with the address it is heading for, so it
  // counts as elsewhere.
  await navigateView({ ...tab, url: `${HERE}a` }, window);
  assert.deepEqual(page.loads, [`${HERE}a`]);
});

test("a link to the page that a tab shows on the regional host neither asks nor loads it again", async (t) => {
  const serverUrl = `https://larkspur.${PRODUCTION_ROOT}/`;
  const page = new TestPage(t, "a", serverUrl).joinMeeting();
  // The host differs from the server's, so the two addresses match only once the page's is put on
  // the server's origin.
  page.url = `https://larkspur.${REGIONAL_AUTHORITY}/meetings/7?token=secret`;
  const asked = answerMessageBoxes(t, () => CANCEL);
  const url = `${serverUrl}meetings/7?token=secret`;
  await navigateView({ serverId: serverUrl, tabId: "a", url }, window);
  assert.deepEqual([page.loads, asked.length], [[], 0]);
});
