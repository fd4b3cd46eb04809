import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import type { ServerTab } from "../../../servers/server.shared.ts";
import { SERVERS_LOADED } from "../../../store/actions.shared.ts";
import { dispatch, getState, markStoreReady } from "../../../store/store.shared.ts";
import { addTab } from "../tabCommands.ts";
import { installPaneDispatcher } from "./paneDispatcher.ts";
import { answerPaneRequests } from "./paneRequests.ts";

const WORKSPACE = "https://larkspur.example/";
const at = (path: string) => WORKSPACE + path;

const main = new EventEmitter();
const navigations: string[] = [];
Object.assign(globalThis, {
  desktopIpc: {
    on: main.on.bind(main),
    async invoke(_channel: string, { tabId, url }: { tabId: string; url: string }) {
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
const ask = (path: string, options?: unknown, serverId = WORKSPACE) =>
  main.emit("activate-tab-by-url", serverId, at(path), options);

function loadTabs(...paths: string[]): void {
  const tabs = paths.map((path): ServerTab => ({ id: path, url: at(path), active: false }));
  dispatch({ type: SERVERS_LOADED, payload: { servers: [{ url: WORKSPACE, tabs }] } });
  navigations.length = 0;
}

function useClock({ mock }: TestContext) {
  mock.timers.enable({ apis: ["setTimeout", "Date"] });
  return mock.timers;
}

test("an address is shown in the tab that fits, else in a new one", (t) => {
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
    [[], "chats", { ...room, skipStateDispatch: true }, [], "__home__ to chats/7"],
  ] as const) {
    loadTabs(...before);
    ask(path, options);
    assert.deepEqual([describeTabs(), navigations], [after, navigation ? [navigation] : []]);
  }
});

test("a tab that the page has not heard of yet is waited for, two seconds long", (t) => {
  const clock = useClock(t);
  t.after(answerPaneRequests(WORKSPACE));
  for (const [delay, expected] of [
    [1999, "notes *"],
    [2000, "notes"],
  ] as const) {
    loadTabs();
    ask("notes", { skipStateDispatch: true });
    clock.tick(delay);
    addTab(WORKSPACE, at("notes"), true);
    assert.deepEqual(describeTabs(), [expected]);
  }
});

test("the latest link waits for its workspace's pane, but not for long and not among too many", (t) => {
  const clock = useClock(t);
  for (const [delay, others, expected] of [
    [10_000, 31, ["second *"]],
    [10_001, 0, []],
    [0, 32, []],
  ] as const) {
    loadTabs();
    ask("first");
    ask("second");
    for (let other = 0; other < others; other += 1) ask("", undefined, `workspace ${other}`);
    clock.tick(delay);
    answerPaneRequests(WORKSPACE)();
    assert.deepEqual(describeTabs(), expected);
  }
});
