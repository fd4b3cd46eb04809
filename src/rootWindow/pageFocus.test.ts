/*
 * Checks which page gets the focus back after window activation, a dialog or the removal of a
 * view. The tests drive a fake window and read the calls recorded on the page, with `settle`
 * letting pending events and tasks run first.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setActiveServerWebContentsView } from "../serverView/views/activation.ts";
import { host, mountLoaded, settle, tab, viewOf } from "../testing/testViews.ts";
import {
  holdFocusForDialog,
  noteFocusedPage,
  removePageView,
  requestPageFocus,
  returnFocusAfterDialog,
} from "./pageFocus.ts";

test("a page keeps the focus although Electron focuses the root page on each activation", async () => {
  const page = await mountLoaded();
  setActiveServerWebContentsView(tab());
  await settle();
  noteFocusedPage(page.contents);
  const activate = () => {
    host.focus();
    noteFocusedPage(host.webContents);
  };
  // Hidden again before the window's 'focus' event.
  host.blur();
  // The window's 'focus' event has not been handled yet, so the note about the root page is
  // ignored and the earlier page stays remembered.
  activate();
  host.blur();
  await settle();
  // `splice(0)` also empties the record, so each later check sees only new calls.
  assert.deepEqual(page.calls.splice(0), []);

  holdFocusForDialog();
  activate();
  await settle();
  assert.deepEqual(page.calls.splice(0), []);
  returnFocusAfterDialog();
  assert.deepEqual(page.calls.splice(0), ["focus"]);

  // The window is active now, so focus on the root page counts as the user's choice and the
  // remembered page is forgotten.
  noteFocusedPage(host.webContents);
  host.blur();
  activate();
  await settle();
  assert.deepEqual(page.calls, [], "the user had left the page");
});

test("does not raise the window if the user has left it and its 'blur' event is still to come", async (t) => {
  const page = await mountLoaded();
  host.focus();
  await settle();
  page.calls.splice(0);
  // Imitates the gap in which `isFocused()` is already false but no 'blur' event has reset the
  // activation flag.
  const { mock } = t.mock.method(host, "isFocused", () => false);
  requestPageFocus(page.contents);
  await settle();
  assert.deepEqual(page.calls, []);
  mock.restore();
  requestPageFocus(page.contents);
  await settle();
  assert.deepEqual(page.calls, ["focus"]);
});

test("a page that was removed while the window was in the background does not get the focus", async () => {
  const page = await mountLoaded();
  requestPageFocus(page.contents);
  host.blur();
  await settle();
  removePageView(host, viewOf(), page.contents);
  page.calls.splice(0);
  host.focus();
  await settle();
  assert.deepEqual(page.calls, []);
});
