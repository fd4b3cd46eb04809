/*
 * Feeds plain actions to the account reducer and compares whole slices, from restoring saved
 * settings through staged sign-ins, token rotation and sign-out to hidden workspaces. The builders
 * derive tokens and URLs from user hashes and workspace ids, so two accounts share a refresh token
 * only where a test says so. The root domain also lives outside the slice, so the tests that
 * change it must end with the production root in place again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { getRootDomain, setRootDomain } from "../../servers/serviceHosts.shared.ts";
import { createRefreshToken } from "../../testing/accounts/tokenFixtures.ts";
import * as actions from "../actions.shared.ts";
import type { PalvixState, StoredAccount, WorkspaceEntry } from "./accounts.shared.ts";
import { palvix } from "./accountsReducer.shared.ts";
import { selectRestorableWorkspaces } from "./hiddenWorkspaces.shared.ts";

/**
 * Passing undefined selects the reducer's default state, and an unknown type returns it untouched,
 * so this is the initial slice.
 */
const signedOut = palvix(undefined, { type: "none" });
const reduce = (state: PalvixState, type: string, payload?: unknown) => palvix(state, { type, payload });

function account(userHash: string, fields: Partial<StoredAccount> = {}): StoredAccount {
  const tokens = { accessToken: `${userHash}-access`, refreshToken: `${userHash}-refresh` };
  // `fields` comes last so that it can override the derived tokens. The nonzero expiry makes a
  // reset to 0 visible.
  return { ...tokens, userHash, email: `${userHash}@x.example`, expiresAt: 5, ...fields };
}

const [ada, bob, cleo] = [account("ada"), account("bob"), account("cleo")];

/** The first account is the current one. */
function signedIn(...accounts: StoredAccount[]): PalvixState {
  // Spreading the first account fills the session's own token, hash, email and expiry fields,
  // which the slice keeps in addition to the list.
  return { ...signedOut, isAuthenticated: true, ...accounts[0]!, accounts };
}

function workspace(accountUserHash: string, serverId: string, fields: object = {}): WorkspaceEntry {
  const named = { serverId, accountUserHash, workspaceName: serverId, serverUrl: "", displayUrl: "" };
  return { ...named, chatUrl: `https://${serverId}.palvix.example/`, ...fields } as WorkspaceEntry;
}

/** Strips refresh tokens from a state or action, as happens before it is sent to a page. */
function mirrored<Value>(value: Value): Value {
  // `JSON.stringify` leaves out a property whose replacer returns undefined, at any depth. The key
  // ends up absent and not "", a difference the account list depends on in a page.
  return JSON.parse(JSON.stringify(value, (key, member) => (key === "refreshToken" ? undefined : member)));
}

const hashes = (state: PalvixState) => state.accounts.map(({ userHash }) => userHash);

test("returns the same slice object when an action changes nothing", () => {
  const state = { ...signedIn(ada, bob), workspaces: [workspace("ada", "a")] };
  // Several cases carry data that resolves to what is already there: a trailing dot on the root
  // domain, bob without the refresh token that the slice knows, and a `pendingLoginId` for which
  // no sign-in is pending.
  const idle: [string, unknown?][] = [
    [actions.PALVIX_ADD_WORKSPACE, {}],
    [actions.APP_SETTINGS_LOADED, {}],
    [actions.PALVIX_SET_SYNC_STATE, { isSyncing: false }],
    [actions.PALVIX_SET_ROOT_DOMAIN, { domain: `${PRODUCTION_ROOT}.` }],
    [actions.PALVIX_ACCOUNTS_LOADED, { accounts: [{ ...bob, refreshToken: undefined }] }],
    [actions.PALVIX_ACCOUNT_DISCONNECTED, { userHash: "nobody" }],
    [actions.PALVIX_WORKSPACES_LOADED, { workspaces: [workspace("ada", "a")] }],
    [actions.PALVIX_LOGIN_SUCCEEDED, { ...ada, pendingLoginId: "stale" }],
    [actions.PALVIX_PENDING_LOGIN_UPDATED, { ...ada, pendingLoginId: "stale" }],
    [actions.SIDE_BAR_REMOVE_SERVER_CLICKED, ""],
    [actions.SIDE_BAR_RESTORE_SERVER_CLICKED, "a"],
  ];
  // Strict `equal` compares by identity, so an equal copy of the slice would fail here.
  for (const [type, payload] of idle) assert.equal(reduce(state, type, payload), state, type);
});

