/*
 * Starts the app repeatedly on one temporary profile and checks what the saved state turns into on
 * the next start. A typical test seeds the profile through save or a first run, ends that run, and
 * then inspects the state, the log or the raw files of a later one. Because the runs share nothing
 * but the profile, the order of flushing, ending and starting decides what each run sees. The
 * cases cover restoring, repair, overridden and packaged settings, URL migration, and the erasing
 * of credentials after a sign-out.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { app } from "electron";
import { MS_PER_DAY } from "../lang/time.shared.ts";
import { toWorkspaceEntry } from "../pages/rootWindow/workspaceSync/workspaceEntries.ts";
import { DESKTOP_APP_AUTH_HANDLER } from "../palvixProtocol/appLinks.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import * as actions from "../store/actions.shared.ts";
import { createMembership } from "../testing/accounts/accountListFixtures.ts";
import { createRefreshToken } from "../testing/accounts/tokenFixtures.ts";
import { launch, start, useNewProfile } from "../testing/testLaunch.ts";

type Zorbel = Awaited<ReturnType<typeof start>>;

/**
 * Each userHash equals its key, so the tests can use one name both to sign in and to compare
 * accounts.
 */
const users = { ada: { userId: 1, userHash: "ada" }, bob: { userId: 2, userHash: "bob" } };

/**
 * Signs in the account first and then adds its workspace. The two are linked by accountUserHash,
 * so disconnecting ada later removes the workspace "adas" as well.
 */
function signIn(zorbel: Zorbel, name: keyof typeof users): void {
  const server = {
    url: `https://${name}s.palvix.example/`,
    subdomain: `${name}s`,
    accountUserHash: name,
    workspaceUserId: users[name].userId,
  };
  zorbel.dispatch({
    type: actions.PALVIX_LOGIN_SUCCEEDED,
    payload: {
      accessToken: "access token",
      refreshToken: createRefreshToken([users[name]]),
      userHash: name,
      email: `${name}@palvix.example`,
      expiresAt: 1,
    },
  });
  zorbel.dispatch({ type: actions.PALVIX_ADD_WORKSPACE, payload: { server } });
}

/**
 * Flushes before ending so that the next run finds the changes. Tests that call end alone rely on
 * writes that have already reached the database.
 */
function quit(zorbel: Zorbel): void {
  zorbel.flushPendingStatePersistence();
  zorbel.end();
}

/**
 * Servers without a subdomain, such as a packaged intranet server, are listed by URL instead.
 */
const idsOf = (zorbel: Zorbel) => zorbel.getState().servers.map(({ subdomain, url }) => subdomain ?? url);
const accountsOf = (zorbel: Zorbel) => zorbel.getState().palvix.accounts.map(({ userHash }) => userHash);

/**
 * Reads the values from the raw row, bypassing the atoms, so a test sees what is stored and not
 * what is in memory. A row that is missing or unreadable fails the test with its kind as the
 * message.
 */
function readStored(zorbel: Pick<Zorbel, "getRawRow" | "openDatabase">): Record<string, unknown> {
  const row = zorbel.getRawRow(zorbel.openDatabase(), "state", 10_000_000);
  return row.kind === "ok" ? JSON.parse(row.value).values : assert.fail(row.kind);
}

/**
 * Uses launch instead of start, so the values are stored exactly as given and the next start is
 * the first to clean or migrate them.
 */
async function save(values: Record<string, unknown>): Promise<void> {
  const zorbel = await launch();
  zorbel.writeStateRow(zorbel.openDatabase(), values);
  zorbel.end();
}

