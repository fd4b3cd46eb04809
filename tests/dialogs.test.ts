/*
 * Drives the dialogs that the application shows in an overlay page above its window, and checks
 * focus, input, accessibility and the messages they send. One application serves the whole file,
 * and its state carries over from test to test: the selected workspace, for instance, is the one
 * an earlier test left. Actions are sent through the root page, after which the overlay page is
 * looked up by its URL and awaited by its heading. Focus and stacking are read from outside the
 * pages, through the automation interface.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACES } from "../service/workspaces.ts";
import { assertAccessible, readFocus } from "./support/accessibility.ts";
import { createMenuDriver } from "./support/menus.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";

// macOS, because it has every dialog and setting.
const application = await startSignedIn({
  platform: "darwin",
  fixtures: ["fakeOverlayAtoms"],
});
const { automation, waitFor } = application;
const window = await application.page("index.html");
const [FIRST, SECOND] = WORKSPACES.map(({ name }) => name) as [string, string];

/**
 * Evaluated inside a page. It yields undefined while no dialog is rendered, so a wait on it goes
 * on instead of throwing.
 */
const TITLE = `document.querySelector("[role=dialog] h2")?.textContent`;

/**
 * A crashed overlay is passed over, so that its replacement, which has the same URL, can be found.
 */
const findOverlay = async () =>
  (await automation.pages.list()).find(({ url, crashed }) => url.endsWith("overlay.html") && !crashed);

/**
 * The overlay can be there already with another dialog in it, as when Transcribe Settings replaces
 * About. Finding the page is therefore not enough, and the heading has to match too.
 */
async function waitForDialog(title: string): Promise<Page> {
  const dialog = await application.page(({ url, crashed }) => url.endsWith("overlay.html") && !crashed);
  await dialog.waitFor(`${TITLE} === ${JSON.stringify(title)}`);
  return dialog;
}

/** Opens a dialog with the action that the application menu sends, regardless of focus. */
async function open(title: string, type: string, payload?: number): Promise<Page> {
  // Without a payload the key disappears, because JSON.stringify leaves out undefined values:
  // About sends just {"type":"menu-bar/about-clicked"}.
  const action = JSON.stringify({ type, payload });
  await window.evaluate(`desktopIpc.send("action-bus/action-forwarded", ${action})`);
  return waitForDialog(title);
}

const openAbout = () => open("About Zorbel", "menu-bar/about-clicked");

/**
 * A dialog counts as closed when its overlay belongs to no window, whether the page is gone or
 * merely detached.
 */
const waitUntilClosed = () =>
  waitFor("the dialog to close", async () => (await findOverlay())?.window === undefined);

/**
 * The values travel as a console line of the overlay. The inner JSON.stringify makes the text and
 * the outer one quotes it as a string literal, so { a: 1 } is logged as [atoms] {"a":1}.
 */
const fakeAtoms = (dialog: Page, atoms: object) =>
  dialog.evaluate(`console.log(${JSON.stringify(`[atoms] ${JSON.stringify(atoms)}`)})`);

const waitForText = (dialog: Page, text: string) =>
  dialog.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);

/**
 * Each round waits until the page itself matches the theme, or the check could still measure the
 * previous colours. The light round comes last, so the application is left in the light theme.
 */
async function assertAccessibleInBothThemes(dialog: Page): Promise<void> {
  for (const dark of [true, false]) {
    await automation.theme.set({ dark });
    await dialog.waitFor(`matchMedia("(prefers-color-scheme: dark)").matches === ${dark}`);
    await assertAccessible(dialog);
  }
}

/**
 * The last page in the window's list is taken as the topmost. Without a window both values are
 * undefined.
 */
async function describeWindow() {
  const [shown] = await automation.windows.list();
  return { focusedPage: shown?.focusedPage, topmostPage: shown?.pages.at(-1)?.id };
}

