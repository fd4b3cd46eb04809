/*
 * Tests how a hosted page may control the computer: consent, permissions, the commands themselves
 * and the many ways of stopping them. Commands go from the page through `execute`; a test program
 * in place of the native helper records what it is asked to do, and `takeAgentRequests` hands over
 * those records and clears them. The first half runs as macOS, then the application is restarted
 * as Linux with the same profile, and finally under Wayland. Consent, settings, holds and leftover
 * requests carry over between tests, so each test has to leave the state that the next one
 * expects.
 */
import assert from "node:assert/strict";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { decodePng } from "../runtime/shell/images/png.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { installAgentDesktop, takeAgentRequests } from "../src/testing/nativePrograms/testAgentDesktop.ts";
import { createLinuxSession } from "../src/testing/nativePrograms/testLinuxSession.ts";
import { assertAccessible } from "./support/accessibility.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";
import { createMenuDriver } from "./support/menus.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const KILL_SWITCH = "Control+Alt+Escape";

const appPath = installBrokenApplication({ after }, {});
// Installs the macOS form of the helper; the Linux tests replace it in the same folder after
// quitting.
installAgentDesktop(appPath, "darwin");
/** Used by the tests on Linux. */
const session = createLinuxSession();
after(session.remove);

// The tests share one application and run in order.
const application = await startSignedIn(
  { appPath, platform: { name: "darwin", version: "27.0" }, fixtures: ["callFromOtherFrames"] },
  WORKSPACE_SERVERS.slice(0, 1),
);
const { rootPage, shownPage, answer, waitForMessageBox } = createUser(application);
/**
 * Besides the settings, this folder holds the helper's records and its `hold` file, and the
 * restarted application is pointed at it again.
 */
const profile = join(application.appData, "profile");
// On a busy machine, an indicator that seems to hang would stop the agent.
await application.automation.pages.setHangTimeout(60_000);

/**
 * Every field is optional because each kind of command fills in its own subset. Refusals usually
 * arrive here as `error`, whereas a sender that is not permitted makes the call itself reject.
 */
interface Answer {
  readonly ok?: boolean;
  readonly success?: boolean;
  readonly error?: string;
  readonly result?: unknown;
  readonly width?: number;
  readonly height?: number;
  readonly screenshot?: string;
}

/**
 * Looked up at each use, so it still finds the page after a restart.
 */
const home = () => shownPage("Larkspur");
/**
 * Without a page, the command goes to the home tab, which has to be shown. Tests that put this tab
 * in the background pass the page themselves, as `home` would wait for it to be shown.
 */
const execute = async (command: object, page?: Page) =>
  (page ?? (await home())).evaluate<Answer>(`Zorbel.requestComputerControl(${JSON.stringify(command)})`);
const requestAccess = async () => (await home()).evaluate<Answer>("Zorbel.requestComputerControlAccess()");
/**
 * Sent from the root page over IPC, in the way of the user's own setting, and not through the
 * `Zorbel` object that the hosted page uses.
 */
const setEnabled = async (isEnabled: boolean) =>
  (await rootPage()).evaluate<Answer>(`desktopIpc.invoke("computer-control/set-enabled", ${isEnabled})`);
/**
 * The kill switch is registered while the agent is in control, so an empty list of shortcuts means
 * that it is not.
 */
const isInControl = async () => (await application.automation.shortcuts.list()).length > 0;
const findTrayMenu = async () =>
  createMenuDriver(application, { tray: (await application.automation.tray.list())[0]!.id });

async function openToolbarMenu() {
  await (await rootPage()).click('button[aria-label="Settings and more"]');
  return application.waitFor("the menu", () => application.automation.menus.readOpen());
}

async function pickFromToolbar(label: string): Promise<void> {
  await openToolbarMenu();
  await application.automation.menus.pick("open", label);
}

/**
 * Returns undefined while there is no visible indicator, which lets `waitFor` poll it.
 */
const findIndicator = async () =>
  (await application.automation.windows.list()).find(
    ({ looks, visible }) => visible && looks.title.includes("controlling"),
  );

/** Lifts the hold after a stop by the user, and puts the agent in control. Returns the indicator's page. */
async function takeControl(): Promise<Page> {
  // Switching off and on again is what clears a hold; switching on alone would not change a
  // setting that is already on.
  await setEnabled(false);
  await setEnabled(true);
  // A wait of zero length does nothing to the machine, yet as an accepted command it puts the
  // agent in control and brings up the indicator.
  assert.equal((await execute({ action: "wait", duration: 0 })).ok, true);
  await application.waitFor("the indicator", findIndicator);
  return application.page("controlling this");
}