test("restores all state after a restart, and writes nothing on a start without changes", async (t) => {
  useNewProfile(t);
  const first = await start();
  signIn(first, "ada");
  // The variable holds the server's id, which the actions and the current view accept in their URL
  // fields. The defaults only satisfy the types: with no server, the tab assertion below would
  // fail.
  const [{ id: serverUrl = "" } = {} as Server] = first.getState().servers;
  first.dispatch({
    type: actions.SERVER_TAB_ADDED,
    payload: { serverUrl, tabId: "tab", tabUrl: "https://adas.palvix.example/notes" },
  });
  first.dispatch({ type: actions.SIDE_BAR_SERVER_SELECTED, payload: serverUrl });
  first.setIsSideBarEnabled(false);
  quit(first);

  const second = await start();
  // The second run also receives a workspace list for ada, so the third shows that the tab and the
  // selection outlast such an update.
  const workspaces = [toWorkspaceEntry(createMembership(1, {}), "", "ada")];
  second.dispatch({
    type: actions.PALVIX_WORKSPACES_LOADED,
    payload: { workspaces, syncedUserHashes: [] },
  });
  quit(second);
  const third = await start();
  const { palvix, servers } = third.getState();
  assert.equal(palvix.email, "ada@palvix.example");
  // Only the access token is missing after a restart; the account itself is restored.
  assert.equal(palvix.accessToken, null);
  assert.deepEqual(
    servers[0]?.tabs?.map(({ url, active }) => ({ url, active })),
    [{ url: "https://adas.palvix.example/notes", active: true }],
  );
  assert.deepEqual(third.desktopStore.get(third.currentViewAtom), { url: serverUrl });
  assert.equal(third.desktopStore.get(third.isSideBarEnabledAtom), false);
  // SQLite counts the rows changed since the connection was opened, so 0 means that this start
  // wrote nothing.
  const changes = third.openDatabase().prepare("SELECT total_changes() AS rows").get();
  assert.equal(changes?.rows, 0);
  assert.deepEqual(third.log, []);
  quit(third);
});

test("backs up saved state in an unknown format before replacing it", async (t) => {
  const profile = useNewProfile(t);
  await save({ isMenuBarEnabled: false });
  const other = await launch();
  const future = '{"format":"zorbel-local-state-v3","values":{}}';
  other.writeRawRow(other.openDatabase(), "state", future, 99);
  other.end();

  // If the copy cannot be opened or synced, the start must fail and leave the row alone. The
  // successful start below still finds the original text to back up, which proves that neither
  // failure replaced it.
  for (const step of ["openSync", "fsyncSync"] as const) {
    const failing = t.mock.method(fs, step, () => assert.fail("No space left"));
    await assert.rejects(start(), /No space left/);
    failing.mock.restore();
  }

  const zorbel = await start();
  assert.equal(zorbel.didRepairCorruptState, true);
  assert.deepEqual(zorbel.log, [
    "error: Persisted state row uses an unknown format",
    "error: Kept a copy of the saved state that could not be understood",
  ]);
  // The saved false was lost when the unknown row replaced it, so true is the default, already
  // written before any flush.
  assert.equal(readStored(zorbel).isMenuBarEnabled, true);
  quit(zorbel);

  const copies = fs.readdirSync(profile).filter((name) => name.startsWith("state.db.corrupt-"));
  // A single copy shows that the two failed starts left no extra ones behind.
  assert.equal(copies.length, 1);
  const copy = join(profile, copies[0]!);
  // The mask removes the file type bits and leaves the permissions: read and write for the owner
  // only.
  assert.equal(fs.statSync(copy).mode & 0o777, 0o600);
  const db = new DatabaseSync(copy);
  assert.equal(db.prepare("SELECT value FROM kv WHERE key = 'state'").get()?.value, future);
  db.close();
});

