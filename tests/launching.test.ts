/*
 * Starts the application under different platforms, switches and profile contents, and checks what
 * launch does before and after its window appears. A test creates its own application with `await
 * using`, which disposes of it when the test ends, so no profile carries over to another test.
 * Those that must fill the profile first, or expect the start to fail, construct `Application`
 * themselves and call `start` later; the others use `startApplication`.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Application, startApplication } from "./support/application.ts";

const STARTED = /initialization completed/;
const DISABLED_FEATURES = "HardwareMediaKeyHandling,MediaSessionService,ProcessPerSiteUpToMainFrameThreshold";

/**
 * `join` resolves "..", so the name "../elsewhere/letter" leads out of the profile to a file
 * beside it.
 */
const inProfile = (application: Application, ...names: string[]) =>
  join(application.appData, "Zorbel", ...names);

/**
 * Creates empty files. The parent comes from joining "..": "Partitions/old/Cookies" first needs
 * the folder "Partitions/old". For a plain name the parent is the profile folder itself.
 */
function fillProfile(application: Application, ...entries: string[]): void {
  for (const entry of entries) {
    mkdirSync(inProfile(application, entry, ".."), { recursive: true });
    writeFileSync(inProfile(application, entry), "");
  }
}

const readSwitches = (application: Application, ...names: string[]) =>
  Promise.all(names.map((name) => application.automation.application.readSwitch(name)));

test("Linux: launch sets Chromium switches, registers the URL scheme and detects its loss", async () => {
  await using application = await startApplication({
    packaged: true,
    prepare: [["system", "confirmProtocolClients", true]],
    environment: { XDG_SESSION_TYPE: "x11" },
  });
  await application.waitForOutput(STARTED);
  assert.deepEqual(
    await readSwitches(application, "ozone-platform", "enable-zero-copy", "disable-features", "disable-gpu"),
    ["x11", "", DISABLED_FEATURES, undefined],
  );
  const { key } = JSON.parse(readFileSync(inProfile(application, "protocol-registration.json"), "utf8"));
  assert.match(key, /^ai\.palvix\.desktop\|\/.+\|\d+\.\d+\.\d+$/);

  await application.quit();
  // The registration record from the first start is still in the profile, but the system is no
  // longer prepared to confirm it; that is the loss to detect. The explicit platform argument also
  // has to win over any forcing of X11.
  await application.restart({
    prepare: [],
    platform: { wayland: true },
    arguments: ["--disable-gpu", "--ozone-platform=wayland"],
  });
  await application.waitForOutput(/lost its deep-link protocol registration/);
  assert.doesNotMatch(application.output, /could not confirm|Forcing X11/);
  assert.equal((await application.automation.system.readRequested()).hardwareAcceleration, false);
  assert.deepEqual(await readSwitches(application, "ozone-platform", "enable-zero-copy"), [
    "wayland",
    undefined,
  ]);
});

test("--reset-app-data empties the profile, except for Chromium's open files, and relaunches", async () => {
  await using application = new Application({ packaged: true, arguments: ["--reset-app-data"] });
  fillProfile(application, "Partitions/old/Cookies", "Crashpad/report");
  mkdirSync(join(application.appData, "elsewhere"));
  writeFileSync(join(application.appData, "elsewhere", "letter"), "");
  // The link points outside the profile. The reset has to remove the link itself without following
  // it, which the surviving letter proves.
  symlinkSync(join(application.appData, "elsewhere"), inProfile(application, "link"));

  await application.start();
  await application.waitForOutput(STARTED);
  const left = ["Partitions/old", "link", "reset-app-data-pending", "Crashpad/report", "../elsewhere/letter"];
  assert.deepEqual(
    left.filter((entry) => existsSync(inProfile(application, entry))),
    ["Crashpad/report", "../elsewhere/letter"],
  );
  // The reset was requested by this very launch, so the relaunch must not take it for one that was
  // cut short.
  assert.doesNotMatch(application.output, /interrupted app-data reset/);
});

