/*
 * Tests the whole menu bar on three platforms by picking items by id and reading back their state,
 * the dispatched actions and the windows. Each test calls `setUpMenu` for a fresh root window and
 * menu bar, then changes state through `root` and looks at the result through `menu`. The cases
 * cover which items a dialog or a policy disables, when the native menu is rebuilt, and how
 * closing and full screen act on the right window.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app, type Input, Menu } from "electron";
import { pressAccelerator } from "../../../runtime/shell/menus/menuControls.ts";
import { BaseWindow } from "../../../runtime/shell/windows/baseWindow.ts";
import { nativeWindow } from "../../../runtime/shell/windows/nativeWindow.ts";
import { PERSISTED_ATOM_KEYS } from "../../store/atomKeys.shared.ts";
import { driveMenu, showWindowForMenus, WORKSPACE } from "../../testing/testMenus.ts";
import { controls, settle } from "../../testing/testRootWindow.ts";

/**
 * The window comes first, because the menu bar is loaded through it and set up against it. On
 * macOS the menu belongs to the application, and elsewhere to the window, so `driveMenu` is told
 * where to look.
 */
async function setUpMenu(t: TestContext, platform: NodeJS.Platform) {
  const root = await showWindowForMenus(t, platform);
  Object.assign(root.page, { getZoomLevel: () => 0 });
  const { menuBar } = await root.load<typeof import("./menuBar.ts")>("../ui/menus/menuBar.ts");
  menuBar.setUp();
  t.after(() => menuBar.tearDown());
  const menu = driveMenu(() => (platform === "darwin" ? "application" : { window: root.window.id }));
  return { root, menuBar, menu };
}

/**
 * Ids in the order of the menu. The lists below are compared as joined strings, so moving an item
 * fails the test just as removing one does.
 */
const EDIT = "undo redo cut copy paste";

// Each row holds the platform, the ids that stay enabled under a dialog, and the checkboxes that a
// policy locks. Linux has no transcription items but is alone in having `showMenuBar`, and only
// macOS has `transparentWindow`.
for (const [platform, underDialog, checkboxes] of [
  [
    "linux",
    `quit ${EDIT} selectAll find minimize contactSupport`,
    "showTrayIcon showMenuBar showServerList showWindowOnUnread flashFrameOnUnread loadWorkspacesOnDemand",
  ],
  [
    "win32",
    `stopTranscribing pauseTranscribing quit ${EDIT} selectAll find minimize contactSupport`,
    "showTrayIcon showServerList minimizeOnClose showWindowOnUnread flashFrameOnUnread loadWorkspacesOnDemand",
  ],
  [
    "darwin",
    `stopTranscribing pauseTranscribing hide hideOthers unhide quit ${EDIT} pasteAndMatchStyle delete selectAll find ` +
      "minimize zoom front contactSupport",
    "showTrayIcon showServerList showWindowOnUnread flashFrameOnUnread loadWorkspacesOnDemand transparentWindow",
  ],
] as const) {
  test(`${platform}: a dialog disables the actions, and an administrator's lock the settings`, async (t) => {
    const { root, menuBar, menu } = await setUpMenu(t, platform);
    const listDisabled = () => menu.list().flatMap(({ id, enabled }) => (enabled ? [] : id));
    // Brings in the optional items and shows that nothing is disabled at first, so what is
    // disabled later comes from the dialog or the lock alone.
    root.setIsUpdateCheckAvailable(true);
    root.setMeeting({ status: "streaming" });
    assert.deepEqual(listDisabled(), []);
    root.setOpenDialog("about");
    assert.equal(menu.listEnabled().join(" "), underDialog);
    root.setOpenDialog(null);

    root.lockRendererAtomWritesToPolicy(PERSISTED_ATOM_KEYS);
    menuBar.refreshApplicationMenu();
    // The platform's own checkboxes come first, followed by four settings that all three platforms
    // share.
    assert.equal(
      listDisabled().join(" "),
      `${checkboxes} launchAtLogin developerMode checkForUpdatesOnStartup shareErrorReports`,
    );
  });
}

