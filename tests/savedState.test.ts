/*
 * Checks what the application keeps on disk, by comparing `state.db` with what the root page shows
 * before and after a restart. Each test writes its own profile with one account and two
 * workspaces, starts the application on it, and then disturbs it with a kill, a corrupt or locked
 * database, an override file or a locked credential store. Most waits look at the saved state, the
 * log or the main process, because the page can run ahead of all three.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { app } from "electron";
import { createSignedInState } from "../service/signedInState.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { createRefreshToken } from "../src/testing/accounts/tokenFixtures.ts";
import { launch, useNewProfile } from "../src/testing/testLaunch.ts";
import { type StartOptions, startApplication } from "./support/application.ts";
import { createUser } from "./support/user.ts";

/**
 * The hash has to agree in three places: in the refresh token, in the account, and in the
 * `accountUserHash` that ties each workspace to its account.
 */
const account = {
  accessToken: "",
  refreshToken: createRefreshToken([{ userId: 1, userHash: "ada-hash" }]),
  userHash: "ada-hash",
  email: `ada@${DEVELOPMENT_ROOT}`,
  expiresAt: 0,
};
const workspaces = ["acme", "birch"].map((subdomain, index) => ({
  url: `https://${subdomain}.${DEVELOPMENT_ROOT}/`,
  subdomain,
  title: subdomain,
  workspaceName: subdomain,
  workspaceId: index + 1,
  workspaceUserId: index + 1,
  accountUserHash: account.userHash,
}));

/** Creates a profile with one signed-in account and two workspaces, the first one selected. */
async function createProfile(appData: string): Promise<string> {
  const profile = join(appData, "profile");
  mkdirSync(profile);
  // Both paths are set before `launch`, so that the database is created in this profile, where
  // `readSaved` looks for `state.db`.
  app.setPath("appData", appData);
  app.setPath("userData", profile);
  const zorbel = await launch();
  zorbel.writeStateRow(zorbel.openDatabase(), createSignedInState(DEVELOPMENT_ROOT, [account], workspaces));
  // Ends this instance before the application under test opens the same files.
  zorbel.end();
  return profile;
}

/**
 * The options are spread last, so a test can replace the defaults. A given `environment` would
 * replace the whole object, including the profile path.
 */
const startOn = (profile: string, options?: StartOptions) =>
  startApplication({
    appData: join(profile, ".."),
    environment: { ZORBEL_DEV_USER_DATA: profile },
    ...options,
  });

interface Saved {
  readonly values: { servers: { tabs?: unknown[] }[]; isSideBarEnabled?: boolean };
  readonly protectedPalvix: string;
}

/**
 * Opens a new read-only connection for each call, so it can be polled while the application is
 * running. If the row is missing, `String(undefined)` is not valid JSON and the parse throws, so
 * an empty state is never mistaken for a saved one.
 */
function readSaved(profile: string): Saved {
  const db = new DatabaseSync(join(profile, "state.db"), { readOnly: true });
  const row = db.prepare("SELECT value FROM kv WHERE key = 'state'").get();
  db.close();
  return JSON.parse(String(row?.value));
}

const TABS = "document.querySelectorAll('.tab').length";
const WORKSPACES = "document.querySelectorAll('.side-bar li').length";
/** True once the root page has rendered with no workspaces. */
const IS_EMPTY = `document.body.innerText !== "" && ${WORKSPACES} === 0`;
/** Checks the main process's state, because the page's copy changes before the main process has acted. */
const IS_SIGNED_OUT = `desktopIpc.invoke("action-bus/get-initial-state").then(({ servers }) => servers.length === 0)`;
/**
 * The label names what the button would do, so "Show sidebar" being present means that the side
 * bar is hidden.
 */
const isShown = (label: string) => `Boolean(document.querySelector('button[aria-label="${label}"]'))`;

test("tabs and settings are restored after the process is killed", async (t) => {
  const profile = await createProfile(useNewProfile(t));
  await using application = await startOn(profile);
  const page = await application.page("index.html");
  await page.click('button[aria-label="New tab"]');
  // Waits for the first tab before asking for the second, so that the two clicks cannot overlap.
  await page.waitFor(`${TABS} === 1`);
  await page.click('button[aria-label="New tab"]');
  await page.click('button[aria-label="Hide sidebar"]');
  // Polls the disk and not the page, since a killed process gets no chance to write what is still
  // in memory.
  await application.waitFor("the changes to be saved", () => {
    const { servers, isSideBarEnabled } = readSaved(profile).values;
    return servers[0]?.tabs?.length === 2 && isSideBarEnabled === false;
  });
  await application.kill();

  await application.restart();
  const again = await application.page("index.html");
  // In one condition: on a busy machine, start-up can reload the root page between two.
  await again.waitFor(`${TABS} === 2 && ${isShown("Show sidebar")}`);
});

