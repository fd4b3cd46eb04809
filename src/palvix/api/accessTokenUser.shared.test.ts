import assert from "node:assert/strict";
import { test } from "node:test";
import { createToken } from "../../testing/accounts/tokenFixtures.ts";
import { getAccessTokenWorkspaceUser, WorkspaceAccessTokenIdentityError } from "./accessTokenUser.shared.ts";

const read = (claims: object) => getAccessTokenWorkspaceUser(createToken(claims), { accountUserHash: "ada" });

test("returns the id of the token's active user", () => {
  const users = [
    { user_hash: "bob", user_id: 7 },
    { user_hash: "ada", user_id: "42" },
  ];
  assert.deepEqual(read({ sub: 42, users }), { userId: "42" });
});

test("refuses a token without an active user, or of another account", () => {
  const unidentified: object[] = [
    { sub: "42" },
    { users: [{ user_hash: "ada", user_id: "" }] },
    { sub: "42", users: [{ user_hash: "ada", user_id: 7 }] },
    { sub: "42", users: [{ user_hash: "", user_id: 42 }] },
    { sub: "042", users: [{ user_hash: "ada", user_id: "042" }] },
    { sub: "42", users: "ada" },
  ];
  for (const claims of unidentified) {
    assert.throws(() => read(claims), {
      constructor: WorkspaceAccessTokenIdentityError,
      message: "Token refresh did not identify the active Zorbel account",
    });
  }
  assert.throws(() => read({ sub: "7", users: [{ user_hash: "bob", user_id: 7 }] }), {
    constructor: WorkspaceAccessTokenIdentityError,
    message: "Token refresh returned a different Zorbel account",
  });
});
