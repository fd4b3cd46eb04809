import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { WORKSPACES, workspaceUrl } from "../../../service/workspaces.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { currentViewAtom, installCurrentViewWiring } from "../../state/settings/currentView.shared.ts";
import {
  PALVIX_LOGIN_REQUESTED,
  SERVERS_LOADED,
  SIDE_BAR_ADD_NEW_SERVER_CLICKED,
} from "../../store/actions.shared.ts";
import { desktopStore, dispatch, getState, markStoreReady } from "../../store/store.shared.ts";
import { AS_INSTALLED, writeWindowsTools } from "../../testing/nativePrograms/testWindowsTools.ts";
import { mockProcess } from "../../testing/testProcess.ts";
import { setupServers } from "./managedServers.ts";

const [known, managed] = WORKSPACES.map((workspace) => workspaceUrl(workspace));

for (const [task, servers, action] of [
  ["adding an account", [{ url: known! }], { type: SIDE_BAR_ADD_NEW_SERVER_CLICKED }],
  ["the first sign-in", [], { type: PALVIX_LOGIN_REQUESTED }],
] as const) {
  test(`an administrator's workspace that arrives late does not interrupt ${task}`, async (t) => {
    const machine = mkdtempSync(join(tmpdir(), "zorbel-machine-"));
    t.after(() => rmSync(machine, { recursive: true }));
    mkdirSync(join(machine, "Zorbel"));
    writeFileSync(join(machine, "Zorbel", "servers.json"), JSON.stringify({ Managed: managed }));
    writeWindowsTools(machine, AS_INSTALLED);
    mockProcess(t, { platform: "win32", env: { ...process.env, ProgramData: machine, PATH: machine } });
    t.mock.timers.enable({ apis: ["setTimeout"] });
    t.after(installCurrentViewWiring());
    markStoreReady();
    dispatch({ type: SERVERS_LOADED, payload: { servers, selected: null } });

    setupServers();
    assert.equal(desktopStore.get(currentViewAtom) === "add-new-server", servers.length === 0);
    dispatch(action);
    while (getState().servers.length === servers.length) {
      // On a busy machine, the check of the permissions times out and is repeated.
      t.mock.timers.tick(MS_PER_MINUTE);
      await nextTurn();
    }
    assert.equal(desktopStore.get(currentViewAtom), "add-new-server");
  });
}