/** Requires the main display, which is 1920 pixels wide and its screenshots 1280. */
async function isIndicatorInScreenshots(): Promise<boolean> {
  await takeControl();
  const { bounds } = (await findIndicator())!;
  const { screenshot } = await execute({ action: "screenshot" });
  const { width, pixels } = decodePng(Buffer.from(screenshot!, "base64"));
  // Samples a point 8 pixels right of and 20 below the indicator's corner, scaled from 1920 to
  // 1280. For bounds at 810, 10 this is column 545 and row 20, so the index is 4 * (20 * 1280 +
  // 545) = 104580, with four bytes per pixel.
  const index = 4 * (Math.round((bounds.y + 20) / 1.5) * width + Math.round((bounds.x + 8) / 1.5));
  // A low third channel at that point is taken as the indicator's colour; anything brighter counts
  // as the screen behind it.
  return pixels[index + 2]! < 60;
}

test("a page gets control only after the user's consent and the OS's permission", async () => {
  assert.match((await execute({ action: "screenshot" })).error!, /is off on this computer/);
  // Not awaited yet, because the request stays pending until the message boxes below have been
  // answered.
  const request = requestAccess();
  assert.match(await answer("Allow"), /will be able to see your screen/);
  assert.match((await waitForMessageBox()).message, /needs Accessibility permission/);
  // The permission has to be there before the retry, which checks it again.
  await application.automation.preferences.setAccessibilityTrusted(true);
  await answer("Try again");
  assert.equal((await request).success, true);

  // The last column of the screenshot: 1279 * 1.5 = 1918.5, which rounds to 1919, the last column
  // of the display.
  assert.equal((await execute({ action: "right_click", coordinate: { x: 1279, y: 0 } })).ok, true);
  assert.match((await execute({ action: "key", text: "cmd+q" })).error!, /not allowed/);
  // The refused key combination is absent from the list, so it was stopped before it reached the
  // helper.
  assert.deepEqual(takeAgentRequests(profile), ["--headed mouse-click --xy=1919,0 --button right"]);
  await execute({ action: "open_url", url: "https://EXAMPLE.org" });
  // The address arrives in normalised form, with a lower-case host and a trailing slash, and goes
  // to the system shell instead of the helper.
  assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), ["https://example.org/"]);
});

test("typing gives back what the clipboard held, unless the user has copied something since", async () => {
  const { clipboard } = application.automation;
  // One copy has two formats and the other has no text at all, so restoring plain text alone would
  // fail both.
  const copies: Record<string, string>[] = [
    { "text/plain": "mine", "text/html": "<b>mine</b>" },
    { "image/png": "a picture" },
  ];
  for (const copy of copies) {
    await clipboard.write(copy);
    // The lone surrogate is not valid text and must not make the command fail. The line break is
    // sent as a separate press of Return after the paste, hence two requests per round.
    assert.equal((await execute({ action: "type", text: "word \ud800\n" })).ok, true);
    assert.deepEqual(await clipboard.read(), copy);
  }
  assert.deepEqual(takeAgentRequests(profile), [
    "press cmd+v",
    "press return",
    "press cmd+v",
    "press return",
  ]);

  const hold = join(profile, "agent-desktop", "hold");
  // While this file exists the helper does not finish, which leaves time to look at the clipboard
  // in the middle of typing.
  writeFileSync(hold, "");
  const typing = execute({ action: "type", text: "word" });
  await application.waitFor("the text", async () => (await clipboard.readText()) === "word");
  // The borrowed text carries a marker type that tells clipboard managers not to keep it.
  assert.match(Object.keys(await clipboard.read()).join(), /ConcealedType/);
  // A copy made while the typing is under way has to win over the contents saved before it.
  await clipboard.writeText("newer");
  rmSync(hold);
  assert.equal((await typing).ok, true);
  assert.deepEqual(await clipboard.read(), { "text/plain": "newer" });
  // Discards this paste's record, so that later tests start with an empty list.
  takeAgentRequests(profile);
});

test("without Screen Recording commands are refused, and a new request asks only for that", async () => {
  const { preferences } = application.automation;
  await preferences.setMediaAccess("screen", "denied");
  assert.match((await execute({ action: "screenshot" })).error!, /needs the Screen Recording permission/);
  const request = requestAccess();
  // The first box is already about the missing permission, so the consent given earlier is not
  // asked for again.
  assert.match((await waitForMessageBox()).title, /Screen Recording/);
  await preferences.setMediaAccess("screen", "granted");
  await answer("Try again");
  assert.equal((await request).success, true);
});

