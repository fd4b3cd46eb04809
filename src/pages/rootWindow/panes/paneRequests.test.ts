/*
 * Exercises `answerPaneRequests` and the dispatcher together against the real store, with only
 * `desktopIpc` replaced. Requests are emitted on an event emitter that plays the main process, and
 * their effect is read back from the stored tabs and from a log of navigations. The tests share
 * one store and one dispatcher, so each releases its pane at the end and reloads the tabs before
 * each case.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { SERVER_TAB_ADDED, SERVERS_LOADED } from "../../../store/actions.shared.ts";
import { dispatch, getState, markStoreReady } from "../../../store/store.shared.ts";
import { installPaneDispatcher } from "./paneDispatcher.ts";
import { answerPaneRequests } from "./paneRequests.ts";

const WORKSPACE = "https://larkspur.example/";
const at = (path: string) => WORKSPACE + path;

const main = new EventEmitter();
const navigations: string[] = [];
// Has to be in place before `installPaneDispatcher` runs, since that attaches its listeners
// through `desktopIpc` at once.
Object.assign(globalThis, {
  desktopIpc: {
    on: main.on.bind(main),
    // Logs a navigation as "stored URL to target URL" with the workspace prefix removed, for
    // example "chats/1 to chats/7". Other channels do nothing.
    async invoke(channel: string, { tabId, url }: { tabId: string; url: string }) {
      if (channel !== "wcv/navigate") return;
      const tab = getTabs().find(({ id }) => id === tabId);
      navigations.push(`${tab?.url ?? tabId} to ${url}`.replaceAll(WORKSPACE, ""));
    },
  },
});
markStoreReady();
installPaneDispatcher();

const getTabs = () => getState().servers[0]?.tabs ?? [];
const describeTabs = () =>
  getTabs().map(({ url, active }) => url.replace(WORKSPACE, "") + (active ? " *" : ""));
/**
 * An emitter calls its listeners synchronously, so the tests can check the outcome directly after
 * the request.
 */
const requestActivation = (path: string, options?: unknown, serverId = WORKSPACE) =>
  main.emit("activate-tab-by-url", serverId, at(path), options);

/**
 * Uses the path as the tab's ID as well, and empties the log so that a case sees only its own
 * navigations.
 */
function loadTabs(...paths: string[]): void {
  const tabs = paths.map((path): ServerTab => ({ id: path, url: at(path), active: false }));
  dispatch({ type: SERVERS_LOADED, payload: { servers: [{ url: WORKSPACE, tabs }] } });
  navigations.length = 0;
}

/**
 * `Date` is mocked along with the timers because the queue measures age with `Date.now()`, while
 * waiting for a tab relies on `setTimeout`.
 */
function useClock({ mock }: TestContext) {
  mock.timers.enable({ apis: ["setTimeout", "Date"] });
  return mock.timers;
}

// Each case lists the tabs before, the requested path, the options, the tabs after and any
// expected navigation. A request for "meetings/1" activates the open "meetings/1/call" and then
// navigates it, while "inbox/" is equivalent to "inbox" and needs no navigation.
test("opens a URL in a matching tab, or in a new tab if none matches", (t) => {
  t.after(answerPaneRequests(WORKSPACE));
  const room = { matchingMode: "workspace-chat", targetUrl: at("chats/7") };
  for (const [before, path, options, after, navigation] of [
    [["inbox"], "notes", undefined, ["inbox", "notes *"]],
    [["inbox", "notes"], "inbox/", "no options", ["inbox *", "notes"]],
    [["inbox"], "inbox", { background: true }, ["inbox"]],
    [["inbox"], "notes", { background: true }, ["inbox", "notes"]],
    [["meetings/1/call"], "meetings/1", undefined, ["meetings/1/call *"], "meetings/1/call to meetings/1"],
    [["chats/1"], "chats", room, ["chats/1 *"], "chats/1 to chats/7"],
    [[], "chats", room, ["chats *"], "chats to chats/7"],
  ] as const) {
    loadTabs(...before);
    requestActivation(path, options);
    assert.deepEqual([describeTabs(), navigations], [after, navigation ? [navigation] : []]);
  }
});

test("loads a new tab's whole URL, although the tab is stored without its credentials", (t) => {
  const server = { url: WORKSPACE, workspaceUserId: 1 };
  t.after(answerPaneRequests(getServerId(server)));
  for (const [options, after] of [
    [undefined, "tasks *"],
    [{ background: true }, "tasks"],
  ] as const) {
    loadTabs();
    // Replaces the server that `loadTabs` stored with one that has a user ID, so the requests must
    // use the ID from `getServerId` instead of the plain URL.
    dispatch({ type: SERVERS_LOADED, payload: { servers: [server] } });
    requestActivation("tasks?state=open", options, getServerId(server));
    assert.deepEqual([describeTabs(), navigations], [[after], ["tasks to tasks?state=open"]]);
  }
});

// At 1999 ms the wait is still on, so the added tab becomes active. At 2000 ms it has expired, and
// the tab stays in the background as it was added.
test("waits up to 2 s for a tab that is not in the page's store yet", (t) => {
  const clock = useClock(t);
  t.after(answerPaneRequests(WORKSPACE));
  for (const [delay, expected] of [
    [1999, "notes *"],
    [2000, "notes"],
  ] as const) {
    loadTabs();
    requestActivation("notes", { existingTabId: "new", skipStateDispatch: true });
    clock.tick(delay);
    dispatch({
      type: SERVER_TAB_ADDED,
      payload: { serverUrl: WORKSPACE, tabUrl: at("notes"), tabId: "new", background: true },
    });
    assert.deepEqual(describeTabs(), [expected]);
  }
});

// With 31 other workspaces the queue holds exactly 32 entries and the link survives. The 32nd
// other one pushes out the oldest entry, which is this workspace's.
test("queues the latest link until its pane registers, for up to 10 s and 32 workspaces", (t) => {
  const clock = useClock(t);
  for (const [delay, others, expected] of [
    [10_000, 31, ["second *"]],
    [10_001, 0, []],
    [0, 32, []],
  ] as const) {
    loadTabs();
    requestActivation("first");
    requestActivation("second");
    for (let other = 0; other < others; other += 1) requestActivation("", undefined, `workspace ${other}`);
    clock.tick(delay);
    // Registers and unregisters at once, which is enough because a queued link is delivered during
    // registration.
    answerPaneRequests(WORKSPACE)();
    assert.deepEqual(describeTabs(), expected);
  }
});
