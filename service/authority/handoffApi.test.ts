/*
 * Tests how a signed-in native account passes its sign-in to a web page: minting a code on an
 * origin, exchanging it for cookies, and visiting pages with them. handOff combines the first two
 * steps into a ready cookie, which visit sends along. The tests share one service and one native
 * session of Mara, so those that end sessions or memberships do it to Jonah. API outcomes include
 * the refusal's key, which tells apart refusals that share a status.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { test } from "node:test";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../../src/palvixProtocol/serviceHostNames.shared.ts";
import type { SignedInAccount } from "../scriptedSignIn.ts";
import { API_PATHS } from "../sites.ts";
import { authorize, ORIGIN, ROOT, startTestClient } from "../testClient.ts";
import { JONAH, MARA } from "../users.ts";
import { REGIONAL_WORKSPACE, WORKSPACES, type WorkspaceProfile } from "../workspaces.ts";
import { DECOY_COOKIE, REFRESH_COOKIE } from "./browserSessions.ts";

const { service, call, logOut } = await startTestClient();
const [larkspur, tidewater] = [WORKSPACES[0]!, WORKSPACES[1]!];
const originOf = ({ label }: WorkspaceProfile, authority: string = ROOT) => `https://${label}.${authority}`;
const HOME = originOf(larkspur);
const mara = await service.signIn(MARA.userHash);

/**
 * The change overrides fields of the body, while origin decides where the request goes, so a test
 * can make the two disagree.
 */
function mint(
  account: SignedInAccount,
  workspace: WorkspaceProfile,
  change = {},
  origin = originOf(workspace),
) {
  const target = {
    target_origin: origin,
    target_user_hash: account.userHash,
    target_workspace_id: workspace.workspaceId,
  };
  return call(origin + API_PATHS.workspaceMint, { ...target, ...change }, authorize(account));
}

/**
 * The exchange accepts exactly 32 lowercase hex digits as a nonce, which is what a UUID has
 * without its four hyphens.
 */
const createExchange = ({ data }: Awaited<ReturnType<typeof mint>>) => ({
  code: data.code,
  exchange_nonce: randomUUID().replaceAll("-", ""),
});

/** Returns the Cookie header of a new browser session. */
async function handOff(account: SignedInAccount, workspace: WorkspaceProfile, origin = originOf(workspace)) {
  const body = createExchange(await mint(account, workspace, {}, origin));
  const { cookies } = await call(origin + API_PATHS.handoffExchange, body);
  // Only the refresh cookie is kept, cut before its attributes. Sending the decoy too would make
  // the pages answer 400.
  return cookies.find((cookie) => cookie.startsWith(REFRESH_COOKIE))!.split(";")[0]!;
}

/** Returns where the page is sent, or else its status. */
async function visit(url: string, cookie?: string): Promise<string | number> {
  const { status, headers } = await service.handle(new Request(url, { headers: cookie ? { cookie } : {} }));
  return headers.get("location") ?? status;
}

test("a code is minted only for the asking account's own workspace, on that workspace's origin", async () => {
  // The second and third cases share an outcome but fail at different checks: a foreign origin
  // against the request's URL, a foreign id against the workspace of the host. The string 4101
  // fails because the id must be an integer. The regional case passes the origin checks and fails
  // on membership.
  const cases: [WorkspaceProfile, object, string][] = [
    [larkspur, {}, "200"],
    [larkspur, { target_origin: originOf(tidewater) }, "403 HANDOFF_ORIGIN_MISMATCH"],
    [larkspur, { target_workspace_id: tidewater.workspaceId }, "403 HANDOFF_ORIGIN_MISMATCH"],
    [larkspur, { target_user_hash: JONAH.userHash }, "403 HANDOFF_USER_MISMATCH"],
    [larkspur, { target_workspace_id: "4101" }, "400 INVALID_REQUEST"],
    [REGIONAL_WORKSPACE, {}, "403 WORKSPACE_ACCESS_DENIED"],
  ];
  for (const [workspace, change, outcome] of cases) {
    assert.equal((await mint(mara, workspace, change)).outcome, outcome);
  }
});

