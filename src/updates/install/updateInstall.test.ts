/*
 * Tests the path from an offered update to its installation: stalled downloads, prompts during a
 * call, versions saved by an earlier run, failing installers and shutdowns. Each test starts an
 * updater with a controllable client, sends the store actions that the user's clicks would send,
 * and emits client events by hand. The outcome is read from the status, the open message boxes,
 * the offers, and the recorded installs and relaunches.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app, autoUpdater } from "electron";
import { MS_PER_HOUR as HOUR, MS_PER_MINUTE as MINUTE } from "../../lang/time.shared.ts";
import { updateDownloadProgressAtom } from "../../state/live/updateStatus.shared.ts";
import {
  setStagedUpdateVersion,
  stagedUpdateVersionAtom,
} from "../../state/settings/updateSettings.shared.ts";
import {
  UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED as CANCEL,
  UPDATES_CHECK_FOR_UPDATES_REQUESTED as CHECK,
  UPDATE_DIALOG_INSTALL_BUTTON_CLICKED as INSTALL,
  UPDATES_RESTART_TO_UPDATE_REQUESTED as RESTART,
} from "../../store/actions.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { mockProcess } from "../../testing/testProcess.ts";
import { startTestUpdater } from "../../testing/testUpdater.ts";

/**
 * After this wait the first check has been made, so there is an offer for INSTALL to accept.
 */
const STARTUP = 30_000;
/**
 * Button positions in the "Update Ready" box.
 */
const [RESTART_NOW, LATER] = [0, 1];

/**
 * Returns with the download still running; the test decides how it ends.
 */
async function startDownloading(t: TestContext, platform?: "darwin") {
  const updater = await startTestUpdater(t, { platform });
  await updater.wait(STARTUP);
  await updater.send(INSTALL);
  return updater;
}

/**
 * Returns with the update ready and its prompt declined, so that an open prompt does not swallow a
 * later RESTART.
 */
async function startStaged(t: TestContext, platform?: "darwin") {
  const updater = await startDownloading(t, platform);
  // Squirrel.Mac stages the download again.
  t.mock.method(autoUpdater, "checkForUpdates", () => autoUpdater.emit("update-downloaded"));
  await updater.finishDownload();
  await updater.answerMessageBox(LATER);
  return updater;
}

/**
 * The version is saved before the updater starts, as if by an earlier run. With startup checks
 * off, any check that follows is due to that saved version.
 */
const startAfterStaging = (t: TestContext, version = "9.0.0") =>
  startTestUpdater(t, { doCheckForUpdatesOnStartup: false, prepare: () => setStagedUpdateVersion(version) });

test("a download fails after 5 minutes without progress, and its late events are ignored", async (t) => {
  const updater = await startDownloading(t);
  // The first request is still pending, so this click is ignored; the single entry in `downloads`
  // below confirms it.
  await updater.send(INSTALL);
  await updater.wait(4 * MINUTE);
  // 140 percent is capped at 100, NaN does not replace that value, and the event for 9.9.9 does
  // not complete the download.
  updater.client.emit("download-progress", { percent: 140 });
  updater.client.emit("download-progress", { percent: Number.NaN });
  updater.client.emit("update-downloaded", { version: "9.9.9" });
  await updater.wait(4 * MINUTE);
  assert.deepEqual([updater.getStatus(), desktopStore.get(updateDownloadProgressAtom)], ["downloading", 100]);

  // Eight minutes have passed without a failure, because the progress at minute four restarted the
  // count. This minute makes it five since then.
  await updater.wait(MINUTE);
  assert.deepEqual(updater.readMessageBoxes(), ["Couldn’t Download the Update: Update download stalled"]);
  assert.deepEqual(
    updater.client.downloads.map(({ signal }) => signal.aborted),
    [true],
  );
  // The aborted download now completes late, and must not become a staged update. Answering the
  // error box brings the second offer; the first came from the startup check.
  await updater.finishDownload();
  await updater.answerMessageBox(0);
  assert.deepEqual([updater.getStatus(), updater.offers.length], ["idle", 2]);
});