test("locks settings overridden by an administrator, and restores the user's values afterwards", async (t) => {
  const profile = useNewProfile(t);
  const file = join(profile, "overridden-settings.json");
  await save({ isSideBarEnabled: true, isMenuBarEnabled: false, workspaceLifecycle: "always-live" });

  fs.writeFileSync(file, '{"isSideBarEnabled":false,"workspaceLifecycle":"lazy","currentView":{"url":"x"}}');
  const administered = await start();
  const read = ({
    desktopStore,
    isSideBarEnabledAtom,
    isMenuBarEnabledAtom,
    workspaceLifecycleAtom,
  }: Zorbel) =>
    [isSideBarEnabledAtom, isMenuBarEnabledAtom, workspaceLifecycleAtom].map((atom) =>
      desktopStore.get(atom as never),
    );
  // The saved false for the menu bar gives way to true because the override hides the server list,
  // and one of the two has to stay visible.
  assert.deepEqual(read(administered), [false, true, "lazy"], "the menu bar stays visible");
  // The locked setting ignores this change. The unlocked one below is accepted, so there is
  // something to save while the override is active.
  administered.setIsSideBarEnabled(true);
  administered.setIsFlashFrameEnabled(true);
  assert.equal(administered.desktopStore.get(administered.isSideBarEnabledAtom), false);
  quit(administered);

  fs.writeFileSync(file, '{"isSideBarEnabled":false,"isMenuBarEnabled":false}');
  const hidden = await start();
  assert.deepEqual(hidden.log, ["warn: An admin override hides both the menu bar and the server list"]);
  quit(hidden);

  fs.rmSync(file);
  const free = await start();
  // The menu bar's true is the correction saved during the first overridden run, not the false
  // from the beginning. The side bar returns to the user's own true.
  assert.deepEqual(read(free), [true, true, null], "a lifecycle not chosen explicitly is reset");
  quit(free);
});

test("applies the overridden settings even if the saved state cannot be read", async (t) => {
  const profile = useNewProfile(t);
  // A directory in place of the database file makes SQLite fail to open it.
  fs.mkdirSync(join(profile, "state.db"));
  fs.writeFileSync(join(profile, "overridden-settings.json"), '{"isFlashFrameEnabled":true}');
  // Loads the modules one by one, because start would reject before the settings could be
  // examined.
  const { load } = await launch();
  const { mergePersistableValues } = await load<typeof import("./loadState.ts")>("../state/loadState.ts");
  await assert.rejects(mergePersistableValues(), /unable to open/);
  const { getPersistedAtomValues, setIsFlashFrameEnabled } = await load<
    typeof import("./settings/settings.shared.ts")
  >("../state/settings/settings.shared.ts");
  setIsFlashFrameEnabled(false);
  assert.equal(getPersistedAtomValues().isFlashFrameEnabled, true);
});

test("ignores accounts in packaged settings and keeps the user's accounts and workspaces", async (t) => {
  const profile = useNewProfile(t);
  // Makes the profile the app directory, so the file written below serves as the packaged
  // settings.
  t.mock.method(app, "getAppPath", () => profile);
  const packaged = {
    palvix: {
      rootDomain: "palvix.test",
      accounts: [
        {
          accessToken: "",
          refreshToken: createRefreshToken([{ userId: 3, userHash: "eve" }]),
          userHash: "eve",
          email: "",
          expiresAt: 0,
        },
      ],
    },
    servers: [{ url: "https://intranet.example/" }],
    isReportEnabled: true,
  };
  fs.writeFileSync(join(profile, "overridden-settings.json"), JSON.stringify(packaged));

  const first = await start();
  assert.equal(first.getState().palvix.rootDomain, "palvix.test");
  signIn(first, "ada");
  signIn(first, "bob");
  quit(first);
  const second = await start();
  // The packaged account "eve" is absent, although the root domain and the server from the same
  // file are applied.
  assert.deepEqual(accountsOf(second), ["ada", "bob"]);
  assert.deepEqual(idsOf(second), ["https://intranet.example/", "adas", "bobs"]);
  second.dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "ada" } });
  quit(second);
  const third = await start();
  assert.deepEqual(accountsOf(third), ["bob"]);
  assert.equal(third.desktopStore.get(third.isReportEnabledAtom), true);
  quit(third);
});

