/*
 * Routes URLs through `routeInternalWorkspaceUrl` and compares everything that follows, in order:
 * store actions, the window being revealed, messages to the root page and calls to the system
 * browser. `setUp` gathers these in one array by way of a fake window, a mocked
 * `shell.openExternal` and a store listener. Tests of the home tab read the loads that its
 * `TestPage` recorded instead, since such a load sends the root page nothing. Most cases are table
 * rows of a URL, its options and the expected effects.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { type BrowserWindow, shell } from "electron";
import { askBeforeLosingWork } from "../../hostedPages/unsavedWork.ts";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { tabNavigation } from "../../rootWindow/rootPage/tabNavigation.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { currentViewActions } from "../../state/settings/currentView.shared.ts";
import { SERVERS_LOADED } from "../../store/actions.shared.ts";
import { dispatch, listen } from "../../store/store.shared.ts";
import {
  answerMessageBoxes,
  CANCEL,
  CONFIRM,
  HERE,
  loadTabs,
  readTabs,
  TestPage,
  THERE,
} from "../../testing/testPages.ts";
import { routeInternalWorkspaceUrl, type WorkspaceRouteOptions } from "./workspaceRouting.ts";

/**
 * The effects of showing a workspace without naming a tab: two store actions, then `reveal` from
 * the fake window's `focus`.
 */
const SELECTS = ["side-bar/server-selected", "workspace-view/focus-requested", "reveal"];
/**
 * When a tab is named, its activation comes right after the workspace is selected.
 */
const SELECTS_TAB = SELECTS.toSpliced(1, 0, "server/tab/activated");
const IN_TAB = { openInTab: true };

/** Returns a function that routes a URL and resolves to the resulting side effects, in order. */
function setUp(t: TestContext) {
  loadTabs();
  const effects: unknown[] = [];
  const ipc = new EventEmitter();
  const window = {
    isDestroyed: () => false,
    isMinimized: () => false,
    isNormal: () => false,
    isVisible: () => true,
    focus: () => effects.push("reveal"),
    webContents: Object.assign(new EventEmitter(), {
      ipc,
      isDestroyed: () => false,
      // Leaves out the channel name, so an expected message is just its values: workspace, tab URL
      // and, where there are any, options.
      send: (_: string, ...values: unknown[]) => effects.push(values),
    }),
  } as unknown as BrowserWindow;
  tabNavigation.watchRootPage(window);
  ipc.emit("root-window/renderer-ready", {});
  t.mock.method(shell, "openExternal", async () => void effects.push("browser"));
  t.after(
    listen(
      () => true,
      ({ type }) => effects.push(type),
    ),
  );
  return async (url: string, options: Partial<WorkspaceRouteOptions> = {}) => {
    // Drops what the test's own preparations dispatched. The array is emptied in place because the
    // fakes and the listener hold on to this very one.
    effects.length = 0;
    if (!routeInternalWorkspaceUrl(window, url, { reason: "test", ...options })) effects.push("refused");
    // Opening the browser and loading the home tab go on in promises after the route function has
    // returned, so their effects are awaited here.
    await settle();
    return [...effects];
  };
}

test("opens a workspace URL in a tab and other web URLs in the browser, and refuses the rest", async (t) => {
  const route = setUp(t);
  // The chat and the signed file below are expected to select the workspace in spite of this
  // option, because their tabs must first open under one URL and then navigate to another.
  const inBackground = { ...IN_TAB, background: true };
  const [notes, room, file] = [`${THERE}notes`, `${HERE}chats/7`, `${HERE}files/9/preview`];
  for (const [url, options, expected] of [
    [notes, { ...IN_TAB, fallbackServerUrl: HERE }, [...SELECTS, [THERE, notes]]],
    [notes, inBackground, [[THERE, notes, { background: true }]]],
    [
      room,
      inBackground,
      [...SELECTS, [HERE, `${HERE}chats`, { matchingMode: "workspace-chat", targetUrl: room }]],
    ],
    [`${file}?sig=secret`, inBackground, [...SELECTS, [HERE, file, { targetUrl: `${file}?sig=secret` }]]],
    [`${THERE}login?next=notes`, IN_TAB, SELECTS],
    ["https://elsewhere.example/", IN_TAB, ["browser"]],
    ["file:///etc/passwd", IN_TAB, ["refused"]],
  ] as const) {
    assert.deepEqual(await route(url, options), expected, url);
  }
});

test("sends the root page the server id and a URL on the workspace's own host", async (t) => {
  const route = setUp(t);
  const url = `https://larkspur.${PRODUCTION_ROOT}/`;
  // Two accounts in one workspace share its URL, so only the server id can tell them apart.
  const servers = [1, 2].map((workspaceUserId) => ({ url, workspaceUserId }));
  const [first, second] = servers.map(getServerId);
  dispatch({ type: SERVERS_LOADED, payload: { servers } });
  currentViewActions.selectServer(url);
  for (const [preferredServerReference, serverId] of [
    [undefined, first],
    [second, second],
  ]) {
    const effects = await route(`https://larkspur.${REGIONAL_AUTHORITY}/notes?a#b`, {
      ...IN_TAB,
      preferredServerReference,
    });
    // The message to the tab comes last, after the workspace is shown. The regional host is
    // replaced by the workspace's own, while path, query and hash stay.
    assert.deepEqual(effects.at(-1), [serverId, `${url}notes?a#b`]);
  }
});

