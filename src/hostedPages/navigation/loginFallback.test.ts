/*
 * Runs the login fallback against the real store with a fake page, a fake window and mocked
 * timers, and reads the outcome from the current view. `setUp` loads two logged-in workspaces,
 * selects HERE and creates the fallback last, so these preparing actions do not reach it. `report`
 * then plays the session reports that the fallback listens to. The store outlives a test, so each
 * test ends by closing the window, which detaches its fallback.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { type BrowserWindow, webContents } from "electron";
import { suspendWorkspaceAuthSeeding } from "../../palvix/tokens/seedAuthority.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { views } from "../../serverView/views/registry.ts";
import { currentViewAtom, installCurrentViewWiring } from "../../state/settings/currentView.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { HERE, TestPage, THERE } from "../../testing/testPages.ts";
import { createWorkspaceLoginFallback } from "./loginFallback.ts";

const SIGN_IN_VIEW = "add-new-server";

installCurrentViewWiring();

const select = (url: string) => dispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: url });

function readView(): string {
  const view = desktopStore.get(currentViewAtom);
  return view === SIGN_IN_VIEW ? view : view.url;
}

function setUp(t: TestContext) {
  const servers = [HERE, THERE].map((url) => ({ url, userLoggedIn: true }));
  dispatch({ type: actions.SERVERS_LOADED, payload: { servers } });
  for (const server of servers) report(true, undefined, getServerId(server));
  select(HERE);
  const page = new TestPage(t);
  // The fake page has no view that could be hidden.
  views.clear();
  // Resolves the id that `report` puts in `ipcMeta`. Without it the fallback would drop a page's
  // logged-out report.
  t.mock.method(webContents, "fromId", (id: number) => (id === page.id ? page : undefined));
  // Microtasks stay real, so awaiting a resolved promise is enough for the selection check, while
  // the 12 s wait passes by `tick`.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false });
  t.after(() => window.emit("closed"));
  return { page, ...createWorkspaceLoginFallback(window as unknown as BrowserWindow) };
}

/**
 * With a page, the action carries a web contents id, which a logged-out report needs to start the
 * wait.
 */
function report(userLoggedIn: boolean, page?: TestPage, url = HERE): void {
  const ipcMeta = page && { webContentsId: page.id };
  dispatch({ type: actions.WORKSPACE_VIEW_USER_LOGGED_IN, payload: { url, userLoggedIn }, ipcMeta });
}

test("shows the sign-in view 12 s after the first logged-out report, and returns after a repair", (t) => {
  const { page } = setUp(t);
  report(false, page);
  t.mock.timers.tick(11_999);
  // A second report 1 ms before the end must not restart the wait, or the view would appear at
  // 23,999 ms instead of 12,000 ms.
  report(false, page);
  assert.equal(readView(), HERE);
  t.mock.timers.tick(1);
  assert.equal(readView(), SIGN_IN_VIEW);
  report(true);
  assert.equal(readView(), HERE);
});

const harmless: Record<string, (page: TestPage) => void> = {
  "the session is repaired in time": (page) => [false, true].forEach((state) => void report(state, page)),
  "the report comes from the main process": () => report(false),
  "the user has moved to another workspace": (page) => report(false, page) ?? select(THERE),
  "the page reports on another workspace": (page) => select(THERE) ?? report(false, page, THERE),
};
for (const [name, act] of Object.entries(harmless)) {
  test(`shows nothing if ${name}`, (t) => {
    act(setUp(t).page);
    t.mock.timers.tick(12_000);
    assert.notEqual(readView(), SIGN_IN_VIEW);
  });
}

test("selecting a logged-out workspace shows the sign-in view, unless the selection moves on", async (t) => {
  setUp(t).markWorkspaceLoggedOut(THERE);
  select(THERE);
  // Both selections happen in one turn, so the check queued for THERE finds HERE selected and
  // gives up.
  select(HERE);
  await Promise.resolve();
  assert.equal(readView(), HERE);
  select(THERE);
  await Promise.resolve();
  assert.equal(readView(), SIGN_IN_VIEW);
});

test("keeps showing a workspace that loses its session because its account is being signed out", (t) => {
  const { markWorkspaceLoggedOut, showDesktopLoginForWorkspace } = setUp(t);
  // Suspends at once and resumes after the test. While seeding is suspended, the fallback takes
  // the account to be signing out.
  t.after(suspendWorkspaceAuthSeeding());
  markWorkspaceLoggedOut(HERE);
  showDesktopLoginForWorkspace(HERE, "auth-navigation");
  assert.equal(readView(), HERE);
});

test("a repair does not interrupt a sign-in that the user opened", (t) => {
  const { markWorkspaceLoggedOut, showDesktopLoginForWorkspace } = setUp(t);
  markWorkspaceLoggedOut(HERE);
  showDesktopLoginForWorkspace(HERE, "auth-navigation");
  assert.equal(readView(), SIGN_IN_VIEW);
  // Counts as the user's own request, so the fallback forgets that it could return to HERE.
  dispatch({ type: actions.MENU_BAR_ADD_NEW_SERVER_CLICKED });
  report(true);
  assert.equal(readView(), SIGN_IN_VIEW);
});

test("trusts sign-in pages of the service only", (t) => {
  const { isTrustedDesktopLoginNavigation } = setUp(t);
  // The last three fail by their path, their host and their scheme, in this order.
  const urls = [
    `${HERE}login`,
    "https://palvix.test/sign-up",
    `${HERE}chat`,
    "https://example.com/login",
    "http://palvix.test/login",
  ];
  assert.deepEqual(
    urls.map((url) => isTrustedDesktopLoginNavigation(url, HERE)),
    [true, true, false, false, false],
  );
});
