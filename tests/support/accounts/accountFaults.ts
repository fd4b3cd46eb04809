import assert from "node:assert/strict";
import { test } from "node:test";
import type { Fault } from "../../../service/faults.ts";
import type { Service } from "../../../service/service.ts";
import { API_PATHS } from "../../../service/sites.ts";
import { USERS, type User } from "../../../service/users.ts";
import { WORKSPACE_SERVERS } from "../../../service/workspaces.ts";
import { sleep } from "../../../src/lang/time.shared.ts";
import type { Application } from "../application.ts";
import { createRandom, type Random } from "../random.ts";
import { startSignedIn } from "../signedIn.ts";
import { createUser } from "../user.ts";
import { createCallbackLink, openSavedAccounts, pickFromTopBarMenu, readState } from "./accounts.ts";

const KILL_COUNT = 4;
/** A stalled request stops all progress, so the kill does not wait for more requests beyond this. */
const LONGEST_KILL_DELAY_MS = 700;

const SERVERS = USERS.map(({ userHash, email }, index) => ({
  ...WORKSPACE_SERVERS[index]!,
  accountUserHash: userHash,
  accountEmail: email,
}));

const FAULTS: readonly Fault[] = [
  { kind: "lose-answer" },
  { kind: "refuse", status: 429, retryAfterSeconds: 1 },
  { kind: "refuse", status: 503 },
  { kind: "stall" },
  { kind: "stall", afterActing: true },
  { kind: "redirect", to: "https://palvix.test/" },
  { kind: "oversized" },
];

interface Scene {
  readonly application: Application;
  readonly service: Service;
  readonly random: Random;
  readonly signedIn: readonly User[];
}

interface Activity {
  /** The endpoints that it uses, which is where faults matter. */
  readonly paths: readonly string[];
  /** Returns once the activity is under way. Omitted for the rotation that every start makes. */
  begin?(scene: Scene): Promise<unknown>;
}

async function signOutFromMenu(application: Application, item: string, button: string): Promise<void> {
  const user = createUser(application);
  // The last kill may have left the sign-in screen showing, which has no menu.
  await (await user.rootPage()).click('ul[aria-label="Workspaces"] button');
  await pickFromTopBarMenu(application, item);
  await user.answer(button);
}

const { exchange, keySet, refresh, bootstrap, logout, workspaceMint, handoffExchange } = API_PATHS;

const ACTIVITIES = {
  rotation: { paths: [refresh] },
  "sign-in": {
    paths: [exchange, keySet, refresh, bootstrap, workspaceMint, handoffExchange],
    async begin({ application, service, random, signedIn }) {
      const others = USERS.filter((user) => !signedIn.includes(user));
      const page = await application.page("index.html");
      // The page completes any pending login, so the sign-in need not start from its button.
      await page.evaluate(
        `void desktopIpc.invoke("palvix/oauth-auth", "palvix.test", "google").catch(() => {})`,
      );
      const url = await application.waitFor(
        "the browser",
        async () => (await application.automation.systemShell.readOpenedUrls())[0],
      );
      const link = await createCallbackLink(service, url, others.slice(0, 1 + random.below(2)));
      await application.automation.application.openUrl(link);
    },
  },
  disconnect: {
    paths: [logout],
    async begin({ application, random, signedIn }) {
      await signOutFromMenu(application, `Disconnect ${random.pick(signedIn).email}`, "Disconnect");
    },
  },
  "sign-out": {
    paths: [logout],
    async begin({ application }) {
      await signOutFromMenu(application, "Sign Out of All Accounts", "Sign out");
    },
  },
} satisfies Record<string, Activity>;

/** Starts the application and waits until it has dealt with whatever the last kill left behind. */
async function recover(application: Application, { authority }: Service): Promise<User[]> {
  await application.restart();
  await application.waitForOutput(/initialization completed/);
  const { accounts } = await application.waitFor("the accounts to settle", async () => {
    const { palvix } = await readState(application);
    return (
      !palvix.pendingLogin &&
      !palvix.isSyncing &&
      // An account that was revoked just before the kill goes only with the next refresh or sync.
      palvix.accounts.every(
        ({ accessToken, userHash }) => accessToken && authority.listLiveSessions(userHash).length > 0,
      ) &&
      palvix
    );
  });
  return USERS.filter((user) => accounts.some(({ userHash }) => userHash === user.userHash));
}