test("the update and capture items follow their state and dispatch their actions", async (t) => {
  const { root, menu } = await setUpMenu(t, "win32");
  // One assertion covers both items: `??` goes on to the second id only if the first is missing.
  assert.equal(menu.item("checkForUpdates") ?? menu.item("checkForUpdatesOnStartup"), undefined);
  root.setIsUpdateCheckAvailable(true);
  // "up-to-date" has to come last, since it leaves the item enabled for the pick below.
  for (const [status, label, enabled] of [
    ["checking", "Checking for Updates…", false],
    ["unavailable", "Updates Unavailable (Restart Zorbel)", false],
    ["downloading", "View Update Download…", true],
    ["up-to-date", "Check for Updates…", true],
  ] as const) {
    root.setUpdateOperationStatus(status);
    assert.partialDeepStrictEqual(menu.item("checkForUpdates"), { label, enabled });
  }
  for (const id of ["checkForUpdates", "transcribeMeeting", "recordClip"]) menu.pick(id);
  // These two states swap items: "ready" brings `restartToUpdate`, and "accepted" puts
  // `stopTranscribing` in the place of `transcribeMeeting`.
  root.setUpdateOperationStatus("ready");
  root.setMeeting({ status: "accepted" });
  for (const id of ["restartToUpdate", "stopTranscribing"]) menu.pick(id);
  assert.deepEqual(root.takeDispatched(), [
    "updates/check-for-updates-requested",
    "toolbar/external-transcription-clicked",
    "menu-bar/record-clip-clicked",
    "updates/restart-to-update-requested",
    "toolbar/external-transcription-stop-clicked",
  ]);

  // Once the window is hidden for good, picks neither dispatch anything nor bring it back. Only
  // `quit` still works, and it runs once.
  root.hideRootWindowForTerminalDrain();
  for (const id of ["about", "restartToUpdate", "newTab", "quit"]) menu.pick(id);
  assert.deepEqual([root.takeDispatched(), root.window.isVisible(), root.quit.callCount()], [[], false, 1]);
});

test("workspaces get literal labels and nine accelerators, and one of the two bars stays on", async (t) => {
  const { root, menu } = await setUpMenu(t, "linux");
  // Makes w2 to w10, which with the first workspace is ten. So w9 is the ninth and gets the last
  // shortcut, and w10 gets an empty one.
  const others = Array.from({ length: 9 }, (_, i) => ({
    id: `w${i + 2}`,
    url: `https://w${i + 2}.palvix.test/`,
  }));
  // A single "&" in a menu label marks a shortcut letter, so each one has to appear doubled in the
  // label.
  root.setServers({ ...WORKSPACE, workspaceName: "R&D", accountEmail: "a&b@mail.test" }, ...others);
  assert.partialDeepStrictEqual(["larkspur", "w9", "w10"].map(menu.item), [
    { label: "R&&D (a&&b@mail.test)", accelerator: "Control+Shift+1", checked: true },
    { label: "w9", accelerator: "Control+Shift+9", checked: false },
    { label: "w10", accelerator: "" },
  ]);
  // Two picks give one action, because the first workspace is already the selected one.
  for (const id of ["larkspur", "w9"]) menu.pick(id);
  assert.deepEqual(root.takeDispatched(), ["menu-bar/select-server-clicked"]);
  // With another view in front, no workspace is ticked, even though one was selected before.
  root.desktopStore.set(root.currentViewAtom, "add-new-server");
  assert.equal(menu.item("larkspur")?.checked, false);

  // Hiding one bar disables the item of the other, so the user can't lose both. The second pick
  // brings the bar back for the next row.
  for (const [hidden, kept] of [
    ["showServerList", "showMenuBar"],
    ["showMenuBar", "showServerList"],
  ] as const) {
    menu.pick(hidden);
    assert.equal(menu.item(kept)?.enabled, false);
    menu.pick(hidden);
  }
});

