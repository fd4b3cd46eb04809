import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { type TestContext, test } from "node:test";
import { session } from "electron";
import {
  createLiveRefreshToken,
  listCookies,
  recordLog,
  settle,
} from "../../testing/accounts/testPartitions.ts";
import { createRefreshToken } from "../../testing/accounts/tokenFixtures.ts";
import { suspendWorkspaceAuthSeeding } from "../tokens/seedAuthority.ts";
import { purgeInheritedWorkspaceAuthCookies } from "./authCookieRemoval.ts";
import { inspectStartupBrowserSessions } from "./browserAuthInspection.ts";
import { seedWorkspaceAuthSessions } from "./seeding.ts";
import type { WorkspaceSeedResult, WorkspaceSessionSeed } from "./sessionSeed.ts";

const HOST = "larkspur.palvix.example";
const REGIONAL_HOST = "larkspur.eu.palvix.example";
const REFRESH = "zorbel_refresh_token";
const SIGNED_IN = [`${REFRESH} ${HOST}`, `zorbel_user_hash ${HOST}`, `zorbel_user_hash_larkspur ${HOST}`];

const browserToken = (userHash = "mara") => createLiveRefreshToken(userHash, "browser_cookie");
const listSteps = ({ failures }: WorkspaceSeedResult) => failures.map(({ cookieName }) => cookieName);

/** Creates a workspace in a partition of its own, whose service grants every handoff once `gate` resolves. */
function createWorkspace(t: TestContext, changes: Partial<WorkspaceSessionSeed> = {}, gate?: Promise<void>) {
  const seed: WorkspaceSessionSeed = {
    partition: randomUUID(),
    workspaceChatUrl: `https://${HOST}/`,
    subdomain: "larkspur",
    userHash: "mara",
    refreshToken: createLiveRefreshToken("mara", "native_bearer"),
    accessToken: "access",
    workspaceId: 7,
    ...changes,
  };
  const own = session.fromPartition(seed.partition);
  const requests: string[] = [];
  const fetch = t.mock.method(own, "fetch", async (url: string, { headers: sent }: RequestInit) => {
    requests.push(`${new URL(url).host} ${new Headers(sent).get("cookie") ?? "no cookies"}`);
    await gate;
    const headers = { "set-cookie": `${REFRESH}=${browserToken()}; Domain=palvix.example` };
    return Response.json({ success: true, data: { code: "c".repeat(32) } }, { headers });
  });
  return {
    seed,
    own,
    requests,
    fetch: fetch.mock,
    flushes: t.mock.method(own.cookies, "flushStore").mock,
    plant: (value: string, { host = HOST, name = REFRESH, domain = "" } = {}) =>
      own.cookies.set({ url: `https://${host}`, name, value, domain, secure: true }),
  };
}

test("signs a partition in once, with a host-only cookie that pages cannot read", async (t) => {
  const { seed, own, requests, flushes } = createWorkspace(t);
  assert.deepEqual([...(await inspectStartupBrowserSessions([seed]))], [seed.partition]);
  const repaired: string[] = [];
  const options = { onBrowserSessionRepaired: (partition: string) => repaired.push(partition) };
  const repeat = { ...seed, forceBrowserSessionRepair: true };
  assert.deepEqual(await seedWorkspaceAuthSessions([seed, repeat], options), { success: true, failures: [] });
  assert.deepEqual(await listCookies(own), SIGNED_IN);
  const [cookie] = await own.cookies.get({ name: REFRESH });
  assert.partialDeepStrictEqual(cookie, { httpOnly: true, secure: true, sameSite: "lax", session: false });
  assert.equal(flushes.callCount(), 1);

  assert.equal((await inspectStartupBrowserSessions([seed])).size, 0);
  await seedWorkspaceAuthSessions([seed], options);
  const sentCookies = "zorbel_user_hash=mara; zorbel_user_hash_larkspur=mara";
  assert.deepEqual(requests, [`${HOST} no cookies`, `${HOST} ${sentCookies}`]);
  assert.deepEqual(repaired, [seed.partition]);
});

test("a forced repair replaces a usable session, and sends no cookies", async (t) => {
  const { seed, own, requests, plant } = createWorkspace(t, { forceBrowserSessionRepair: true });
  const rejected = browserToken();
  await plant(rejected);
  await plant("dark", { name: "theme" });
  await seedWorkspaceAuthSessions([seed]);
  assert.deepEqual(requests, [`${HOST} no cookies`, `${HOST} no cookies`]);
  assert.deepEqual(await listCookies(own), [`theme ${HOST}`, ...SIGNED_IN]);
  assert.notEqual((await own.cookies.get({ name: REFRESH }))[0]?.value, rejected);
});

test("moves the session of a workspace that has become regional", async (t) => {
  const { seed, own, requests, plant } = createWorkspace(t, { serverUrl: "https://eu.palvix.example" });
  await plant(browserToken());
  await seedWorkspaceAuthSessions([seed]);
  assert.deepEqual(requests, [`${REGIONAL_HOST} no cookies`, `${REGIONAL_HOST} no cookies`]);
  const cookies = await own.cookies.get({ name: REFRESH });
  assert.deepEqual(
    cookies.map(({ domain }) => domain),
    [REGIONAL_HOST],
  );
});

