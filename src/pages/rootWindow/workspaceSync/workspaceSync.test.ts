/*
 * Exercises the workspace sync from end to end against the real store and a fake main process,
 * whose handlers stand for the service and the session seeding. Every test begins with two
 * accounts whose three workspaces have been synced once, then changes a handler, the membership
 * lists or the store and syncs again. The results are read from the side bar's servers, the
 * current view and the requests that reached the main process. Many tests dispatch an action
 * during a run, since the sync must not overwrite what happened while it was waiting.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { PRODUCTION_ROOT } from "../../../palvixProtocol/serviceHostNames.shared.ts";
import {
  currentServerAtom,
  currentViewAtom,
  selectLastServer,
  setCurrentViewState,
} from "../../../state/settings/currentView.shared.ts";
import * as actions from "../../../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../../../store/store.shared.ts";
import {
  apiFailure,
  apiSuccess,
  createAccountList,
  createMembership,
} from "../../../testing/accounts/accountListFixtures.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { selectWorkspace } from "../pageDispatch.ts";
import { createWorkspaceSync } from "./workspaceSync.ts";

const RESOLVE = "palvix/api-resolve-auth-session";
const SEED = "palvix/seed-workspace-auth";
const LARKSPUR = `https://larkspur.${PRODUCTION_ROOT}/`;

const account = (userHash: string) => ({ userHash, accessToken: `${userHash}-1`, email: "", expiresAt: 1 });
/**
 * Echoes the request, so the account is confirmed with the token it already had.
 */
const confirm = (request: object) =>
  apiSuccess({ ...request, expiresAt: 1, refreshTokenStatus: "not-attempted" });
const listLabels = () => getState().servers.map(({ subdomain }) => subdomain);
const findServer = (label: string) => getState().servers.find(({ subdomain }) => subdomain === label)!;
const readShownLabel = () => desktopStore.get(currentServerAtom)?.subdomain;
/**
 * The payload's `url` field carries the server's id, not an address.
 */
const signOutOf = (label: string) =>
  dispatch({
    type: actions.WORKSPACE_VIEW_USER_LOGGED_IN,
    payload: { url: findServer(label).id!, userLoggedIn: false },
  });

/** Mara has Larkspur and Tidewater, Jonah has Fjordline, and all three have been synced once. */
async function setUp(t: TestContext) {
  // The account list is built from this object at every request, so a test changes the service's
  // next answer by mutating it.
  const memberships = {
    mara: [createMembership(1, {}), createMembership(2, { subdomain: "tidewater" })],
    jonah: [createMembership(3, { subdomain: "fjordline" })],
  };
  const main = fakeMainProcess(t, {
    [RESOLVE]: confirm,
    "palvix/api-get-accounts": () => apiSuccess(createAccountList(memberships)),
    [SEED]: () => ({ success: true, failures: [] }),
  });
  main.setState({ isAuthenticated: true, ...account("mara"), accounts: [account("mara"), account("jonah")] });
  const sync = createWorkspaceSync();
  // This run also makes the first seed request and spends one repair on each workspace, because
  // new workspaces are forced. Tests that count requests or repairs have to include it.
  assert.equal(await sync.syncWorkspaces(), true);

  // Reads just the most recent seed request and marks the labels whose session was to be replaced
  // by force.
  const listLastSeeds = () =>
    main
      .listRequests(SEED)
      .at(-1)
      .workspaces.map((seed) => seed.subdomain + (seed.forceBrowserSessionRepair ? " (repair)" : ""));
  // A function, so that the list reflects the memberships at the time of the sign-in. It carries
  // no pending login id.
  const freshLogin = () => ({ ...account("mara"), accountsResponse: createAccountList(memberships) });
  return { main, memberships, sync, syncWorkspaces: sync.syncWorkspaces, listLastSeeds, freshLogin };
}

test("adds new workspaces with a forced session, and removes those that the account has left", async (t) => {
  const { main, memberships, syncWorkspaces, listLastSeeds } = await setUp(t);
  assert.partialDeepStrictEqual(findServer("larkspur"), {
    userLoggedIn: true,
    lastPath: `${LARKSPUR}dashboard?userhash=mara`,
  });
  // Emberoak takes Tidewater's place in Mara's list. The side bar appends it after the servers
  // that stay, while the seeds follow the accounts, with Mara's workspaces before Jonah's.
  memberships.mara[1] = createMembership(4, { subdomain: "emberoak" });
  await syncWorkspaces();
  assert.deepEqual(listLabels(), ["larkspur", "fjordline", "emberoak"]);
  assert.deepEqual(listLastSeeds(), ["larkspur", "emberoak (repair)", "fjordline"]);
  assert.deepEqual([main.listRequests("wcv/navigate"), getState().palvix.isSyncing], [[], false]);
});

