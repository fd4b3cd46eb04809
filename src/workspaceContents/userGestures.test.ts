/*
 * Drives the gesture and media continuation marks through ageing, use, overflow and loss. The
 * marks live in module-level maps that all these tests share, keyed by `WebContents` id. A test
 * marks a page, changes one condition and then reads the mark back, and since an expired or
 * consumed mark is deleted by that read, the order of the assertions matters.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { BrowserWindow, WebContents } from "electron";
import { TestPage } from "../testing/testPages.ts";
import { captureWorkspacePermissionLifetime } from "./documentLifetimes.ts";
import {
  consumeWorkspaceUserGesture,
  forgetGesturesWhenUserLeaves,
  forgetWorkspaceUserGesture,
  hasRecentWorkspaceNativeMediaContinuation,
  hasRecentWorkspaceUserGesture,
  markWorkspaceNativeMediaContinuation,
  markWorkspaceUserGesture,
} from "./userGestures.ts";

test("a gesture counts for five seconds, and not at all once the clock is set back", (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  const { contents } = new TestPage(t);
  for (const [age, counts] of [
    [5000, true],
    [5001, false],
    [-1, false],
  ] as const) {
    // Every row starts from the same moment, so 5000 is read at 15,000 and still counts, while
    // 5001 is read at 15,001 and does not. The row with -1 reads at 9,999, before the mark was
    // made.
    t.mock.timers.setTime(10_000);
    markWorkspaceUserGesture(contents);
    t.mock.timers.setTime(10_000 + age);
    assert.equal(hasRecentWorkspaceUserGesture(contents), counts, `${age} ms`);
  }
  // The failed read at 9,999 deleted the mark, so returning to the moment of marking does not
  // revive it.
  t.mock.timers.setTime(10_000);
  assert.equal(hasRecentWorkspaceUserGesture(contents), false);
});

test("a gesture serves one action, and only an explicit flag overrules it", (t) => {
  const { contents } = new TestPage(t);
  markWorkspaceUserGesture(contents);
  // An explicit false returns before the mark is deleted, so the next call still finds it.
  assert.equal(consumeWorkspaceUserGesture(contents, { userGesture: false }), false);
  // These details carry no `userGesture`, so the mark decides, and this call uses it up.
  assert.equal(consumeWorkspaceUserGesture(contents, { isMainFrame: true }), true);
  assert.equal(consumeWorkspaceUserGesture(contents), false);
  assert.equal(consumeWorkspaceUserGesture(contents, { userGesture: true }), true);
});

test("the 129th page displaces the one that was marked longest ago", () => {
  const pages = Array.from({ length: 129 }, (_, index) => ({ id: 1000 + index }) as WebContents);
  // The first 128 pages fill the limit. Marking page 0 again makes it the newest, so page 128
  // pushes out page 1, by then the oldest.
  for (const page of [...pages.slice(0, 128), pages[0]!, pages[128]!]) markWorkspaceUserGesture(page);
  assert.deepEqual(
    pages.filter((page) => !hasRecentWorkspaceUserGesture(page)),
    [pages[1]],
  );
});

test("leaving the page forgets its gestures, and cancels its requests unless only the focus left", (t) => {
  // The `hide` handler forgets only when `isWindowOnScreen` says no, hence a window that reports
  // itself as not visible.
  const window = Object.assign(new EventEmitter(), { isVisible: () => false, isMinimized: () => false });
  t.after(forgetGesturesWhenUserLeaves(window as unknown as BrowserWindow));
  const { contents } = new TestPage(t).show();
  for (const [occasion, leave, staysPending] of [
    ["blur", () => window.emit("blur"), true],
    ["hide", () => window.emit("hide"), false],
    ["minimize", () => window.emit("minimize"), false],
    ["new document", () => forgetWorkspaceUserGesture(contents), false],
    ["another tab", () => new TestPage(t, "other").show(), false],
  ] as const) {
    // Each departure clears both marks, so every row has to set them again.
    markWorkspaceUserGesture(contents);
    markWorkspaceNativeMediaContinuation(contents);
    // Has to be captured before the user leaves, because it reports whether a request made at this
    // moment is still valid later.
    const isPending = captureWorkspacePermissionLifetime(contents);
    leave();
    assert.equal(hasRecentWorkspaceUserGesture(contents), false, occasion);
    assert.equal(hasRecentWorkspaceNativeMediaContinuation(contents), false, occasion);
    assert.equal(isPending(), staysPending, occasion);
  }
});
