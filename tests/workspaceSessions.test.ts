/*
 * Follows the cookies of Mara's workspaces from sign-in to removal by reading them where they end
 * up, in the partition folders on disk. `prepareApplication` builds a profile and an application
 * that is not yet started, so a test can plant folders, marker files or a broken database first.
 * The tests then start the application, wait for saved sessions or for a line of its output, and
 * compare the disk with the sessions that the service counts. Each test has its own service and
 * profile.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Cookie } from "electron";
import { startService } from "../service/service.ts";
import { API_PATHS } from "../service/sites.ts";
import { MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { MS_PER_DAY } from "../src/lang/time.shared.ts";
import { getServerPartition } from "../src/servers/serverIdentity.shared.ts";
import { Application, type StartOptions } from "./support/application.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

/**
 * On disk a partition's folder has the partition's name without the `persist:` prefix.
 */
const DIRECTORIES = WORKSPACE_SERVERS.map((server) => getServerPartition(server).replace("persist:", ""));
/**
 * No workspace in `WORKSPACE_SERVERS` uses this folder, so the sweep is expected to delete it.
 */
const STALE = "palvix-workspace-user-v2-1";

/** Returns an application, not yet started, in which Mara has three workspaces and no cookies. */
async function prepareApplication(t: TestContext, options: StartOptions = {}) {
  const service = await startService();
  const profile = await createSignedInProfile(service, WORKSPACE_SERVERS, { users: [MARA] });
  const application = new Application({ ...options, ...profile });
  // Registered before any start, so a failing test also cleans up. The application goes first
  // because it still talks to the service.
  t.after(async () => {
    await application[Symbol.asyncDispose]();
    await service.stop();
  });
  const folder = profile.environment.ZORBEL_DEV_USER_DATA;
  const partitionPath = (...names: string[]) => join(folder, "Partitions", ...names);

  /** Returns the names of the cookies on disk, for each workspace. */
  const readSavedCookies = () =>
    DIRECTORIES.map((directory) => {
      // The file is parsed as JSON, and a missing one counts as no cookies, so this can be polled
      // before the first save. Names are sorted because the comparisons depend on order.
      const file = partitionPath(directory, "Cookies");
      const cookies: Cookie[] = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : [];
      return cookies.map(({ name }) => name).toSorted();
    });
  const waitForSessions = () =>
    application.waitFor("a saved session in every partition", () =>
      readSavedCookies().every((names) => names.includes("zorbel_refresh_token")),
    );
  return { application, service, folder, partitionPath, readSavedCookies, waitForSessions };
}

test("workspaces are signed in by one handoff each, which outlasts a kill", async (t) => {
  const { application, service, readSavedCookies, waitForSessions } = await prepareApplication(t);
  // Only the first mint request gets the 503, so sign-in has to get past one failure to reach a
  // saved session in all partitions.
  service.injectFault({ path: API_PATHS.workspaceMint, times: 1 }, { kind: "refuse", status: 503 });
  await application.start();
  const page = await application.page("Larkspur");
  await waitForSessions();
  // The service sets a decoy cookie with every session, which must not be among these.
  assert.deepEqual(
    readSavedCookies(),
    WORKSPACE_SERVERS.map(({ subdomain }) => [
      "zorbel_refresh_token",
      "zorbel_user_hash",
      `zorbel_user_hash_${subdomain}`,
    ]),
  );
  // The refresh token is in the file on disk but must not be visible to scripts in the page,
  // whereas the user hash is.
  const readable = await page.evaluate<string>("document.cookie");
  assert.match(readable, /zorbel_user_hash=mara-lindqvist/);
  assert.doesNotMatch(readable, /refresh/);
  for (const token of service.authority.listRefreshTokens()) assert.ok(!application.output.includes(token));

  // A kill gives the application no chance to save on exit, so the sessions must already be on
  // disk. One live session per workspace afterwards shows that the restart did not add more.
  await application.kill();
  await application.restart();
  await (await application.page("Larkspur")).click("a", { text: "Your profile" });
  await application.quit();
  assert.equal(service.authority.listLiveBrowserSessions().length, WORKSPACE_SERVERS.length);
  assert.deepEqual(service.authority.refusals, []);
});