test("a corrupt database is quarantined and logged, and the application starts empty", async (t) => {
  const profile = await createProfile(useNewProfile(t));
  // Random bytes are not a readable SQLite file, and keeping them here allows the exact comparison
  // at the end.
  const garbage = randomBytes(20_000);
  writeFileSync(join(profile, "state.db"), garbage);
  await using application = await startOn(profile);
  await application.waitForOutput(/Quarantined unreadable state database and recreated it/);
  await (await application.page("index.html")).waitFor(IS_EMPTY);
  const kept = readdirSync(profile).filter((name) => /^state\.db\.corrupt-\d+$/.test(name));
  assert.equal(kept.length, 1);
  // The quarantined copy must match byte for byte, so that nothing the user might still recover is
  // altered.
  assert.deepEqual(readFileSync(join(profile, kept[0]!)), garbage);
});

test("signing out of all accounts erases them from disk, even if a kill follows at once", async (t) => {
  const profile = await createProfile(useNewProfile(t));
  await using application = await startOn(profile);
  const page = await application.page("index.html");
  await page.waitFor(`${WORKSPACES} > 0`);
  // The encrypted accounts must go too, since the OS user could decrypt them. Sample the middle of the value,
  // because every encrypted value starts the same way.
  const encryptedAccounts = readSaved(profile).protectedPalvix.slice(400, 440);
  await page.evaluate(`desktopIpc.send("action-bus/action-forwarded", { type: "palvix/logout-all" })`);
  // `send` returns no answer, so this waits for the main process to drop the workspaces, and the
  // kill follows at once.
  await page.waitFor(IS_SIGNED_OUT);
  await application.kill();

  // SQLite can hold recent changes, and older pages, in the write-ahead log, so erasing the main
  // file alone would not be enough. Either file may be absent after the kill.
  const disk = ["state.db", "state.db-wal"].map((name) => join(profile, name)).filter(existsSync);
  for (const file of disk) {
    const contents = readFileSync(file);
    for (const trace of ["ada@", "ada-hash", "eyJhbGci", encryptedAccounts])
      assert.ok(!contents.includes(trace), trace);
  }
  await application.restart();
  await (await application.page("index.html")).waitFor(IS_EMPTY);
});

test("an administrator override locks a setting without overwriting the user's own value", async (t) => {
  const profile = await createProfile(useNewProfile(t));
  const file = join(profile, "overridden-settings.json");
  writeFileSync(file, '{"isSideBarEnabled":false}');
  await using application = await startOn(profile);
  const page = await application.page("index.html");
  await page.waitFor(isShown("Show sidebar"));
  assert.equal(await page.evaluate(`document.querySelector('[aria-label="Show sidebar"]').disabled`), true);
  // Adding a tab makes the application save its state while the override is in force, which is
  // when the overridden value could leak into the user's own settings.
  await page.click('button[aria-label="New tab"]');
  await page.waitFor(`${TABS} === 1 && ${isShown("Show sidebar")}`);
  await application.quit();

  rmSync(file);
  await application.restart();
  // The side bar is back once the file is gone, so `false` was never saved as the user's choice.
  // The tab shows that the state was saved nonetheless.
  await (await application.page("index.html")).waitFor(`${TABS} === 1 && ${isShown("Hide sidebar")}`);
});

for (const platform of ["linux", "darwin"] as const) {
  test(`${platform}: a locked database is left untouched, and start-up continues after an error dialog`, async (t) => {
    const profile = await createProfile(useNewProfile(t));
    const before = readSaved(profile);
    const other = new DatabaseSync(join(profile, "state.db"));
    // Keeps the database locked from this process until `other` is closed, so the application
    // cannot read it while starting.
    other.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    await using application = await startOn(profile, { platform, arguments: ["--start-hidden"] });
    const user = createUser(application);
    assert.equal((await user.waitForMessageBox()).title, "Zorbel Couldn’t Read Saved Data");
    await user.answer("Continue");
    // Releases the lock while the application is still running. From here on it could write its
    // empty state, and the last comparison proves that it did not.
    other.close();
    await (await application.page("index.html")).waitFor(IS_EMPTY);
    await application.quit();
    assert.deepEqual(readSaved(profile), before);
  });
}

test("with a locked credential store, state is saved and stored sign-ins are unchanged", async (t) => {
  const profile = await createProfile(useNewProfile(t));
  const before = readSaved(profile);
  // The store is locked before the start, so the saved sign-ins cannot be decrypted at any point
  // of the run.
  await using application = await startOn(profile, { prepare: [["credentialStore", "setLocked", true]] });
  await application.waitForOutput(/Sign-in protection is unavailable; stored sign-ins are kept/);
  const page = await application.page("index.html");
  await page.click('button[aria-label="New tab"]');
  await application.waitFor(
    "the tab to be saved",
    () => readSaved(profile).values.servers[0]?.tabs?.length === 1,
  );
  // Saving the tab rewrote the state, yet the encrypted part is identical: it was carried over,
  // not replaced by an empty list of accounts.
  assert.equal(readSaved(profile).protectedPalvix, before.protectedPalvix);
});
