import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import { createAccessToken, createRefreshToken, ISSUED_AT } from "../../testing/accounts/tokenFixtures.ts";
import { createTestFetch, refusal } from "../../testing/testFetch.ts";
import {
  getAccountsDirect,
  refreshSessionWithRefreshToken,
  resolveSessionWithAccessToken,
} from "./authSessions.ts";

const NOW = ISSUED_AT * 1000;
mock.timers.enable({ apis: ["Date"], now: NOW });
await setUpTranslator();

const ADA = [{ userId: 1, userHash: "ada" }];
const BEN = [{ userId: 2, userHash: "ben" }];
const access = createAccessToken(ADA);
const refresh = createRefreshToken(ADA);
const expired = createAccessToken(ADA, { iat: ISSUED_AT - 100, exp: ISSUED_AT });

const answering = (response: Response) => createTestFetch(() => response).fetchImpl;
const bootstrap = (data: object) => Response.json({ success: true, data });

const stored = {
  userHash: "ada",
  email: "ada@example.com",
  accessToken: access,
  refreshToken: "",
  expiresAt: 1,
};

test("refuses unusable stored tokens without a request", async () => {
  const { fetchImpl } = createTestFetch(() => assert.fail("sent a request"));
  for (const refreshToken of ["", createRefreshToken(BEN)]) {
    const rotation = refreshSessionWithRefreshToken({ ...stored, refreshToken }, fetchImpl);
    await assert.rejects(rotation, { code: "LOCAL_REFRESH_TOKEN_UNUSABLE" });
  }
  const cases = [
    ["not a token", "AUTH_TOKEN_INVALID"],
    [expired, "ACCESS_TOKEN_EXPIRED"],
    ["", "ACCESS_TOKEN_NOT_DEFINED"],
  ] as const;
  for (const [accessToken, code] of cases) {
    await assert.rejects(resolveSessionWithAccessToken({ ...stored, accessToken }, fetchImpl), { code });
  }
});

test("accepts rotated tokens only if they belong to the account", async () => {
  const successor = createRefreshToken(ADA, 1);
  const tokens = { access_token: access, refresh_token: successor, user_hash: "ada", expires_in: 600 };
  const rotate = (body: object) =>
    refreshSessionWithRefreshToken(
      { ...stored, accessToken: "", refreshToken: refresh },
      answering(Response.json(body)),
    );
  assert.deepEqual(await rotate(tokens), {
    ...stored,
    refreshToken: successor,
    expiresAt: NOW + 600_000,
  });
  await assert.rejects(rotate({ ...tokens, refresh_token: createRefreshToken(BEN) }), {
    message: "Failed to refresh session",
  });
});

test('treats "invalid_grant" as a rejected refresh token unless the service gives its own code', async () => {
  const cases: [body: object, error: object][] = [
    [
      { error: "invalid_grant" },
      { status: 401, code: "REFRESH_TOKEN_INVALID", message: "Failed to refresh session (400)" },
    ],
    [
      { error: "invalid_grant", errors: [{ key: "REFRESH_TOKEN_REVOKED", message: "Gone" }] },
      { status: 400, code: "REFRESH_TOKEN_REVOKED", message: "Failed to refresh session: Gone" },
    ],
  ];
  for (const [body, error] of cases) {
    const fetchImpl = answering(Response.json(body, { status: 400 }));
    await assert.rejects(
      refreshSessionWithRefreshToken({ ...stored, refreshToken: refresh }, fetchImpl),
      error,
    );
  }
});

test("validates an access token with the bootstrap endpoint", async () => {
  const validate = (response: Response) => resolveSessionWithAccessToken(stored, answering(response));
  const unchanged = { ...stored, expiresAt: NOW + 86_400_000 };
  assert.deepEqual(await validate(bootstrap({ me: { user_hash: "ada" } })), unchanged);
  assert.deepEqual(await validate(refusal(401, "REFRESH_TOKEN_NOT_DEFINED")), unchanged);
  // A token that was just issued is not checked against the local clock, which may be wrong.
  assert.equal((await validate(bootstrap({ token: { access_token: expired } }))).accessToken, expired);

  const failures: [Response, object][] = [
    [refusal(401, "UNAUTHORIZED"), { status: 401, code: "UNAUTHORIZED" }],
    [bootstrap({ me: { user_hash: "ben" } }), { status: 409, code: "USER_HASH_MISMATCH" }],
    [
      bootstrap({ token: { access_token: createAccessToken(BEN) } }),
      { status: 409, code: "AUTH_TOKEN_INVALID" },
    ],
    [Response.json({ success: false }), { message: "Failed to refresh session" }],
  ];
  for (const [response, error] of failures) await assert.rejects(validate(response), error);
});

test("drops malformed accounts and memberships from the account list and keeps the rest", async () => {
  const workspace = { workspace_id: 1, name: "Acme", subdomain: "acme", server: null };
  const membership = { workspace_user_id: 5, is_owner: false, unread_notification_count: 0, workspace };
  const account = { user_hash: "ada", email: "ada@example.com", workspace_user: [membership], name: "Ada" };
  const accounts = [
    { ...account, user_hash: "a".repeat(32) },
    { ...account, workspace_user: [{ ...membership, workspace_user_id: 0 }, membership] },
  ];
  const load = (response: Response) => getAccountsDirect(access, "ada", answering(response));
  assert.deepEqual(await load(bootstrap({ accounts })), { success: true, data: { accounts: [account] } });
  await assert.rejects(load(bootstrap({})), { message: "Account response is malformed" });
  await assert.rejects(load(refusal(503)), { status: 503, message: /couldn’t reach your account/ });
});