test("Windows: launch finishes an interrupted reset, logs locked entries and runs normally", async () => {
  await using application = new Application({
    packaged: true,
    platform: "win32",
    fixtures: ["lockProfileEntry"],
  });
  // The pending file is what tells launch that a reset was cut short. "locked" is the entry that
  // the log must name as left behind.
  fillProfile(application, "reset-app-data-pending", "Partitions/old/Cookies", "locked");
  await application.start();
  await application.waitForOutput(STARTED);
  // The pending file has to go although an entry stayed behind, or the next launch would start the
  // reset again.
  for (const entry of ["reset-app-data-pending", "Partitions/old"]) {
    assert.equal(existsSync(inProfile(application, entry)), false, entry);
  }
  const { appUserModelId, toastActivatorCLSID } = await application.automation.system.readRequested();
  assert.equal(appUserModelId, "ai.palvix.desktop");
  assert.ok(toastActivatorCLSID);

  const [window] = await application.automation.windows.list();
  // With the window hidden, a second instance has to exit with 0 and make the first one show its
  // window again.
  await application.automation.windows.hide(window!.id);
  assert.equal((await application.startSecondInstance()).code, 0);
  await application.waitFor(
    "the window to be visible",
    async () => (await application.automation.windows.list())[0]?.visible,
  );
  await application.quit();
  const log = readFileSync(inProfile(application, "logs", "zorbel-main.log"), "utf8");
  assert.match(log, /Finishing an interrupted app-data reset/);
  assert.match(log, /left profile entries behind.*"locked"/);
});

test("macOS: the menu bar never shows Electron's default menu", async () => {
  await using application = await startApplication({
    packaged: true,
    platform: "darwin",
    fixtures: ["logApplicationMenus"],
  });
  await application.waitForOutput(STARTED);
  // The first logged menu must be "none" and later ones "appMenu". The set folds repeats into one;
  // if no later menu were logged, it would be empty and the check would fail.
  const [first, ...later] = [...application.output.matchAll(/Application menu: (\w*)/g)].map(([, id]) => id);
  assert.deepEqual([first, new Set(later)], ["none", new Set(["appMenu"])]);
});

test("the Mac App Store build refuses --reset-app-data", async () => {
  await using application = new Application({
    packaged: true,
    platform: { name: "darwin", macAppStore: true },
    arguments: ["--reset-app-data"],
  });
  fillProfile(application, "state.db");
  // The start is expected to fail, so its error is dropped and the exit code decides.
  await application.start().catch(() => {});
  assert.equal((await application.waitForExit()).code, 1);
  assert.match(application.output, /Ignoring unsupported app-data reset/);
  assert.ok(existsSync(inProfile(application, "state.db")));
});

test("a development profile that is a symlink or a relative path is refused", async () => {
  await using application = new Application({
    platform: "win32",
    environment: { ZORBEL_DEV_USER_DATA: "profile" },
  });
  const expectRefusal = async (starting: Promise<void>) => {
    await starting.catch(() => {});
    assert.equal((await application.waitForExit()).code, 1);
    assert.match(application.output, /Zorbel could not open its local profile/);
  };
  await expectRefusal(application.start());
  // Without the variable, the development profile has its default place, which is now a symlink.
  symlinkSync(application.appData, join(application.appData, "Zorbel (development)"));
  await expectRefusal(application.restart({ environment: {} }));
});

test("a disk image launch offers to move to Applications, and stays put if a link arrives", async () => {
  await using application = await startApplication({
    packaged: true,
    platform: "darwin",
    prepare: [
      ["system", "setExecutablePath", "/Volumes/Zorbel/Zorbel.app/Contents/MacOS/Zorbel"],
      ["system", "setApplicationsFolder", { inside: false }],
    ],
  });
  const waitForMovePrompt = () =>
    application.waitFor("the move prompt", async () =>
      (await application.automation.messageBoxes.list()).find(
        ({ message }) => message === "Move Zorbel to Applications?",
      ),
    );
  const prompt = await waitForMovePrompt();
  assert.deepEqual(await application.automation.windows.list(), []);
  await application.automation.messageBoxes.answer(prompt.id, { button: "Move to Applications" });
  assert.equal((await application.waitForExit()).code, 0);
  assert.doesNotMatch(application.output, STARTED);

  // The same offer appears again. This time the link arrives while it is open, so the button that
  // ended the process before now lets launch go on.
  await application.restart();
  const { id } = await waitForMovePrompt();
  // The move is skipped because the link would be lost. With no account, the link leads to sign-in.
  await application.startSecondInstance("https://larkspur.palvix.example/documents");
  await application.automation.messageBoxes.answer(id, { button: "Move to Applications" });
  await application.waitForOutput(/Showing sign-in for a workspace this install does not hold/);
});
