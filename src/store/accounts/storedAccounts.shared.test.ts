/*
 * Checks how stored account data of unknown shape is turned into a usable slice. The tests build
 * valid records with `accountOf` and `workspaceOf`, break single fields and compare the coerced
 * result. Refresh tokens come from a fixture that ties them to a user, because coercion rejects a
 * token that belongs to someone else. Where it matters, the `changed` flag is checked as well as
 * the value.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createRefreshToken, type FixtureUser } from "../../testing/accounts/tokenFixtures.ts";
import type { WorkspaceEntry } from "./accounts.shared.ts";
import { coercePendingLogin, coercePersistedPalvixState, coerceWorkspace } from "./storedAccounts.shared.ts";

const ada = { userId: 42, userHash: "ada" };
const bob = { userId: 7, userHash: "bob" };

/**
 * `fields` is spread last, so a test can swap in another user's token while `userHash` stays the
 * same.
 */
function accountOf(user: FixtureUser, fields: object = {}) {
  const refreshToken = createRefreshToken([user]);
  return { accessToken: "", refreshToken, userHash: user.userHash, email: "", expiresAt: 0, ...fields };
}

/**
 * `chatUrl` and `displayUrl` need real URLs, since coercion rejects a workspace without them. The
 * other texts may be empty.
 */
function workspaceOf(userHash: string, serverId: string, fields: object = {}): WorkspaceEntry {
  const url = "https://acme.palvix.example/";
  return {
    serverId,
    partition: "",
    subdomain: "acme",
    workspaceName: "Acme",
    chatUsername: "",
    chatUserId: "",
    domain: "",
    serverUrl: "",
    chatUrl: url,
    displayUrl: url,
    logoUrl: "",
    primaryColor: "",
    accountEmail: "",
    accountUserHash: userHash,
    workspaceId: 1,
    workspaceUserId: 2,
    unreadCount: 0,
    isOwner: false,
    ...fields,
  };
}

const coerce = (stored: unknown) => coercePersistedPalvixState(stored).value;

// The second account is current, so simply taking the first would fail. Its empty email and zero
// expiry appear as null in the session fields. The workspace with an empty owner must survive, and
// an unknown `userHash` falls back to the first account.
test("returns a valid slice unchanged, including its current account", () => {
  const [first, second] = [accountOf(ada, { email: "ada@x.example", expiresAt: 5 }), accountOf(bob)];
  const stored = {
    isAuthenticated: true,
    accessToken: null,
    refreshToken: second.refreshToken,
    userHash: "bob",
    email: null,
    expiresAt: null,
    error: null,
    isLoading: false,
    isSyncing: false,
    accounts: [first, second],
    workspaces: [workspaceOf("ada", "a"), workspaceOf("", "b")],
    hiddenWorkspaces: [],
    hiddenWorkspaceIds: ["c"],
    rootDomain: "palvix.test",
    pendingLogin: null,
  };
  assert.deepEqual(coercePersistedPalvixState(stored), { changed: false, value: stored });
  assert.equal(coerce({ ...stored, userHash: "gone" }).userHash, "ada");
});

// The token is planted in the account and in the session fields, and searching the serialized
// value covers both. With no stored `userHash`, the session takes the refresh token of the first
// account.
test("strips stored access tokens and reports the slice as changed", () => {
  const account = accountOf(ada, { accessToken: "secret" });
  const { changed, value } = coercePersistedPalvixState({ accounts: [account], accessToken: "secret" });
  assert.ok(changed);
  assert.ok(!JSON.stringify(value).includes("secret"));
  assert.equal(value.refreshToken, account.refreshToken);
});

// bob's record carries a token made for ada, so bob is dropped and workspaces "b" and "d" go too.
// "c" has an empty owner and stays, `{}` fails the schema, and the two "e" entries become one.
test("drops an account whose refresh token belongs to another user, and its workspaces", () => {
  const value = coerce({
    accounts: [accountOf(ada), accountOf(bob, { refreshToken: createRefreshToken([ada]) }), null, "x"],
    workspaces: [workspaceOf("ada", "a"), workspaceOf("bob", "b"), workspaceOf("", "c"), {}],
    hiddenWorkspaces: [workspaceOf("bob", "d"), workspaceOf("ada", "e"), workspaceOf("ada", "e")],
  });
  assert.deepEqual(
    value.accounts!.map(({ userHash }) => userHash),
    ["ada"],
  );
  assert.deepEqual(
    value.workspaces!.map(({ serverId }) => serverId),
    ["a", "c"],
  );
  assert.deepEqual(
    value.hiddenWorkspaces!.map(({ serverId }) => serverId),
    ["e"],
  );
});

