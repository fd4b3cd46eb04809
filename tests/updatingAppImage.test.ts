/*
 * Takes one packaged application through the life of its updates: checks, offers, downloads that
 * fail, staging, and the installation over the AppImage on disk. The releases come from a feed on
 * the test service, whose public key is written into a copy of the build, so that the application
 * accepts the feed's signatures. Later tests go on with the dialogs, settings and staged files
 * that earlier ones have left, so a test can't be moved or run alone without care. Results are
 * read from the dialogs, the output and the files.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { installAppImage } from "../service/updates/installation.ts";
import { getFeedPath, type Release, UPDATE_FEED_HOST } from "../service/updates/updateFeed.ts";
import { WORKSPACE_SERVERS, WORKSPACES } from "../service/workspaces.ts";
import { DEVELOPMENT_ROOT, PRODUCTION_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../src/servers/server.shared.ts";
import { startApplication } from "./support/application.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";
import { createCaptureDriver } from "./support/media/capturing.ts";
import { openPlayground } from "./support/playground.ts";
import { createSignedInProfile } from "./support/signedIn.ts";
import { createUpdateResources, createUpdatingUser } from "./support/updating.ts";

const CHECK = "Check for Updates…";
const OFFER = /A New Update Is Available/;

const service = await startService();
after(() => service.stop());
const feed = service.updates;

/**
 * Replacing in the JSON text changes the host root in each string of the record at once, and
 * parsing makes a new object, so WORKSPACE_SERVERS stays as it was.
 */
const server: Server = JSON.parse(
  JSON.stringify(WORKSPACE_SERVERS[0]).replaceAll(DEVELOPMENT_ROOT, PRODUCTION_ROOT),
);
const { appData, network } = await createSignedInProfile(service, [server], { root: PRODUCTION_ROOT });
// The packaged application keeps its data in a folder named Zorbel, where a later test also looks
// for the saved links, so the signed-in profile has to be there before the start.
fs.renameSync(join(appData, "profile"), join(appData, "Zorbel"));

const PUBLIC_KEY_SETTING = 'parsePublicKeySetting("")';
const builtFiles = new URL("../dist/app/", import.meta.url);
/**
 * The built main code may be spread over several files, so the one that holds the call is looked
 * up by its text. If none does, reading its name below throws, and no test runs against an
 * unchanged build.
 */
const withKeySetting = fs
  .globSync("main*.js", { cwd: builtFiles })
  .map((name) => ({ name, code: fs.readFileSync(new URL(name, builtFiles), "utf8") }))
  .find(({ code }) => code.includes(PUBLIC_KEY_SETTING))!;

/** A copy of the build, as it would be with the feed's key in ZORBEL_LINUX_UPDATE_PUBLIC_KEY. */
const appPath = installBrokenApplication(
  { after },
  {
    [withKeySetting.name]: withKeySetting.code.replace(
      PUBLIC_KEY_SETTING,
      `parsePublicKeySetting(${JSON.stringify(feed.publicKey)})`,
    ),
  },
);

// Each AppImage is a script that records that it was started.
const machine = createUpdateResources();
const startLog = join(machine, "started");
/**
 * The script is a short echo and a comment of 200,000 spaces, which the shell ignores but which
 * makes each download about 200 kB. The version is part of the text, so comparing whole files
 * tells versions apart.
 */
const scriptFor = (version: string) => `#!/bin/sh\necho ${version} > ${startLog}\n#${" ".repeat(200_000)}\n`;
const pendingFolder = join(machine, "cache/zorbel-updater/pending");
const { file: appImage, environment, prepare } = installAppImage(machine, scriptFor("old"));

const publish = (version: string, options: Partial<Release> = {}) =>
  feed.publish({ version, content: scriptFor(version), ...options });
const countDownloads = () => service.requests.filter(({ url }) => url.endsWith(".AppImage")).length;

function assertInstalled(version: string): void {
  // A failed equal would print the long scripts, while ok gives a short message. The folder must
  // hold one file, so a temporary or backup copy left beside the AppImage fails too.
  assert.ok(fs.readFileSync(appImage, "utf8") === scriptFor(version), `Expected version ${version}`);
  assert.deepEqual(fs.readdirSync(join(machine, "apps")), ["Zorbel.AppImage"]);
}

// The tests share one application and run in order.
const repairFeed = service.injectFault({ host: UPDATE_FEED_HOST }, { kind: "respond", status: 503 });
const application = await startApplication({
  appPath,
  appData,
  network,
  packaged: true,
  resourcesPath: machine,
  fixtures: ["hurryUpdateTimers"],
  environment,
  prepare,
});
after(() => application[Symbol.asyncDispose]());
const user = createUpdatingUser(application);

async function waitForStartOf(version: string): Promise<void> {
  const readLog = () => fs.existsSync(startLog) && fs.readFileSync(startLog, "utf8");
  await application.waitForExit();
  // The script stands for the new process, so the test starts the real one in its place.
  await application.restart();
  await application.waitFor(`version ${version} to start`, () => readLog() === `${version}\n`);
  // Removed so that the next wait can't be satisfied by this start.
  fs.rmSync(startLog);
}

