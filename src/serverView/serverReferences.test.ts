/*
 * Checks how a workspace URL shared by several accounts is resolved to one server id, and which
 * view may claim to be the selected one. Both tests use the four servers loaded into the store
 * here and set the current view before each check, so the outcome depends on that selection.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../../service/workspaces.ts";
import type { Server } from "../servers/server.shared.ts";
import { getServerId } from "../servers/serverIdentity.shared.ts";
import { setCurrentViewState } from "../state/settings/currentView.shared.ts";
import { SERVERS_LOADED, SIDE_BAR_SERVER_SELECTED } from "../store/actions.shared.ts";
import { dispatch, listen, markStoreReady } from "../store/store.shared.ts";
import { claimSelectedServerView, resolveServerUrlToReference } from "./serverReferences.ts";

const [larkspur, tidewater] = WORKSPACE_SERVERS as [Server, Server];
/**
 * The second and fourth servers share this account, which links them across two workspace URLs.
 */
const others = { accountUserHash: "jonah" };
const servers = [
  larkspur,
  { ...larkspur, ...others, workspaceUserId: 7 },
  tidewater,
  { ...tidewater, ...others, workspaceUserId: 8 },
];
const [first, second, third, fourth] = servers.map(getServerId) as [string, string, string, string];
markStoreReady();
dispatch({ type: SERVERS_LOADED, payload: { servers, selected: first } });

test("resolves a shared URL to the preferred workspace or its account, then the selected one, then the first", () => {
  // Upper case and without the last slash, so the match can't rely on identical strings.
  const url = larkspur.url.toUpperCase().slice(0, -1);
  for (const [preferred, selected, expected] of [
    [second, first, second],
    [fourth, first, second],
    [third, second, first],
    [undefined, second, second],
    [undefined, fourth, second],
    [undefined, "palvix:workspace-user:404", first],
  ] as const) {
    // With `fourth` preferred, its URL doesn't match, but its account leads to `second`. With
    // `third` preferred, the account leads to `first` even though `second` is selected.
    setCurrentViewState({ url: selected });
    assert.equal(resolveServerUrlToReference(url, preferred), expected);
  }
  assert.equal(resolveServerUrlToReference("https://example.com/"), undefined);
});

test("claims only the selected workspace, and selects the fallback if the selection is unknown", (t) => {
  // Never emptied between rows, so the row that causes a selection has to stay last.
  const selections: string[] = [];
  t.after(listen(SIDE_BAR_SERVER_SELECTED, ({ payload }) => selections.push(payload)));
  for (const [view, claimed, selected] of [
    ["add-new-server", [], []],
    [{ url: second }, [second], []],
    [{ url: tidewater.url }, [third], []],
    [{ url: "palvix:workspace-user:404" }, [first], [first]],
  ] as const) {
    setCurrentViewState(view);
    assert.deepEqual(
      [[first, second, third].filter(claimSelectedServerView), selections],
      [claimed, selected],
    );
  }
});
