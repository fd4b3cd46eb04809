import assert from "node:assert/strict";
import { test } from "node:test";
import { app } from "electron";
import { controls, createTestRootWindow, settle, type TestRootWindow } from "../testing/testRootWindow.ts";

const PLACE = { x: 100, y: 120, width: 900, height: 700 };

function leaveMaximized(root: TestRootWindow): void {
  root.setRootWindowState({ ...root.readStoredState(), maximized: true, normal: false, bounds: PLACE });
}

const launches: [NodeJS.Platform, "--start-hidden" | "at login", hasTray: boolean, isShown: boolean][] = [
  ["win32", "--start-hidden", true, false],
  ["win32", "--start-hidden", false, true],
  ["linux", "--start-hidden", false, true],
  ["darwin", "at login", false, false],
];
for (const [platform, how, hasTray, isShown] of launches) {
  test(`${platform}: a launch ${how} ${hasTray ? "with" : "without"} the tray`, async (t) => {
    const root = await createTestRootWindow(t, platform);
    root.setIsTrayIconEnabled(hasTray);
    if (how === "--start-hidden") app.commandLine.appendSwitch("start-hidden");
    controls.system.setLoginItems({ wasOpenedAtLogin: how === "at login" });
    root.captureLoginItemLaunchState();
    const shown = t.mock.fn();
    root.window.on("show", shown);

    assert.equal(root.presentRootWindowUnderLaunchSplash(), isShown);
    await root.show();
    assert.equal(shown.mock.callCount(), isShown ? 1 : 0);
  });
}

test("a maximised window that starts hidden is remembered so, and is maximised when it is called", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  app.commandLine.appendSwitch("start-hidden");
  leaveMaximized(root);
  await root.show();
  assert.deepEqual([root.window.isVisible(), root.readStoredState().maximized], [false, true]);

  await root.revealRootWindowForUserActivation();
  assert.deepEqual([root.window.isMaximized(), root.window.getNormalBounds()], [true, PLACE]);
  root.window.unmaximize();
  assert.equal(root.readStoredState().maximized, false);
});

test("whoever calls the window during a background launch gets it once it is ready", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  app.commandLine.appendSwitch("start-hidden");
  leaveMaximized(root);
  await root.revealRootWindowForUserActivation();
  assert.equal(root.window.isVisible(), false);
  await root.show();
  assert.deepEqual([root.window.isFocused(), root.window.isMaximized()], [true, true]);
});

for (const action of ["close", "minimize"] as const) {
  test(`a start doesn't bring back a window that the person chose to ${action} under the splash`, async (t) => {
    const root = await createTestRootWindow(t, "darwin");
    root.presentRootWindowUnderLaunchSplash();
    root.window[action]();
    await root.show();
    assert.equal(root.window.isVisible(), false);
  });
}

test("without the splash the window shows with its document, and macOS doesn't get to move it", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  root.setRootWindowState({ ...root.readStoredState(), bounds: PLACE });
  root.window.once("show", () => root.window.setPosition(0, 40));
  const shown = root.showRootWindow();
  await root.finishDocument();
  assert.equal(root.window.isVisible(), true);
  await Promise.all([shown, root.finishLoad()]);
  await settle();
  assert.deepEqual(root.window.getBounds(), PLACE);
});

test("a page that never mounts has three attempts of 20 s from its document, and the splash leaves at the first", async (t) => {
  const root = await createTestRootWindow(t);
  root.presentRootWindowUnderLaunchSplash();
  const failed = assert.rejects(root.showRootWindow(), /the renderer never mounted the app shell/);
  for (const attempt of [1, 2, 3]) {
    await root.pass(5000);
    await root.finishDocument();
    root.page.ipc.emit("root-window/renderer-ready", {}, "not what the channel takes");
    await root.pass(19_999);
    assert.equal(root.countLogged("Failed to load app shell"), attempt - 1);
    await root.pass(1);
    assert.equal(root.countLogged("shell-load-failed"), 1);
    await root.pass(499);
    assert.equal(root.page.loads.length, attempt);
    await root.pass(1);
  }
  await failed;
  assert.equal(root.page.loads.length, 3);
});

test("a drag is stored where it ends, and a quit stores the window as it was before", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const { bounds } = root.readStoredState();
  for (const x of [10, 20, 30]) {
    root.window.setBounds({ ...PLACE, x });
    await root.pass(999);
  }
  assert.deepEqual(root.readStoredState().bounds, bounds);
  await root.pass(1);
  assert.equal(root.readStoredState().bounds.x, 30);

  root.window.setBounds(PLACE);
  root.window.setFullScreen(true);
  await root.pass(0);
  root.hideRootWindowForTerminalDrain();
  root.checkpointRootWindowState();
  await root.flushPendingWindowStateChanges();
  const { visible, fullscreen, bounds: last } = root.readStoredState();
  assert.deepEqual([root.window.isVisible(), visible, fullscreen, last], [false, true, false, PLACE]);
});

test("a quit before the window had its place leaves the stored one alone", async (t) => {
  const root = await createTestRootWindow(t);
  leaveMaximized(root);
  const stored = root.readStoredState();
  root.checkpointRootWindowState();
  root.hideRootWindowForTerminalDrain();
  assert.equal(root.presentRootWindowUnderLaunchSplash(), false);
  await root.show();
  assert.deepEqual([root.window.isVisible(), root.readStoredState()], [false, stored]);
});

test("a window keeps its size on a display of another scale, although Windows converts it on the way", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  const display = controls.displays.add({
    bounds: { x: 1920, y: 0, width: 1600, height: 900 },
    scaleFactor: 2,
  });
  t.after(() => controls.displays.remove(display.id));
  const bounds = { ...PLACE, x: 2000 };
  root.setRootWindowState({ ...root.readStoredState(), bounds });
  root.window.once("move", () => root.window.setSize(1800, 1400));
  root.presentRootWindowUnderLaunchSplash();
  assert.deepEqual(root.window.getBounds(), bounds);
});

test("the menu bar of Linux follows its setting", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  assert.deepEqual([root.looks.menuBarVisible, root.looks.autoHideMenuBar], [true, false]);
  root.setIsMenuBarEnabled(false);
  assert.deepEqual([root.looks.menuBarVisible, root.looks.autoHideMenuBar], [false, true]);
});