test("the tray and the toolbar's menu turn control off and on, and the page receives the status", async () => {
  const page = await home();
  // The page stores the latest status on its window, where the loop below can wait for it.
  await page.evaluate("Zorbel.subscribeComputerControlStatus((status) => (window.isArmed = status.armed))");
  const tray = await findTrayMenu();
  const toggles = [
    () => tray.pick("allowComputerControl"),
    () => pickFromToolbar("Allow Zorbel AI to Control This Mac"),
  ];
  for (const toggle of toggles) {
    // Off comes first because the earlier tests left control switched on.
    for (const isOn of [false, true]) {
      await toggle();
      await page.waitFor(`window.isArmed === ${isOn}`);
      await tray.waitForItem("allowComputerControl", { checked: isOn });
    }
  }
});

test("macOS keeps the indicator out of the agent's screenshots", async () => {
  assert.equal(await isIndicatorInScreenshots(), false);
});

test("each of the user's stops, and a crash of the indicator, ends a running helper and holds further commands", async () => {
  const { automation } = application;
  // Every way takes the indicator's page, though just two of them need it; the others act through
  // the system or the application's menus.
  const stops: Record<string, (indicator: Page) => Promise<unknown>> = {
    link: (indicator) => indicator.click("a"),
    key: () => automation.shortcuts.press(KILL_SWITCH),
    tray: async () => (await findTrayMenu()).pick("stopComputerControl"),
    toolbar: () => pickFromToolbar("Stop Zorbel AI"),
    crash: (indicator) => automation.pages.crash(indicator.id),
  };
  for (const [name, stop] of Object.entries(stops)) {
    const indicator = await takeControl();
    await assertAccessible(indicator);
    // An app with this name makes the helper hang, so the command is still running when the stop
    // arrives.
    const running = execute({ action: "launch_app", app_name: "Hang" });
    // The stop has to wait until the helper has been started, or it would merely cancel a command
    // not yet passed on. Reading the record also removes it for the next round.
    await application.waitFor("the helper to start", () => takeAgentRequests(profile).length > 0);
    await stop(indicator);
    // The pending command is answered with an error instead of being left open. The name tells
    // which kind of stop failed.
    assert.equal((await running).error, "Computer control was stopped.", name);
    // One window is left, so the indicator has gone as well.
    assert.deepEqual([await isInControl(), (await automation.windows.list()).length], [false, 1], name);
    // The hold outlasts the stop, so a new command is refused until `takeControl` lifts it in the
    // next round.
    assert.match((await execute({ action: "screenshot" })).error!, /pressed Stop/, name);
  }
});

test("sleep, the lock screen, a reload and a tab switch stop the agent, and a background tab is refused", async () => {
  const page = await home();
  const interruptions = [
    () => application.automation.power.raise("suspend"),
    () => application.automation.power.raise("lock-screen"),
    async () => {
      // The mark disappears with the old document, so its absence shows that the new page is
      // running. The timeout lets `evaluate` return before the reload begins.
      await page.evaluate("window.isOld = true, void setTimeout(() => location.reload())");
      await page.waitFor("!window.isOld && window.Zorbel !== undefined");
    },
    async () => (await rootPage()).click('button[aria-label="New tab"]'),
  ];
  // Lifts the hold left by the previous test, once and outside the loop. The interruptions below
  // must not leave a hold of their own, since the next round's command has to be accepted without
  // switching again.
  await setEnabled(false);
  await setEnabled(true);
  for (const interrupt of interruptions) {
    assert.equal((await execute({ action: "wait", duration: 0 }, page)).ok, true);
    await interrupt();
    await application.waitFor("the agent to stop", async () => !(await isInControl()));
  }
  // The last interruption opened a new tab, so this page is now in the background.
  await assert.rejects(execute({ action: "screenshot" }, page), /not permitted/);
  await (await rootPage()).click('button[aria-label="Home"]');
  await application.shownPage({ id: page.id });
});

test("refuses a subframe of the active tab", async () => {
  const page = await home();
  await page.evaluate(`void document.body.append(document.createElement("iframe"))`);
  await assert.rejects(execute({ action: "screenshot" }, page), /not permitted from subframe/);
  // The frame has to go, or later commands from this page would be refused as well.
  await page.evaluate(`document.querySelector("iframe").remove()`);
});