test("merges duplicate accounts, preferring the newer refresh token, then the later expiry", () => {
  // The newer token wins although its expiry is 1 against 9, and the empty email is filled from
  // the older record. Both input orders give the same result, and ada keeps the first place in
  // front of bob.
  const older = accountOf(ada, { email: "ada@x.example", expiresAt: 9 });
  const rotated = accountOf(ada, { refreshToken: createRefreshToken([ada], 2), expiresAt: 1 });
  const merged = { ...rotated, email: "ada@x.example" };
  assert.deepEqual(coerce({ accounts: [older, accountOf(bob), rotated] }).accounts, [merged, accountOf(bob)]);
  assert.deepEqual(coerce({ accounts: [rotated, older] }).accounts, [merged]);

  // Tokens with different client ids have no order, so expiry decides: 10 beats 9, while 9 against
  // 9 keeps the record that came first.
  const unrelated = { refreshToken: createRefreshToken([ada], 0, { client_id: "old" }) };
  const expiring = (expiresAt: number) => accountOf(ada, { ...unrelated, expiresAt });
  assert.equal(coerce({ accounts: [older, expiring(10)] }).accounts![0]!.expiresAt, 10);
  assert.deepEqual(coerce({ accounts: [older, expiring(9)] }).accounts, [older]);
});

test("truncates long lists, keeping the newest hidden workspace ids", () => {
  const ids = Array.from({ length: 1200 }, (_, index) => `${index}`);
  const hiddenWorkspaces = ids.map((id) => workspaceOf("", id));
  // The number 7 is filtered out before the cut, so the last 1000 of 1200 ids remain, "200" to
  // "1199". The workspace list is cut from the other end and keeps "0" to "999".
  const value = coerce({ hiddenWorkspaceIds: [...ids, 7], hiddenWorkspaces });
  assert.deepEqual(value.hiddenWorkspaceIds, ids.slice(200));
  assert.equal(value.hiddenWorkspaces!.at(-1)!.serverId, "999");
});

test("keeps a pending sign-in only if its refresh token belongs to its account", () => {
  const pendingLogin = { ...accountOf(ada), pendingLoginId: "state", email: null };
  // The first staged account only loses its access token. The second is dropped because its token
  // was made for bob, not for "x".
  const staged = [accountOf(bob, { accessToken: "secret" }), accountOf(bob, { userHash: "x" })];
  assert.deepEqual(coerce({ pendingLogin }).pendingLogin, pendingLogin);
  assert.deepEqual(coercePendingLogin({ ...pendingLogin, accounts: staged })!.accounts, [accountOf(bob)]);
  assert.equal(coerce({ pendingLogin: null }).pendingLogin, null);
  // A wrong owner, an empty id and a value that is no object leave the key out entirely, whereas a
  // stored null above is kept as null.
  for (const broken of [{ ...pendingLogin, userHash: "bob" }, { ...pendingLogin, pendingLoginId: "" }, 1]) {
    assert.ok(!("pendingLogin" in coerce({ pendingLogin: broken })));
  }
});

test("rejects a workspace with invalid fields, but only clears an invalid logo URL", () => {
  const logo = workspaceOf("", "a", { logoUrl: "not a url" });
  // The unknown field is stripped as well.
  assert.deepEqual(coerceWorkspace({ ...logo, unknown: 1 }), { ...logo, logoUrl: "" });
  for (const broken of [
    { chatUrl: "x" },
    { displayUrl: "" },
    { workspaceId: 1.5 },
    { isOwner: 1 },
    { domain: null },
  ]) {
    assert.equal(coerceWorkspace({ ...logo, ...broken }), null);
  }
});

test("coerces missing or invalid input to an empty slice", () => {
  // Undefined means that nothing was stored, so there is nothing to rewrite. Null, an array and a
  // number are stored values that need replacing.
  assert.deepEqual(coercePersistedPalvixState(undefined), { changed: false, value: {} });
  for (const stored of [null, [], 7]) {
    assert.deepEqual(coercePersistedPalvixState(stored), { changed: true, value: {} });
  }
  const lists = { accounts: [], workspaces: [], hiddenWorkspaces: [], hiddenWorkspaceIds: [] };
  assert.deepEqual(coerce({ rootDomain: "elsewhere.example", error: 1, isLoading: 1 }), lists);
  // Without accounts or other session fields, a stored `true` cannot be backed by an account and
  // becomes false.
  assert.deepEqual(coerce({ isAuthenticated: true }), { ...lists, isAuthenticated: false });
});
