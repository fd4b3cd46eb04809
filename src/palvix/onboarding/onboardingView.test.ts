/*
 * Drives the onboarding view through emitted page events and checks what reaches the root page,
 * the browser and the partition. `open` replaces those three outlets with mocks that write to one
 * ordered log, and `takeEffects` lets pending work finish, then empties that log. The tests share
 * the module's single view, so it is closed after each of them.
 */
import assert from "node:assert/strict";
import { afterEach, type TestContext, test } from "node:test";
import { session, shell, type WebContentsView } from "electron";
import { activateSelectedView } from "../../serverView/viewRequestHandlers.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { isSideBarEnabledAtom } from "../../state/settings/settings.shared.ts";
import { desktopStore, INITIAL_STATE, rootStateAtom } from "../../store/store.shared.ts";
import { recordLog } from "../../testing/accounts/testPartitions.ts";
import { findTestPage, host, SERVER_ID, SERVER_URL, settle, tab } from "../../testing/testViews.ts";
import { selectRetainedWorkspaceOnboardingPartitions } from "./onboardingPartitions.ts";
import {
  beginWorkspaceOnboardingRequest,
  clearWorkspaceOnboardingSession,
  closeWorkspaceOnboardingView,
  focusWorkspaceOnboardingView,
  openWorkspaceOnboardingView,
} from "./onboardingView.ts";

const ROOT = "https://palvix.test";
const REQUEST = {
  page: "create-workspace",
  partition: "persist:zorbel-onboarding-noor",
  url: `${ROOT}/workspace/create`,
} as const;

afterEach(closeWorkspaceOnboardingView);

function open(t: TestContext) {
  recordLog(t);
  /** The states sent to the root page, and the effects outside the view. */
  const effects: string[] = [];
  // Joins the values of a state with spaces, so `{ status: "handed-over", subdomain: null }` is
  // logged as "handed-over null".
  t.mock.method(host.webContents, "send", (_channel: string, state: object) =>
    effects.push(Object.values(state).map(String).join(" ")),
  );
  t.mock.method(shell, "openExternal", async () => void effects.push("browser"));
  // Keeps the mock's control object, with which a test can count the wipes or make the next one
  // fail.
  const wipes = t.mock.method(session.fromPartition(REQUEST.partition), "clearStorageData", async () => {
    effects.push("wipe");
  }).mock;
  assert.ok(openWorkspaceOnboardingView(REQUEST));
  // The loading state is sent before opening returns. Taking it out here leaves only later effects
  // for the tests.
  assert.deepEqual(effects.splice(0), ["loading"]);
  const view = host.contentView.children.at(-1) as WebContentsView;
  async function takeEffects(): Promise<string[]> {
    // Wipes start from a promise callback, so reading the log without settling first would miss
    // them.
    await settle();
    return effects.splice(0);
  }
  const isOpen = () => host.contentView.children.includes(view);
  return { view, page: findTestPage(view.webContents), isOpen, wipes, takeEffects };
}

test("keeps the page on the onboarding URLs, and reports where the user goes instead", async (t) => {
  const { page, takeEffects } = open(t);
  // Each row is a URL followed by the effects expected from it. The first row shows that letter
  // case, a trailing slash and deeper steps are accepted, while `/workspace/created` shows that a
  // shared prefix is not enough. A single-label subdomain is handed over by name; `a.b` and `www`
  // go to the browser.
  for (const [url, ...expected] of [
    [`${ROOT}/Workspace/Create/step/`],
    [`${ROOT}/workspace/created`, "handed-over null"],
    [`${ROOT}/settings`, "handed-over null"],
    [`${ROOT}/login/?next=a`, "handed-over null", "wipe"],
    ["http://palvix.test/workspace/create", "handed-over null"],
    ["https://acme.palvix.test/dashboard", "handed-over acme"],
    ["https://a.b.palvix.test/", "browser"],
    ["https://www.palvix.test/", "browser"],
    ["https://palvix.example/workspace/create", "browser"],
    ["https://elsewhere.example/login", "browser"],
    ["file:///etc/passwd"],
  ] as const) {
    for (const event of ["will-navigate", "will-redirect"]) {
      const preventDefault = t.mock.fn();
      page.contents.emit(event, { url, isMainFrame: true, preventDefault });
      // Only the row containing "step" may proceed. The `file:` row is cancelled too, although it
      // has no effect to report.
      assert.equal(preventDefault.mock.callCount(), url.includes("step") ? 0 : 1, url);
      assert.deepEqual(await takeEffects(), expected, url);
    }
  }
  // Of these three events only the last is reported: the first stays within the flow, and the
  // second is not in the main frame.
  page.emit("did-navigate-in-page", `${ROOT}/workspace/invite`, true);
  page.emit("did-navigate-in-page", `${ROOT}/frame`, false);
  page.emit("did-navigate-in-page", `${ROOT}/sign-up`, true);
  assert.deepEqual(await takeEffects(), ["handed-over null", "wipe"]);
});