test("refuses commands while another program holds the kill switch, and new requests after a Cancel", async () => {
  // With the shortcut taken by another program, the user would have no key to stop the agent, so
  // commands are refused before anything happens.
  await application.automation.shortcuts.setTaken(KILL_SWITCH, true);
  assert.match((await execute({ action: "screenshot" })).error!, /could not reserve its stop shortcut/);

  await setEnabled(false);
  // Both requests share one message box, so a single Cancel settles them. The third is sent after
  // that and meets the waiting period.
  const twice = "Promise.all([Zorbel.requestComputerControlAccess(), Zorbel.requestComputerControlAccess()])";
  const requests = (await home()).evaluate(
    `${twice}.then(async (answers) => [...answers, await Zorbel.requestComputerControlAccess()].map(({ canceled, error }) => canceled ?? error))`,
  );
  await waitForMessageBox();
  // A page's messages arrive in order, so the second request is there once a later one is answered.
  await execute({ action: "screenshot" });
  await answer("Cancel");
  // The first two answers show `canceled`; the third has none, so its error text is shown instead.
  assert.deepEqual(await requests, [
    true,
    true,
    "Please wait a moment before requesting computer control again.",
  ]);
});

test("on Linux, every action has its effect, on displays of different scale", async () => {
  await application.automation.shortcuts.setTaken(KILL_SWITCH, false);
  await application.quit();
  // Each script writes its arguments to a log file beside itself. Being first in the `PATH` set
  // below, the folder takes precedence over programs installed on the machine.
  for (const tool of ["pactl", "playerctl"])
    writeFileSync(join(appPath, tool), '#!/bin/sh\necho "$@" > "$0.log"\n', { mode: 0o755 });
  installAgentDesktop(appPath, "linux");
  const environment = { ZORBEL_DEV_USER_DATA: profile, PATH: `${appPath}:${session.PATH}` };
  await application.restart({ platform: "linux", environment });
  await application.waitForOutput(/initialization completed/);
  const { displays, pages, systemShell } = application.automation;
  await pages.setHangTimeout(60_000);
  await setEnabled(true);

  const left = await displays.add({ bounds: { x: -1440, y: 0, width: 1440, height: 900 }, scaleFactor: 2 });
  // The cursor moves to the middle of the new display, which makes that display the one that the
  // agent sees.
  await displays.moveCursor({ x: -720, y: 450 });
  // The middle of a 1280 by 800 screenshot. It maps to 640 * 1440 / 1280 = 720 points from the
  // left edge, so x is -1440 + 720 = -720, and y is 400 * 1.125 = 450. The helper gets physical
  // pixels, so scale 2 turns this into -1440, 900.
  const coordinate = { x: 640, y: 400 };
  const ref = "@s1:e4";
  // Each case lists a command, the part of the answer to check and the exact helper requests; none
  // listed means that the helper must not be called. Zoom returns physical pixels: 320 screenshot
  // pixels are 360 points, or 720 pixels at scale 2.
  const cases: [command: object, answer: Partial<Answer>, ...helperRequests: string[]][] = [
    [{ action: "screenshot" }, { width: 1280, height: 800, result: { platform: "linux" } }],
    [{ action: "cursor_position" }, { result: coordinate }],
    [
      { action: "zoom", region: [0, 0, 320, 200] },
      { width: 720, height: 450 },
    ],
    [{ action: "mouse_move", coordinate }, {}, "--headed mouse-move --xy=-1440,900"],
    [
      { action: "left_click", coordinate, text: "shift" },
      {},
      "--headed mouse-click --xy=-1440,900 --modifiers shift",
    ],
    [{ action: "right_click", coordinate }, {}, "--headed mouse-click --xy=-1440,900 --button right"],
    [{ action: "middle_click", coordinate }, {}, "--headed mouse-click --xy=-1440,900 --button middle"],
    [{ action: "double_click", coordinate }, {}, "--headed mouse-click --xy=-1440,900 --count 2"],
    [{ action: "triple_click", coordinate }, {}, "--headed mouse-click --xy=-1440,900 --count 3"],
    [
      { action: "left_click_drag", path: [{ x: 0, y: 0 }, coordinate] },
      {},
      "--headed drag --from-xy=-2880,0 --to-xy=-1440,900 --duration 350 --timeout-ms 8000",
    ],
    [
      { action: "scroll", coordinate, scroll_direction: "up", scroll_amount: 1 },
      {},
      "--headed mouse-wheel --x=-1440 --y=900 --dy=3 --dx=0",
    ],
    [{ action: "type", text: "word" }, {}, "press ctrl+v"],
    [{ action: "key", text: "Control+T" }, {}, "press ctrl+t"],
    [{ action: "wait", duration: 0 }, {}],
    [{ action: "launch_app", app_name: "Notes" }, {}, "launch Notes --activate --timeout 15000"],
    [{ action: "open_url", url: "https://example.org/" }, {}],
    [{ action: "media_control", control: "volume_up" }, {}],
    [{ action: "media_control", control: "next" }, {}],
    [
      { action: "read_ui" },
      { result: '[{"app":"Notes","title":"Shopping","window_id":"w-1","focused":true}]' },
      "list-windows",
    ],
    [
      { action: "ui_action", ref, operation: "set_value", value: "--all" },
      { result: '{"post_state":{"focused":true}}' },
      `set-value ${ref} --stdin < --all`,
    ],
  ];
  for (const [command, expected, ...requests] of cases) {
    const received = await execute(command);
    // Extra fields in the answer are allowed here, while the helper's requests must match
    // completely.
    assert.partialDeepStrictEqual(received, { ok: true, ...expected }, JSON.stringify({ command, received }));
    assert.deepEqual(takeAgentRequests(profile), requests);
  }
  assert.deepEqual(await systemShell.readOpenedUrls(), ["https://example.org/"]);
  assert.equal(readFileSync(join(appPath, "pactl.log"), "utf8"), "set-sink-volume @DEFAULT_SINK@ +5%\n");
  assert.equal(readFileSync(join(appPath, "playerctl.log"), "utf8"), "next\n");

  await displays.moveCursor({ x: 960, y: 540 });
  await displays.remove(left.id);
  // The coordinate refers to a screenshot of the display that has been removed, so it is refused
  // instead of being applied to another one.
  assert.match((await execute({ action: "mouse_move", coordinate })).error!, /Display layout changed/);
  // A new screenshot, now of the main display, makes coordinates valid again. Its height is 1080 /
  // 1.5 = 720.
  assert.equal((await execute({ action: "screenshot" })).height, 720);
  await execute({ action: "mouse_move", coordinate });
  // The same coordinate now gives 640 * 1.5 = 960 and 400 * 1.5 = 600, as this display starts at
  // 0, 0 and has no extra scale.
  assert.deepEqual(takeAgentRequests(profile), ["--headed mouse-move --xy=960,600"]);
});