test("the full-screen item also shows and ends the full screen of a page", async (t) => {
  const { root, menu } = await setUpMenu(t, "win32");
  const readState = async () => {
    await root.advanceTime(0);
    return [root.window.isFullScreen(), menu.item("showFullScreen")?.checked];
  };
  nativeWindow(root.window).setHtmlFullScreen(true);
  assert.deepEqual(await readState(), [true, true]);
  // The first pick has to end the full screen that the page began. The next two switch the
  // window's own on and off.
  for (const isFullScreen of [false, true, false]) {
    menu.pick("showFullScreen");
    assert.deepEqual(await readState(), [isFullScreen, isFullScreen]);
  }
});

test("only a changed template is built, and a failed build is tried again", async (t) => {
  const { root, menuBar, menu } = await setUpMenu(t, "linux");
  // Mocked after the setup, so the first build isn't counted. With no implementation given, the
  // real function still runs.
  const build = t.mock.method(Menu, "buildFromTemplate").mock;
  // Changes the badge and the active tab 49 times. Neither is part of the template, so no build
  // may follow.
  for (let badge = 1; badge < 50; badge++) {
    root.setServers({
      ...WORKSPACE,
      badge,
      tabs: [{ id: `${badge}`, title: "", url: WORKSPACE.url, active: true }],
    });
  }
  root.setMeeting({ status: "detected" });
  root.window.maximize();
  assert.equal(build.callCount(), 0);

  // Fails a single build. The next change, to the meeting, means nothing to the Linux menu, so the
  // tick below can only come from trying the failed template again.
  build.mockImplementationOnce(() => assert.fail("out of handles"));
  root.setIsFlashFrameEnabled(true);
  assert.equal(root.countLogged("Could not rebuild the application menu"), 1);
  root.setMeeting({ status: "idle" });
  assert.equal(menu.item("flashFrameOnUnread")?.checked, true);

  // After the teardown, asking for the popup must open nothing.
  menuBar.tearDown();
  menuBar.popupApplicationMenu(root.window, { x: 0, y: 0 });
  assert.equal(controls.menus.readOpen(), undefined);
});

test("with the home tab active, Close closes the window when picked in the menu, but not when Ctrl+W is pressed", async (t) => {
  const { root, menu } = await setUpMenu(t, "linux");
  // Replaced by an empty function, so calls are counted and the window survives for the second
  // half.
  const close = t.mock.method(root.window, "close", () => {}).mock;
  const pressed = { key: "w", code: "KeyW", control: true, shift: false, alt: false, meta: false };
  // True means that the menu took the key press, yet the window must stay open. Picking the same
  // item with the mouse does close it.
  assert.equal(
    pressAccelerator(BaseWindow.fromId(root.window.id), { type: "keyDown", ...pressed } as Input),
    true,
  );
  await settle();
  assert.equal(close.callCount(), 0);
  menu.pick("close");
  await settle();
  assert.equal(close.callCount(), 1);
});

test("macOS: a declined restart unticks the box, and Close spares windows that are not the root's", async (t) => {
  const { root, menu } = await setUpMenu(t, "darwin");
  // Stubbed so that a wrong result shows up as a call count and doesn't restart the test process.
  const relaunch = t.mock.method(app, "relaunch", () => {}).mock;
  root.publishNativeScreenSharingState({ ...root.NO_SCREEN_SHARING, isSharing: true });
  menu.pick("transparentWindow");
  await settle();
  // An answer that names no button counts as declining, so the setting must go back to false along
  // with the tick.
  controls.messageBoxes.answer(controls.messageBoxes.list()[0]!.id, {});
  await settle();
  assert.equal(menu.item("transparentWindow")?.checked, false);
  assert.deepEqual(
    [root.desktopStore.get(root.isTransparentWindowEnabledAtom), relaunch.callCount()],
    [false, 0],
  );

  const { BrowserWindow } = await import("../../testing/testElectron.ts");
  // A window without a parent must survive Close, while a child of the root window is destroyed.
  // The root window stays visible both times.
  for (const parent of [undefined, root.window]) {
    const other = new BrowserWindow({ parent });
    other.show();
    await settle();
    menu.pick("close");
    await settle();
    assert.deepEqual([other.isDestroyed(), root.window.isVisible()], [parent !== undefined, true]);
    // The menu left this window open, so the test removes it before the next round.
    if (!parent) other.destroy();
  }
});