test("a dialog blocks input, stays on top across a workspace switch, then hands focus back", async () => {
  const workspace = await application.page(FIRST);
  // The workspace must have the focus before the dialog opens, or the later checks would not show
  // that the dialog took it.
  await waitFor("the workspace's focus", async () => (await describeWindow()).focusedPage === workspace.id);
  const dialog = await openAbout();
  assert.deepEqual(await describeWindow(), { focusedPage: dialog.id, topmostPage: dialog.id });
  assert.match(await dialog.text(), /Version \d.*Released \w+ \d+, \d{4}/s);
  await assertAccessibleInBothThemes(dialog);

  // The input is addressed to the covered pages themselves, so an empty list means that it was
  // blocked. The trailing 0 makes the script evaluate to a number rather than to the handler
  // function.
  for (const page of [window, workspace]) {
    await page.evaluate("seen = []; onkeydown = onmousedown = ({ type }) => { seen.push(type) }; 0");
    await page.press("a");
    await automation.pages.input(page.id, { type: "mouseDown", x: 400, y: 300 });
    assert.deepEqual(await page.evaluate("seen"), []);
  }

  // Clicked by script, since the loop above has shown that mouse input does not reach this page
  // while the dialog is open.
  await window.evaluate(`document.querySelectorAll(".workspace-button")[1].click()`);
  const neighbour = await application.page(SECOND);
  await neighbour.waitFor("document.readyState === 'complete'");
  assert.deepEqual(await describeWindow(), { focusedPage: dialog.id, topmostPage: dialog.id });

  await dialog.press("Escape");
  await waitUntilClosed();
  // The focus goes to the workspace shown now, not to the one that had it when the dialog opened.
  assert.deepEqual(await describeWindow(), { focusedPage: neighbour.id, topmostPage: neighbour.id });
});

test("a dialog opened from the tray reveals the window, and then gives the focus to the workspace", async () => {
  const tray = createMenuDriver(application, { tray: (await automation.tray.list())[0]!.id });
  // Stays in the workspace at first, and then switches while the window is hidden.
  for (const name of [SECOND, FIRST, SECOND]) {
    await automation.windows.close((await automation.windows.list())[0]!.id);
    // Closing the window only hides it. The switch must wait for that, or it would happen in a
    // visible window.
    await waitFor("the window to hide", async () => !(await automation.windows.list())[0]?.visible);
    const index = name === FIRST ? 0 : 1;
    await window.evaluate(`document.querySelectorAll(".workspace-button")[${index}].click()`);
    await tray.pick("meetingDetectionSettings");
    await (await waitForDialog("Transcribe Settings")).press("Escape");
    await waitUntilClosed();
    const workspace = await application.page(name);
    // The last round ends in SECOND, which the tests of Force Reload and of crashes below expect
    // to find open.
    assert.equal((await describeWindow()).focusedPage, workspace.id);
  }
});

test("a dialog stays open while the window is hidden", async () => {
  await openAbout();
  const { id } = (await automation.windows.list())[0]!;
  const waitForVisible = (visible: boolean) =>
    waitFor("the window", async () => (await automation.windows.list())[0]?.visible === visible);
  await automation.windows.close(id);
  await waitForVisible(false);
  await automation.application.activate();
  await waitForVisible(true);
  // Nothing has opened the dialog again: this only looks for the one from before the window was
  // hidden.
  await (await waitForDialog("About Zorbel")).press("Escape");
  await waitUntilClosed();
});

test("Transcribe Settings replaces About and changes the settings", async () => {
  // About is deliberately left open. The wait for the new heading inside open() proves the
  // replacement.
  await openAbout();
  const dialog = await open("Transcribe Settings", "external-meeting/settings-dialog-opened");
  // Settings are read through the root page and not through the dialog, whose own atoms are faked
  // here.
  const readSetting = (key: string) => window.evaluate(`desktopIpc.invoke("atom-state/${key}/initial")`);
  const mutedApps = () => readSetting("externalMeetingMutedApps") as Promise<string[]>;
  await fakeAtoms(dialog, { externalMeetingDetectionAvailability: "unavailable" });
  await waitForText(dialog, "detection is unavailable");
  assert.match(await dialog.text(), /can notice when a meeting starts/);
  await assertAccessibleInBothThemes(dialog);

  // The list starts with exactly one app, so the click on it must bring the count from 1 to 0, and
  // the click on an app's button after it from 0 to 1.
  await window.evaluate(`desktopIpc.send("atom-state/externalMeetingMutedApps/set", ["Retired App"])`);
  await dialog.click(".setting-button", { text: "Retired App" });
  await waitFor("the app to be unmuted", async () => (await mutedApps()).length === 0);
  await dialog.click(".apps .setting-button");
  await waitFor("an app to be muted", async () => (await mutedApps()).length === 1);

  await dialog.click(".setting-button", { text: "Notify me when a meeting starts" });
  await waitFor("detection to be off", async () => !(await readSetting("isExternalMeetingDetectionEnabled")));
  const countEnabled = `document.querySelectorAll("[role=switch]:enabled").length`;
  // With detection off, a single switch can still be used. Locking the detection setting below
  // disables that one as well, which brings the count from 1 to 0.
  assert.equal(await dialog.evaluate(countEnabled), 1);
  assert.doesNotMatch(await dialog.text(), /Retired App|detection is unavailable/);
  await fakeAtoms(dialog, { policyLockedAtomKeys: ["isExternalMeetingDetectionEnabled"] });
  await dialog.waitFor(`${countEnabled} === 0`);
});

