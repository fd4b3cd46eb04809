/*
 * Tests the `servers` reducer by applying hand-built actions and comparing the arrays it returns.
 * `load` builds starting states through the reducer itself, so they are already normalized, and
 * `reduce` applies one action to a given state. The assertions are strict: `assert.equal` against
 * an earlier state requires the very same array, which is how the tests check that an action
 * without effect returns its input, while `assert.deepEqual` compares contents. Each test builds
 * its own state, so their order does not matter.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { registerLoggerSink } from "../../logging/logger.shared.ts";
import { REGIONAL_AUTHORITY } from "../../palvixProtocol/serviceHostNames.shared.ts";
import type { Server, ServerTab } from "../../servers/server.shared.ts";
import { getActiveTabId } from "../../servers/workspaceTabs.shared.ts";
import * as actions from "../actions.shared.ts";
import { servers } from "./serversReducer.shared.ts";

type Servers = readonly Server[];

const acmeUrl = "https://acme.palvix.example/";
const acmeId = "palvix:workspace-user:42:acme.palvix.example";
const acme: Server = { id: acmeId, url: acmeUrl, workspaceUserId: 42, accountUserHash: "me", title: "Acme" };
const manual: Server = { url: "https://manual.example/", title: "Manual" };

const reduce = (state: Servers, type: string, payload?: unknown) => servers(state, { type, payload });
/**
 * Starts from an empty list, so the result holds just what the reducer accepted from `list`.
 */
const load = (...list: Server[]) => reduce([], actions.SERVERS_LOADED, { servers: list });
const ids = (state: Servers) => state.map((server) => server.id);

/**
 * Puts the tabs on the server at index 0, which is where `tabIds` and `activeTab` look.
 */
function withTabs(...tabs: ServerTab[]): Servers {
  return load({ ...acme, tabs }, manual);
}

/**
 * `acmeUrl` ends in a slash, so the tab "a" gets the path /a on the workspace's own origin. No
 * `originalUrl` is set, which matters to the tests about navigation.
 */
const tab = (id: string, active = false): ServerTab => ({ id, url: acmeUrl + id, active });
const tabIds = (state: Servers) => state[0]!.tabs!.map(({ id }) => id);
const activeTab = (state: Servers) => getActiveTabId(state[0]!.tabs);

/** Returns the log entries written during `run`. */
function warningsOf(run: () => void): unknown[][] {
  const lines: unknown[][] = [];
  // The level is ignored, so a test that counts entries would also notice an unexpected one of
  // another level.
  const unregister = registerLoggerSink({ onLog: (_level, _scope, values) => lines.push(values) });
  run();
  unregister();
  return lines;
}

test("normalizes loaded servers and drops invalid ones with a warning", () => {
  const warnings = warningsOf(() => {
    // The first entry has no URL and gets it from the host in its id; its foreign `lastPath` falls
    // back to that URL and its empty title is dropped. The third has no id and takes its URL as
    // one, loses the unusable `displayUrl`, and has its title replaced by the normalized URL,
    // without the query.
    const state = load(
      { id: acmeId, url: "", lastPath: "https://elsewhere.example/a", title: "" },
      { url: "acme", title: "no URL" },
      { ...manual, displayUrl: "ftp://x", title: " HTTPS://manual.example?token=1", logoUrl: "" },
    );
    assert.deepEqual(
      state.map(({ partition, ...server }) => server),
      [
        { id: acmeId, url: acmeUrl, lastPath: acmeUrl },
        { id: manual.url, url: manual.url, title: manual.url, logoUrl: "" },
      ],
    );
  });
  // The warning identifies the entry by id and URLs and leaves out its title. Strict comparison
  // also requires the keys whose value is undefined.
  assert.deepEqual(warnings, [
    [
      "[reducer] Ignoring invalid server entry:",
      { id: undefined, url: "acme", displayUrl: undefined, errorName: "Error" },
    ],
  ]);
});

