/*
 * Runs `createLoginCompletion` against a fake main process and the page's store, and checks the
 * order of the calls and the workspace shown at the end. `setUp` stores a pending sign-in for
 * `mara` and one workspace for each owner, and replaces the workspace sync with a stub that holds
 * back one navigation. The tests then vary the conditions: callers that go stale, refused steps,
 * workspaces that appear late, and users who have moved on. The last test uses the real sync.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import {
  currentServerAtom,
  currentViewAtom,
  selectLastServer,
  setCurrentViewState,
} from "../../../state/settings/currentView.shared.ts";
import { PALVIX_ADD_WORKSPACE } from "../../../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../../../store/store.shared.ts";
import {
  apiFailure,
  apiSuccess,
  createAccountList,
  createMembership,
} from "../../../testing/accounts/accountListFixtures.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { createWorkspaceSync } from "../workspaceSync/workspaceSync.ts";
import { createLoginCompletion } from "./loginCompletion.ts";
import { isAddingAccountAtom, setupAccountAtom } from "./signInTargets.ts";

const PAUSE = "palvix/set-workspace-auth-network-suspended";
const ACCOUNTS = "palvix/api-get-accounts";
/**
 * The calls of a full run whose caller paused the network, in order. `PAUSE` occurs twice because
 * the same channel suspends and resumes, on either side of the commit.
 */
const STEPS = [
  "palvix/api-resolve-auth-session",
  "palvix/pending-login-update",
  ACCOUNTS,
  PAUSE,
  "palvix/pending-login-commit",
  PAUSE,
  "wcv/navigate",
] as const;

/**
 * `email` is null, so the address in the store after a sign-in must come from the account list.
 */
const LOGIN = { accessToken: "token", userHash: "mara", email: null, pendingLoginId: "login" };
/**
 * The label changes only the URL. Two workspaces of one owner thus share a partition but remain
 * distinct.
 */
const serverOf = (userHash: string, label = userHash) => ({
  url: `https://${label}.example/`,
  accountUserHash: userHash,
  partition: `persist:${userHash}`,
});
const readShownOwner = () => desktopStore.get(currentServerAtom)?.accountUserHash;

function setUp(t: TestContext, owners = ["noor", "jonah", "mara"]) {
  const main = fakeMainProcess(t, {
    "palvix/api-resolve-auth-session": () =>
      apiSuccess({ accessToken: "token", userHash: "mara", expiresAt: 9 }),
    [ACCOUNTS]: () => apiSuccess(createAccountList({ mara: [createMembership(1, {})], jonah: [] })),
  });
  main.setState(
    { pendingLogin: LOGIN },
    owners.map((owner) => serverOf(owner)),
  );
  // The stub reports a failed sync by returning false, which must not keep the sign-in from being
  // committed. Without a suspension owner it gets no `deferViewNavigation`, and so no
  // `wcv/navigate` follows.
  const completeLogin = createLoginCompletion(async (_login, options) => {
    options?.deferViewNavigation?.({ serverId: "mara", tabId: "__home__", url: "https://mara.example/" });
    return false;
  });
  return { main, completeLogin };
}

test("commits under the network pause, navigates after it, and serves two callers", async (t) => {
  const { main, completeLogin } = setUp(t);
  // Both calls carry the same pending id, so the second joins the run of the first, and each step
  // appears once in the list of channels.
  const completions = [completeLogin(LOGIN, { networkSuspensionOwner: "screen" }), completeLogin(LOGIN)];
  assert.deepEqual(await Promise.all(completions), [true, true]);
  assert.deepEqual(main.listChannels(), STEPS);
  // `noor` is not among the linked accounts, so that partition stays connected.
  assert.deepEqual(main.listRequests(PAUSE)[0].partitions, ["persist:jonah", "persist:mara"]);
  assert.partialDeepStrictEqual(getState().palvix, { email: "mara@mail.example", pendingLogin: null });
  assert.equal(readShownOwner(), "mara");
});

