/*
 * Checks how a navigation request chooses between switching chats inside the page and calling
 * `loadURL`, and when a failed attempt is still acted upon. The tests replace the result of the
 * in-page script or run its real text in a separate context, then compare the loads recorded in
 * `page.calls`. Script results and load rejections arrive asynchronously, so those tests call
 * `settle()` before asserting.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { runInNewContext } from "node:vm";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../../../palvixProtocol/serviceHostNames.shared.ts";
import {
  mountLoaded,
  SERVER_URL,
  settle,
  type TestViewPage,
  tab,
  takeEvents,
} from "../../../testing/testViews.ts";
import { invalidateWorkspaceDocumentPermissions } from "../../../workspaceContents/documentLifetimes.ts";
import { navigateServerWebContentsView } from "./navigate.ts";

const [STUDIO, CLUB, DOCUMENTS] = ["chats/studio", "chats/club", "documents"].map(
  (path) => SERVER_URL + path,
) as [string, string, string];

const navigate = (url: string, tabId?: string) => navigateServerWebContentsView({ ...tab(tabId), url });

test("reports only the latest navigation as aborted, and refuses URLs outside the workspace", async () => {
  const page = await mountLoaded();
  // The last URL is refused before it is recorded as the latest navigation, so `DOCUMENTS` remains
  // the one whose failure is reported.
  for (const url of [STUDIO, DOCUMENTS, "https://example.com/"]) navigate(url);
  // A rejected load is reported only if the page is no longer loading.
  page.isLoading = false;
  for (const load of page.loads) load.reject(new Error("aborted"));
  await settle();
  assert.deepEqual(page.calls, [`load ${STUDIO}`, `load ${DOCUMENTS}`]);
  assert.deepEqual(
    takeEvents().flatMap(({ data }) => data.validatedURL ?? []),
    [DOCUMENTS],
  );
});

test("falls back to loadURL when the in-page chat switch fails, unless the page has navigated", async () => {
  // Returns the new URL, as the real script does after an error. "failed halfway" passes it on,
  // and it matches the page, so the load follows. "navigated in page" negates it to false, and the
  // page is then no longer at its earlier URL, so no load follows.
  const moveTo = (page: TestViewPage, url: string) => Object.assign(page, { url }).url;
  const cases: Record<string, [script: (page: TestViewPage) => unknown, loaded: string[]]> = {
    switched: [() => true, []],
    declined: [() => false, [CLUB]],
    failed: [() => Promise.reject(new Error("no script")), [CLUB]],
    "failed halfway": [(page) => moveTo(page, CLUB), [CLUB]],
    "navigated in page": [(page) => !moveTo(page, DOCUMENTS), []],
    reloaded: [({ contents }) => invalidateWorkspaceDocumentPermissions(contents), []],
    superseded: [() => navigate(DOCUMENTS, "superseded"), [DOCUMENTS]],
  };
  for (const [tabId, [script, loaded]] of Object.entries(cases)) {
    const page = await mountLoaded({ tabId, url: STUDIO });
    page.runScript = () => script(page);
    navigate(CLUB, tabId);
    await settle();
    assert.deepEqual(
      page.calls,
      loaded.map((url) => `load ${url}`),
      tabId,
    );
  }
});

test("switches chat rooms in the page on the workspace's regional host", async () => {
  const serverUrl = `https://larkspur.${PRODUCTION_ROOT}/`;
  const regionalUrl = `https://larkspur.${REGIONAL_AUTHORITY}/`;
  const page = await mountLoaded({ serverUrl, url: `${regionalUrl}chats/studio` });
  const routes: string[] = [];
  // Runs the generated script against a page on the regional host, while the request names the
  // workspace's main host. Only path, query and fragment are pushed, so the origin stays the same.
  page.runScript = (code) =>
    runInNewContext(code, {
      location: new URL(page.url),
      history: { pushState: (_state: unknown, _title: string, route: string) => routes.push(route) },
      dispatchEvent: () => {},
      Event,
      PopStateEvent: Event,
    });
  navigate(`${serverUrl}chats/club`);
  await settle();
  assert.deepEqual([routes, page.calls], [["/chats/club"], []]);
});

test("loads another chat room without waiting for the present one", async () => {
  const page = await mountLoaded({ url: STUDIO });
  // A main-frame load in progress rules out the in-page switch, although both URLs are chats.
  page.startNavigation(STUDIO);
  page.runScript = () => assert.fail("The script would wait until the page has loaded");
  navigate(CLUB);
  assert.deepEqual(page.calls, [`load ${CLUB}`]);
});
