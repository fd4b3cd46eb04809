import assert from "node:assert/strict";
import { test } from "node:test";
import {
  createAccessToken,
  createRefreshToken,
  createToken,
  ISSUED_AT,
} from "../testing/accounts/tokenFixtures.ts";
import { decodeJwtPayload, resolveAccessTokenExpiry } from "./jsonWebTokens.shared.ts";
import {
  hasBoundAccessTokenIdentity,
  hasBoundRefreshTokenIdentity,
  isValidatedNativeRefreshSession,
  isValidatedPalvixAccessSession,
} from "./sessionValidation.shared.ts";
import { nativeAccessClaimsSchema } from "./tokenClaims.shared.ts";

const ada = { userId: 42, userHash: "ada" };
const bob = { userId: 7, userHash: "bob" };
const day = 86_400;
const nowMs = ISSUED_AT * 1000;
const claimOf = (user: typeof ada) => ({ user_id: user.userId, user_hash: user.userHash });

test("accepts identities in users, in jti, or in both if they agree", () => {
  const decode = (claims: object) =>
    decodeJwtPayload(createAccessToken([ada], claims), nativeAccessClaimsSchema);
  assert.equal(decode({ jti: "session-id" })?.jti, undefined);
  assert.deepEqual(decode({ users: undefined, jti: { a: claimOf(ada) } })?.jti, [claimOf(ada)]);
  assert.ok(decode({ jti: JSON.stringify({ a: claimOf(ada) }) }));
  const refused = [
    { users: undefined },
    { users: [] },
    { users: [claimOf(ada), claimOf(ada)] },
    { jti: { a: claimOf(bob) } },
    { jti: {} },
    { token_use: "refresh" },
    { exp: 1.5 },
  ];
  for (const claims of refused) assert.equal(decode(claims), null, JSON.stringify(claims));
});

test("binds an access token to the account in its sub or user hash claims", () => {
  const isBound = (claims: object) =>
    hasBoundAccessTokenIdentity(createAccessToken([ada, bob], claims), "ada");
  const bound = [
    {},
    { sub: "42" },
    { sub: "042" },
    { sub: 7 },
    { user_hash: "ada" },
    { users: [claimOf(bob)], userHash: "ada" },
  ];
  for (const claims of bound) assert.ok(isBound(claims), JSON.stringify(claims));
  const unbound = [
    { sub: "7" },
    { sub: "43" },
    { user_hash: "bob" },
    { user_hash: "ada", userHash: null },
    { users: [claimOf(bob)] },
    { client_id: "another" },
    { exp: ISSUED_AT + day + 1 },
  ];
  for (const claims of unbound) assert.ok(!isBound(claims), JSON.stringify(claims));
});

test("checks a session's expiry against the clock unless fresh is set", () => {
  const token = createAccessToken([ada], { exp: ISSUED_AT + 3600 });
  const isValid = (expiresIn?: number, options?: object) =>
    isValidatedPalvixAccessSession(token, "ada", expiresIn, { nowMs, ...options });
  assert.ok(isValid());
  assert.ok(isValid(3660));
  assert.ok(!isValid(3661));
  assert.ok(!isValid(0));
  assert.ok(!isValid(3660, { nowMs: nowMs + 1000 }));
  assert.ok(!isValid(undefined, { nowMs: nowMs + 3_600_000 }));
  assert.ok(isValid(3660, { nowMs: nowMs * 2, fresh: true }));
  assert.ok(!isValidatedPalvixAccessSession(token, "bob", undefined, { fresh: true }));
  const byJtiOnly = createAccessToken([], { users: undefined, jti: { a: claimOf(ada) } });
  assert.ok(!isValidatedPalvixAccessSession(byJtiOnly, "ada", undefined, { fresh: true }));
});

test("requires refreshed tokens to match each other and the requesting account", () => {
  const response = {
    access_token: createAccessToken([ada, bob]),
    refresh_token: createRefreshToken([bob, ada]),
    user_hash: "ada",
    expires_in: day,
  };
  assert.ok(isValidatedNativeRefreshSession(response, "ada"));
  assert.ok(!isValidatedNativeRefreshSession(response, "bob"));
  const refused = [
    { refresh_token: createRefreshToken([ada]) },
    { refresh_token: createRefreshToken([ada, bob], 0, { refresh_delivery: "browser_cookie" }) },
    { refresh_token: createRefreshToken([ada, bob], 0, { users: [] }) },
    { refresh_token: createRefreshToken([ada, bob], 0, { exp: ISSUED_AT + 371 * day }) },
    { refresh_token: createRefreshToken([ada, bob], 0, { client_id: "another" }) },
    { expires_in: 1.5 },
  ];
  for (const change of refused) {
    assert.ok(!isValidatedNativeRefreshSession({ ...response, ...change }, "ada"));
  }
  assert.ok(hasBoundRefreshTokenIdentity(response.refresh_token, "bob"));
});

test("defaults to a 30-minute lifetime for an access token without exp", () => {
  assert.equal(resolveAccessTokenExpiry(createToken({ exp: 1.5 }), nowMs), 1500);
  assert.equal(resolveAccessTokenExpiry(createToken({}), nowMs), nowMs + 1_800_000);
  assert.equal(resolveAccessTokenExpiry("opaque", nowMs), nowMs + 1_800_000);
});
