/*
 * Checks which origins a workspace's location yields, and which account cookies are built for
 * them. The first test runs a table through `buildWorkspaceSessionOrigins` and then tries chat
 * URLs that must throw. The second builds cookies for the same two hosted origins, with a mocked
 * clock to control when the refresh token expires.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  DEVELOPMENT_ROOT,
  REGIONAL_AUTHORITY,
  PRODUCTION_ROOT as ROOT,
} from "../../palvixProtocol/serviceHostNames.shared.ts";
import { createRefreshToken, ISSUED_AT } from "../../testing/accounts/tokenFixtures.ts";
import { buildWorkspaceSessionCookieSeeds } from "./cookieSeeds.ts";
import { buildWorkspaceSessionOrigins } from "./workspaceOrigins.shared.ts";

const CHAT = `https://acme.${ROOT}`;
const REGIONAL = `https://acme.${REGIONAL_AUTHORITY}`;
const LOCAL = "http://acme.localhost:3000";

test("lists only origins that belong to the workspace", () => {
  // The order of `origins` matters: the chat origin comes first, then the regional one. If both
  // are equal, as with `ROOT` as the server, one entry remains. An empty list means that the
  // location is refused without an error.
  const cases: [chatUrl: string, label: string, serverUrl: string | undefined, origins: string[]][] = [
    [`${CHAT}/chat`, "acme", undefined, [CHAT]],
    [CHAT, "acme", `https://${ROOT}`, [CHAT]],
    [CHAT, " Acme ", REGIONAL_AUTHORITY, [CHAT, REGIONAL]],
    [CHAT, "acme", REGIONAL, [CHAT, REGIONAL]],
    [CHAT, "acme", `https://${DEVELOPMENT_ROOT}`, [CHAT]],
    [CHAT, "acme", `https://api.${ROOT}`, [CHAT]],
    [CHAT, "acme", "https://evil.example", [CHAT]],
    [CHAT, "acme", "http://localhost:8000", [CHAT]],
    [CHAT, "other", undefined, []],
    [CHAT, "a.b", ROOT, []],
    ["https://chat.acme.example", "acme", ROOT, [CHAT]],
    [`https://${ROOT}`, "acme", ROOT, []],
    [`https://team.${ROOT}`, "team", ROOT, [`https://team.${ROOT}`]],
    [`https://team.${ROOT}`, "team", REGIONAL_AUTHORITY, []],
    [LOCAL, "acme", "http://localhost:8000", [LOCAL, "http://acme.localhost:8000"]],
    [LOCAL, "acme", "http://[::1]:8000", [LOCAL]],
    [LOCAL, "acme", "http://127.0.0.1:8000", [LOCAL]],
    [LOCAL, "acme", ROOT, [LOCAL]],
    ["http://other.localhost:3000", "acme", "http://localhost:8000", []],
  ];
  for (const [workspaceChatUrl, subdomain, serverUrl, origins] of cases) {
    const listed = buildWorkspaceSessionOrigins({ workspaceChatUrl, subdomain, serverUrl });
    assert.deepEqual(listed, origins, `${workspaceChatUrl} as ${subdomain} on ${serverUrl}`);
  }
  // Plain http on a hosted name, a custom port and a user name fail the transport check, which
  // comes before the label and the server are looked at. They throw, whereas a foreign host gives
  // an empty list.
  for (const workspaceChatUrl of [`http://acme.${ROOT}`, `${CHAT}:8443`, `https://user@acme.${ROOT}`]) {
    assert.throws(
      () => buildWorkspaceSessionOrigins({ workspaceChatUrl, subdomain: "acme" }),
      /safe transport/,
    );
  }
});

test("builds two account cookies for each origin, but only for a usable native refresh token", (t) => {
  // The mocked clock starts at the moment of issue. `ISSUED_AT` is in seconds, hence the factor of
  // 1000.
  t.mock.timers.enable({ apis: ["Date"], now: ISSUED_AT * 1000 });
  const exp = ISSUED_AT + 60;
  // `claims` is spread after `exp`, so a case can add or override claims of an otherwise usable
  // token.
  const build = (claims: object) =>
    buildWorkspaceSessionCookieSeeds({
      workspaceChatUrl: CHAT,
      subdomain: " Acme",
      serverUrl: REGIONAL_AUTHORITY,
      userHash: "ada",
      refreshToken: createRefreshToken([{ userId: 1, userHash: "ada" }], 0, { exp, ...claims }),
    });
  const common = { path: "/", secure: true, value: "ada", sameSite: "lax", expirationDate: exp };
  // Two origins with two names each make four cookies, grouped by origin. The subdomain " Acme"
  // must reach the second name trimmed and in lower case.
  assert.deepEqual(
    build({}),
    [CHAT, REGIONAL].flatMap((url) =>
      ["zorbel_user_hash", "zorbel_user_hash_acme"].map((name) => ({ ...common, url, name })),
    ),
  );
  // The clock has not moved yet, so the token is refused for its delivery claim and not for its
  // age.
  assert.throws(() => build({ refresh_delivery: "browser_cookie" }), /invalid or expired/);
  // The token lasts 60 seconds, so after 61 the claims that were accepted above are refused.
  t.mock.timers.tick(61_000);
  assert.throws(() => build({}), /invalid or expired/);
});