// The caller goes stale as soon as `count` calls were made. The commit has index 4, so counts 1 to
// 4 stop the run after that many calls. With 5 and 6 the account is already signed in: the network
// is resumed and the navigation made, but no workspace is selected.
for (let count = 1; count < STEPS.length; count += 1) {
  const isCommitted = count > STEPS.indexOf("palvix/pending-login-commit");
  const end = isCommitted ? "selects no workspace" : "stops there";
  test(`a caller that goes stale during step ${count} ${end}`, async (t) => {
    const { main, completeLogin } = setUp(t);
    const isStale = () => main.listChannels().length >= count;
    assert.equal(await completeLogin(LOGIN, { networkSuspensionOwner: "screen", isStale }), false);
    const expected = isCommitted ? STEPS : STEPS.slice(0, count);
    assert.deepEqual([main.listChannels(), readShownOwner()], [expected, undefined]);
  });
}

test("nothing is committed after a refused step, and the sign-in can be tried again", async (t) => {
  const { main, completeLogin } = setUp(t);
  // A copy of the handlers, from which each refused step is restored before the next one is tried.
  const working = { ...main.handlers };
  const refuse = () => ({ success: false });
  for (const [channel, handler, expected] of [
    ["palvix/pending-login-update", refuse, /false/],
    ["palvix/pending-login-commit", refuse, /false/],
    [PAUSE, refuse, /could not safely pause/],
    [ACCOUNTS, () => apiSuccess(createAccountList({ jonah: [] })), /could not find the signed-in account/],
  ] as const) {
    main.handlers[channel] = handler;
    // `String` takes both outcomes, so one pattern can match either a resolved `false` or the
    // message of a rejection.
    assert.match(
      await completeLogin(LOGIN, { networkSuspensionOwner: "screen" }).then(String, String),
      expected,
    );
    assert.equal(getState().palvix.isAuthenticated, false);
    main.handlers[channel] = working[channel];
  }
  // The same pending id works again, because a finished run leaves the map of running ones even
  // when it fails. `selectWorkspace: false` then commits the sign-in without showing a workspace.
  assert.equal(await completeLogin(LOGIN, { selectWorkspace: false }), true);
  assert.deepEqual([getState().palvix.isAuthenticated, readShownOwner()], [true, undefined]);
});

// The wait for a workspace of the account ends after 4000 ms. One that appears at 3999 ms is still
// selected; at 4000 ms the timer has already settled on the first server, which is `noor`'s.
for (const [delay, shown] of [
  [3999, "mara"],
  [4000, "noor"],
] as const) {
  test(`selects ${shown}'s workspace if the account's own appears after ${delay} ms`, async (t) => {
    const { main, completeLogin } = setUp(t, ["noor"]);
    const completion = completeLogin(LOGIN);
    await main.wait(delay);
    dispatch({ type: PALVIX_ADD_WORKSPACE, payload: { server: serverOf("mara") } });
    assert.deepEqual([await completion, readShownOwner()], [true, shown]);
  });
}

test("an account without memberships is led to the set-up screen", async (t) => {
  const { main, completeLogin } = setUp(t, ["noor"]);
  desktopStore.set(isAddingAccountAtom, true);
  // The empty membership list ends the search at once, so `noor`'s workspace is not taken as a
  // fallback.
  main.handlers[ACCOUNTS] = () => apiSuccess(createAccountList({ mara: [] }));
  assert.deepEqual([await completeLogin(LOGIN), readShownOwner()], [true, undefined]);
  assert.equal(desktopStore.get(setupAccountAtom), "mara");
});

test("selects the account's workspace that asked for the sign-in", async (t) => {
  const { main, completeLogin } = setUp(t);
  const wanted = serverOf("mara", "tidewater");
  main.setState({ pendingLogin: LOGIN }, [serverOf("mara"), wanted]);
  // `mara` owns both workspaces, and the other one comes first in the list. Only the last
  // selection makes `wanted` win.
  selectLastServer(wanted.url);
  assert.equal(await completeLogin(LOGIN), true);
  assert.deepEqual(desktopStore.get(currentServerAtom), wanted);
});