/** Waits until the updater has found twice more that it must not show the offer yet. */
async function assertOfferIsHeldBack(): Promise<void> {
  // Output up to here is cut off, so that earlier lines don't count. The s flag lets the dot cross
  // line breaks, as the two messages may stand on separate lines.
  const { length } = application.output;
  await application.waitFor("the offer to be held back", () =>
    /(Hurried showPending.*){2}/s.test(application.output.slice(length)),
  );
  assert.equal(await user.isDialogShown(), false);
}

test("a failed start-up check is silent; an offer found after a resume waits for a share and a meeting", async () => {
  await application.waitForOutput(/update check failed.*startup/);
  const home = await user.shownPage(WORKSPACES[0]!.name);
  const playground = await openPlayground(application, home);
  await playground.click("share-screen");
  await (await createCaptureDriver(application).waitForPicker()).press("Enter");
  await playground.result("share-screen", /^Live/);
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
  await home.click("a", { text: /^Meetings/ });
  await home.click("button", { text: "Join meeting" });

  repairFeed();
  publish("9.0.0");
  await application.automation.power.raise("resume");
  await application.waitForOutput(/opening UpdateDialog/);
  // The share and the meeting must each hold the offer back alone. Leaving the meeting leaves just
  // the share; joining again and stopping the share leaves just the meeting; the offer may appear
  // once neither is left.
  await home.click("button", { text: "Leave meeting" });
  await assertOfferIsHeldBack();
  await home.click("button", { text: "Join meeting" });
  await home.click('.side a[href="/playground"]');
  await playground.click("share-stop");
  await assertOfferIsHeldBack();
  await home.click("a", { text: /^Meetings/ });
  await home.click("button", { text: "Leave meeting" });
  await user.waitForDialog(/New version\s+9\.0\.0/);
});

test("a manual check offers a skipped version again, never an older one, and reports a failure", async () => {
  await user.clickInDialog("Skip this version");
  await user.waitForDialogToClose();
  await user.pickFromMenu(CHECK);
  await application.waitForOutput(/restoring a skipped update/);
  await user.clickInDialog("Remind me later");
  await user.waitForDialogToClose();

  // The feed now names 1.0.0, which counts as older than the running version, so the user gets the
  // same answer as without an update. The next test publishes 9.0.0 again for that reason.
  publish("1.0.0");
  await user.pickFromMenu(CHECK);
  assert.equal(await user.answer(), "You are using the latest version.");

  service.injectFault({ host: UPDATE_FEED_HOST, times: 1 }, { kind: "respond", status: 503 });
  await user.pickFromMenu(CHECK);
  assert.match(
    await user.readAndAnswer(),
    /^An error occurred while looking for updates\. 503 Service Unavailable$/,
  );
});

test("the switch for automatic checks and a reminder still count after a restart", async () => {
  const AUTOMATIC = "Check for Updates Automatically";
  publish("9.0.0");
  // This pick turns the automatic checks off, and the one at the end of the test turns them on
  // again for the tests that follow. The reminder has to bring the offer back while they are off.
  await user.pickFromMenu(AUTOMATIC);
  await application.quit();
  await application.restart();
  await application.waitForOutput(/skipping startup check/);
  await user.pickFromMenu(CHECK);
  await user.clickInDialog("Remind me later");
  await user.waitForDialogToClose();

  await application.quit();
  await application.restart();
  await application.waitForOutput(/reason: 'remind-later'/);
  await user.waitForDialog(/New version\s+9\.0\.0/);
  await user.clickInDialog("Close");
  await user.waitForDialogToClose();
  await user.pickFromMenu(AUTOMATIC);
});

test("a download shows its progress; cancelling closes the connection and reopens the offer", async () => {
  publish("9.0.0", { isSlow: true });
  await user.pickFromMenu(CHECK);
  await user.clickInDialog("Install update");
  await application.waitFor("the download to begin", () => feed.countOpenDownloads() === 1);
  await user.clickInDialog("Hide");
  await user.waitForDialogToClose();
  await user.pickFromMenu("View Update Download…");
  await user.waitForDialog(/Downloading Zorbel 9\.0\.0… 50%/);
  await user.clickInDialog("Cancel Download");
  await user.waitForDialog(OFFER);
  // Cancelling has to end the request itself, not just the dialog. It isn't an error, so no
  // message box may be open afterwards.
  await application.waitFor("the connection to close", () => feed.countOpenDownloads() === 0);
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
  await user.clickInDialog("Close");
});

async function expectDownloadError(detail: RegExp): Promise<void> {
  const text = await user.readAndAnswer();
  assert.match(text, /^The update couldn’t be downloaded or prepared/);
  assert.match(text, detail);
  await user.waitForDialog(OFFER);
  await user.clickInDialog("Close");
  assertInstalled("old");
}