test("on Linux, the indicator stays visible while the agent takes a screenshot", async () => {
  // The same sample point as on macOS, with the opposite result: here the indicator is part of the
  // picture.
  assert.equal(await isIndicatorInScreenshots(), true);
});

test("locking the screen ends a running helper, and no command is accepted until it is unlocked", async () => {
  const running = execute({ action: "launch_app", app_name: "Hang" });
  await application.waitFor("the helper to start", () => takeAgentRequests(profile).length > 0);
  session.setLocked(true);
  assert.equal((await running).error, "Computer control was stopped.");
  // The reason given is the lock and not a stop by the user.
  assert.match((await execute({ action: "screenshot" })).error!, /computer is locked/);
  session.setLocked(false);
  // Unlocking is enough; unlike after a stop by the user, the setting need not be switched off and
  // on.
  assert.equal((await execute({ action: "screenshot" })).ok, true);
});

test("an administrator can lock the setting, and the toolbar's menu shows it", async () => {
  // The file is in the profile before the restart, so the new process finds it when it starts.
  writeFileSync(
    join(profile, "overridden-settings.json"),
    JSON.stringify({ isComputerControlEnabled: false }),
  );
  await application.quit();
  await application.restart({ platform: "linux" });
  await application.waitForOutput(/initialization completed/);
  assert.deepEqual(await setEnabled(true), { success: false });
  // Matches the start of the label, because its end names the kind of computer.
  const item = (await openToolbarMenu()).items.find(({ label }) => /^Allow Zorbel AI/.test(label));
  assert.partialDeepStrictEqual(item, { checked: false, enabled: false });
});

test("under Wayland the page is told that control is unavailable, and the toolbar does not offer it", async () => {
  await application.quit();
  await application.restart({ environment: { ZORBEL_DEV_USER_DATA: profile, WAYLAND_DISPLAY: "wayland-0" } });
  await application.waitForOutput(/initialization completed/);
  assert.match((await execute({ action: "screenshot" })).error!, /available/);
  // Searching the menu as JSON text covers nested items too.
  assert.doesNotMatch(JSON.stringify(await openToolbarMenu()), /Computer Control/);
});
