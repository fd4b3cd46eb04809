import assert from "node:assert/strict";
import { test } from "node:test";
import { setActiveServerWebContentsView } from "../serverView/views/activation.ts";
import { host, mountLoaded, settle, tab } from "../testing/testViews.ts";
import { holdFocusForDialog, noteFocusedPage, returnFocusAfterDialog } from "./pageFocus.ts";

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
  activate();
  host.blur();
  await settle();
  assert.deepEqual(page.calls.splice(0), []);

  holdFocusForDialog();
  activate();
  await settle();
  assert.deepEqual(page.calls.splice(0), []);
  returnFocusAfterDialog();
  assert.deepEqual(page.calls.splice(0), ["focus"]);

  noteFocusedPage(host.webContents);
  host.blur();
  activate();
  await settle();
  assert.deepEqual(page.calls, [], "the user had left the page");
});