test("shows the view once it has loaded, and nothing of a closed view is reported", async (t) => {
  const { view, page, takeEffects } = open(t);
  assert.deepEqual([view.getVisible(), focusWorkspaceOnboardingView()], [false, false]);
  // An aborted load is not a failure, so the log checked below starts with "ready".
  page.emit("did-fail-load", -3, "ERR_ABORTED", REQUEST.url, true);
  page.finishLoad(REQUEST.url);
  assert.deepEqual([view.getVisible(), focusWorkspaceOnboardingView()], [true, true]);
  // A refused URL must leave the open view in place, which the crash reported next confirms.
  for (const url of ["http://palvix.test/", SERVER_URL]) {
    assert.equal(openWorkspaceOnboardingView({ ...REQUEST, url }), false);
  }
  page.emit("render-process-gone", { reason: "crashed" });
  assert.deepEqual(await takeEffects(), ["ready", "failed renderer:crashed"]);

  const isCurrent = beginWorkspaceOnboardingRequest();
  closeWorkspaceOnboardingView();
  // This failure comes after closing, so it must not reach the root page.
  page.fail(-105);
  assert.deepEqual(await takeEffects(), []);
  assert.ok(!isCurrent() && page.contents.isDestroyed() && !host.contentView.children.includes(view));
});

test("never shows Chromium's error page", async (t) => {
  const { view, page, takeEffects } = open(t);
  page.fail(-105);
  assert.deepEqual(await takeEffects(), ["failed ERR"]);
  assert.equal(view.getVisible(), false);
});

test("follows the window and the side bar, and closes when a workspace is activated", async (t) => {
  const { view, isOpen } = open(t);
  // There are no servers yet, so no rail: x is 0, and the 38 pixel bar leaves 562 of the 600 pixel
  // height.
  assert.deepEqual(view.getBounds(), { x: 0, y: 38, width: 1000, height: 562 });
  // The view does not listen for changes to the server list, so the rail shows in its bounds only
  // after the resize that follows: 800 - 48 = 752 and 500 - 38 = 462.
  desktopStore.set(rootStateAtom, { ...INITIAL_STATE, servers: [{ id: SERVER_ID, url: SERVER_URL }] });
  host.setContentSize(800, 500);
  await settle();
  assert.deepEqual(view.getBounds(), { x: 48, y: 38, width: 752, height: 462 });
  desktopStore.set(isSideBarEnabledAtom, false);
  assert.equal(view.getBounds().x, 0);

  // Refused because this tab's server is not yet the current view.
  activateSelectedView(tab());
  assert.ok(isOpen(), "an activation that is refused must not close the view");
  desktopStore.set(currentViewAtom, { url: SERVER_ID });
  activateSelectedView(tab());
  assert.equal(isOpen(), false);
});

test("closes an account's view before wiping its partition, and wipes again after a failure", async (t) => {
  const { isOpen, wipes, takeEffects } = open(t);
  const cacheClears = t.mock.method(session.fromPartition(REQUEST.partition), "clearCache").mock;
  // Another account's hash and an empty one must leave this view open and its partition retained.
  await clearWorkspaceOnboardingSession(["mara", ""]);
  assert.ok(isOpen());
  assert.deepEqual(selectRetainedWorkspaceOnboardingPartitions(), [REQUEST.partition]);

  wipes.mockImplementationOnce(() => Promise.reject(new Error("locked")));
  const failing = clearWorkspaceOnboardingSession(["noor"]);
  // Checked before awaiting: the view closes synchronously, while the wipe is still queued.
  assert.deepEqual([isOpen(), wipes.callCount()], [false, 0]);
  await assert.rejects(failing, /Could not clear all onboarding sessions/);
  await clearWorkspaceOnboardingSession(["noor", "noor"]);
  // The rejected attempt logs nothing, and the repeated hash is wiped once, so a single entry
  // remains.
  assert.deepEqual(await takeEffects(), ["wipe"]);
  // The failed attempt stopped before reaching the cache, so only the second one cleared it.
  assert.equal(cacheClears.callCount(), 1);
  assert.deepEqual(selectRetainedWorkspaceOnboardingPartitions(), []);
});