test("an account that is missing from the service's answer keeps its workspaces until a retry", async (t) => {
  const { memberships, syncWorkspaces } = await setUp(t);
  // Leaving out the account differs from listing it with fewer workspaces: the first is treated as
  // an incomplete answer and asks for a retry, the second removes servers.
  Reflect.deleteProperty(memberships, "mara");
  assert.equal(await syncWorkspaces(), false);
  assert.deepEqual(listLabels(), ["larkspur", "tidewater", "fjordline"]);
});

test("plain calls share the run in flight, and a fresh sign-in gets its own after it", async (t) => {
  const { main, sync, syncWorkspaces, freshLogin, listLastSeeds } = await setUp(t);
  const first = syncWorkspaces();
  // Compares the promises themselves, so a second call has to return the run in flight and not
  // merely one with an equal result.
  assert.equal(syncWorkspaces(), first);
  assert.equal(await syncWorkspaces(freshLogin()), true);
  // One request from the set-up, one from the shared run and one from the fresh sign-in. Had the
  // sign-in joined the run in flight, there would be two.
  assert.equal(main.listRequests(SEED).length, 3);
  // Only the account that has just signed in is forced; Jonah's session is left as it is.
  assert.deepEqual(listLastSeeds(), ["larkspur (repair)", "tidewater (repair)", "fjordline"]);
  assert.equal(sync.lastCleanLoginAccessToken, "mara-1");
});

test("its own token refreshes do not make a run stale, broadcast first or not", async (t) => {
  const { main, syncWorkspaces } = await setUp(t);
  main.handlers[RESOLVE] = async ({ userHash }) => {
    const refreshed = { ...account(userHash), accessToken: `${userHash}-2` };
    // Jonah's new token reaches the store before the call returns it, whereas Mara's arrives with
    // the answer alone. The run has to accept both as its own doing and still finish with true.
    if (userHash === "jonah") {
      await main.wait();
      dispatch({ type: actions.PALVIX_ACCOUNTS_LOADED, payload: { accounts: [refreshed] } });
    }
    return apiSuccess({ ...refreshed, refreshTokenStatus: "refreshed" });
  };
  assert.equal(await syncWorkspaces(), true);
  assert.deepEqual(
    getState().palvix.accounts.map(({ accessToken }) => accessToken),
    ["mara-2", "jonah-2"],
  );
});

// The two channels place the sign-out before the account list is known and after the entries have
// been built from it.
for (const channel of ["palvix/api-get-accounts", SEED] as const) {
  test(`a sign-out during "${channel}" does not get its workspaces back`, async (t) => {
    const { main, syncWorkspaces } = await setUp(t);
    const answer = main.handlers[channel]!;
    main.handlers[channel] = () => {
      // Dispatched before the answer is produced, and the answer still contains Jonah's workspace,
      // so the run has to notice that its data is out of date.
      dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "jonah" } });
      return answer();
    };
    assert.equal(await syncWorkspaces(), false);
    assert.deepEqual(listLabels(), ["larkspur", "tidewater"]);
    assert.deepEqual([getState().palvix.accounts.length, getState().palvix.workspaces.length], [1, 2]);
  });
}

// Each row holds a status, an error code, whether the removal can be saved, and whether the
// account goes. A 403 or 409 with a code that ends the session disconnects it. A missing code, a
// changed auth state or a 503 does not, even when the 503 carries a revocation code. The 401 row
// keeps the account because the save fails.
for (const [status, code, isSaved, isDisconnected] of [
  [403, "REFRESH_TOKEN_EXPIRED", true, true],
  [409, "REFRESH_ACCOUNT_NOT_IN_SESSION", true, true],
  [401, "REFRESH_TOKEN_REVOKED", false, false],
  [403, undefined, true, false],
  [409, "AUTH_STATE_CHANGED", true, false],
  [503, "REFRESH_TOKEN_REVOKED", true, false],
] as const) {
  const outcome = `${isDisconnected ? "disconnects" : "keeps"} the account${isSaved ? "" : " if saving fails"}`;
  test(`${status} ${code ?? "without a code"} ${outcome}`, async (t) => {
    const { main, syncWorkspaces } = await setUp(t);
    // Read before the sync, since the server is gone from the store once the account is
    // disconnected.
    const { partition } = findServer("fjordline");
    main.handlers[RESOLVE] = (request) =>
      request.userHash === "jonah" ? apiFailure(status, code) : confirm(request);
    main.handlers["palvix/commit-auth-action"] = () => ({ success: isSaved });
    // False in every row: an account that could not be confirmed leaves the run incomplete,
    // whether it is kept or removed.
    assert.equal(await syncWorkspaces(), false);
    assert.equal(listLabels().includes("fjordline"), !isDisconnected);
    if (!isDisconnected) return;
    assert.deepEqual(main.listRequests("palvix/commit-auth-action")[0].payload, {
      userHash: "jonah",
      partitions: [partition],
    });
  });
}