test("a code is exchanged once, on its own origin, and only for a minute", async (t) => {
  const [body, late] = [
    createExchange(await mint(mara, larkspur)),
    createExchange(await mint(mara, larkspur)),
  ];
  const url = HOME + API_PATHS.handoffExchange;
  // Neither this refusal nor the next one redeems the code, so the exchange after them still
  // succeeds.
  const elsewhere = await call(originOf(tidewater) + API_PATHS.handoffExchange, body);
  assert.equal(elsewhere.outcome, "400 HANDOFF_CODE_INVALID");
  const marked = await call(url, body, { "x-zorbel-desktop-handoff": "1" });
  assert.equal(marked.outcome, "400 HANDOFF_MARKER_RECEIVED");

  const { cookies } = await call(url, body);
  assert.deepEqual(
    cookies.map((cookie) => cookie.split("=")[0]),
    [DECOY_COOKIE, REFRESH_COOKIE],
  );
  assert.deepEqual((await call(url, body)).cookies, cookies);
  // The used code is combined with the other body's nonce, which makes this a second redemption
  // and not a repeat.
  assert.equal((await call(url, { ...late, code: body.code })).outcome, "400 HANDOFF_CODE_USED");
  // Another handoff must start a session with a token of its own. handOff returns only name and
  // value, so comparing the prefix ignores the attributes.
  assert.ok(!cookies[1]!.startsWith(await handOff(mara, larkspur)));

  // A code expires on reaching an age of 60000 milliseconds, so a shift of exactly that much is
  // enough.
  t.after(service.authority.shiftClock(60_000));
  assert.equal((await call(url, late)).outcome, "400 HANDOFF_CODE_EXPIRED");
});

test("the authority's own handoff takes no cookies, and signs its pages in", async () => {
  const target = { target_origin: ORIGIN, target_user_hash: MARA.userHash };
  const body = createExchange(await call(API_PATHS.rootMint, target, authorize(mara)));
  const withCookie = await call(API_PATHS.handoffExchange, body, { cookie: "a=b" });
  assert.equal(withCookie.outcome, "400 COOKIES_NOT_ALLOWED");
  // Index 1 relies on the order of the cookies, with the decoy first.
  const cookie = (await call(API_PATHS.handoffExchange, body)).cookies[1]!.split(";")[0]!;
  assert.equal((await call("/api/v1/web/visitor", undefined, { cookie })).data.email, MARA.email);
  // The token is genuine, but its session belongs to the workspace's origin and proves nothing on
  // the authority's.
  assert.equal(await visit(`${ORIGIN}/api/v1/web/visitor`, await handOff(mara, larkspur)), 401);
});

test("a regional workspace is handed off on its regional origin, and its chat origin leads there", async () => {
  const jonah = await service.signIn(JONAH.userHash, { root: PRODUCTION_ROOT });
  const chat = originOf(REGIONAL_WORKSPACE, PRODUCTION_ROOT);
  const regional = originOf(REGIONAL_WORKSPACE, REGIONAL_AUTHORITY);
  // The body names the very origin that is asked, so the refusal comes from the comparison with
  // the workspace's own authority, which is the regional one.
  assert.equal((await mint(jonah, REGIONAL_WORKSPACE, {}, chat)).outcome, "403 HANDOFF_ORIGIN_MISMATCH");
  assert.equal(await visit(`${chat}/dashboard?userhash=x`), `${regional}/dashboard?userhash=x`);
  assert.equal(await visit(`${regional}/dashboard`, await handOff(jonah, REGIONAL_WORKSPACE, regional)), 200);
});

test("a workspace's pages need a live browser token of that origin, and its static files none", async () => {
  const cookie = await handOff(mara, larkspur);
  // The refused cookies include a native refresh token, which is not a browser token, a session of
  // another origin, and two valid cookies of one name, which count as none. Only the decoy ends in
  // an error and not at the login page.
  const cases: [string | undefined, string | number][] = [
    [cookie, 200],
    [undefined, "/login"],
    [`${REFRESH_COOKIE}=${mara.refreshToken}`, "/login"],
    [await handOff(mara, tidewater), "/login"],
    [`${cookie}; ${await handOff(mara, larkspur)}`, "/login"],
    [`${cookie}; ${DECOY_COOKIE}=1`, 400],
  ];
  for (const [sent, outcome] of cases) assert.equal(await visit(`${HOME}/inbox`, sent), outcome);
  for (const path of ["/login", "/start", "/favicon.ico", "/assets/logo.svg", "/assets/workspace.js"]) {
    assert.equal(await visit(HOME + path), 200, path);
  }
});

test("a browser session ends with its account's session, and with the membership", async () => {
  // Removing the memberships has to come last, because every round mints a code and minting
  // refuses an account that is not a member.
  const endings: ((account: SignedInAccount) => unknown)[] = [
    logOut,
    ({ userHash }) => service.authority.revoke(userHash),
    ({ userHash }) => service.authority.endBrowserSessions({ userHash }),
    ({ userHash }) => service.directory.removeMemberships({ userHash }),
  ];
  // Mara's session must survive every round, which shows that an ending affects only the given
  // account.
  const colleague = await handOff(mara, larkspur);
  for (const end of endings) {
    // Each round signs in again, since the one before may have ended Jonah's session.
    const jonah = await service.signIn(JONAH.userHash);
    const cookie = await handOff(jonah, larkspur);
    assert.equal(await visit(HOME, cookie), 200);
    await end(jonah);
    assert.deepEqual([await visit(HOME, cookie), await visit(HOME, colleague)], ["/login", 200]);
  }
});