test("even in the smallest window, no dialog reaches into the drag region of the bar below", async () => {
  // The test above leaves this dialog open, so the wait for its heading may end at once.
  const dialog = await open("Transcribe Settings", "external-meeting/settings-dialog-opened");
  // The content bounds are kept, to give the window its former size at the end.
  const { id, content } = (await automation.windows.list())[0]!;
  await automation.windows.place(id, { x: 0, y: 40, width: 900, height: 300 });
  // Once the dialog has to scroll, the new size has reached the layout, and the popup's position
  // can be measured.
  await dialog.waitFor(`(({ scrollHeight, clientHeight }) => scrollHeight > clientHeight)(
    document.querySelector(".dialog"))`);
  const { x, y } = await dialog.evaluate<{ x: number; y: number }>(
    `document.querySelector(".popup").getBoundingClientRect().toJSON()`,
  );
  // The parameter y hides the popup's y of the outer scope, while x stays the popup's left edge
  // for both probes.
  const waitForDrags = (y: number, expected: boolean) =>
    waitFor(`"drags" to be ${expected} at ${y}`, async () => {
      const hit = await automation.screen.mouse(dialog.id, { type: "mouseMove", x, y });
      return hit?.drags === expected;
    });
  // The first probe, in the bar at the same x, shows that a drag region can be detected at all.
  // Without it, the false at the popup's top edge would prove little.
  await waitForDrags(20, true);
  await waitForDrags(y, false);

  await automation.windows.place(id, content);
  await dialog.click("button", { text: "Done" });
  await waitUntilClosed();
});

test("the Update dialog offers a version, asks once for the install, and shows the download", async () => {
  const dialog = await openAbout();
  // The faked atoms turn the open About dialog into the Update dialog within the same overlay
  // page, so the handle stays valid.
  await fakeAtoms(dialog, { newUpdateVersion: "9.1.0", openDialog: "update" });
  await waitForDialog("A New Update Is Available");
  await assertAccessibleInBothThemes(dialog);
  // The double click must send the install message once. The skip message is sent after it, so
  // when that one is in the output, a second install message would be there too and would be
  // counted.
  await dialog.click("button", { text: "Install update", clickCount: 2 });
  await dialog.click("button", { text: "Skip this version" });
  await application.waitForOutput(/sent update-dialog\/skip-update-clicked 9\.1\.0/);
  assert.equal(application.output.match(/sent update-dialog\/install-button-clicked/g)?.length, 1);

  // The progress is rounded for display: 41.6 is shown as 42%.
  await fakeAtoms(dialog, { updateOperationStatus: "downloading", updateDownloadProgress: 41.6 });
  await waitForText(dialog, "Downloading Zorbel 9.1.0… 42%");
  await assertAccessibleInBothThemes(dialog);
  await dialog.click("button", { text: "Cancel Download" });
  await application.waitForOutput(/sent update-dialog\/cancel-download-clicked/);

  // No progress of 100 is faked. The status "ready" alone has to bring the display to 100%.
  await fakeAtoms(dialog, { updateOperationStatus: "ready" });
  await waitForText(dialog, "100%");
  assert.equal(await dialog.evaluate(`document.querySelector(":disabled").innerText`), "Cancel Download");
  await dialog.press("Escape");
  await application.waitForOutput(/sent update-dialog\/dismissed/);
});

