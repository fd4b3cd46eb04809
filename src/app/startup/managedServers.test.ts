/*
 * Tests how the workspaces that an administrator lists in `servers.json` join the store after
 * `setupServers` has already announced the known ones. `start` writes that file to a temporary
 * Windows-like machine directory, seeds the store, runs the set-up and waits until the server list
 * has grown. Its `meanwhile` callback runs in the gap before the file is merged, and there the
 * tests act as the user or check the interim view. The store is shared by the whole module, so
 * what a test dispatches or selects before `start` still applies inside it.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { WORKSPACES, workspaceUrl } from "../../../service/workspaces.ts";
import type { Server } from "../../servers/server.shared.ts";
import { buildPalvixServerId } from "../../servers/serverIdentity.shared.ts";
import {
  currentViewAtom,
  installCurrentViewWiring,
  selectLastServer,
} from "../../state/settings/currentView.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import {
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_ACCOUNTS_LOADED,
  PALVIX_LOGIN_REQUESTED,
  PALVIX_WORKSPACES_LOADED,
  SERVERS_LOADED,
  SIDE_BAR_ADD_NEW_SERVER_CLICKED,
  SIDE_BAR_REMOVE_SERVER_CLICKED,
} from "../../store/actions.shared.ts";
import { desktopStore, dispatch, getState, markStoreReady } from "../../store/store.shared.ts";
import { AS_INSTALLED, writeWindowsTools } from "../../testing/nativePrograms/testWindowsTools.ts";
import { mockProcess } from "../../testing/testProcess.ts";
import { setupServers } from "./managedServers.ts";

/**
 * The cast assumes that `WORKSPACES` has at least two entries; with fewer, `managed` would be
 * undefined.
 */
const [known, managed] = WORKSPACES.map((workspace) => workspaceUrl(workspace)) as [string, string];

/** Calls `meanwhile` before the administrator's workspaces arrive, and resolves once they have been added. */
async function start(
  t: TestContext,
  managed: Record<string, string>,
  servers: readonly Server[],
  meanwhile = () => {},
): Promise<void> {
  const machine = mkdtempSync(join(tmpdir(), "zorbel-machine-"));
  t.after(() => rmSync(machine, { recursive: true }));
  mkdirSync(join(machine, "Zorbel"));
  writeFileSync(join(machine, "Zorbel", "servers.json"), JSON.stringify(managed));
  writeWindowsTools(machine, AS_INSTALLED);
  // `ProgramData` and `PATH` both name the temporary directory, so the configuration and the
  // programs looked up through them come from there and not from the host.
  mockProcess(t, { platform: "win32", env: { ...process.env, ProgramData: machine, PATH: machine } });
  t.after(installCurrentViewWiring());
  markStoreReady();
  dispatch({ type: SERVERS_LOADED, payload: { servers, selected: null } });

  setupServers();
  // Runs in the same turn as `setupServers`. The managed file is loaded through promises, so it
  // cannot have been merged yet.
  meanwhile();
  // `setupServers` returns no promise, so this polls once per turn of the event loop. It ends only
  // when the list changes length: a test whose managed workspaces were all hidden or already known
  // would hang here.
  while (getState().servers.length === servers.length) await nextTurn();
}

for (const [task, servers, action] of [
  ["adding an account", [{ url: known }], { type: SIDE_BAR_ADD_NEW_SERVER_CLICKED }],
  ["the first sign-in", [], { type: PALVIX_LOGIN_REQUESTED }],
] as const) {
  test(`an administrator's workspace that arrives late does not interrupt ${task}`, async (t) => {
    await start(t, { Managed: managed }, servers, () => {
      // With no known server the sign-in view is shown from the start. With one, that server is
      // selected first, and only the action opens the view.
      assert.equal(desktopStore.get(currentViewAtom) === "add-new-server", servers.length === 0);
      // When the list is empty, `applyManagedServers` can tell that the view is in use only from
      // the sign-in state, which the login request has to change.
      dispatch(action);
    });
    assert.equal(desktopStore.get(currentViewAtom), "add-new-server");
  });
}

test("after a quit on the sign-in screen, the workspace used last is shown", async (t) => {
  const last = "http://127.0.0.1:4711/";
  // The workspace used last is the second of the two, so falling back to the first server would
  // fail the check.
  selectLastServer(last);
  await start(t, { Managed: managed }, [{ url: known }, { url: last }], () =>
    assert.deepEqual(desktopStore.get(currentViewAtom), { url: last }),
  );
});

test("an administrator's workspace stays hidden while the account that has hidden it is signed in", async (t) => {
  const [ofJonah, foreign] = [workspaceUrl({ label: "emberoak" }), workspaceUrl({ label: "fjordline" })];
  const tokens = { accessToken: "access", refreshToken: "refresh", expiresAt: 1 };
  const accounts = ["ada", "jonah"].map((userHash) => ({
    ...tokens,
    userHash,
    email: `${userHash}@x.example`,
  }));
  // Pairs by index: `known` belongs to ada, and `ofJonah` to jonah.
  const workspaces = [known, ofJonah].map((chatUrl, index) => ({
    serverId: buildPalvixServerId(7 + index, chatUrl)!,
    accountUserHash: accounts[index]!.userHash,
    chatUrl,
    serverUrl: "",
    displayUrl: "",
  }));
  markStoreReady();
  dispatch({ type: PALVIX_ACCOUNTS_LOADED, payload: { accounts } });
  const loaded = { workspaces: workspaces as WorkspaceEntry[], syncedUserHashes: ["ada", "jonah"] };
  dispatch({ type: PALVIX_WORKSPACES_LOADED, payload: loaded });
  // Removes the workspaces of both accounts as well as `foreign`, which belongs to neither.
  for (const payload of [...workspaces.map(({ serverId }) => serverId), foreign])
    dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload });
  dispatch({ type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "jonah" } });
  // Only ada is still signed in, so of the three removed workspaces only `known` stays hidden.
  // Four are listed in the file and three arrive, in the order of the file.
  await start(t, { Hidden: known, Managed: managed, OfJonah: ofJonah, Foreign: foreign }, []);
  assert.deepEqual(
    getState().servers.map(({ url }) => url),
    [managed, ofJonah, foreign],
  );
});