test("stays signed in when removing a domain cookie takes the host cookie with it", async (t) => {
  const { seed, own, plant } = createWorkspace(t);
  await plant(browserToken());
  await plant(browserToken(), { domain: HOST });
  assert.ok((await seedWorkspaceAuthSessions([seed])).success);
  assert.deepEqual(await listCookies(own), SIGNED_IN);
});

test("the start-up purge removes only stray authentication cookies, and flushes only then", async (t) => {
  const olds = Array.from({ length: 13 }, (_, index) => `https://old-${index}.palvix.example/`);
  const skipped = [`https://${HOST}/a`, "https://user@kept.palvix.example", "no URL"];
  const previousWorkspaceOrigins = [...skipped, ...olds, "https://kept.palvix.example"];
  const { seed, own, plant, flushes } = createWorkspace(t, {
    refreshToken: undefined,
    previousWorkspaceOrigins,
  });
  await plant(browserToken());
  await plant(browserToken(), { host: "kept.palvix.example" });
  await plant("dark", { name: "theme", domain: "palvix.example" });
  const clean = await listCookies(own);
  await purgeInheritedWorkspaceAuthCookies([seed]);
  assert.equal(flushes.callCount(), 0);

  await plant(browserToken(), { host: "old-12.palvix.example" });
  await plant("mara", { name: "zorbel_user_hash_other", domain: "palvix.example" });
  assert.ok((await purgeInheritedWorkspaceAuthCookies([seed])).success);
  assert.deepEqual(await listCookies(own), clean);
  assert.equal(flushes.callCount(), 1);

  for (const value of [browserToken("jonah"), createLiveRefreshToken("mara", "native_bearer"), "malformed"]) {
    await plant(value);
    await purgeInheritedWorkspaceAuthCookies([seed]);
    assert.deepEqual(await own.cookies.get({ url: `https://${HOST}`, name: REFRESH }), []);
  }
});

test("reports each workspace's failure, and still seeds the others", async (t) => {
  recordLog(t);
  const expired = createWorkspace(t, { refreshToken: createRefreshToken([{ userId: 1, userHash: "mara" }]) });
  const unsafe = createWorkspace(t, { workspaceChatUrl: `http://${HOST}/` });
  const foreign = createWorkspace(t, { workspaceChatUrl: "https://elsewhere.example/" });
  const [refused, broken, unflushed, healthy] = [1, 2, 3, 4].map(() => createWorkspace(t));
  const tokenless = createWorkspace(t, { accessToken: undefined });
  refused!.fetch.mockImplementation(async () => Response.json({}, { status: 403 }));
  t.mock.method(broken!.own.cookies, "get", () => Promise.reject(new Error("locked")));
  unflushed!.flushes.mockImplementation(() => Promise.reject(new Error("disk full")));

  const all = [expired, unsafe, foreign, refused!, broken!, unflushed!, healthy!, tokenless];
  const { success, failures } = await seedWorkspaceAuthSessions(all.map(({ seed }) => seed));
  const describe = ({ seed }: (typeof all)[number]) =>
    failures
      .filter(({ partition }) => partition === seed.partition)
      .map(({ cookieName, message, permanent }) => `${cookieName}${permanent ? "!" : ""} ${message}`);
  assert.equal(success, false);
  assert.deepEqual(all.map(describe), [
    [`${REFRESH} Workspace refresh token is invalid or expired`],
    ["* Workspace chat URL does not use a safe transport"],
    ["<workspace-handoff> Workspace browser-session target is not trusted"],
    ["<workspace-handoff>! Workspace handoff failed with status 403"],
    [`${REFRESH} locked`],
    ["<flush> disk full"],
    [],
    [],
  ]);
  for (const { own } of [expired, unsafe, foreign]) assert.deepEqual(await listCookies(own), []);
  for (const { own } of [refused!, tokenless]) assert.deepEqual(await listCookies(own), SIGNED_IN.slice(1));
  assert.deepEqual(await listCookies(healthy!.own), SIGNED_IN);
  assert.equal((await inspectStartupBrowserSessions([broken!.seed])).size, 1);
});

test("runs two handoffs at a time, and starts none after a sign-out", async (t) => {
  const gates = [1, 2, 3, 4].map(() => Promise.withResolvers<void>());
  const workspaces = gates.map(({ promise }) => createWorkspace(t, {}, promise));
  const countStarted = () => workspaces.filter(({ requests }) => requests.length > 0).length;
  const seeding = seedWorkspaceAuthSessions(workspaces.map(({ seed }) => seed));
  await settle();
  assert.equal(countStarted(), 2);
  gates[1]!.resolve();
  while (countStarted() < 3) await settle();

  suspendWorkspaceAuthSeeding("mara")();
  for (const { resolve } of gates) resolve();
  assert.deepEqual(listSteps(await seeding), ["<main-auth>"]);
  assert.equal(countStarted(), 3);
});

test("leaves a partition untouched if the account signs out before its turn", async (t) => {
  const { seed, own } = createWorkspace(t);
  const seeding = seedWorkspaceAuthSessions([seed]);
  suspendWorkspaceAuthSeeding()();
  assert.deepEqual(listSteps(await seeding), ["<main-auth>"]);
  assert.deepEqual(await listCookies(own), []);
});
