/*
 * Follows `reconnectTargetAtom` through one sequence of store changes: a signed-in workspace is
 * selected, then a signed-out one, and finally their account is disconnected. Only the middle
 * state yields a target.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { selectLastServer } from "../../../state/settings/currentView.shared.ts";
import { PALVIX_ACCOUNT_DISCONNECTED } from "../../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { reconnectTargetAtom } from "./signInTargets.ts";

test("the last selected workspace is to be reconnected while it is listed and has lost its session", (t) => {
  const main = fakeMainProcess(t);
  const servers = [true, false].map((userLoggedIn) => ({
    url: `https://${userLoggedIn ? "larkspur" : "tidewater"}.example/`,
    accountUserHash: "mara",
    userLoggedIn,
  }));
  main.setState({}, servers);
  const findTarget = () => desktopStore.get(reconnectTargetAtom)?.url;
  selectLastServer(servers[0]!.url);
  assert.equal(findTarget(), undefined);
  selectLastServer(servers[1]!.url);
  assert.equal(findTarget(), servers[1]!.url);
  // Both workspaces belong to this account, so the disconnect also affects the selected one,
  // although its session was already lost.
  dispatch({ type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "mara" } });
  assert.equal(findTarget(), undefined);
});
