/*
 * Drives the current-view wiring with store actions and checks both the view shown and the last
 * selected workspace. All tests share one store and one installed wiring, so the hook before each
 * test loads five workspaces and selects the first again. The two values are separate state: the
 * view may be a workspace or "add-new-server", while the last selection is the fallback when the
 * view's workspace disappears.
 */
import assert from "node:assert/strict";
import { after, before, beforeEach, mock, test } from "node:test";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch, markStoreReady } from "../../store/store.shared.ts";
import {
  currentViewActions,
  currentViewAtom,
  findMatchingServer,
  installCurrentViewWiring,
  lastSelectedServerUrlAtom,
  selectLastServer,
  setCurrentViewState,
} from "./currentView.shared.ts";

const urlOf = (name: string) => `https://${name}.example.com/`;
/**
 * Each character becomes one workspace, so "abc" stands for three.
 */
const listOf = (names: string): Server[] => Array.from(names, (name) => ({ url: urlOf(name) }));
/**
 * `selected` may be a URL, null for no workspace, or left out.
 */
const load = (names: string, selected?: string | null) =>
  dispatch({ type: actions.SERVERS_LOADED, payload: { servers: listOf(names), selected } });
const select = (name: string) => dispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: urlOf(name) });
/** Replaces the workspace list without specifying a selection. */
const keep = (names: string) =>
  dispatch({
    type: actions.APP_SETTINGS_LOADED,
    payload: { servers: listOf(names), palvix: {} as never },
  });

const current = () => desktopStore.get(currentViewAtom);
const last = () => desktopStore.get(lastSelectedServerUrlAtom);

let uninstall: () => void;

before(() => {
  markStoreReady();
  uninstall = installCurrentViewWiring();
});
after(() => uninstall());
beforeEach(() => {
  load("abcde", urlOf("a"));
  select("a");
});

test("selects the next workspace when the current one is removed, or else the previous one", () => {
  // Each row holds the selected workspace, those left afterwards and the expected selection. In
  // the third row, "d" disappears together with "c", so the search goes on to "e". In the last row
  // "c" itself survives, so the selection stays although its neighbours change.
  for (const [selected, left, next] of [
    ["c", "abde", "d"],
    ["e", "abcd", "d"],
    ["c", "abe", "e"],
    ["c", "bcd", "c"],
  ] as const) {
    load("abcde", urlOf(selected));
    select(selected);
    keep(left);
    assert.deepEqual([current(), last()], [{ url: urlOf(next) }, urlOf(next)], `${selected} of ${left}`);
  }
});

test("stays on a workspace that gets another address", () => {
  // The user id stays 2 while the URL changes, which is what ties the renamed entry to the old
  // one.
  const server: Server = { url: urlOf("b"), workspaceUserId: 2 };
  const servers = [...listOf("a"), server, ...listOf("c")];
  const selected = getServerId(server);
  dispatch({ type: actions.SERVERS_LOADED, payload: { servers, selected } });
  dispatch({ type: actions.PALVIX_ADD_WORKSPACE, payload: { server: { ...server, url: urlOf("renamed") } } });
  const id = getServerId({ ...server, url: urlOf("renamed") });
  // Without a different id, the next assertion would pass even if the view had not followed the
  // change.
  assert.notEqual(id, selected);
  assert.deepEqual([current(), last()], [{ url: id }, id]);
});

test("falls back to the last selected workspace, or else the first, when there is no neighbour", () => {
  // "gone" was never in the list, so it has no position from which to look for a neighbour.
  setCurrentViewState({ url: "gone" });
  selectLastServer(urlOf("c"));
  keep("abcd");
  assert.deepEqual(current(), { url: urlOf("c") });
  setCurrentViewState({ url: "gone" });
  // Now the last selection is unknown as well, which leaves the first workspace, "a".
  selectLastServer("gone too");
  keep("abc");
  assert.deepEqual(current(), { url: urlOf("a") });
  keep("");
  assert.equal(current(), "add-new-server");
});

test("updates the current view on selection actions, SERVERS_LOADED and sign-out", () => {
  dispatch({ type: actions.MENU_BAR_ADD_NEW_SERVER_CLICKED });
  keep("abcdef");
  assert.equal(current(), "add-new-server", "a changed workspace list does not leave this view");
  dispatch({ type: actions.WORKSPACE_VIEW_FOCUS_REQUESTED, payload: { url: urlOf("b"), view: "server" } });
  assert.deepEqual([current(), last()], [{ url: urlOf("b") }, urlOf("b")]);
  load("abc", urlOf("c"));
  assert.deepEqual(current(), { url: urlOf("c") });
  // An explicit null leaves the workspace view even though workspaces remain.
  load("ab", null);
  assert.equal(current(), "add-new-server");
  select("b");
  dispatch({ type: actions.PALVIX_LOGOUT_ALL });
  assert.equal(current(), "add-new-server");
});

test("ignores a selection that is empty or equivalent to the current one", () => {
  const subscriber = mock.fn();
  // Subscribing after the setup means that only the two selections below can be counted.
  const undo = desktopStore.sub(currentViewAtom, subscriber);
  // Upper case and a missing trailing slash still refer to workspace "a", so the view must not be
  // set again.
  currentViewActions.selectServer(urlOf("a").slice(0, -1).toUpperCase());
  dispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: "" });
  undo();
  assert.equal(subscriber.mock.callCount(), 0);
  assert.deepEqual([current(), last()], [{ url: urlOf("a") }, ""]);
  // Two different plain `http` addresses must not be matched with each other.
  assert.equal(
    findMatchingServer([{ url: "http://not-allowed.example/" }], "http://other.example/"),
    undefined,
  );
});
