import assert from "node:assert/strict";
import { after, before, beforeEach, mock, test } from "node:test";
import type { Server } from "../../servers/server.shared.ts";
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
const listOf = (names: string): Server[] => Array.from(names, (name) => ({ url: urlOf(name) }));
const load = (names: string, selected?: string | null) =>
  dispatch({ type: actions.SERVERS_LOADED, payload: { servers: listOf(names), selected } });
const select = (name: string) => dispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: urlOf(name) });
/** Takes workspaces away without naming a selection. */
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

test("when the current workspace goes, the next of the side bar takes its place, else the last before it", () => {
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

test("without a neighbour the last selected workspace is shown, or the first", () => {
  setCurrentViewState({ url: "gone" });
  selectLastServer(urlOf("c"));
  keep("abcd");
  assert.deepEqual(current(), { url: urlOf("c") });
  setCurrentViewState({ url: "gone" });
  selectLastServer("gone too");
  keep("abc");
  assert.deepEqual(current(), { url: urlOf("a") });
  keep("");
  assert.equal(current(), "add-new-server");
});

test("the view follows selections, and a loaded list after it was reconciled with it", () => {
  dispatch({ type: actions.MENU_BAR_ADD_NEW_SERVER_CLICKED });
  keep("abcdef");
  assert.equal(current(), "add-new-server", "it is not left because workspaces come and go");
  dispatch({ type: actions.WORKSPACE_VIEW_FOCUS_REQUESTED, payload: { url: urlOf("b"), view: "server" } });
  assert.deepEqual([current(), last()], [{ url: urlOf("b") }, urlOf("b")]);
  load("abc", urlOf("c"));
  assert.deepEqual(current(), { url: urlOf("c") });
  load("ab", null);
  assert.equal(current(), "add-new-server");
  select("b");
  dispatch({ type: actions.PALVIX_LOGOUT_ALL });
  assert.equal(current(), "add-new-server");
});

test("the same workspace is not selected twice, and no reference at all selects nothing", () => {
  const heard = mock.fn();
  const undo = desktopStore.sub(currentViewAtom, heard);
  currentViewActions.selectServer(urlOf("a").slice(0, -1).toUpperCase());
  dispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: "" });
  undo();
  assert.equal(heard.mock.callCount(), 0);
  assert.deepEqual([current(), last()], [{ url: urlOf("a") }, ""]);
  assert.equal(
    findMatchingServer([{ url: "http://not-allowed.example/" }], "http://other.example/"),
    undefined,
  );
});