test("a user who has left the sign-in screen meanwhile is not taken out of their workspace", async (t) => {
  const { completeLogin } = setUp(t);
  // The view has changed before the completion looks for a destination. It still resolves to true,
  // since the sign-in itself is committed.
  setCurrentViewState({ url: serverOf("noor").url });
  assert.deepEqual([await completeLogin(LOGIN), readShownOwner()], [true, "noor"]);
});

test("a workspace's own login page is left only if no signed-in account owns the workspace", async (t) => {
  const { main, completeLogin } = setUp(t);
  const viewOf = (userHash: string) => ({ url: serverOf(userHash).url });
  const linked = { mara: [createMembership(1, {})], jonah: [] };
  // Each row gives the workspace whose login page asked, the one now shown, the linked accounts
  // and the expected view. `noor` is not linked, so that page is left for `mara`'s workspace,
  // unless the user has moved on to `jonah`'s. In the last row `mara` has no memberships, which
  // leads to the account screen.
  for (const [asking, shown, accounts, expected] of [
    ["mara", "mara", linked, viewOf("mara")],
    ["jonah", "jonah", linked, viewOf("jonah")],
    ["noor", "noor", linked, viewOf("mara")],
    ["noor", "jonah", linked, viewOf("jonah")],
    ["noor", "noor", { mara: [] }, "add-new-server"],
  ] as const) {
    const owners = accounts === linked ? ["noor", "jonah", "mara"] : ["noor"];
    main.setState(
      { pendingLogin: LOGIN },
      owners.map((owner) => serverOf(owner)),
    );
    main.handlers[ACCOUNTS] = () => apiSuccess(createAccountList(accounts));
    setCurrentViewState(viewOf(shown));
    // The upkeep of pending sign-ins usually comes first.
    const loginPageServerId = viewOf(asking).url;
    // The two calls share one run, but only the second names the login page. The first must leave
    // the view alone, and the second must still move it.
    await Promise.all([completeLogin(LOGIN), completeLogin(LOGIN, { loginPageServerId })]);
    assert.deepEqual(desktopStore.get(currentViewAtom), expected, `${asking}'s page, ${shown}'s shown`);
  }
});

test("a linked account whose first refresh fails gets its workspaces with the next sync", async (t) => {
  Object.assign(globalThis, { desktopProcess: { platform: "linux", env: {} } });
  // The global is removed again, so that it does not leak into later tests in this process.
  t.after(() => Reflect.deleteProperty(globalThis, "desktopProcess"));
  const { main } = setUp(t, []);
  const { syncWorkspaces } = createWorkspaceSync();
  const memberships = {
    mara: [createMembership(1, {})],
    jonah: [createMembership(2, { subdomain: "ember" })],
  };
  // While this is true, refreshing `jonah`'s session fails with a 503, whereas `mara`'s succeeds.
  let isOverloaded = true;
  Object.assign(main.handlers, {
    "palvix/api-resolve-auth-session": ({ userHash }) =>
      userHash === "jonah" && isOverloaded
        ? apiFailure(503)
        : apiSuccess({ accessToken: "token", userHash, expiresAt: 9, refreshTokenStatus: "refreshed" }),
    [ACCOUNTS]: () => apiSuccess(createAccountList(memberships)),
    "palvix/seed-workspace-auth": () => ({ success: true, failures: [] }),
  });
  const listLabels = () => getState().servers.map(({ subdomain }) => subdomain);
  assert.equal(await createLoginCompletion(syncWorkspaces)(LOGIN), true);
  // `jonah`'s workspace is missing after the failed refresh, yet the sign-in of `mara` has
  // completed.
  assert.deepEqual(listLabels(), ["larkspur"]);

  isOverloaded = false;
  // This sync gets no fresh login. It can find `jonah` only because the completion put the linked
  // accounts into the page's store as well.
  assert.equal(await syncWorkspaces(), true);
  assert.deepEqual(listLabels(), ["larkspur", "ember"]);
});