test("Force Reload clears the caches, and the page's sign-in data only if asked to", async () => {
  const workspace = await application.page(SECOND);
  // Yields three flags, for the cache, the local storage and the cookie. Cancel keeps all three,
  // "Stay signed in" loses just the cache, and "Sign out and reload" loses all of them.
  const STORED = `caches.has("kept")
    .then((cache) => [cache, "kept" in localStorage, /kept/.test(document.cookie)])`;
  async function choose(button: string): Promise<unknown> {
    // Everything is stored anew for each choice, because the previous one may have cleared it. The
    // global isOld does not survive a reload and so tells the old document from the new.
    await workspace.evaluate(
      `isOld = true; localStorage.kept = 1; document.cookie = "kept=1"; caches.open("kept").then(() => 0)`,
    );
    const dialog = await open("Force Reload", "clear-cache/triggered", workspace.id);
    assert.match(await readFocus(dialog), /^Stay signed in/);
    if (button === "Cancel") await assertAccessibleInBothThemes(dialog);
    await dialog.click("button", { text: button });
    await waitUntilClosed();
    // Reading the storage before the reload is through could still describe the old page.
    if (button !== "Cancel")
      await workspace.waitFor(`!("isOld" in window) && document.documentElement.dataset.zorbelAppRendered`);
    // An evaluation that fails yields undefined, which makes the wait try again.
    return waitFor("the page's storage", () => workspace.evaluate(STORED).catch(() => undefined));
  }
  assert.deepEqual(await choose("Cancel"), [true, true, true]);
  assert.deepEqual(await choose("Stay signed in"), [false, true, true]);
  assert.deepEqual(await choose("Sign out and reload"), [false, false, false]);
});

test("a dialog that cannot be rendered is closed, so that it does not block the window", async () => {
  await fakeAtoms(await openAbout(), { openDialog: "unknown" });
  await application.waitForOutput(/sent overlay-dialog\/unavailable/);
  await waitUntilClosed();
});

test("a hung or crashed dialog is replaced, but one that keeps crashing is closed", async () => {
  const workspace = await application.page(SECOND);
  let dialog = await openAbout();
  // Reads the current value of the variable dialog, so that must be updated after each
  // replacement. While no live overlay exists, its own id is compared with itself and the wait
  // goes on. The guard's message stays in the output for good, so it is looked for first and ends
  // the loop.
  const waitForReplacement = () =>
    waitFor("the dialog to be replaced or closed", async () => {
      if (application.output.includes("crash-loop guard")) return "closed";
      return ((await findOverlay())?.id ?? dialog.id) !== dialog.id && "replaced";
    });

  await automation.pages.hang(dialog.id);
  await waitForReplacement();
  dialog = await waitForDialog("About Zorbel");
  assert.deepEqual(await describeWindow(), { focusedPage: dialog.id, topmostPage: dialog.id });
  await dialog.press("Escape");
  await waitUntilClosed();
  assert.deepEqual(await describeWindow(), { focusedPage: workspace.id, topmostPage: workspace.id });
  // The counterpart of the first test: with the dialog gone, the same handlers must see both the
  // key and the click.
  await workspace.evaluate("seen = []; onkeydown = onmousedown = ({ type }) => { seen.push(type) }; 0");
  await workspace.press("a");
  await workspace.click("body");
  assert.deepEqual(await workspace.evaluate("seen"), ["keydown", "mousedown"]);

  dialog = await openAbout();
  // Starts at 1 for the page that replaced the hung one. If the first creation still counts, the
  // first crash brings the third creation and the second crash closes the dialog, with replaced at
  // 2. If it no longer counts, one more replacement fits in, which makes 3.
  let replaced = 1;
  // The overlay may be created three times a minute. Whether the first creation still counts depends on how
  // long the tests above took.
  while (true) {
    await automation.pages.crash(dialog.id);
    if ((await waitForReplacement()) === "closed") break;
    dialog = await waitForDialog("About Zorbel");
    replaced += 1;
  }
  assert.ok(replaced >= 2);
  // A real click on the root page shows that the window takes input again after the dialog was
  // given up.
  await window.click('button[aria-label="New tab"]');
  await window.waitFor(`document.querySelectorAll(".tab").length === 1`);
});
