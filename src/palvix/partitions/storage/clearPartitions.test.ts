/*
 * Checks which cookies and directories survive the sweep, a disconnect and a sign-out of all
 * accounts. signIn leaves a cookie in a partition, and the assertions read back the cookies and
 * the directory names under the Partitions folder. The folder is deleted before each test, but
 * sessions opened earlier stay open, so the tests use partition names of their own.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, test } from "node:test";
import { app, session } from "electron";
import type { WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { SIDE_BAR_REMOVE_SERVER_CLICKED } from "../../../store/actions.shared.ts";
import {
  desktopStore,
  dispatch,
  INITIAL_STATE,
  markStoreReady,
  rootStateAtom,
} from "../../../store/store.shared.ts";
import { listCookies, recordLog } from "../../../testing/accounts/testPartitions.ts";
import { admitWorkspacePartitionIdentity, runWorkspacePartitionMutation } from "../partitionMutations.ts";
import { getPartitionsInUse } from "./activePartitions.ts";
import {
  clearAllWorkspaceSessions,
  clearServerPartitions,
  clearStalePalvixPartitionDirectories,
  getAccountDisconnectPartitions,
} from "./clearPartitions.ts";
import { getPersistedPartitionDirectoryName, trackOpenedPartitions } from "./partitionDirectories.ts";

const root = join(app.getPath("sessionData"), "Partitions");
const listDirectories = () => readdirSync(root).toSorted();
const createDirectories = (...names: string[]) => {
  for (const name of names) mkdirSync(join(root, name), { recursive: true });
};

async function signIn(partition: string) {
  const own = session.fromPartition(partition);
  // The expiry, a minute ahead in seconds, makes this a persistent cookie. Without one it would be
  // a session cookie, which is not kept on disk.
  await own.cookies.set({ url: "https://a.example", name: "token", expirationDate: Date.now() / 1000 + 60 });
  await own.cookies.flushStore();
  return own;
}

trackOpenedPartitions();
beforeEach(() => rmSync(root, { recursive: true, force: true }));

test("derives directory names as Electron does", () => {
  for (const partition of ["persist:zorbel-onboarding-MiXed_1", "persist:A b:É%"]) {
    const name = getPersistedPartitionDirectoryName(partition)!;
    assert.equal(join(root, name), session.fromPartition(partition).storagePath);
  }
});

test("the sweep deletes only managed directories that nothing uses", async () => {
  // beforeEach has just removed the folder, so this call shows that a sweep without one still
  // resolves.
  await clearStalePalvixPartitionDirectories(() => []);
  await signIn("persist:palvix-workspace-user-v2-opened");
  // Queues a mutation without opening a session, so the sweep has to learn of this partition from
  // the admitted list.
  void runWorkspacePartitionMutation("persist:palvix-workspace-user-v2-seeded", async () => {});
  const kept = ["other", "palvix-workspace-user-v2-seeded", "zorbel-onboarding-marax"];
  // The last three are managed, but match no active, opened or admitted partition, so they go.
  // MaraX protects marax because directory names are in lower case.
  createDirectories(...kept, "palvix-workspace-user-v2-9", "zorbel-onboarding-gone", "zorbel-origin-v2-0");
  await clearStalePalvixPartitionDirectories(() => ["persist:zorbel-onboarding-MaraX"]);
  assert.deepEqual(listDirectories(), [...kept, "palvix-workspace-user-v2-opened"].toSorted());
});

test("the sweep keeps the data of a workspace that the user has hidden", async (t) => {
  const partition = "persist:palvix-workspace-user-v2-hidden";
  const workspaces = [{ serverId: "hidden", partition } as WorkspaceEntry];
  desktopStore.set(rootStateAtom, { ...INITIAL_STATE, palvix: { ...INITIAL_STATE.palvix, workspaces } });
  t.after(() => desktopStore.set(rootStateAtom, INITIAL_STATE));
  markStoreReady();
  dispatch({ type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: "hidden" });
  createDirectories("palvix-workspace-user-v2-hidden");
  await clearStalePalvixPartitionDirectories(getPartitionsInUse);
  assert.ok(listDirectories().includes("palvix-workspace-user-v2-hidden"));
});

test("a disconnect also clears the account's unlisted partitions, and skips unsafe names", async (t) => {
  const [listed, seeded, other] = await Promise.all(["persist:a", "persist:b", "persist:c"].map(signIn));
  admitWorkspacePartitionIdentity("persist:b", "mara");
  admitWorkspacePartitionIdentity("persist:c", "jonah");
  // Installed after the sign-ins, so only the sessions that the disconnect accesses are counted.
  const opened = t.mock.method(session, "fromPartition").mock;
  // Of this list only persist:a is opened, and once despite the repeat. persist:b is added because
  // it was admitted for the same user hash, while persist:c belongs to another one and keeps its
  // cookie.
  const partitions = ["persist:a", "persist:a", "", "persist:../..", "persist:a/b", "memory"];
  await clearServerPartitions(getAccountDisconnectPartitions({ partitions, userHash: "mara" }));
  assert.deepEqual(
    opened.calls.map((call) => call.arguments[0]),
    ["persist:a", "persist:b"],
  );
  assert.deepEqual(await Promise.all([listed!, seeded!, other!].map(listCookies)), [
    [],
    [],
    ["token a.example"],
  ]);
});

test("a failed disconnect is reported, and removes the directory if that is managed", async (t) => {
  recordLog(t);
  const partitions = ["persist:zorbel-origin-v2-Broken", "persist:unmanaged"];
  for (const partition of partitions) {
    // fromPartition returns the same object for the same name, so the clear under test meets this
    // rejecting method.
    t.mock.method(await signIn(partition), "clearStorageData", () => Promise.reject(new Error("locked")));
  }
  await assert.rejects(
    clearServerPartitions(partitions),
    /Failed to fully clear session persist:zorbel-origin/,
  );
  assert.deepEqual(listDirectories(), ["unmanaged"]);
});

test("a failed sign-out of all keeps the directories of open sessions", async (t) => {
  recordLog(t);
  const open = await signIn("persist:zorbel-origin-v2-open");
  t.mock.method(open, "clearStorageData", () => Promise.reject(new Error("locked")));
  await assert.rejects(clearAllWorkspaceSessions(), /Failed to clear all workspace sessions/);
  // Unlike a disconnect, signing out of all does not remove the directory of a session that fails
  // to clear.
  assert.ok(listDirectories().includes("zorbel-origin-v2-open"));
});

test("signing out of all clears partitions without a page, also after the sweep", async (t) => {
  // Each "persist:" name is reached in a different way: persist:seeded by its admitted identity,
  // persist:stored through the servers, and the onboarding partition because its session was
  // opened.
  const partitions = ["", "persist:seeded", "persist:stored", "persist:zorbel-onboarding-removed"];
  const sessions = await Promise.all(partitions.map(signIn));
  admitWorkspacePartitionIdentity("persist:seeded", "noor");
  const servers = [{ url: "https://a.example/", partition: "persist:stored" }];
  desktopStore.set(rootStateAtom, { ...INITIAL_STATE, servers });
  t.after(() => desktopStore.set(rootStateAtom, INITIAL_STATE));
  await clearStalePalvixPartitionDirectories(() => []);
  // Created after the sweep, which would have deleted it, so that the sign-out itself has to
  // remove it.
  createDirectories("palvix-workspace-user-v2-never-opened");

  await clearAllWorkspaceSessions();
  assert.deepEqual((await Promise.all(sessions.map(listCookies))).flat(), []);
  assert.ok(!existsSync(join(root, "palvix-workspace-user-v2-never-opened")));
  assert.ok(existsSync(join(root, "zorbel-onboarding-removed")), "an open session's directory must stay");
});

test("concurrent sign-outs share one clear, unless a partition is seeded in between", async (t) => {
  const clears = t.mock.method(session.defaultSession, "clearCache").mock;
  // Both calls see the same mutation generation, so the second gets the first one's promise.
  await Promise.all([clearAllWorkspaceSessions(), clearAllWorkspaceSessions()]);
  assert.equal(clears.callCount(), 1);

  // The mutation between the two calls changes the generation. The last call therefore queues a
  // clear of its own behind the sign-in, whereas joining the first could leave the new cookie in
  // place.
  const [, late] = await Promise.all([
    clearAllWorkspaceSessions(),
    runWorkspacePartitionMutation("persist:late", () => signIn("persist:late")),
    clearAllWorkspaceSessions(),
  ]);
  assert.deepEqual(await listCookies(late), []);
});
