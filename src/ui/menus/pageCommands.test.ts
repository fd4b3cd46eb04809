/*
 * Runs the Back command on a fake page whose history can go back, and expects exactly one step.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { BrowserWindow } from "electron";
import { setCurrentViewState } from "../../state/settings/currentView.shared.ts";
import { HERE, loadTabs, TestPage } from "../../testing/testPages.ts";
import { stepActiveHistory } from "./pageCommands.ts";

test("goes back from a page that is hidden by its error screen", async (t) => {
  loadTabs("notes*");
  setCurrentViewState({ url: HERE });
  const navigationHistory = { canGoBack: () => true, goBack: t.mock.fn() };
  Object.assign(new TestPage(t, "notes"), { navigationHistory });
  // The window is an empty object, so calling one of its methods on this path would throw.
  await stepActiveHistory({} as BrowserWindow, "Back");
  assert.equal(navigationHistory.goBack.mock.callCount(), 1);
});
