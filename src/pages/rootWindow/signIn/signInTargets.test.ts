import assert from "node:assert/strict";
import { test } from "node:test";
import { PRODUCTION_ROOT } from "../../../palvixProtocol/serviceHostNames.shared.ts";
import {
  currentServerAtom,
  currentViewAtom,
  installCurrentViewWiring,
} from "../../../state/settings/currentView.shared.ts";
import {
  rememberHiddenWorkspaces,
  rememberWorkspacesOf,
} from "../../../state/settings/removedWorkspaces.shared.ts";
import {
  PALVIX_ACCOUNT_DISCONNECTED,
  SIDE_BAR_REMOVE_SERVER_CLICKED,
} from "../../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { selectWorkspace } from "../pageDispatch.ts";
import { getReconnectName, reconnectTargetAtom } from "./signInTargets.ts";

const account = (userHash: string) => ({ userHash, accessToken: userHash, email: "", expiresAt: 1 });

test("the sign-in screen replaces a shown workspace whose account's session has ended, and names it", (t) => {
  const main = fakeMainProcess(t);
  t.after(installCurrentViewWiring());
  t.after(rememberHiddenWorkspaces());
  const accounts = ["mara", "jonah", "noor"].map((userHash) => ({ ...account(userHash), refreshToken: "" }));
  const servers = accounts.map(({ userHash }) => ({
    id: userHash,
    url: `https://${userHash}.${PRODUCTION_ROOT}/`,
    title: userHash,
    workspaceName: `${userHash}’s workspace`,
    accountUserHash: userHash,
  }));
  main.setState({ isAuthenticated: true, ...accounts[0], accounts }, servers);
  const endSession = (userHash: string) => {
    rememberWorkspacesOf(userHash);
    dispatch({ type: PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash } });
  };

  selectWorkspace("jonah");
  endSession("noor");
  assert.equal(desktopStore.get(currentServerAtom)?.id, "jonah");
  endSession("jonah");
  assert.equal(desktopStore.get(currentViewAtom), "add-new-server");
  assert.equal(getReconnectName(desktopStore.get(reconnectTargetAtom)!), "jonah’s workspace");

  selectWorkspace("mara");
  assert.equal(desktopStore.get(reconnectTargetAtom), undefined);
  dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: "mara" });
  endSession("mara");
  assert.equal(desktopStore.get(reconnectTargetAtom), undefined, "the user has hidden the workspace");
});