test("applies a packaged root domain only while no account or open sign-in is stored", async (t) => {
  const profile = useNewProfile(t);
  t.mock.method(app, "getAppPath", () => profile);
  const first = await start();
  signIn(first, "ada");
  quit(first);
  const packaged = { palvix: { rootDomain: "palvix.test" } };
  fs.writeFileSync(join(profile, "overridden-settings.json"), JSON.stringify(packaged));

  const second = await start();
  // Ada is still stored at this start, so the packaged domain is not applied.
  assert.equal(second.getState().palvix.rootDomain, "palvix.example");
  second.dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "ada" } });
  // With the account gone, this unexpired request alone keeps the old root domain on the third
  // start.
  second.persistPalvixOAuthRequest({
    version: 2,
    provider: "google",
    appHandler: DESKTOP_APP_AUTH_HANDLER,
    state: "state",
    rootDomain: "palvix.example",
    codeVerifier: "verifier",
    exchangeNonce: "nonce",
    refreshDeliveryVerifier: "delivery",
    createdAt: Date.now(),
    expiresAt: Date.now() + MS_PER_DAY,
  });
  quit(second);

  const third = await start();
  assert.equal(third.getState().palvix.rootDomain, "palvix.example");
  // The argument matches the request's state field. The packaged domain takes effect on the next
  // start.
  third.clearPersistedPalvixOAuthRequest("state");
  quit(third);
  const fourth = await start();
  assert.equal(fourth.getState().palvix.rootDomain, "palvix.test");
  quit(fourth);
});

test("leaves nothing in the WAL after a sign-out or the final flush", async (t) => {
  const profile = useNewProfile(t);
  // Fails if the WAL file does not exist, so 0 means it is present but has been emptied.
  const walSize = () => fs.statSync(join(profile, "state.db-wal")).size;
  const zorbel = await start();
  signIn(zorbel, "ada");
  signIn(zorbel, "bob");
  zorbel.flushPendingStatePersistence();
  assert.equal(walSize(), 0);
  const { protectedPalvix } = JSON.parse(
    String(zorbel.openDatabase().prepare("SELECT value FROM kv").get()?.value),
  );

  zorbel.dispatch({ type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "ada" } });
  assert.equal(walSize(), 0);
  // SQLite can split a long value across pages, so a search for the whole ciphertext could miss
  // one that is still there. A short tail is much less likely to be split.
  assert.equal(fs.readFileSync(join(profile, "state.db")).includes(protectedPalvix.slice(-64)), false);
  quit(zorbel);
});

test("migrates saved workspaces and the selection to their canonical URLs", async (t) => {
  useNewProfile(t);
  const moved = {
    id: "palvix:workspace-user:7",
    url: "https://acme.eu.palvix.example/",
    subdomain: "acme",
    workspaceUserId: 7,
    accountUserHash: "ada",
    lastPath: "https://acme.eu.palvix.example/notes?a=1",
    tabs: [{ id: "tab", url: "https://acme.eu.palvix.example/tasks", active: true }],
  };
  const named = {
    id: "palvix:workspace-user:8:beta.palvix.example",
    url: "https://stale.example/",
    workspaceUserId: 8,
  };
  // Shares its id with the entry above but already has the canonical URL, so the two must merge
  // into one server.
  const sameAsMoved = { ...moved, url: "https://acme.palvix.example/", tabs: [] };
  await save({
    servers: [named, moved, sameAsMoved],
    currentView: { url: "palvix:workspace-user:7" },
    lastSelectedServerUrl: "palvix:workspace-user:8:beta.palvix.example",
    rootWindowState: { fullscreen: true, maximized: true, bounds: { width: 800, height: 600 } },
  });
  const zorbel = await start();
  // The names do not follow the list order: "second" is the beta workspace, which was saved first,
  // and "first" is acme.
  const [second, first, ...repeated] = zorbel.getState().servers;
  assert.deepEqual(repeated, []);
  assert.equal(first?.id, "palvix:workspace-user:7:acme.palvix.example");
  assert.equal(first?.lastPath, "https://acme.palvix.example/notes?a=1");
  assert.equal(first?.tabs?.[0]?.url, "https://acme.palvix.example/tasks");
  assert.equal(second?.url, "https://beta.palvix.example/");
  // The saved selection used the old id without a host, so it has to be rewritten along with the
  // server or it would point to nothing.
  assert.deepEqual(zorbel.desktopStore.get(zorbel.currentViewAtom), { url: first?.id });
  assert.equal(zorbel.desktopStore.get(zorbel.lastSelectedServerUrlAtom), second?.id);
  const { fullscreen, maximized, normal } = zorbel.desktopStore.get(zorbel.rootWindowStateAtom);
  // Full screen is dropped, maximized is kept, and normal, which was not saved, becomes false.
  assert.deepEqual({ fullscreen, maximized, normal }, { fullscreen: false, maximized: true, normal: false });
  quit(zorbel);
});