test("restores refresh tokens and the root domain from a saved slice, and resets transient fields", () => {
  const stored = account("ada", { refreshToken: createRefreshToken([{ userId: 42, userHash: "ada" }]) });
  // The saved user hash "gone" matches no saved account, so the session is expected to fall back
  // to ada. Her saved access token is not carried into the session, while the refresh token is.
  const palvixState = {
    ...signedIn(stored),
    userHash: "gone",
    rootDomain: "palvix.test",
    error: "old",
    isLoading: true,
  };
  const state = reduce(signedOut, actions.APP_SETTINGS_LOADED, { palvix: palvixState });
  assert.equal(state.isAuthenticated, true);
  assert.equal(state.userHash, "ada");
  assert.equal(state.accessToken, null);
  assert.equal(state.refreshToken, stored.refreshToken);
  assert.deepEqual([state.error, state.isLoading], [null, false]);
  assert.equal(getRootDomain(), "palvix.test");

  // An unknown saved domain falls back to production instead of throwing, unlike the action that
  // sets the domain. This also resets the shared root domain for the tests that follow.
  reduce(state, actions.APP_SETTINGS_LOADED, { palvix: { rootDomain: "elsewhere.example" } });
  assert.equal(getRootDomain(), PRODUCTION_ROOT);
});

test("signs out all accounts when the root domain changes, and throws on an unknown domain", () => {
  const state = reduce(signedIn(ada), actions.PALVIX_SET_ROOT_DOMAIN, { domain: "PALVIX.test" });
  assert.deepEqual(state, { ...signedOut, rootDomain: "palvix.test" });
  assert.equal(getRootDomain(), "palvix.test");
  assert.throws(() => reduce(state, actions.PALVIX_SET_ROOT_DOMAIN, { domain: "x.example" }), /environment/);
  // Signing out everyone clears the error but keeps palvix.test, so the result equals the state
  // before the error was added.
  const left = reduce({ ...state, error: "x" }, actions.PALVIX_LOGOUT_ALL);
  assert.deepEqual(left, state);
  setRootDomain(PRODUCTION_ROOT);
});

test("stages linked accounts during a sign-in and adds them on commit", () => {
  const dora = { ...account("dora"), pendingLoginId: "state" };
  let state = reduce(signedIn(ada), actions.PALVIX_LOGIN_REQUESTED);
  // The state is still loading after the login request, so the failure of an earlier resumed
  // sign-in must not show its error.
  assert.equal(reduce(state, actions.PALVIX_LOGIN_RESUME_FAILED, { error: "x" }), state);
  state = reduce(state, actions.PALVIX_PENDING_LOGIN_STARTED, dora);
  const shared = { ...bob, refreshToken: dora.refreshToken };
  // The `pendingLoginId` sends bob to the staged accounts of dora's sign-in, so the signed-in list
  // still holds only ada.
  state = reduce(state, actions.PALVIX_ACCOUNTS_LOADED, { accounts: [shared], pendingLoginId: "state" });
  assert.deepEqual(hashes(state), ["ada"]);

  const rotated = { ...dora, refreshToken: "dora-rotated", accessToken: "dora-new" };
  state = reduce(state, actions.PALVIX_PENDING_LOGIN_UPDATED, rotated);
  const { accessToken, userHash, email, expiresAt } = rotated;
  // The commit carries no refresh token, so the reducer has to take "dora-rotated" from the
  // pending login.
  const commit = { accessToken, userHash, email, expiresAt, pendingLoginId: "state" };
  state = reduce(state, actions.PALVIX_LOGIN_SUCCEEDED, commit);
  // The session moves to dora, and the list grows in the order ada, staged bob, dora. Bob shared
  // the token that was rotated, so he has the new one but lost his access token and expiry.
  assert.deepEqual(state, {
    ...signedIn(ada),
    accessToken,
    refreshToken: "dora-rotated",
    userHash,
    email,
    expiresAt,
    accounts: [
      ada,
      { ...bob, refreshToken: "dora-rotated", accessToken: "", expiresAt: 0 },
      { accessToken, refreshToken: "dora-rotated", userHash, email, expiresAt },
    ],
  });
});

test("a login without a pendingLoginId keeps the pending login and the known refresh token", () => {
  const pendingLogin = { ...cleo, pendingLoginId: "state" };
  const state = { ...signedIn(ada, bob), pendingLogin };
  // Splits off bob's refresh token, so the payload has a new access token and no refresh token,
  // and the known one must be filled in.
  const { refreshToken, ...withoutToken } = { ...bob, accessToken: "new" };
  const next = reduce(state, actions.PALVIX_LOGIN_SUCCEEDED, withoutToken);
  assert.deepEqual(next.accounts, [ada, { ...withoutToken, refreshToken }]);
  assert.equal(next.refreshToken, refreshToken);
  assert.equal(next.pendingLogin, pendingLogin);
});