/** Kills shortly after a random number of further requests, since that is when the state changes. */
async function killAtRandom({ application, service, random }: Scene, pathCount: number): Promise<void> {
  const countRequests = () => service.requests.filter(({ url }) => url.includes("/api/")).length;
  const [target, extraMs] = [countRequests() + random.below(2 + pathCount), random.below(30)];
  const deadline = performance.now() + LONGEST_KILL_DELAY_MS;
  while (countRequests() < target && performance.now() < deadline) await sleep(1);
  await sleep(extraMs);
  await application.kill();
}

/**
 * Registers tests that kill the application in the middle of random activities, with random faults at the
 * service, and then assert that no account is left with a dead token and no session is abandoned. Each kill
 * is a test of its own, because it takes a whole start of the application. Set ZORBEL_TEST_SEED to explore
 * other sequences.
 */
export async function testAccountsUnderFaults({ seed, isLinked }: { seed: number; isLinked: boolean }) {
  const random = createRandom(Number(process.env.ZORBEL_TEST_SEED ?? seed));
  // On macOS a link reaches the application without a second process.
  const application = await startSignedIn({ platform: "darwin", users: USERS, isLinked }, SERVERS);
  const { service } = application;
  const { authority } = service;
  const history: string[] = [];

  /** Names an account within a session. Also accepts a spent token, which the service answers again. */
  const identify = ({ userHash, refreshToken }: { userHash: string; refreshToken: string }) =>
    `${userHash} in ${authority.sessions.find(({ refreshTokens }) => refreshTokens.includes(refreshToken))?.id}`;
  const everKept = new Set<string>();
  async function readSaved() {
    using saved = await openSavedAccounts(application);
    const { accounts, pendingLogin, jobs } = saved;
    const kept = [...accounts, ...(pendingLogin ? [pendingLogin] : [])].map(identify);
    for (const session of kept) everKept.add(session);
    return { kept, queued: jobs.map(identify) };
  }

  async function checkAccounts(): Promise<void> {
    await application.quit();
    const { kept, queued } = await readSaved();
    const live = authority.sessions.flatMap(({ id, liveUserHashes }) =>
      liveUserHashes.map((userHash) => `${userHash} in ${id}`),
    );
    const problems = {
      signedInWithDeadToken: kept.filter((session) => !live.includes(session) || queued.includes(session)),
      abandoned: live.filter((session) => everKept.has(session) && ![...kept, ...queued].includes(session)),
    };
    assert.deepEqual(
      problems,
      { signedInWithDeadToken: [], abandoned: [] },
      JSON.stringify({ problems, history }, null, 2),
    );
  }

  await application.quit();
  await readSaved();
  for (let kill = 1; kill <= KILL_COUNT; kill += 1) {
    test(`recovers, and is killed during a random activity (${kill} of ${KILL_COUNT})`, async (t) => {
      const scene = { application, service, random, signedIn: await recover(application, service) };
      const name = random.pick([
        ...(scene.signedIn.length < USERS.length ? (["sign-in", "sign-in"] as const) : []),
        ...(scene.signedIn.length > 0 ? (["rotation", "disconnect", "sign-out"] as const) : []),
      ]);
      const { paths, begin }: Activity = ACTIVITIES[name];
      if (!begin) await checkAccounts();
      const faults = Array.from(
        { length: random.below(3) },
        () => [{ path: random.pick(paths), times: 1 }, random.pick(FAULTS)] as const,
      );
      history.push(`${name} ${JSON.stringify(faults)}`);
      t.diagnostic(history.at(-1)!);
      const removals = faults.map(([target, fault]) => service.injectFault(target, fault));
      await (begin ? begin(scene) : application.restart());
      await killAtRandom(scene, paths.length);
      for (const remove of removals) remove();
      await readSaved();
    });
  }

  const account = isLinked ? "linked account" : "separate account";
  test(`the kills and faults leave each ${account} signed in, or signed out and revoked`, async () => {
    await recover(application, service);
    await checkAccounts();
  });
}