test("records the URLs of a tab's first and current page, and keeps them when the server list is reloaded", () => {
  const opened = { ...tab("a"), originalUrl: `${acmeUrl}a` };
  let state = withTabs(opened);
  for (const path of ["redirected", "next"]) {
    const url = acmeUrl + path;
    state = reduce(state, actions.SERVER_TAB_URL_UPDATED, { serverUrl: acmeId, tabId: "a", url });
  }
  // The first report stays in `url` and the latest is in `currentUrl`, while `originalUrl` still
  // holds the URL the tab was opened with.
  assert.deepEqual(state[0]!.tabs, [
    { ...opened, url: `${acmeUrl}redirected`, currentUrl: `${acmeUrl}next` },
  ]);
  // The reloaded entry has no tabs of its own, so the ones already in the state are kept.
  assert.deepEqual(reduce(state, actions.SERVERS_LOADED, { servers: [acme] })[0]!.tabs, state[0]!.tabs);
  assert.equal(reduce(state, actions.SERVERS_LOADED, {}), state);
  assert.equal(reduce(state, actions.APP_SETTINGS_LOADED, { servers: state }), state);
});

test("activates a new tab, and marks a background tab loadInBackground until it has a title", () => {
  const add = (state: Servers, payload: object) =>
    reduce(state, actions.SERVER_TAB_ADDED, { serverUrl: acmeUrl, ...payload });
  // Without `background`, the new tab takes over from "a" as the active one.
  let state = add(withTabs(tab("a", true)), { tabId: "b", tabUrl: `${acmeUrl}b` });
  assert.deepEqual(tabIds(state), ["a", "b"]);
  assert.equal(activeTab(state), "b");

  state = add(state, { tabId: "c", tabUrl: `${acmeUrl}c`, background: true });
  assert.equal(activeTab(state), "b");
  assert.equal(state[0]!.tabs![2]!.loadInBackground, true);
  state = reduce(state, actions.SERVER_TAB_TITLE_UPDATED, { serverUrl: acmeId, tabId: "c", title: "C" });
  // The flag is removed rather than set to false: strict comparison would fail on a leftover
  // `loadInBackground` key.
  assert.deepEqual(state[0]!.tabs![2], { ...tab("c"), originalUrl: `${acmeUrl}c`, title: "C" });
});

test("ignores a new tab with an invalid id, an unknown server, a foreign origin or a download URL", () => {
  const state = withTabs(tab("a", true), tab("b"));
  const file = `${acmeUrl}api/v1/file/report.pdf?file_hash=1`;
  // In order: the id reserved for the home page, an id already in use, an empty id, a foreign
  // origin, and an unknown server. The last one works because its `serverUrl` is spread over the
  // default `acmeId` below.
  const refused = [
    { tabId: "__home__", tabUrl: acmeUrl },
    { tabId: "b", tabUrl: acmeUrl },
    { tabId: "", tabUrl: acmeUrl },
    { tabId: "c", tabUrl: "https://elsewhere.example/" },
    { tabId: "c", tabUrl: acmeUrl, serverUrl: "unknown" },
  ];
  for (const payload of refused) {
    assert.equal(reduce(state, actions.SERVER_TAB_ADDED, { serverUrl: acmeId, ...payload }), state);
  }
  // This URL is on the workspace's own origin and the id is free, so only its being a download can
  // cause the refusal. It is also the case that must leave a log entry.
  const warnings = warningsOf(() => {
    assert.equal(
      reduce(state, actions.SERVER_TAB_ADDED, { serverUrl: acmeId, tabId: "c", tabUrl: file }),
      state,
    );
  });
  assert.equal(warnings.length, 1);
});

test("keeps a tab without an originalUrl when it navigates to a foreign origin", () => {
  // Tabs made by `tab` have no `originalUrl`, the condition this test is about.
  const state = withTabs(tab("a", true), tab("b"));
  const leave = { serverUrl: acmeId, tabId: "a", url: "https://sign-in.example/" };
  assert.equal(reduce(state, actions.SERVER_TAB_URL_UPDATED, leave), state);
});