test("an account rejected while a linked account's new token is being broadcast goes in the retry", async (t) => {
  const { main, syncWorkspaces } = await setUp(t);
  main.handlers[RESOLVE] = async ({ userHash }) => {
    if (userHash === "jonah") return apiFailure(409, "REFRESH_ACCOUNT_NOT_IN_SESSION");
    const refreshed = { ...account(userHash), accessToken: `${userHash}-2` };
    // Broadcast before the wait, so the store changes while Mara's own call is still open.
    dispatch({ type: actions.PALVIX_ACCOUNTS_LOADED, payload: { accounts: [refreshed] } });
    await main.wait();
    return apiSuccess({ ...refreshed, refreshTokenStatus: "refreshed" });
  };
  assert.equal(await syncWorkspaces(), false);
  // The second run meets the same rejection, and afterwards Jonah's workspace must be gone while
  // Mara's two remain.
  await syncWorkspaces();
  assert.deepEqual(listLabels(), ["larkspur", "tidewater"]);
});

test("a repaired workspace leaves its login page, and its sign-in screen closes", async (t) => {
  const { main, syncWorkspaces } = await setUp(t);
  const serverId = findServer("larkspur").id!;
  selectLastServer(serverId);
  // Nothing is signed out yet, so a plain sync has no reason to close the sign-in screen.
  await syncWorkspaces();
  assert.equal(desktopStore.get(currentViewAtom), "add-new-server");

  // Puts the home tab on the login page, from which the repair has to move it.
  dispatch({
    type: actions.WORKSPACE_VIEW_DID_NAVIGATE,
    payload: { url: serverId, pageUrl: `${LARKSPUR}login` },
  });
  signOutOf("larkspur");
  await syncWorkspaces();
  // The full list holds one navigation, so the earlier sync sent none. It leads to the dashboard,
  // because a new session alone would leave the login page showing.
  assert.deepEqual(main.listRequests("wcv/navigate"), [
    { serverId, tabId: "__home__", url: `${LARKSPUR}dashboard?userhash=mara`, unlessOccupied: true },
  ]);
  assert.deepEqual([findServer("larkspur").userLoggedIn, readShownLabel()], [true, "larkspur"]);

  signOutOf("larkspur");
  setCurrentViewState("add-new-server");
  const syncing = syncWorkspaces();
  // The workspace reports its own sign-in after the sync has started, so the screen has to close
  // even though the state at the start was signed out.
  dispatch({ type: actions.WORKSPACE_VIEW_USER_LOGGED_IN, payload: { url: serverId, userLoggedIn: true } });
  await syncing;
  assert.equal(readShownLabel(), "larkspur", "signed in again by itself during the sync");
});

test("a workspace's sign-in screen closes if it has moved or the account has left it, but not if the account is signed out", async (t) => {
  const { main, memberships, syncWorkspaces } = await setUp(t);
  main.handlers[RESOLVE] = (request) =>
    request.userHash === "jonah" ? apiFailure(403, "REFRESH_TOKEN_EXPIRED") : confirm(request);
  const [larkspur] = memberships.mara;
  // The rows build on one another. Jonah's sign-in has expired, so Fjordline goes but the screen
  // stays. Membership 2 then returns under a new label, and the renamed workspace is shown.
  // Finally it is left altogether, and Larkspur, the one remaining, is shown.
  for (const [label, ofMara, shown] of [
    ["fjordline", memberships.mara, undefined],
    ["tidewater", [larkspur!, createMembership(2, { subdomain: "renamed" })], "renamed"],
    ["renamed", [larkspur!], "larkspur"],
  ] as const) {
    selectLastServer(findServer(label).id!);
    setCurrentViewState("add-new-server");
    memberships.mara = [...ofMara];
    const syncing = syncWorkspaces();
    // Dispatched between the start of the sync and its end, so the sign-out lands in the middle of
    // the run.
    signOutOf(label);
    await syncing;
    assert.ok(!listLabels().includes(label));
    assert.equal(readShownLabel(), shown);
  }
});

