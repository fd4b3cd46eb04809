/*
 * Tests a relaunch from the request to the end of the process: which arguments are passed on, when
 * the successor starts and what happens if it cannot. Each scenario gets its own test process,
 * whose `platform` records the relaunches and how the process ended. Holding the drain lets a test
 * act while shutdown is still waiting. The AppImage tests add real files and a script to this,
 * then break one condition at a time or replace `spawn`.
 */
import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { EventEmitter } from "node:events";
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { app } from "electron";
import { mockProcess, startTestProcess } from "../testing/testProcess.ts";

const LINK = "https://larkspur.palvix.test/inbox";

/** Starts a test process that runs from a fake AppImage: a script that records its arguments. */
async function startFromAppImage(t: TestContext) {
  const zorbel = await startTestProcess(t);
  const folder = fs.mkdtempSync(path.join(app.getPath("appData"), "appimage-"));
  const inFolder = (name: string) => path.join(folder, name);
  // The executable lies in a folder whose name starts with `.mount_`, as the check of the mount
  // point requires. The cast is needed because `map` loses the fixed length of the array.
  const [appImage, record, execPath] = ["Zorbel.AppImage", "started", ".mount_Zorbel/zorbel"].map(
    inFolder,
  ) as [string, string, string];
  fs.mkdirSync(path.dirname(execPath));
  // An empty file is enough, because the path is only resolved. It must exist, or resolving it
  // would throw.
  fs.writeFileSync(execPath, "");
  // The script renames the finished record into place, so a test that waits for the file cannot
  // read it half written. The environment mocked below has no PATH, so `mv` is given by its full
  // path.
  fs.writeFileSync(
    appImage,
    `#!/bin/sh\necho "$@" > "${record}.part" && /bin/mv "${record}.part" "${record}"\n`,
    { mode: 0o755 },
  );
  // Returned to the caller too, so that a test can change the variables after the setup.
  const env: NodeJS.ProcessEnv = { APPIMAGE: appImage, APPDIR: path.dirname(execPath) };
  mockProcess(t, { env, execPath });
  // In an unpackaged app the AppImage variables are ignored.
  t.mock.getter(app, "isPackaged", () => true);
  // Taken here so that the tests can tell whether a relaunch released or kept the lock.
  app.requestSingleInstanceLock();
  return { ...zorbel, appImage, record, env, inFolder };
}

test("concurrent requests relaunch once, after the drain, with only the given arguments", async (t) => {
  for (const isPackaged of [true, false]) {
    const zorbel = await startTestProcess(t);
    t.mock.getter(app, "isPackaged", () => isPackaged);
    // Neither the switch nor the link may reach the successor. Only the argument passed to
    // `relaunchApp` may, after the app path in an unpackaged build.
    mockProcess(t, { argv: [process.execPath, "--start-hidden", LINK] });
    zorbel.ownShutdown();
    const release = zorbel.holdDrain();
    const answers = Promise.all([zorbel.relaunchApp("--disable-gpu"), zorbel.relaunchApp()]);
    await zorbel.advanceTime();
    // Time has passed while the drain is held, so a relaunch that did not wait for it would show
    // here.
    assert.equal(zorbel.platform.relaunches.length, 0);
    release();
    assert.deepEqual(await answers, [true, true]);
    // A request after the relaunch also succeeds, but adds no second entry to `relaunches`.
    assert.equal(await zorbel.relaunchApp(), true);
    assert.deepEqual(zorbel.platform.relaunches, [
      [...(isPackaged ? [] : [app.getAppPath()]), "--disable-gpu"],
    ]);
    assert.equal(zorbel.platform.end?.by, "quit");
  }
});

test("keeps only the choice of a secret store, without which the saved sign-ins could not be read", async (t) => {
  const zorbel = await startTestProcess(t);
  const store = "--password-store=kwallet6";
  // The switch for the store occurs twice, and only the last one is kept, so it is passed on once.
  mockProcess(t, { argv: [process.execPath, ".", store, "--start-hidden", store] });
  await zorbel.relaunchApp("--disable-gpu");
  assert.deepEqual(zorbel.platform.relaunches, [[app.getAppPath(), store, "--disable-gpu"]]);
});

test("a relaunch before there is a window calls app.exit", async (t) => {
  const zorbel = await startTestProcess(t);
  await zorbel.relaunchApp();
  assert.equal(zorbel.platform.end?.by, "exit 0");
});