test("on macOS, staging fails if the native updater does not answer within 10 minutes", async (t) => {
  const updater = await startDownloading(t, "darwin");
  // The native updater stays silent, so only the timeout can end the wait.
  t.mock.method(autoUpdater, "checkForUpdates", () => {});
  await updater.finishDownload();
  await updater.wait(10 * MINUTE);
  assert.match(updater.readMessageBoxes().join(), /Native macOS update staging timed out$/);
  // `autoUpdater` is shared by the whole process, so a listener left behind would react to a later
  // staging.
  assert.deepEqual(autoUpdater.eventNames(), []);
});

test("the restart prompt waits for a call to end, and a manual check shows it at once", async (t) => {
  const updater = await startDownloading(t);
  updater.setInCall(true);
  await updater.finishDownload();
  // Seven hours is longer than the interval after which a later test expects another check, yet
  // the count stays at the one from startup.
  await updater.wait(7 * HOUR);
  assert.deepEqual([updater.readMessageBoxes(), updater.client.checks.length], [[], 1]);
  updater.setInCall(false);
  await updater.wait(30_000);
  assert.deepEqual(updater.readMessageBoxes(), ["Update Ready"]);
  await updater.answerMessageBox(LATER);

  updater.setInCall(true);
  await updater.send(CHECK);
  // The prompt opened by the check is still up, so this request adds no second box.
  await updater.send(RESTART);
  assert.deepEqual(updater.readMessageBoxes(), ["Update Ready"]);
  await updater.answerMessageBox(RESTART_NOW);
  assert.equal(updater.readMessageBoxes().length, 1, "The restart must be confirmed during a call");
  // Declines the confirmation. Nothing has been drained yet, so the update simply stays ready.
  await updater.answerMessageBox(1);
  assert.deepEqual([updater.countDrains(), updater.getStatus()], [0, "ready"]);
});

test("a check that fails after the user has downloaded the update leaves it ready", async (t) => {
  const updater = await startTestUpdater(t);
  await updater.wait(STARTUP);
  // A pending feed keeps the second check open while the user downloads, and it is rejected only
  // after staging.
  const answer = Promise.withResolvers<null>();
  updater.client.feed = answer.promise;
  await updater.wait(6 * HOUR);
  await updater.send(INSTALL);
  await updater.finishDownload();
  answer.reject(new Error("Offline"));
  await updater.wait();
  assert.equal(updater.getStatus(), "ready");
});

test("an update that an earlier run staged is staged again without a dialog, and installed at the next quit", async (t) => {
  const updater = await startAfterStaging(t);
  await updater.wait(STARTUP);
  await updater.finishDownload();
  await updater.wait(24 * HOUR);
  assert.deepEqual([updater.readMessageBoxes(), updater.offers, updater.getStatus()], [[], [], "ready"]);
  // The user was never asked, so the quit itself has to start the install.
  app.quit();
  await updater.wait();
  assert.equal(updater.client.installs.length, 1);
});

test("a saved update is staged again silently, and becomes visible if the user clicks Install", async (t) => {
  const updater = await startAfterStaging(t);
  await updater.wait(STARTUP);
  // The silent download is not the user's, so a cancel must not abort it.
  await updater.send(CANCEL);
  assert.deepEqual([updater.getStatus(), updater.client.downloads[0]?.signal.aborted], ["idle", false]);
  // Joins the running download instead of starting another: `downloads` still has one entry at the
  // end.
  await updater.send(INSTALL);
  assert.equal(updater.getStatus(), "downloading");
  await updater.finishDownload();
  assert.deepEqual([updater.readMessageBoxes(), updater.client.downloads.length], [["Update Ready"], 1]);
});

test("a saved update is retried hourly while checks fail, and offered if its download fails", async (t) => {
  const updater = await startAfterStaging(t);
  // The first check fails, and the feed recovers only afterwards, so the download below can come
  // only from the retry an hour later.
  updater.client.feed = new Error("Offline");
  await updater.wait(STARTUP);
  updater.client.feed = "9.0.0";
  await updater.wait(HOUR);
  updater.client.downloads[0]!.reject(new Error("Broken"));
  await updater.wait();
  // The user did not start this download, so its failure brings an offer and no error box.
  assert.deepEqual([updater.offers, updater.readMessageBoxes()], [["9.0.0"], []]);
  assert.equal(desktopStore.get(stagedUpdateVersionAtom), null);
});