test("closing the active tab activates its right-hand neighbour, then the last, then home", () => {
  const close = (state: Servers, tabId: string) =>
    reduce(state, actions.SERVER_TAB_REMOVED, { serverUrl: acmeId, tabId });
  let state = withTabs(tab("a"), tab("b", true), tab("c"));
  state = close(state, "b");
  // "b" was at index 1, and after its removal "c" is at that index.
  assert.equal(activeTab(state), "c");
  // Closing an inactive tab leaves the active one alone. The result is not assigned, so "a" is
  // still there for the next steps.
  assert.equal(activeTab(close(state, "a")), "c");
  state = close(state, "c");
  // "c" had no neighbour on the right, so the last remaining tab is chosen.
  assert.equal(activeTab(state), "a");
  state = close(state, "a");
  assert.equal(activeTab(state), "__home__");
  // Closing a tab that no longer exists changes nothing.
  assert.equal(close(state, "a"), state);
});

test("tabs are activated by id and by position", () => {
  const state = withTabs(tab("a"), tab("b", true));
  const activate = (tabId: string) =>
    reduce(state, actions.SERVER_TAB_ACTIVATED, { serverUrl: acmeId, tabId });
  const activateIndex = (index: number) =>
    reduce(state, actions.SERVER_TAB_ACTIVATED_BY_INDEX, { serverUrl: acmeId, index });
  assert.equal(activeTab(activate("a")), "a");
  assert.equal(activeTab(activate("__home__")), "__home__");
  assert.equal(activeTab(activateIndex(0)), "a");
  // Index -1 stands for the home page, not for the last tab.
  assert.equal(activeTab(activateIndex(-1)), "__home__");
  // "b" and index 1 are already active; "x", 2 and -2 match no tab, and an index out of range is
  // not clamped.
  for (const same of [activate("b"), activate("x"), activateIndex(1), activateIndex(2), activateIndex(-2)]) {
    assert.equal(same, state);
  }
});

test("stores values reported by a workspace view, and returns the same state for repeats", () => {
  // Each row holds an action type, its payload without the server reference, and the fields
  // expected to change. A badge of 0 is stored as 0, not dropped. A relative page URL is resolved
  // against the workspace and loses its query, and a foreign one is replaced by the workspace's
  // URL.
  const reports: [string, object, Partial<Server>][] = [
    [actions.WORKSPACE_VIEW_UNREAD_CHANGED, { badge: 3 }, { badge: 3 }],
    [actions.WORKSPACE_VIEW_UNREAD_CHANGED, { badge: 0 }, { badge: 0 }],
    [actions.WORKSPACE_VIEW_PAGE_TITLE_CHANGED, { pageTitle: "Home" }, { pageTitle: "Home" }],
    [actions.WORKSPACE_VIEW_USER_LOGGED_IN, { userLoggedIn: true }, { userLoggedIn: true }],
    [actions.WORKSPACE_VIEW_ATTACHED, { webContentsId: 7 }, { webContentsId: 7 }],
    [actions.WORKSPACE_VIEW_DID_NAVIGATE, { pageUrl: "/a?token=1" }, { lastPath: `${acmeUrl}a` }],
    [actions.WORKSPACE_VIEW_DID_NAVIGATE, { pageUrl: "https://x.example" }, { lastPath: acmeUrl }],
  ];
  const before = withTabs(tab("a"));
  for (const [type, report, fields] of reports) {
    const state = reduce(before, type, { url: acmeId, ...report });
    // Comparing the whole list also shows that the other server and the remaining fields are
    // untouched.
    assert.deepEqual(state, [{ ...before[0], ...fields }, before[1]]);
    assert.equal(reduce(state, type, { url: acmeId, ...report }), state);
    assert.equal(reduce(before, type, { url: "unknown", ...report }), before);
  }
  const unread = reduce(before, actions.WORKSPACE_VIEW_UNREAD_CHANGED, { url: acmeUrl, badge: "•" });
  // A report without a badge clears the stored one, so the state again equals the one before any
  // report.
  assert.deepEqual(reduce(unread, actions.WORKSPACE_VIEW_UNREAD_CHANGED, { url: acmeUrl }), before);
});