test("the Mac App Store edition keeps running, and a quit in progress stays a quit", async (t) => {
  const zorbel = await startTestProcess(t);
  Object.assign(process, { mas: true });
  // `process` is shared by the tests of this file, so the flag must not stay set.
  t.after(() => Object.assign(process, { mas: false }));
  zorbel.ownShutdown();
  const askForRestart = t.mock.fn(async () => {});
  zorbel.setManualRestartNotice(askForRestart);
  assert.deepEqual([await zorbel.relaunchApp(), zorbel.platform.end], [false, undefined]);
  assert.equal(askForRestart.mock.callCount(), 1);

  const release = zorbel.holdDrain();
  app.quit();
  await zorbel.advanceTime();
  // The quit is still waiting for the drain, so this is the moment at which a promotion could turn
  // it into a relaunch.
  zorbel.promoteQuitToRelaunch();
  release();
  await zorbel.advanceTime();
  assert.deepEqual([zorbel.platform.relaunches, zorbel.platform.end?.by], [[], "quit"]);
});

test("on macOS, an app that was moved while open keeps running and asks for a manual restart", async (t) => {
  const zorbel = await startTestProcess(t);
  mockProcess(t, { platform: "darwin", execPath: "/Downloads/Zorbel.app/Contents/MacOS/Zorbel" });
  zorbel.ownShutdown();
  const askForRestart = t.mock.fn(async (_isCommandLost: boolean) => {});
  zorbel.setManualRestartNotice(askForRestart);
  for (const relaunch of [
    () => zorbel.relaunchApp(),
    () => zorbel.relaunchApp("--reset-app-data"),
    () => zorbel.relaunchAppUnasked("--disable-gpu"),
  ]) {
    // The count of zero shows that the refusal comes before shutdown work begins.
    assert.deepEqual([await relaunch(), zorbel.countDrains()], [false, 0]);
  }
  const isCommandLost = askForRestart.mock.calls.map((call) => call.arguments);
  // The flag is true for the request whose switch would have gone to the next process. Three
  // requests give two notices, because `relaunchAppUnasked` shows none.
  assert.deepEqual(isCommandLost, [[false], [true]], "nobody asked for the third relaunch");
});

test("ignores a relaunch while an update is being installed", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.beginUpdateInstallShutdown();
  assert.equal(await zorbel.relaunchApp(), false);
  assert.deepEqual(zorbel.log, ["Ignoring relaunch because another terminal action owns shutdown"]);
});

test("passes unrouted links on to the next process", async (t) => {
  const zorbel = await startTestProcess(t);
  zorbel.persistPendingUpdateLaunchIntent([LINK]);
  // Consuming deletes the file and leaves the link unrouted in memory, so the relaunch has to
  // write it again for the last line to find it.
  zorbel.consumePendingUpdateLaunchIntent();
  await zorbel.relaunchApp();
  assert.deepEqual(zorbel.consumePendingUpdateLaunchIntent().args, [LINK]);
});

test("spawns the AppImage file and releases the single-instance lock", async (t) => {
  const zorbel = await startFromAppImage(t);
  zorbel.ownShutdown();
  assert.equal(await zorbel.relaunchApp("--disable-gpu"), true);
  assert.ok(!app.hasSingleInstanceLock());
  // The script is a separate process, so its record can appear after `relaunchApp` has resolved.
  while (!fs.existsSync(zorbel.record)) await nextTurn();
  assert.equal(fs.readFileSync(zorbel.record, "utf8"), "--disable-gpu\n");
  // `relaunches` stays empty because the AppImage is spawned directly and not through
  // `app.relaunch`.
  assert.deepEqual([zorbel.platform.relaunches, zorbel.platform.end?.by], [[], "quit"]);
});

type AppImageProcess = Awaited<ReturnType<typeof startFromAppImage>>;

/**
 * Each entry breaks one condition, and its key completes the test's title. Deleting `APPIMAGE`
 * leaves `APPDIR` set, so the process still counts as an AppImage and the lookup throws. For "is
 * not mounted", `APPDIR` becomes the parent folder, which contains the executable but lacks the
 * `.mount_` prefix.
 */
