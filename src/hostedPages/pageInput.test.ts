/*
 * Drives the input handlers of a hosted page with emitted events and checks two results: which
 * input counts as a user gesture, and which page is given the focus. Both tests start from
 * openPage, which selects the workspace before it installs the handlers.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import type { BrowserWindow } from "electron";
import { currentViewActions } from "../state/settings/currentView.shared.ts";
import { HERE, loadTabs, TestPage } from "../testing/testPages.ts";
import { consumeWorkspaceUserGesture } from "../workspaceContents/userGestures.ts";
import { installWorkspaceInput } from "./pageInput.ts";

function openPage(t: TestContext, tabId?: string) {
  loadTabs("a");
  currentViewActions.selectServer(HERE);
  // Holds only what the handlers need here. Its contents have no `focus`, so falling back to the
  // root page would throw.
  const rootWindow = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    webContents: new EventEmitter(),
  });
  const page = Object.assign(new TestPage(t, tabId), { focus: t.mock.fn() });
  installWorkspaceInput(page.contents, rootWindow as unknown as BrowserWindow);
  return page;
}

test("only a new key press or a button press is a user gesture", (t) => {
  const page = openPage(t).show();
  for (const [event, input, expected] of [
    ["before-input-event", { type: "keyDown", key: "a", isAutoRepeat: false }, true],
    ["before-input-event", { type: "keyDown", key: "a", isAutoRepeat: true }, false],
    ["before-input-event", { type: "keyUp", key: "a", isAutoRepeat: false }, false],
    ["before-mouse-event", { type: "mouseDown" }, true],
    ["before-mouse-event", { type: "mouseMove" }, false],
    ["before-mouse-event", { type: "mouseWheel" }, false],
  ] as const) {
    page.emit(event, {}, input);
    // Consuming also clears the mark, so the repeated key does not inherit the gesture of the
    // press before it.
    assert.equal(consumeWorkspaceUserGesture(page.contents), expected, JSON.stringify(input));
  }
});

test("a hidden page that takes the focus hands it to the shown one", (t) => {
  const [shown, hidden] = [openPage(t).show(), openPage(t, "a")];
  shown.emit("focus");
  hidden.emit("focus");
  // The shown page's own focus event adds no call; otherwise the count would be 2.
  assert.equal(shown.focus.mock.callCount(), 1);
});