test("stores the pages of a workspace's regional host under its own origin", () => {
  // Sends one page visit, one new tab and one navigation from `host`, then returns the stored URLs
  // in that order.
  const visit = (host: string) => {
    const page = (path: string) => `https://${host}/${path}`;
    const inTab = { serverUrl: acmeId, tabId: "a" };
    let state = reduce(withTabs(), actions.WORKSPACE_VIEW_DID_NAVIGATE, {
      url: acmeId,
      pageUrl: page("home"),
    });
    state = reduce(state, actions.SERVER_TAB_ADDED, { ...inTab, tabUrl: page("first") });
    state = reduce(state, actions.SERVER_TAB_URL_UPDATED, {
      ...inTab,
      url: page("next"),
    });
    const { lastPath, tabs = [] } = state[0]!;
    return [lastPath, ...tabs.flatMap(({ originalUrl, currentUrl }) => [originalUrl, currentUrl])];
  };
  // The host's first label matches the workspace's, so the three pages are stored with the same
  // paths under `acmeUrl`.
  assert.deepEqual(
    visit(`acme.${REGIONAL_AUTHORITY}`),
    ["home", "first", "next"].map((path) => acmeUrl + path),
  );
  // With another label, `lastPath` falls back to the workspace's URL. The single element shows
  // that no tab was added either.
  assert.deepEqual(visit(`other.${REGIONAL_AUTHORITY}`), [acmeUrl]);
});

test("does not overwrite a server's URL with the reference in the action", () => {
  // The id is itself a URL and differs from `url`, so a reducer that wrote the reference back
  // would be noticed. The action's spelling lacks the final slash and must still match the id.
  const state = load({ id: "https://old.example/", url: "https://new.example/" });
  const [server] = reduce(state, actions.WORKSPACE_VIEW_UNREAD_CHANGED, {
    url: "https://old.example",
    badge: 1,
  });
  assert.deepEqual(server, { ...state[0], badge: 1 });
});

test("adds a synced workspace once, updates it, and merges it with a server added by URL", () => {
  const add = (state: Servers, server: Server) => reduce(state, actions.PALVIX_ADD_WORKSPACE, { server });
  const byUrl: Server = { url: acmeUrl, title: "My Acme", badge: 3, tabs: [tab("a", true)] };
  // `byUrl` has no id, so the two can only be matched by URL. The entry gains the synced id but
  // keeps its local title, badge and tabs.
  let state = add(load(manual, byUrl), acme);
  assert.equal(state.length, 2);
  assert.equal(state[1]!.id, acmeId);
  assert.equal(state[1]!.title, "My Acme");
  assert.equal(state[1]!.badge, 3);
  assert.deepEqual(state[1]!.tabs, [tab("a", true)]);

  // Now that the entry has the synced id, a second add does replace the title. A third one brings
  // nothing new and returns the same array.
  state = add(state, acme);
  assert.equal(state[1]!.title, "Acme");
  assert.equal(add(state, acme), state);
  // The same URL with another workspace user is a separate workspace: it is appended, with an id
  // built from user 43 and the host.
  assert.deepEqual(ids(add(state, { ...acme, id: undefined, workspaceUserId: 43, accountUserHash: "you" })), [
    ...ids(state),
    "palvix:workspace-user:43:acme.palvix.example",
  ]);
  assert.equal(add(state, { url: "ftp://x" }), state);
});

test("a sync undoes no change to the tabs that it has not seen yet", () => {
  const synced: Server = { ...acme, tabs: [tab("closed", true), tab("kept")] };
  const inWorkspace = { serverUrl: acmeId, tabUrl: acmeUrl };
  let state = reduce([], actions.PALVIX_ADD_WORKSPACE, { server: synced });
  // For a workspace that is new to the state, the synced tabs are taken over as they are.
  assert.deepEqual(state[0]!.tabs, synced.tabs);
  state = reduce(state, actions.SERVER_TAB_REMOVED, { ...inWorkspace, tabId: "closed" });
  state = reduce(state, actions.SERVER_TAB_ADDED, { ...inWorkspace, tabId: "opened" });
  // The repeated sync still lists "closed" and does not know "opened". Getting the same array back
  // means that the first did not return and the second did not vanish.
  assert.equal(reduce(state, actions.PALVIX_ADD_WORKSPACE, { server: synced }), state);
});