// One well-formed version and one that is no version at all. Both are dropped before any check is
// made.
for (const version of ["1.0.0", "nonsense"]) {
  test(`the saved version "${version}" is forgotten`, async (t) => {
    const updater = await startAfterStaging(t, version);
    await updater.wait(STARTUP);
    assert.deepEqual([desktopStore.get(stagedUpdateVersionAtom), updater.client.checks], [null, []]);
  });
}

test("a quit during a download cancels it without a dialog, and installs nothing", async (t) => {
  const updater = await startDownloading(t);
  app.quit();
  await updater.wait();
  assert.ok(updater.client.downloads[0]!.signal.aborted);
  assert.deepEqual(
    [updater.platform.end?.by, updater.client.installs, updater.readMessageBoxes()],
    ["quit", [], []],
  );
});

test("macOS: if the app was moved while it ran, the user is asked to restart, and nothing is installed", async (t) => {
  const updater = await startStaged(t, "darwin");
  const { setManualRestartNotice } =
    await updater.load<typeof import("../../lifecycle/relaunch.ts")>("../lifecycle/relaunch.ts");
  const askForRestart = t.mock.fn(async () => {});
  setManualRestartNotice(askForRestart);
  // Changed only after staging, so the app appears to move while it runs. The installer notices
  // this before it claims the shutdown, hence no drain.
  mockProcess(t, { execPath: `${process.execPath}.moved` });
  await updater.send(RESTART);
  assert.deepEqual([askForRestart.mock.callCount(), updater.countDrains()], [1, 0]);
});

for (const trigger of ["restart", "quit"] as const) {
  for (const failure of ["never exits", "fails"] as const) {
    const result = trigger === "restart" ? "relaunches" : "quits";
    test(`if the installer ${failure} after a ${trigger}, the app ${result}`, async (t) => {
      const updater = await startStaged(t);
      if (trigger === "restart") await updater.send(RESTART);
      else app.quit();
      // Ten seconds short of the installer's 60-second watchdog, so the process must still be
      // alive.
      await updater.wait(50_000);
      const isRestart = trigger === "restart";
      // A restart shows the Windows installer and starts the app afterwards; a quit installs
      // silently and leaves the app closed.
      assert.deepEqual(updater.client.installs, [{ isSilent: !isRestart, runAfterInstall: isRestart }]);
      assert.deepEqual([updater.countDrains(), updater.platform.end], [1, undefined]);

      if (failure === "fails") updater.client.emit("error", new Error("Access denied"));
      // A client error ends the install at once, whereas a silent installer is given up only when
      // the watchdog reaches 60 seconds.
      await updater.wait(failure === "fails" ? 0 : 10_000);
      assert.equal(updater.platform.end?.by, "quit");
      assert.equal(updater.platform.relaunches.length, isRestart ? 1 : 0);
    });
  }
}

test("on macOS, a quit that installs an update starts the app again, unless the install fails", async (t) => {
  const updater = await startStaged(t, "darwin");
  app.quit();
  await updater.wait();
  // Silent, because only Windows shows an installer, and `runAfterInstall` is true for a quit on
  // macOS alone.
  assert.deepEqual(updater.client.installs, [{ isSilent: true, runAfterInstall: true }]);
  updater.client.emit("error", new Error("Access denied"));
  await updater.wait();
  // The user wanted to quit, so a failed install does not bring the old version back.
  assert.deepEqual([updater.platform.end?.by, updater.platform.relaunches], ["quit", []]);
});

test("an OS shutdown during the drain abandons the install", async (t) => {
  const updater = await startStaged(t);
  // Keeps the drain unfinished, so that the session can end in the middle of it.
  const finishDrain = updater.holdDrain();
  await updater.send(RESTART);
  updater.window.emit("session-end");
  finishDrain();
  // Well past the watchdog's 60 seconds, which shows that neither it nor the installer was started
  // once the shutdown had taken over.
  await updater.wait(2 * MINUTE);
  assert.deepEqual(
    [updater.platform.end?.by, updater.client.installs, updater.platform.relaunches],
    ["quit", [], []],
  );
});
