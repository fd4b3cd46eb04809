/*
 * Checks the page lookups and the active page through test pages that register, show and destroy
 * themselves.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { HERE, TestPage, THERE } from "../testing/testPages.ts";
import {
  getActiveWorkspaceTabContents,
  getWebContentsByServerReference,
  getWebContentsByServerUrl,
  subscribeActiveWorkspaceChange,
} from "./workspaceContents.ts";

test("finds a workspace's home page, falling back to another live page", (t) => {
  const [tab, home] = [new TestPage(t, "a"), new TestPage(t)];
  const find = () => [getWebContentsByServerUrl(HERE), getWebContentsByServerReference(HERE)];
  assert.deepEqual(find(), [home, home]);
  // Only the page of tab "a" is left alive, so both lookups fall back to it.
  home.destroy();
  assert.deepEqual(find(), [tab, tab]);
});

test("notifies once per change of the active page, even if an earlier listener throws", (t) => {
  const [here, there] = [new TestPage(t), new TestPage(t, HOME_TAB_ID, THERE)];
  const shown: unknown[] = [];
  // The first listener throws on every change, and the second must still record the page.
  const undos = [
    subscribeActiveWorkspaceChange(() => assert.fail()),
    subscribeActiveWorkspaceChange(() => shown.push(getActiveWorkspaceTabContents())),
  ];
  // Showing `here` again sets the same key, which notifies nobody, so three calls give two
  // entries.
  for (const page of [here, here, there]) page.show();
  for (const undo of undos) undo();
  assert.deepEqual(shown, [here, there]);
  there.destroy();
  assert.equal(getActiveWorkspaceTabContents(), null);
});
