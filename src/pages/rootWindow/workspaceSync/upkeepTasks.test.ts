/*
 * Runs the upkeep tasks against a fake main process, with mock functions in place of the real
 * sign-in completion and workspace sync. Store changes, messages and elapsed time are fed in, and
 * the recorded calls show how often a task tried and with what data. The pending sign-in and the
 * restore both depend on the retry loop, so their tests move the clock forward to reach the next
 * attempt.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { currentViewAtom } from "../../../state/settings/currentView.shared.ts";
import * as actions from "../../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { createMembership } from "../../../testing/accounts/accountListFixtures.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { RETRY_BASE_MS } from "./syncLoop.ts";
import { answerSyncRequests, completePendingLogin, completeWorkspaceLogins } from "./upkeepTasks.ts";
import { toWorkspaceEntry } from "./workspaceEntries.ts";

test("a pending sign-in is retried after a failure or a refusal, and left alone once complete", async (t) => {
  const main = fakeMainProcess(t);
  // Each attempt takes one outcome off the front: a rejection, then false, then true. The first
  // two must both lead to another attempt.
  const outcomes = [() => Promise.reject(new Error("503")), async () => false, async () => true];
  const completeLogin = t.mock.fn((_login: { accessToken: string }) => outcomes.shift()!());
  const login = { pendingLoginId: "login", userHash: "mara", accessToken: "first" };
  main.setState({ pendingLogin: login });
  completePendingLogin("login", completeLogin);
  // The first attempt has already read the old token. Later attempts look the record up again by
  // its id, so they must send the rotated one.
  dispatch({ type: actions.PALVIX_PENDING_LOGIN_UPDATED, payload: { ...login, accessToken: "rotated" } });
  await main.wait(5000);
  await main.wait(10_000);
  // Coming back online must not add a fourth call, since the attempt that returned true ended the
  // loop.
  main.setOnline(true);
  assert.deepEqual(
    completeLogin.mock.calls.map((call) => call.arguments[0].accessToken),
    ["first", "rotated", "rotated"],
  );
});

test("a workspace's sign-in result is completed only if it names a token and an account", (t) => {
  const main = fakeMainProcess(t);
  const completeLogin = t.mock.fn(async (_login: object) => true);
  t.after(completeWorkspaceLogins(completeLogin));
  const login = { accessToken: "token", userHash: "mara", email: undefined, pendingLoginId: "login" };
  const result = { ...login, serverId: "https://mara.example/" };
  // Null is no record, and an empty account or a numeric token counts as absent, so these three
  // are dropped. A numeric email merely becomes undefined, so the last message accounts for the
  // single expected call.
  for (const message of [
    null,
    { ...result, userHash: "" },
    { ...result, accessToken: 5 },
    { ...result, email: 5 },
  ]) {
    main.send(actions.PALVIX_WORKSPACE_LOGIN_OAUTH_RESULT, message);
  }
  assert.deepEqual(
    completeLogin.mock.calls.map((call) => call.arguments),
    [[login, { loginPageServerId: result.serverId }]],
  );
});

test("a restored workspace is selected once added, even if the network fails first", async (t) => {
  const main = fakeMainProcess(t);
  const entry = toWorkspaceEntry(createMembership(1, {}), "", "mara");
  main.setState({ userHash: "mara", hiddenWorkspaceIds: [entry.serverId], hiddenWorkspaces: [entry] });
  const syncWorkspaces = t.mock.fn(async () => {
    const server = { url: entry.chatUrl, workspaceUserId: 1, accountUserHash: "mara" };
    dispatch({ type: actions.PALVIX_ADD_WORKSPACE, payload: { server } });
    return true;
  });
  // An attempt syncs twice before it gives up, so calls 0 and 1 fail in the first attempt. After
  // the back-off, call 2 fails and call 3 uses the default, which adds the server: four calls in
  // all.
  for (const call of [0, 1, 2]) syncWorkspaces.mock.mockImplementationOnce(async () => false, call);
  t.after(answerSyncRequests(syncWorkspaces));

  // An id with no matching workspace is not wanted, so its loop ends without a sync.
  dispatch({ type: actions.SIDE_BAR_RESTORE_SERVER_CLICKED, payload: "unknown" });
  assert.equal(syncWorkspaces.mock.callCount(), 0);
  dispatch({ type: actions.SIDE_BAR_RESTORE_SERVER_CLICKED, payload: entry.serverId });
  await main.wait(RETRY_BASE_MS);
  assert.deepEqual(desktopStore.get(currentViewAtom), { url: entry.serverId });
  await main.wait(MS_PER_MINUTE);
  main.setOnline(true);
  assert.equal(syncWorkspaces.mock.callCount(), 4);
});
