/*
 * Checks which account actions the main process accepts from the page, and whose data ends up in
 * the store. Two signed-in users are shared by the tests, and each test starts the app with its
 * own set of accounts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JONAH, MARA } from "../../../service/users.ts";
import * as actions from "../../store/actions.shared.ts";
import { PAGE, service, startWithAccounts } from "../../testing/accounts/testAccounts.ts";

const mara = await service.signIn(MARA.userHash);
const jonah = await service.signIn(JONAH.userHash);
/**
 * The page's copy of an account: everything except the refresh token.
 */
const { refreshToken: _, ...known } = mara;
const load = (...accounts: object[]) => ({ type: actions.PALVIX_ACCOUNTS_LOADED, payload: { accounts } });

test("refuses actions that supply a refresh token or don't match the tokens in the main process", async (t) => {
  const zorbel = await startWithAccounts(t, [mara, jonah]);
  const before = zorbel.getState();
  // The set with a stranger also contains a valid account, which shows that one bad entry refuses
  // the whole set.
  const refused = {
    "another type": { type: actions.PALVIX_LOGOUT_ALL },
    "a logout with a payload": { type: actions.PALVIX_LOGOUT, payload: {} },
    "no accounts": load(),
    "a refresh token": load(mara),
    "an empty refresh token": load({ ...known, refreshToken: "" }),
    "one unknown account": load({ ...known, email: "new@example.com" }, { ...known, userHash: "stranger" }),
    "another access token": load({ ...known, accessToken: jonah.accessToken }),
    "a sign-in with another access token": {
      type: actions.PALVIX_LOGIN_SUCCEEDED,
      payload: { ...known, userHash: JONAH.userHash },
    },
  };
  for (const [name, action] of Object.entries(refused)) {
    assert.deepEqual(await zorbel.commitPageAction(PAGE, action), { success: false }, name);
    // This compares object identity, so even a commit that wrote equal values would fail.
    assert.equal(zorbel.getState(), before, name);
  }
});

test("takes only the e-mail address from the page's copy of an account", async (t) => {
  const zorbel = await startWithAccounts(t, [mara]);
  // An empty access token skips the token comparison, so the action is accepted although the copy
  // differs.
  await zorbel.commitPageAction(
    PAGE,
    load({ ...known, accessToken: "", expiresAt: 1, email: "new@example.com" }),
  );
  // The page's expiry of 1 is dropped in favour of the held value.
  assert.deepEqual(zorbel.readAccounts(), [{ ...mara, accessToken: "", email: "new@example.com" }]);
});

test("commits a logout as a disconnect of the active account, and revokes nothing", async (t) => {
  const zorbel = await startWithAccounts(t, [mara, jonah]);
  // The action names no user, so the active account has to be filled in, here the first of the
  // two.
  assert.deepEqual(await zorbel.commitPageAction(PAGE, { type: actions.PALVIX_LOGOUT }), {
    success: true,
    committedType: actions.PALVIX_ACCOUNT_DISCONNECTED,
    disconnectedUserHash: MARA.userHash,
  });
  assert.deepEqual([zorbel.listUsers(), service.authority.revocations], [[JONAH.userHash], []]);
});