test("migrates a workspace's tabs when its origin changes", () => {
  const before = "https://acme.eu.palvix.example/";
  const old: Server = {
    url: before,
    workspaceUserId: 42,
    tabs: [{ id: "a", url: `${before}a`, active: true }],
  };
  // The two entries share `workspaceUserId` 42 but neither URL nor id. The tab keeps its id and
  // path and moves to the new origin.
  const [moved] = reduce(load(old), actions.PALVIX_ADD_WORKSPACE, { server: acme });
  assert.equal(moved!.id, acmeId);
  assert.deepEqual(moved!.tabs, [tab("a", true)]);
});

test("removes the workspaces that a synced account has left, unlisted ones without an account, and a disconnected account's", () => {
  const other: Server = { url: "https://other.palvix.example/", workspaceUserId: 7, accountUserHash: "you" };
  const unowned: Server = { url: "https://unowned.palvix.example/", workspaceUserId: 8 };
  // One server of each kind: added by hand, owned by "me", owned by "you", and a synced workspace
  // without an account. The assertions below refer to them by these positions, 0 to 3.
  const state = load(manual, acme, other, unowned);
  const entry = ({ id, workspaceUserId, accountUserHash }: Server) => ({
    serverId: id,
    workspaceUserId,
    accountUserHash,
  });
  const sync = (syncedUserHashes: string[], ...listed: Server[]) =>
    reduce(state, actions.PALVIX_WORKSPACES_LOADED, { workspaces: listed.map(entry), syncedUserHashes });
  assert.equal(sync(["me", "you"], ...state), state);
  // Only `other` is listed. `acme` goes because its account was synced without it, `unowned`
  // because nothing lists it; `manual` is no synced workspace and stays.
  assert.deepEqual(sync(["me", "you"], state[2]!), [state[0], state[2]]);
  // `other` stays although unlisted, because its account "you" was not part of this sync.
  assert.deepEqual(sync(["me"], state[3]!), [state[0], state[2], state[3]]);
  // `acme` is still listed, under another account hash, and that is enough to keep it.
  assert.equal(sync(["me"], { ...state[1]!, accountUserHash: "me-renamed" }, state[3]!), state);
  // When no account was synced, an empty list is no evidence of removal, so even `unowned` stays.
  assert.equal(sync([]), state);

  const disconnect = (userHash?: string) => reduce(state, actions.PALVIX_ACCOUNT_DISCONNECTED, { userHash });
  assert.deepEqual(disconnect("me"), [state[0], state[2], state[3]]);
  assert.equal(disconnect("nobody"), state);
  // `manual` and `unowned` have no account hash either, so a missing hash must not be treated as a
  // match.
  assert.equal(disconnect(undefined), state);
  // The payload of this action is the server reference itself, not an object.
  assert.deepEqual(reduce(state, actions.SIDE_BAR_REMOVE_SERVER_CLICKED, acmeId), disconnect("me"));
  // Logging out of all accounts empties the list, including the server added by hand.
  assert.deepEqual(reduce(state, actions.PALVIX_LOGOUT_ALL), []);
  assert.equal(reduce(state, actions.PALVIX_LOGOUT), state);
});

test("sorts servers in the given order, with unlisted ones last", () => {
  const state = load(manual, acme, { url: "https://third.example/" });
  const sort = (...references: string[]) => reduce(state, actions.SIDE_BAR_SERVERS_SORTED, references);
  // Unlisted servers keep their relative order behind the listed one.
  assert.deepEqual(sort("https://third.example"), [state[2], state[0], state[1]]);
  // The last mention of a repeated reference counts: `acme` gets position 2 rather than 0 and so
  // comes after `manual`.
  assert.deepEqual(sort(acmeId, manual.url, acmeId), [state[0], state[1], state[2]]);
  // `manual` is already first, so the order does not change and the same array is returned.
  assert.equal(sort(manual.url), state);
});
