import assert from "node:assert/strict";
import { test } from "node:test";
import { HOME_TAB_ID } from "../servers/server.shared.ts";
import { HERE, TestPage, THERE } from "../testing/testPages.ts";
import {
  deleteWebContentsForServerUrl,
  getActiveWorkspaceTabContents,
  getWebContentsByServerReference,
  getWebContentsByServerUrl,
  isServerTabContents,
  setWebContentsForServerUrl,
  subscribeActiveWorkspaceChange,
} from "./workspaceContents.ts";

test("a workspace is found by its home page, and by another one when that is gone", (t) => {
  const [tab, home] = [new TestPage(t, "a"), new TestPage(t)];
  const find = () => [getWebContentsByServerUrl(HERE), getWebContentsByServerReference(HERE)];
  assert.deepEqual(find(), [home, home]);
  home.destroy();
  assert.deepEqual(find(), [tab, tab]);
});

test("a page that moved to another address is not forgotten with its former one", (t) => {
  const { contents } = new TestPage(t);
  setWebContentsForServerUrl(THERE, contents);
  deleteWebContentsForServerUrl(HERE, contents.id);
  assert.deepEqual(
    [getWebContentsByServerUrl(HERE), getWebContentsByServerUrl(THERE)],
    [undefined, contents],
  );
  deleteWebContentsForServerUrl(THERE, contents.id);
  assert.equal(isServerTabContents(contents), false);
});

test("each change of the shown page is told once, also after a listener that fails", (t) => {
  const [here, there] = [new TestPage(t), new TestPage(t, HOME_TAB_ID, THERE)];
  const shown: unknown[] = [];
  const undos = [
    subscribeActiveWorkspaceChange(() => assert.fail()),
    subscribeActiveWorkspaceChange(() => shown.push(getActiveWorkspaceTabContents())),
  ];
  for (const page of [here, here, there]) page.show();
  for (const undo of undos) undo();
  assert.deepEqual(shown, [here, there]);
  there.destroy();
  assert.equal(getActiveWorkspaceTabContents(), null);
});
