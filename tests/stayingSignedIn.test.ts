import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { API_PATHS } from "../service/sites.ts";
import { JONAH, MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { MS_PER_MINUTE } from "../src/lang/time.shared.ts";
import { openSavedAccounts, pickFromTopBarMenu, readState, waitForAccounts } from "./support/accounts.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createSystemBrowser } from "./support/systemBrowser.ts";
import { createUser } from "./support/user.ts";

const [LARKSPUR, TIDEWATER] = WORKSPACE_SERVERS;
const SERVERS = [LARKSPUR!, { ...TIDEWATER!, accountUserHash: JONAH.userHash, accountEmail: JONAH.email }];

type SignedInApplication = Awaited<ReturnType<typeof startSignedIn>>;

const waitForSyncOfBoth = ({ service, waitFor }: SignedInApplication, since = 0) =>
  waitFor("both accounts to be synced", () => {
    const requests = service.requests.slice(since).filter(({ url }) => url.includes(API_PATHS.bootstrap));
    return requests.length >= 2;
  });

for (const isLinked of [false, true]) {
  test(`${isLinked ? "linked" : "separate"} accounts outlast a restart with one rotation each, also offline`, async () => {
    const application = await startSignedIn({ isLinked }, SERVERS);
    const { service } = application;
    await waitForSyncOfBoth(application);
    await application.quit();

    const goOnline = await service.goOffline();
    await application.restart();
    await application.waitForOutput(/Failed to refresh an account/);
    await application.waitForOutput(/initialization completed/);
    await waitForAccounts(application, MARA, JONAH);
    assert.equal((await readState(application)).servers.length, 2);
    await application.quit();
    await goOnline();

    const [rotations, requests] = [service.authority.rotations.length, service.requests.length];
    await application.restart();
    await createUser(application).shownPage("Larkspur");
    await waitForSyncOfBoth(application, requests);
    await waitForAccounts(application, MARA, JONAH);
    assert.match(application.output, /Workspace sessions are usable/);
    assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
    await application.quit();
    const rotated = service.authority.rotations.slice(rotations).map(({ userHash }) => userHash);
    assert.deepEqual(rotated.toSorted(), [JONAH.userHash, MARA.userHash]);
    assert.deepEqual([service.authority.listReplays(), service.authority.refusals], [[], []]);
  });

  test(`a ${isLinked ? "linked" : "separate"} account that was revoked elsewhere goes, and the other stays`, async () => {
    const application = await startSignedIn({ isLinked }, SERVERS);
    await application.quit();
    application.service.authority.revoke(MARA.userHash);
    await application.restart();
    await waitForAccounts(application, JONAH);
    const user = createUser(application);
    await (await user.rootPage()).click(`[aria-label*="Tidewater"]`);
    await user.shownPage("Inbox | Tidewater");
    assert.deepEqual(
      (await readState(application)).servers.map(({ subdomain }) => subdomain),
      ["tidewater"],
    );
  });
}

test("a quit waits for the answer to a rotation, so that the spent token is never replayed", async () => {
  const application = await startSignedIn({ users: [MARA] });
  const { authority, injectFault } = application.service;
  await application.quit();
  const rotations = authority.rotations.length;
  const answer = injectFault({ path: API_PATHS.refresh }, { kind: "stall", afterActing: true });
  await application.restart({
    environment: { ZORBEL_DEV_USER_DATA: join(application.appData, "profile"), ZORBEL_DEBUG_MAIN: "1" },
  });
  await application.waitForOutput(/initialization completed/);
  await application.waitFor("the rotation", () => authority.rotations.length > rotations);
  const quit = application.quit();
  await application.waitForOutput(/"workspace-media admission close" took/);
  answer();
  await quit;
  using saved = await openSavedAccounts(application);
  assert.equal(saved.accounts[0]?.refreshToken, authority.sessions[0]?.refreshTokens.at(-1));
});

test("a sign-out made offline is revoked by the first retry after the pause", async () => {
  const application = await startSignedIn({}, SERVERS);
  const { service } = application;
  const user = createUser(application);
  await waitForSyncOfBoth(application);
  const goOnline = await service.goOffline();
  await pickFromTopBarMenu(application, `Disconnect ${JONAH.email}`);
  await user.answer("Disconnect");
  await application.waitFor("the notice", async () =>
    /keep trying/.test((await user.waitForMessageBox()).message),
  );
  await user.answer("OK");
  await goOnline();
  const early = await (await user.rootPage()).evaluate(
    `desktopIpc.invoke("palvix/retry-session-revocations")`,
  );
  assert.deepEqual(early, { state: "pending", pendingCount: 1 });
  await application.quit();
  assert.deepEqual(service.authority.revocations, []);

  {
    using saved = await openSavedAccounts(application);
    saved.saveJobs(saved.jobs.map((job) => ({ ...job, lastAttemptAt: Date.now() - MS_PER_MINUTE })));
  }
  await application.restart();
  await application.waitFor(
    "the revocation",
    () => service.authority.listLiveSessions(JONAH.userHash).length === 0,
  );
  await waitForAccounts(application, MARA);
  assert.equal(service.authority.listLiveSessions(MARA.userHash).length, 1);
});

test("with a locked credential store a disconnect names the cause, and signing out of all works", async () => {
  const application = await startSignedIn({}, SERVERS);
  const user = createUser(application);
  const answerNext = async (text: RegExp, button: string) => {
    await application.waitFor(`a dialog with ${text}`, async () =>
      text.test((await user.waitForMessageBox()).message),
    );
    await user.answer(button);
  };
  await application.quit();
  await application.restart({ prepare: [["credentialStore", "setLocked", true]] });
  await user.shownPage("Larkspur");
  await pickFromTopBarMenu(application, `Disconnect ${JONAH.email}`);
  await answerNext(/^Disconnect/, "Disconnect");
  await answerNext(/credential store/, "OK");
  await application.quit();
  {
    using saved = await openSavedAccounts(application);
    assert.equal(saved.accounts.filter(({ refreshToken }) => refreshToken).length, 2);
  }

  await application.restart({ prepare: [["credentialStore", "setLocked", true]] });
  await user.shownPage("Larkspur");
  // Unlocking comes too late for this run.
  await application.automation.credentialStore.setLocked(false);
  await pickFromTopBarMenu(application, "Sign Out of All Accounts");
  await answerNext(/every Zorbel account/, "Sign out");
  await answerNext(/server session is still active/, "OK");
  await application.quit();
  using saved = await openSavedAccounts(application);
  assert.deepEqual(saved.accounts, []);
});

test("no refresh token reaches a page, the log or a file in the clear", async () => {
  const environment = {
    ZORBEL_DEBUG_MAIN: "1",
    NODE_OPTIONS: `--import=${import.meta.resolve("./fixtures/logPageMessages.ts")}`,
  };
  const application = await startSignedIn({ environment, users: [MARA] }, [LARKSPUR!]);
  const { service } = application;
  const user = createUser(application);
  await pickFromTopBarMenu(application, "Add Another Account");
  await (await user.rootPage()).click("button[data-provider=google]");
  await createSystemBrowser(application).signIn(JONAH);
  await waitForAccounts(application, MARA, JONAH);
  await pickFromTopBarMenu(application, `Disconnect ${JONAH.email}`);
  await user.answer("Disconnect");
  await waitForAccounts(application, MARA);
  await application.quit();

  assert.match(application.output, /A page received .*pending-login-started/);
  assert.match(application.output, /A page received .*refreshTokenStatus/);
  const files = globSync("profile/{state.db*,**/*.log}", { cwd: application.appData });
  assert.ok(files.some((file) => file.endsWith(".log")));
  const texts = [
    application.output,
    ...files.map((file) => readFileSync(join(application.appData, file), "latin1")),
  ];
  for (const token of service.authority.listRefreshTokens()) {
    assert.ok(!texts.some((text) => text.includes(token.split(".")[2]!)));
  }
});