test("a workspace's sign-in screen stays open during a sign-in, even if the account has left the workspace", async (t) => {
  const { memberships, syncWorkspaces } = await setUp(t);
  selectLastServer(findServer("tidewater").id!);
  signOutOf("tidewater");
  memberships.mara.pop();
  // Marks a sign-in as under way. The departed workspace is still removed, but no other may take
  // the place of the screen that the user is working in.
  dispatch({ type: actions.PALVIX_LOGIN_REQUESTED });
  await syncWorkspaces();
  assert.ok(!listLabels().includes("tidewater"));
  assert.equal(readShownLabel(), undefined);
});

test("a workspace gets three repairs in ten minutes, and any number after a fresh sign-in", async (t) => {
  const { main, syncWorkspaces, listLastSeeds, freshLogin } = await setUp(t);
  // The set-up spent one repair on this new workspace. This run finds it signed in and restores
  // the budget, so that exactly three are left.
  await syncWorkspaces();
  // Signs Larkspur out, syncs and tells whether its session was forced. When the budget is used
  // up, Larkspur is missing from the seeds altogether, yet the sync still returns true.
  const repair = async (...args) => {
    signOutOf("larkspur");
    assert.equal(await syncWorkspaces(...args), true);
    return listLastSeeds().includes("larkspur (repair)");
  };
  assert.deepEqual(
    [await repair(), await repair(), await repair(), await repair()],
    [true, true, true, false],
  );
  assert.equal(findServer("larkspur").userLoggedIn, false);
  // A fresh sign-in forces the session without asking the budget, which is still exhausted at this
  // point.
  assert.equal(await repair(freshLogin()), true);
  // No sync has seen the workspace signed in since the three repairs, so it is the passing of the
  // window that allows the next one.
  await main.wait(10 * MS_PER_MINUTE);
  assert.equal(await repair(), true);
});

test("only a temporary seeding failure asks for a retry, and neither signs the workspace in", async (t) => {
  const { main, syncWorkspaces } = await setUp(t);
  signOutOf("larkspur");
  const { partition } = findServer("larkspur");
  // A permanent failure makes the sync return true and a temporary one false. Each pass costs
  // Larkspur a repair, which with the one from the set-up makes three, so a further pass would no
  // longer seed it.
  for (const permanent of [true, false]) {
    main.handlers[SEED] = () => ({ success: false, failures: [{ partition, permanent }] });
    assert.deepEqual([await syncWorkspaces(), findServer("larkspur").userLoggedIn], [permanent, false]);
  }
});

test("a seed that the main process would refuse does not hold up the others", async (t) => {
  const { memberships, syncWorkspaces, listLastSeeds } = await setUp(t);
  // The domain has 20,007 characters. It goes into the display URL and from there into the seed's
  // origins, while the label and chat host remain valid.
  memberships.mara[0] = createMembership(1, { domain: `${"long.".repeat(4000)}example` });
  assert.equal(await syncWorkspaces(), false);
  assert.deepEqual(listLastSeeds(), ["tidewater", "fjordline"]);
});

test("a hidden workspace stays hidden and is not seeded", async (t) => {
  const { syncWorkspaces, listLastSeeds } = await setUp(t);
  dispatch({ type: actions.SIDE_BAR_REMOVE_SERVER_CLICKED, payload: findServer("tidewater").id! });
  await syncWorkspaces();
  assert.deepEqual(
    [listLabels(), listLastSeeds()],
    [
      ["larkspur", "fjordline"],
      ["larkspur", "fjordline"],
    ],
  );
  // The entry has to survive among the hidden workspaces, from which it can be restored later.
  assert.deepEqual(
    getState().palvix.hiddenWorkspaces.map(({ subdomain }) => subdomain),
    ["tidewater"],
  );
});

test("a selection by URL becomes one by id, unless the user has moved on meanwhile", async (t) => {
  const { syncWorkspaces } = await setUp(t);
  // Selects by the chat address, which the sync has to replace with the id of the matching server.
  setCurrentViewState({ url: LARKSPUR });
  await syncWorkspaces();
  assert.deepEqual(desktopStore.get(currentViewAtom), { url: findServer("larkspur").id });

  setCurrentViewState({ url: LARKSPUR });
  const syncing = syncWorkspaces();
  // The user's choice comes after the sync began with a selection by URL, so converting that older
  // selection must not bring Larkspur back.
  selectWorkspace(findServer("fjordline").id!);
  await syncing;
  assert.equal(readShownLabel(), "fjordline");
});