test("rotates a refresh token for every account that shares it", () => {
  const shared = { refreshToken: "shared" };
  const pendingLogin = { ...cleo, ...shared, pendingLoginId: "state", accounts: [account("dora", shared)] };
  // Ada, the pending cleo and the staged dora share one token. Bob has his own and must come
  // through unchanged.
  const state = { ...signedIn(account("ada", shared), bob), pendingLogin };

  // The undefined `accounts` must not clear the staged list: dora is still expected in it below,
  // with the rotated token.
  const update = { ...pendingLogin, accounts: undefined, refreshToken: "next", accessToken: "cleo-new" };
  const updated = reduce(state, actions.PALVIX_PENDING_LOGIN_UPDATED, update);
  const rotated = { refreshToken: "next", accessToken: "", expiresAt: 0 };
  assert.deepEqual(updated.accounts, [account("ada", rotated), bob]);
  // The session uses null for a missing access token and expiry, where the entries in the account
  // list use "" and 0.
  assert.deepEqual([updated.accessToken, updated.refreshToken, updated.expiresAt], [null, "next", null]);
  assert.deepEqual(updated.pendingLogin, { ...update, accounts: [account("dora", rotated)] });

  const loaded = [account("ada", { refreshToken: "next" }), account("dora", { refreshToken: "next" })];
  // Starts again from `state`, without a `pendingLoginId`. Ada's new token reveals the rotation,
  // so cleo's pending login also moves to "next" but keeps its access token. Dora is updated where
  // she is staged and does not join the signed-in list.
  const advanced = reduce(state, actions.PALVIX_ACCOUNTS_LOADED, { accounts: loaded });
  assert.deepEqual(advanced.accounts, [loaded[0], bob]);
  assert.equal(advanced.refreshToken, "next");
  assert.deepEqual(advanced.pendingLogin, { ...pendingLogin, refreshToken: "next", accounts: [loaded[1]] });
});

test("signing out switches to the first remaining account and removes only that user's workspaces", () => {
  const workspaces = [workspace("ada", "a"), workspace("bob", "b")];
  const pendingLogin = { ...cleo, pendingLoginId: "state", accounts: [account("dora")] };
  const state = { ...signedIn(ada, bob, cleo), workspaces, hiddenWorkspaces: workspaces, pendingLogin };

  const loggedOut = reduce(state, actions.PALVIX_LOGOUT);
  // Bob takes over the session from ada, only his workspace remains in both lists, and the pending
  // sign-in is dropped as well.
  assert.deepEqual(loggedOut, {
    ...signedIn(bob, cleo),
    workspaces: [workspaces[1]],
    hiddenWorkspaces: [workspaces[1]],
  });

  // Each call starts from the same `state`, so the disconnects below do not build on each other.
  const disconnect = (userHash: string) => reduce(state, actions.PALVIX_ACCOUNT_DISCONNECTED, { userHash });
  assert.equal(disconnect("bob").userHash, "ada");
  assert.equal(disconnect("ada").userHash, "bob");
  // Cleo is also the user of the pending sign-in, so it goes with her. Disconnecting dora, who is
  // only staged, leaves the sign-in itself pending.
  assert.equal(disconnect("cleo").pendingLogin, null);
  assert.deepEqual(disconnect("dora").pendingLogin!.accounts, []);
  assert.equal(reduce(signedIn(ada), actions.PALVIX_LOGOUT).isAuthenticated, false);
});

test("keeps existing accounts signed in after a failed sign-in", () => {
  const failed = reduce({ ...signedIn(ada), isLoading: true }, actions.PALVIX_LOGIN_FAILED, { error: "No" });
  assert.deepEqual(failed, { ...signedIn(ada), error: "No" });
  // Still listed, but with neither token ada has no usable credentials, so the failed sign-in
  // leaves nobody authenticated.
  const withoutTokens = account("ada", { accessToken: "", refreshToken: "" });
  const none = reduce(signedIn(withoutTokens), actions.PALVIX_LOGIN_FAILED, { error: "" });
  assert.equal(none.isAuthenticated, false);
});