// Both channels must give the same result. The second element is source text placed in the
// `invoke` call, which is why the object is passed as JSON.
for (const [channel, argument] of [
  ["palvix/logout-all", ""],
  ["palvix/disconnect-account", JSON.stringify({ userHash: MARA.userHash, partitions: [] })],
]) {
  test(`the sweep spares partitions in use, and "${channel}" then leaves no cookie in any`, async (t) => {
    const { application, folder, partitionPath, readSavedCookies, waitForSessions } =
      await prepareApplication(t);
    const spared = [`zorbel-onboarding-${MARA.userHash}`, "someone-elses"];
    // `recursive` also creates the `Partitions` folder, which need not exist before the first
    // start.
    for (const name of [STALE, ...spared]) mkdirSync(partitionPath(name), { recursive: true });
    // The file's age is in its name: 31 days back from now.
    const oldQuarantine = join(folder, `state.db.corrupt-${Date.now() - 31 * MS_PER_DAY}`);
    writeFileSync(oldQuarantine, "");
    await application.start();
    const workspace = await application.page("Larkspur");
    await waitForSessions();
    await application.waitFor("the sweep", () => !existsSync(partitionPath(STALE)));
    // Comparing the whole listing catches both a stale folder that stayed and a needed one that
    // was deleted.
    assert.deepEqual(readdirSync(partitionPath()).toSorted(), [...DIRECTORIES, ...spared].toSorted());
    assert.ok(!existsSync(oldQuarantine));

    // Writes a cookie at the last moment, while the page is being closed. `max-age` makes it
    // persistent, so it would reach the disk if the partition were cleared before the page had
    // gone.
    await workspace.evaluate(
      `addEventListener("pagehide", () => { document.cookie = "parting=1; max-age=3600"; })`,
    );
    const rootPage = await application.page("index.html");
    const result = await rootPage.evaluate(`desktopIpc.invoke("${channel}", ${argument})`);
    assert.deepEqual(result, { success: true, remoteRevocation: "complete" });
    await application.waitForOutput(/Cleared the partitions of the closed workspaces/);
    assert.deepEqual(readSavedCookies().flat(), []);
    // Checked again after the quit, because cookies still held in memory could be written on exit.
    await application.quit();
    assert.deepEqual(readSavedCookies().flat(), []);
  });
}

test("no partition is swept or re-encrypted while the saved workspaces may be in a quarantined file", async (t) => {
  const { application, folder, partitionPath } = await prepareApplication(t, { platform: "win32" });
  const reencryptionRequest = join(folder, "zorbel-cookies-reencrypt-pending");
  writeFileSync(reencryptionRequest, "");
  mkdirSync(partitionPath(STALE), { recursive: true });
  // 14 characters repeated 1000 times give 14,000 characters that are no database, so the saved
  // state cannot be loaded.
  writeFileSync(join(folder, "state.db"), "not a database".repeat(1000));
  await application.start();
  await application.waitForOutput(
    /Skipping the stale partition sweep: saved workspaces or accounts were not loaded/,
  );
  await application.quit();
  // The request is still pending: it was not used up while the workspaces were unknown.
  assert.ok(existsSync(reencryptionRequest));
  // The second start skips the sweep for a different reason, namely that the quarantined file is
  // still there.
  await application.restart();
  await application.waitForOutput(/Skipping the stale partition sweep: saved-state quarantine remains/);
  assert.ok(existsSync(partitionPath(STALE)));
});

test("on Windows, old cookies are re-encrypted and keep the user signed in", async (t) => {
  const { application, service, folder, waitForSessions } = await prepareApplication(t, {
    platform: "win32",
  });
  await application.start();
  await waitForSessions();
  await application.quit();
  // Written between the two runs, so that the second start finds it next to cookies saved by the
  // first.
  writeFileSync(join(folder, "zorbel-local-cookies-v2"), "");
  await application.restart();
  // Three cookies in each of three workspaces make 9. `\W+` skips the punctuation before the
  // number, `\b` keeps 90 from matching, and the `s` flag lets the entry span several lines.
  await application.waitForOutput(/Re-encrypted Zorbel cookies.*rewritten\W+9\b/s);
  await application.page("Larkspur");
  assert.equal(service.authority.listLiveBrowserSessions().length, WORKSPACE_SERVERS.length);
});
