/*
 * Runs clearWorkspaceStorage against two tabs of one workspace, with the session's two clearing
 * methods replaced by mocks that delete nothing. The tests read the outcome from the calls of
 * those mocks and from the list of calls that each test page records. settle lets work that was
 * started without an await run on before the test continues.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { messageBoxControls } from "../../../../runtime/shell/dialogs/messageBoxRegistry.ts";
import {
  CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED,
  CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
} from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { mount, mountLoaded, SERVER_URL, settle } from "../../../testing/testViews.ts";
import { invalidateWorkspaceDocumentPermissions } from "../../../workspaceContents/documentLifetimes.ts";
import { clearWorkspaceStorage, handleClearCacheDialog } from "./clearCache.ts";

async function openTwoTabs(t: TestContext) {
  // Both tabs use the same session, so mocking it through the first page also covers clears that
  // affect the sibling.
  const [page, sibling] = [await mountLoaded(), await mountLoaded({ tabId: "b" })];
  const { session } = page.contents;
  const clearCache = t.mock.method(session, "clearCache", async () => {}).mock;
  const clearStorage = t.mock.method(session, "clearStorageData", async () => {}).mock;
  return { page, sibling, clearCache, clearStorage };
}

for (const [type, options] of [
  [
    CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
    { storages: ["filesystem", "shadercache", "serviceworkers", "cachestorage"] },
  ],
  [CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED, {}],
] as const) {
  test(`"${type}" clears once for a double click, and reloads only its page`, async (t) => {
    const { page, sibling, clearStorage } = await openTwoTabs(t);
    t.after(handleClearCacheDialog());
    // 999 belongs to no page and is ignored. The third dispatch arrives while the second one's
    // clear is pending, so the session is cleared once.
    for (const payload of [999, page.contents.id, page.contents.id]) dispatch({ type, payload });
    await settle();
    assert.deepEqual(
      clearStorage.calls.map((call) => call.arguments[0]),
      [options],
    );
    assert.deepEqual([page.calls, sibling.calls], [["reload ignoring the cache"], []]);
  });
}

test("also reloads a page that hangs or is still waiting for its first document", async (t) => {
  const { page } = await openTwoTabs(t);
  page.emit("unresponsive");
  await clearWorkspaceStorage(page.contents, false);
  const starting = mount({ tabId: "c" });
  await settle();
  // Drops what mounting recorded, so that the list holds only the load caused by the clear.
  starting.calls.length = 0;
  await clearWorkspaceStorage(starting.contents, false);
  assert.deepEqual([page.calls, starting.calls], [["crash"], [`load ${SERVER_URL}`]]);
});

test("clears nothing if the user keeps another tab's unsaved work", async (t) => {
  const { page, sibling, clearCache } = await openTwoTabs(t);
  sibling.runScript = () => false;
  // Not awaited yet, because the promise stays pending until the message box below is answered.
  const clearing = clearWorkspaceStorage(page.contents, true);
  await settle();
  messageBoxControls.answer(messageBoxControls.list()[0]!.id, {});
  await clearing;
  assert.deepEqual([clearCache.callCount(), page.calls], [0, []]);
});

test("stops if a tab navigates or opens while the cache is being cleared", async (t) => {
  const { page, sibling, clearCache, clearStorage } = await openTwoTabs(t);
  for (const change of [
    async () => invalidateWorkspaceDocumentPermissions(sibling.contents),
    () => mountLoaded({ tabId: "c" }),
  ]) {
    // The change happens inside clearCache, after consent was obtained. The next ownership check
    // then fails, so the two rounds give two cache clears but no storage clear and no reload. The
    // second round also needs the first to have released the session.
    clearCache.mockImplementationOnce(async () => void (await change()));
    await clearWorkspaceStorage(page.contents, true);
  }
  assert.deepEqual([clearCache.callCount(), clearStorage.callCount(), page.calls], [2, 0, []]);
});

test("still reloads after a failed clear, and reports the failure", async (t) => {
  const { page, clearCache } = await openTwoTabs(t);
  clearCache.mockImplementation(() => Promise.reject(new Error("locked")));
  await assert.rejects(clearWorkspaceStorage(page.contents, false), /Failed to clear workspace storage/);
  assert.deepEqual(page.calls, ["reload ignoring the cache"]);
});