test("does not count an account without any token as signed in in the main process", () => {
  const accounts = [{ ...bob, accessToken: "", refreshToken: undefined }];
  const loaded = reduce(signedIn(ada), actions.PALVIX_ACCOUNTS_LOADED, { accounts });
  const state = reduce(loaded, actions.PALVIX_ACCOUNT_DISCONNECTED, { userHash: "ada" });
  assert.deepEqual([state.isAuthenticated, hashes(state)], [false, []]);
});

test("keeps accounts without refresh tokens in a page's copy of the slice", (t) => {
  Object.assign(globalThis, { desktopProcess: { platform: "linux", env: {} } });
  // The hook runs even if an assertion fails, so later tests do not inherit the page surroundings.
  t.after(() => Reflect.deleteProperty(globalThis, "desktopProcess"));
  const restored = [ada, bob, cleo].map((stored) => ({ ...stored, accessToken: "" }));
  // With access tokens empty and refresh tokens stripped, these accounts have no token at all,
  // which in a page still counts as signed in.
  let page = mirrored<PalvixState>({ ...signedIn(...restored), accessToken: null });
  const rotated = [account("bob", { accessToken: "new" }), account("dora", { accessToken: "" })];
  page = reduce(page, actions.PALVIX_ACCOUNTS_LOADED, mirrored({ accounts: rotated }));
  // Removing ada moves the session to bob, whose freshly loaded access token is then the page's
  // current one. Cleo and dora stay listed without any token.
  page = reduce(page, actions.PALVIX_ACCOUNT_DISCONNECTED, { userHash: "ada" });
  assert.deepEqual(hashes(page), ["bob", "cleo", "dora"]);
  assert.equal(page.accessToken, "new");
});

test("excludes a hidden workspace from syncs until it is restored", () => {
  const [a, b] = [workspace("ada", "a"), workspace("bob", "b")];
  let state: PalvixState = { ...signedIn(ada), workspaces: [a, b] };
  // The URL has an uppercase host and no trailing slash, yet must match the workspace's `chatUrl`.
  // The next action uses the bare id.
  state = reduce(state, actions.SIDE_BAR_REMOVE_SERVER_CLICKED, "https://A.palvix.example");
  state = reduce(state, actions.SIDE_BAR_REMOVE_SERVER_CLICKED, "b");
  assert.deepEqual(
    [state.workspaces, state.hiddenWorkspaceIds, state.hiddenWorkspaces],
    [[], ["a", "b"], [a, b]],
  );
  // Only ada is signed in, so bob's hidden workspace is not offered, and asking to restore it
  // changes nothing.
  assert.deepEqual(selectRestorableWorkspaces({ palvix: state }), [a]);
  assert.equal(reduce(state, actions.SIDE_BAR_RESTORE_SERVER_CLICKED, "b"), state);

  const renamed = { ...a, workspaceName: "New" };
  // The sync reports the hidden workspace "a" as visible too and repeats it in the hidden list. It
  // must stay out of `workspaces` and be listed once, with its new name.
  const synced = { workspaces: [renamed, workspace("ada", "c")], hiddenWorkspaces: [renamed, renamed, a] };
  state = reduce(state, actions.PALVIX_WORKSPACES_LOADED, synced);
  assert.deepEqual(state.workspaces, [synced.workspaces[1]]);
  assert.deepEqual(state.hiddenWorkspaces, [renamed]);

  state = reduce(state, actions.SIDE_BAR_RESTORE_SERVER_CLICKED, "a");
  assert.deepEqual(state.workspaces, [synced.workspaces[1], renamed]);
  // The sync did not return "b", so its entry is gone, but its id stays hidden in case a later
  // sync brings it back.
  assert.deepEqual([state.hiddenWorkspaceIds, state.hiddenWorkspaces], [["b"], []]);
});

test("sorts restorable workspaces by name and memoizes the result per slice", () => {
  // Plain string order would give Echo, Zeta, alpha, éclair, so these names tell a language-aware
  // sort from a comparison of character codes.
  const names = ["Zeta", "éclair", "Echo", "alpha"];
  const hiddenWorkspaces = names.map((name) => workspace("ada", name));
  const state = { ...signedIn(ada), hiddenWorkspaces, hiddenWorkspaceIds: names };
  const restorable = selectRestorableWorkspaces({ palvix: state });
  assert.deepEqual(
    restorable.map(({ serverId }) => serverId),
    ["alpha", "Echo", "éclair", "Zeta"],
  );
  // The wrapper object is new but the slice is not, so getting the same array shows that the slice
  // is the cache key.
  assert.equal(selectRestorableWorkspaces({ palvix: state }), restorable);
});
