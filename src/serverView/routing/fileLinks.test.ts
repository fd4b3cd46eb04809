/*
 * Exercises the queue of clicked file links against fake pages whose `downloadURL` records what it
 * is asked for. Three of the tests read the queue itself, and the regional one reads the URL that
 * reaches the page. `createFileLinks` is called afresh in each test, so no waiting link leaks from
 * one to the next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { WORKSPACE_VIEW_USER_LOGGED_IN } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { HERE, loadTabs, TestPage, THERE } from "../../testing/testPages.ts";
import { createFileLinks } from "./fileLinks.ts";

const FILE = `${HERE}api/v1/file/report.pdf?file_hash=1`;

test("a file link waits until its workspace is signed in and shows a page, and is then downloaded once", (t) => {
  loadTabs();
  const { downloadFileLink, startFileDownloads, getWaitingFileLinks } = createFileLinks();
  const downloads: unknown[] = [];
  const downloader = { downloadURL: (url: string) => downloads.push(url) };
  const report = (userLoggedIn: boolean) =>
    dispatch({ type: WORKSPACE_VIEW_USER_LOGGED_IN, payload: { url: HERE, userLoggedIn } });

  // This page of another workspace records into the same array, so a link handed to the wrong
  // workspace would show up there.
  Object.assign(new TestPage(t, "other", THERE), downloader);
  const page = Object.assign(new TestPage(t, "tab", HERE, HERE, { hasDocument: false }), downloader);
  downloadFileLink(HERE, FILE);
  report(false);
  page.emit("did-navigate");
  startFileDownloads();
  assert.deepEqual([downloads, getWaitingFileLinks()], [[], [FILE]]);

  // Nothing but the sign-in state changes between the two checks, so that alone held the link
  // back.
  report(true);
  startFileDownloads();
  startFileDownloads();
  assert.deepEqual([downloads, getWaitingFileLinks()], [[FILE], []]);
});

test("a file of a regional workspace is downloaded from the host that its page shows", (t) => {
  const { downloadFileLink } = createFileLinks();
  const [own, regional] = [PRODUCTION_ROOT, REGIONAL_AUTHORITY].map((root) => `https://larkspur.${root}/`);
  const downloads: string[] = [];
  // The page belongs to the `own` workspace but reports the regional address, from which the
  // download must take its origin.
  const downloader = { downloadURL: (url: string) => downloads.push(url), url: regional };
  Object.assign(new TestPage(t, "tab", own), downloader);
  downloadFileLink(own!, `${own}api/v1/file/report.pdf?file_hash=1`);
  assert.deepEqual(downloads, [`${regional}api/v1/file/report.pdf?file_hash=1`]);
});

test("keeps the latest 32 waiting links", () => {
  const { downloadFileLink, getWaitingFileLinks } = createFileLinks();
  // Adds 33 links, numbered 0 to 32. The last one pushes out number 0, so number 1 becomes the
  // oldest.
  for (let count = 0; count <= 32; count += 1) downloadFileLink(HERE, `${FILE}${count}`);
  assert.deepEqual([getWaitingFileLinks().length, getWaitingFileLinks()[0]], [32, `${FILE}1`]);
});

test("a waiting link counts once however often it is clicked, and only for 10 minutes", (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const { downloadFileLink, getWaitingFileLinks } = createFileLinks();
  downloadFileLink(THERE, FILE);
  downloadFileLink(HERE, FILE);
  t.mock.timers.setTime(MS_PER_MINUTE);
  downloadFileLink(HERE, FILE);
  assert.deepEqual(getWaitingFileLinks(), [FILE, FILE]);
  // The first link is now exactly 10 minutes old and expires. The other was clicked again at
  // minute 1, which restarted its time, so it lasts until minute 11.
  t.mock.timers.setTime(10 * MS_PER_MINUTE);
  assert.deepEqual(getWaitingFileLinks(), [FILE]);
  t.mock.timers.setTime(11 * MS_PER_MINUTE);
  assert.deepEqual(getWaitingFileLinks(), []);
});