test("erases URL credentials and unknown settings from disk at start-up", async (t) => {
  const profile = useNewProfile(t);
  await save({
    servers: [{ url: "https://acme.example/?token=hunter2" }],
    lastSelectedServerUrl: "x".repeat(8193),
    unknownSetting: "relic",
  });
  const zorbel = await start();
  assert.equal(zorbel.didRepairCorruptState, false);
  // Read before any flush, so start-up alone must have erased the data. Latin-1 maps each byte to
  // one character, which lets a pattern search a binary file.
  const disk = fs.readFileSync(join(profile, "state.db"), "latin1");
  // Proves that the row has reached the main file; otherwise the check below could pass on a file
  // without it.
  assert.match(disk, /acme\.example/);
  assert.doesNotMatch(disk, /hunter2|relic|xxxx/);
  zorbel.end();
});

test("saves a sign-out before applying it, and does not apply it if the save fails", async (t) => {
  const profile = useNewProfile(t);
  const first = await start();
  signIn(first, "ada");
  signIn(first, "bob");
  first.flushPendingStatePersistence();

  const db = first.openDatabase();
  // Makes every write on this connection fail, which stands in for a failed save.
  db.exec("PRAGMA query_only = ON");
  const disconnect = { type: actions.PALVIX_ACCOUNT_DISCONNECTED, payload: { userHash: "ada" } } as const;
  assert.throws(() => first.dispatch(disconnect), /readonly/);
  assert.deepEqual(accountsOf(first), ["ada", "bob"]);
  db.exec("PRAGMA query_only = OFF");
  first.dispatch(disconnect);
  // Ends without a flush, so the sign-out seen by the next run was saved by the dispatch itself.
  first.end();

  const second = await start();
  assert.deepEqual([accountsOf(second), idsOf(second)], [["bob"], ["bobs"]]);
  const precommitted = { type: actions.PALVIX_LOGOUT_ALL } as const;
  second.persistPalvixActionDurably(precommitted);
  second.markPalvixActionDurablyPrecommitted(precommitted);
  second.openDatabase().exec("PRAGMA query_only = ON");
  // Succeeds on a read-only database because this action was saved and marked beforehand. The new
  // object of the same type below is not covered by the mark, so its save is attempted and fails.
  second.dispatch(precommitted);
  assert.throws(() => second.dispatch({ type: actions.PALVIX_LOGOUT_ALL }), /readonly/, "not precommitted");
  second.end();

  // Deleted data could remain in either file, and the WAL may no longer exist once the run has
  // ended.
  const disk = ["state.db", "state.db-wal"]
    .filter((name) => fs.existsSync(join(profile, name)))
    .map((name) => fs.readFileSync(join(profile, name), "latin1"));
  assert.doesNotMatch(disk.join(""), /"ada|"bob|eyJhbGci/);
  const third = await start();
  assert.deepEqual([accountsOf(third), idsOf(third)], [[], []]);
  quit(third);
});