test("loads only workspace URLs in the home tab, and uses another tab during a meeting", async (t) => {
  const route = setUp(t);
  // The second page is an ordinary tab, so its workspace has no home page to navigate and the
  // route to `settings` there is refused.
  const [home, tab] = [new TestPage(t), new TestPage(t, "tab", THERE)];
  assert.deepEqual(await route(`${HERE}settings`), SELECTS_TAB);
  assert.deepEqual(await route("https://elsewhere.example/", { fallbackServerUrl: HERE }), ["refused"]);
  assert.deepEqual(await route(`${THERE}settings`), ["refused"]);
  home.joinMeeting();
  // The meeting occupies Home, so the URL goes to a tab. That detour opens in the foreground even
  // though `background` is set.
  assert.deepEqual(await route(`${HERE}notes`, { background: true }), [...SELECTS, [HERE, `${HERE}notes`]]);
  assert.deepEqual([home.loads, tab.loads], [[`${HERE}settings`], []]);
});

test("a link to the meeting that the user is in leads back to its tab, which may be Home", async (t) => {
  const route = setUp(t);
  // Each row gives the tab that holds the meeting, the path it shows, the path of the link, and
  // whether the link leads back. The row with `meetings/70` makes sure that ids are compared whole
  // and not by prefix.
  for (const [tabId, shown, path, isReturn] of [
    ["call", "meetings/7/live?call=video", "meetings/7", true],
    ["call", "meetings/7/live?call=video", "meetings/7/live/?prejoin=skip", true],
    ["call", "rooms/7/live/stage", "rooms/7/live/stage#chat", true],
    [HOME_TAB_ID, "meetings/7/live", "meetings/7/", true],
    ["call", "meetings/7/live", "meetings/7/recording", false],
    ["call", "meetings/70/live", "meetings/7", false],
    ["call", "meetings/7/live", "meetings", false],
    // The user is looking at this meeting while in another one.
    ["call", "meetings/7", "meetings/7/live", false],
  ] as const) {
    loadTabs("call", "notes*");
    const page = Object.assign(new TestPage(t, tabId).joinMeeting(), { url: HERE + shown });
    const url = HERE + path;
    const inBackground = await route(url, { ...IN_TAB, background: true });
    // In the background a link to the current meeting does nothing at all, since loading it could
    // end the call or join it twice.
    assert.deepEqual(inBackground, isReturn ? [] : [[HERE, url, { background: true }]], path);
    assert.deepEqual(await route(url, IN_TAB), isReturn ? SELECTS_TAB : [...SELECTS, [HERE, url]], path);
    // The star marks the active tab. When the meeting is in Home, neither of the listed tabs is
    // active.
    if (isReturn) assert.deepEqual(readTabs(), [tabId === "call" ? "call*" : "call", "notes"]);
    // Otherwise the next row would still find this page in its meeting.
    page.destroy();
  }
});

test("a second click on a link with a token leads to the tab that is still loading it", async (t) => {
  const route = setUp(t);
  const url = `${HERE}invitation?token=secret`;
  // The page has no URL of its own yet, so only the load under way can tell which link it is for.
  Object.assign(new TestPage(t, "new"), { url: "" }).startLoad(url);
  assert.deepEqual(await route(url, IN_TAB), [...SELECTS, [HERE, url, { existingTabId: "new" }]]);
});

test("navigates a home tab with unsaved work only if confirmed and its URL is unchanged", async (t) => {
  const route = setUp(t);
  const home = Object.assign(new TestPage(t), { work: "unsaved" as const });
  // The first question is declined. The second is confirmed, but the page moves elsewhere while
  // the question is open, which makes the answer void. The third is confirmed with nothing
  // changed.
  answerMessageBoxes(t, (count) => {
    if (count === 2) home.url = `${HERE}elsewhere`;
    return count === 1 ? CANCEL : CONFIRM;
  });
  // The workspace is shown before the question is asked, so all three routes have the same
  // effects.
  for (const path of ["declined", "outdated", "agreed"])
    assert.deepEqual(await route(HERE + path), SELECTS_TAB);
  assert.deepEqual(home.loads, [`${HERE}agreed`]);
});

test("a home tab whose beforeunload refuses is left after one confirmation", async (t) => {
  // With unsaved work the question comes before the load, which then goes through at once. With
  // saved work nothing is asked up front, so the first load is stopped, the user is asked, and a
  // second load succeeds.
  const route = setUp(t);
  for (const [work, expected] of [
    ["unsaved", ["unloads"]],
    ["saved", ["stays", "unloads"]],
  ] as const) {
    const outcomes: string[] = [];
    const home = Object.assign(new TestPage(t), { work });
    home.loadURL = async () => {
      let outcome = "stays";
      // In Electron, preventing this event overrides the page's `beforeunload` and lets it unload.
      home.emit("will-prevent-unload", { preventDefault: () => (outcome = "unloads") });
      outcomes.push(outcome);
    };
    askBeforeLosingWork(home.contents, () => false);
    const asked = answerMessageBoxes(t, () => CONFIRM);
    await route(`${HERE}settings`);
    assert.deepEqual([outcomes, asked.length], [expected, 1], work);
    home.destroy();
  }
});
