/*
 * Runs packaged copies of the application against one local service that publishes version 9.0.0,
 * and checks how the update is offered, installed on macOS and Windows, or kept out altogether.
 * Each test starts its own application, which `await using` disposes of at the end of the test,
 * while the service and its log of requests are shared. The later tests put a broken or logging
 * update client in place of the real one, so that the application's output or menu shows whether
 * it was loaded.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { type StartOptions, startApplication } from "./support/application.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";
import { createUpdateResources, createUpdatingUser } from "./support/updating.ts";

const service = await startService();
after(() => service.stop());
service.updates.publish({ version: "9.0.0" });

/**
 * The caller's options are spread last and so replace the defaults: an empty `fixtures` drops
 * hurryUpdateTimers, and a test that passes `resourcesPath` can write into that folder later.
 */
const startPackaged = (options: StartOptions) =>
  startApplication({
    packaged: true,
    network: service.network,
    resourcesPath: createUpdateResources(),
    fixtures: ["hurryUpdateTimers"],
    ...options,
  });

test("on macOS, the native updater must accept the download, and a quit that installs it starts the app again", async () => {
  await using application = await startPackaged({
    platform: "darwin",
    prepare: [["updates", "setOutcome", { error: "Code signature did not pass validation" }]],
  });
  const user = createUpdatingUser(application);
  await user.clickInDialog("Install update");
  assert.match(
    await user.readAndAnswer(),
    /couldn’t be downloaded.* Code signature did not pass validation$/,
  );

  await application.automation.updates.setOutcome("update-downloaded");
  await user.clickInDialog("Install update");
  assert.equal(await user.answer("Restart Now"), "Zorbel 9.0.0 is ready to install.");
  await application.waitForRelaunch();
  // Splitting gives one piece more than there are matches, so one install makes two pieces and
  // counts as 1. The output goes on across relaunches, which is why the second install is expected
  // to give 2.
  const countInstalls = () =>
    application.output.split("Squirrel.Mac would now install the update").length - 1;
  assert.equal(countInstalls(), 1);

  await application.automation.updates.setOutcome("update-downloaded");
  await user.pickFromMenu("Check for Updates…");
  await user.answer("Later");
  // The user has put the restart off, so this install has to come from an ordinary quit.
  await application.automation.application.quit();
  await application.waitForRelaunch();
  assert.equal(countInstalls(), 2);
});

test("on Windows, ARM64 is offered, a failed installer relaunches, a quit installs silently", async () => {
  // Kept in a variable because elevate.exe is added to this folder after the first installation
  // has failed.
  const resourcesPath = createUpdateResources();
  await using application = await startPackaged({
    platform: "win32",
    resourcesPath,
    prepare: [["system", "setArm64Translation", true]],
  });
  const user = createUpdatingUser(application);
  assert.equal(await user.answer("Download"), "Get the version of Zorbel built for this PC");
  await application.waitFor("the download link to open", async () =>
    (await application.automation.systemShell.readOpenedUrls()).some((url) => url.includes("arm64")),
  );

  // The downloaded installer cannot be run here, so the client tries elevate.exe, which is missing.
  await user.clickInDialog("Install update");
  assert.match(await user.readAndAnswer("Restart Now"), /9\.0\.0 is ready.*notification area/);
  await application.waitForRelaunch();
  assert.match(application.output, /Native update install handoff failed/);

  // The service's log is shared by the tests, so the count is compared with itself and not with a
  // fixed number. If it stays the same, the second check offers the installer that was already
  // downloaded.
  const downloads = service.requests.filter(({ url }) => url.endsWith(".exe")).length;
  await user.pickFromMenu("Check for Updates…");
  assert.equal(await user.answer("Later"), "Zorbel 9.0.0 is ready to install.");
  assert.equal(service.requests.filter(({ url }) => url.endsWith(".exe")).length, downloads);

  // The stub is a shell script, so it needs the executable mode to be run. The `m` flag below lets
  // `$` match at the end of that line of the output, which makes /S the last argument.
  fs.writeFileSync(join(resourcesPath, "elevate.exe"), "#!/bin/sh\n", { mode: 0o755 });
  await application.quit();
  assert.match(application.output, /elevate\.exe with args: .*Zorbel-Setup-9\.0\.0\.exe,--updated,\/S$/m);
});

test("a damaged update client disables updates soon after the start, without any check", async (t) => {
  const appPath = installBrokenApplication(t, {
    "updateClient.js": 'throw new Error("Damaged client");',
    "../update.json": JSON.stringify({ autoUpdate: false }),
  });
  await using application = await startPackaged({ platform: "win32", appPath });
  const user = createUpdatingUser(application);
  await application.waitFor("the menu to say so", async () =>
    (await user.readMenuBar()).includes("Updates Unavailable"),
  );
  // These checks come after the wait for the menu. Before it they would pass merely because
  // nothing had happened yet.
  assert.doesNotMatch(application.output, /checking for updates/);
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});

/**
 * The third element becomes the content of update.json, and is an empty object if left out. The
 * AppImage entry passes a public key in the environment, and still no updates are expected: a key
 * given at run time does not replace one that is built in.
 */
const withoutUpdates: [build: string, StartOptions, policy?: object][] = [
  ["an administrator has switched updates off", { platform: "win32" }, { canUpdate: false }],
  [
    "an AppImage was built without a key",
    {
      environment: {
        APPIMAGE: "/opt/Zorbel.AppImage",
        ZORBEL_LINUX_UPDATE_PUBLIC_KEY: service.updates.publicKey,
      },
    },
  ],
];

/** Lets the background start-up tasks, which would load the client, begin at once. */
const WITHOUT_BACKGROUND_DELAY = { fixtures: [], delays: ["5000:0"] };

for (const [build, options, policy = {}] of withoutUpdates) {
  test(`the update client is not even read if ${build}`, async (t) => {
    const appPath = installBrokenApplication(t, {
      "updateClient.js": 'console.log("The update client was read");',
      "../update.json": JSON.stringify(policy),
    });
    // WITHOUT_BACKGROUND_DELAY has to follow `options`, so that its `fixtures` and `delays` win
    // over those of an entry.
    await using application = await startPackaged({ ...options, ...WITHOUT_BACKGROUND_DELAY, appPath });
    await application.waitForOutput(/initialization completed/);
    await application.waitForOutput(/canCheckForUpdates: false/);
    assert.doesNotMatch(await createUpdatingUser(application).readMenuBar(), /for Updates/);
    // Quitting first makes the last check cover the whole run, including the shutdown.
    await application.quit();
    assert.doesNotMatch(application.output, /The update client was read/);
  });
}