const untrusted: Record<string, (zorbel: AppImageProcess, t: TestContext) => unknown> = {
  "path is not set": ({ env }) => delete env.APPIMAGE,
  "path is relative": ({ env, appImage }) => (env.APPIMAGE = path.relative(".", appImage)),
  "was moved": ({ appImage }) => fs.rmSync(appImage),
  "is a folder": ({ env, inFolder }) => (env.APPIMAGE = inFolder("")),
  "is not executable": ({ appImage }) => fs.chmodSync(appImage, 0o644),
  "is not mounted": ({ env, inFolder }) => (env.APPDIR = inFolder("")),
  "mount does not contain the executable"({ env, inFolder }) {
    // The prefix is right and the folder exists, so only containment fails: the relative path to
    // the executable is `../.mount_Zorbel/zorbel`.
    env.APPDIR = inFolder(".mount_Other");
    fs.mkdirSync(env.APPDIR);
  },
  "is owned by another user"({ appImage }, t) {
    // Only root can give the file away. For other users the process's own id changes instead, so
    // that it differs from the owner's.
    if (process.getuid?.() === 0) fs.chownSync(appImage, 4711, 4711);
    else t.mock.method(process as { getuid(): number }, "getuid", () => 4711);
  },
};

for (const [problem, breakAppImage] of Object.entries(untrusted)) {
  test(`asks the user to restart, without a drain, if the AppImage ${problem}`, async (t) => {
    const zorbel = await startFromAppImage(t);
    zorbel.ownShutdown();
    breakAppImage(zorbel, t);
    const askForRestart = t.mock.fn(async () => {});
    zorbel.setManualRestartNotice(askForRestart);
    assert.equal(await zorbel.relaunchApp(), false);
    assert.equal(askForRestart.mock.callCount(), 1);
    // With no terminal action left active, `preserveLaunchIntentDuringQuit` still lets this
    // process open links.
    assert.deepEqual([zorbel.countDrains(), zorbel.isTerminalActionActive()], [0, false]);
  });
}

test("still quits when promoting the quit to a relaunch fails", async (t) => {
  const zorbel = await startFromAppImage(t);
  zorbel.ownShutdown();
  // The lookup of the AppImage now throws during the promotion, and the quit already in progress
  // must survive that.
  fs.rmSync(zorbel.appImage);
  const release = zorbel.holdDrain();
  app.quit();
  await zorbel.advanceTime();
  zorbel.promoteQuitToRelaunch();
  release();
  await zorbel.advanceTime();
  assert.deepEqual([zorbel.countDrains(), zorbel.platform.end?.by], [1, "quit"]);
});

/**
 * An `end` of undefined means that the process keeps running. That happens only before the drain,
 * and only if the lock can be taken back.
 */
const stuckSuccessors = [
  { when: "after the drain", isDrained: true, isLockFree: true, end: "exit 1" },
  { when: "before there is a window", isDrained: false, isLockFree: true, end: undefined },
  { when: "while another process holds the lock", isDrained: false, isLockFree: false, end: "exit 1" },
];

for (const { when, isDrained, isLockFree, end } of stuckSuccessors) {
  test(`AppImage fails to spawn ${when}: ${end ?? "keeps running"}`, async (t) => {
    const zorbel = await startFromAppImage(t);
    const kill = t.mock.fn();
    // This successor never emits "spawn", so `startAppImage` waits until its timeout and then
    // kills it.
    t.mock.method(childProcess, "spawn", () => Object.assign(new EventEmitter(), { kill }));
    // `appImage.ts` imports `spawn` by name, and that binding does not follow the mocked property
    // until the exports are synchronised.
    syncBuiltinESMExports();
    if (isDrained) zorbel.ownShutdown();
    // The setup already holds the lock, so only the attempt to take it back fails.
    if (!isLockFree) t.mock.method(app, "requestSingleInstanceLock", () => false);
    const isEnding = zorbel.relaunchApp();
    // Matches the spawn timeout of 5000 ms. The relaunch is not awaited before this, because it
    // cannot settle until the time has passed.
    await zorbel.advanceTime(5000);
    // True means that this process is ending, even though no successor has started.
    assert.equal(await isEnding, end !== undefined);
    assert.equal(kill.mock.callCount(), 1);
    assert.equal(zorbel.platform.end?.by, end);
    assert.equal(app.hasSingleInstanceLock(), end === undefined);
  });
}