async function checkAndInstall(version: string, options?: Partial<Release>): Promise<void> {
  publish(version, options);
  await user.pickFromMenu(CHECK);
  const overlay = await user.waitForDialog(new RegExp(`New version\\s+${version}`));
  await overlay.click("button", { text: "Install update" });
}

/**
 * Each flaw has a version of its own, so the dialog that is waited for can't be the one for an
 * earlier release.
 */
const flaws: [NonNullable<Release["flaw"]>, version: string, detail: RegExp][] = [
  ["wrong checksum", "9.0.1", /sha512 checksum mismatch/],
  ["broken download", "9.0.2", /net::ERR_/],
  ["missing signature", "9.0.3", /Update signature is missing or malformed/],
  ["wrong signature", "9.0.4", /Update signature did not match the pinned Zorbel key/],
];

for (const [flaw, version, detail] of flaws) {
  test(`a ${flaw} is reported and leaves the old version running`, async () => {
    await checkAndInstall(version, { flaw });
    await expectDownloadError(detail);
  });
}

// macOS has no /dev/full.
test("a full disk is reported and leaves the old version running", {
  skip: !fs.existsSync("/dev/full"),
}, async () => {
  const downloads = countDownloads();
  const resume = service.injectFault({ path: getFeedPath("Zorbel-9.0.5.AppImage") }, { kind: "stall" });
  await checkAndInstall("9.0.5");
  await application.waitFor("the download to begin", () => countDownloads() > downloads);
  // Writing to /dev/full fails with ENOSPC. The link has to be there before the application
  // creates its temporary file, as symlinkSync throws if the path exists; the stalled response
  // leaves the time for that.
  fs.symlinkSync("/dev/full", join(pendingFolder, "temp-Zorbel-9.0.5.AppImage"));
  resume();
  await expectDownloadError(/ENOSPC/);
});

test("if the download is changed after it was staged, the install relaunches the old version", async () => {
  await checkAndInstall("9.1.0");
  await user.waitForMessageBox();
  // The message box has shown by now that the update is ready. A change after that point goes
  // unnoticed unless the install checks the file once more.
  fs.appendFileSync(join(pendingFolder, "Zorbel-9.1.0.AppImage"), "echo tampered\n");
  assert.equal(await user.answer("Restart Now"), "Zorbel 9.1.0 is ready to install.");
  await waitForStartOf("old");
  assertInstalled("old");
});

test("if the AppImage was moved, the user is asked to restart, and nothing is written to its old path", async () => {
  await application.waitForOutput(/Linux update signature verified/);
  await application.waitForOutput(/initialization completed/);
  fs.renameSync(appImage, `${appImage}.moved`);
  await user.pickFromMenu("Restart to Update…");
  assert.equal(await user.answer("OK"), "Quit Zorbel and open it again");
  fs.renameSync(`${appImage}.moved`, appImage);
  assertInstalled("old");
});

test("an update that was staged again after a restart installs, and keeps a link opened meanwhile", async () => {
  // A pipe in the download's place holds the install while it verifies the file.
  const download = join(pendingFolder, "Zorbel-9.1.0.AppImage");
  fs.renameSync(download, `${download}.kept`);
  execFileSync("mkfifo", [download]);
  await user.pickFromMenu("Restart to Update…");
  await application.waitFor(
    "the drain",
    async () => !(await application.automation.windows.list())[0]?.visible,
  );
  // Opening a pipe for writing waits until something opens it for reading, so the test gets past
  // this line once the install has begun to read the file.
  const pipe = await open(download, "w");
  // An impatient quit must not cut the install short.
  await application.automation.application.quit();
  await application.startSecondInstance(`${server.url}documents`);
  const savedLinks = join(appData, "Zorbel/pending-update-launch-intents.json");
  await application.waitFor("the link to be saved", () => fs.existsSync(savedLinks));
  // The rename puts the real download at the path, while the two open ends stay joined to the
  // pipe. The reader gets the same content through the pipe, and whoever opens the path afterwards
  // finds a regular file.
  fs.renameSync(`${download}.kept`, download);
  await pipe.writeFile(scriptFor("9.1.0"));
  await pipe.close();

  await waitForStartOf("9.1.0");
  assertInstalled("9.1.0");
  // The mask drops the file type bits and leaves the permissions, which have to be 0750, so that
  // the owner can still start the new file.
  assert.equal(fs.statSync(appImage).mode & 0o777, 0o750);
  await application.page(`${server.url}documents`);
});

test("quitting installs a staged update without starting it", async () => {
  await application.waitForOutput(/Linux update signature verified/);
  // The test before has already installed 9.1.0. Without the old script put back here, the check
  // below would pass even if the quit installed nothing.
  fs.writeFileSync(appImage, scriptFor("old"));
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
  assertInstalled("9.1.0");
  assert.doesNotMatch(application.output, /Relaunching AppImage/);
});
