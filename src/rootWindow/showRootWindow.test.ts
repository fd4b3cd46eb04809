import assert from "node:assert/strict";
import { test } from "node:test";
import { app } from "electron";
import { nativeWindow } from "../../runtime/shell/windows/nativeWindow.ts";
import { controls, createTestRootWindow, settle, type TestRootWindow } from "../testing/testRootWindow.ts";

const BOUNDS = { x: 100, y: 120, width: 900, height: 700 };

function storeMaximizedState(root: TestRootWindow): void {
  root.setRootWindowState({ ...root.readStoredState(), maximized: true, normal: false, bounds: BOUNDS });
}

const launches: [NodeJS.Platform, "--start-hidden" | "at login", hasTray: boolean, isShown: boolean][] = [
  ["win32", "--start-hidden", true, false],
  ["win32", "--start-hidden", false, true],
  ["linux", "--start-hidden", false, true],
  ["darwin", "at login", false, false],
];
for (const [platform, how, hasTray, isShown] of launches) {
  test(`${platform}: a launch ${how} ${hasTray ? "with" : "without"} the tray ${isShown ? "shows" : "hides"} the window`, async (t) => {
    const root = await createTestRootWindow(t, platform);
    root.setIsTrayIconEnabled(hasTray);
    if (how === "--start-hidden") app.commandLine.appendSwitch("start-hidden");
    controls.system.setLoginItems({ openAtLogin: true, wasOpenedAtLogin: how === "at login" });
    root.captureLoginItemLaunchState();
    const shown = t.mock.fn();
    root.window.on("show", shown);

    assert.equal(root.presentRootWindowUnderLaunchSplash(), isShown);
    await root.show();
    assert.equal(shown.mock.callCount(), isShown ? 1 : 0);
  });
}

test("keeps the maximised state through a hidden start and applies it when the window is revealed", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  app.commandLine.appendSwitch("start-hidden");
  storeMaximizedState(root);
  await root.show();
  assert.deepEqual([root.window.isVisible(), root.readStoredState().maximized], [false, true]);

  await root.revealRootWindowForUserActivation();
  await settle();
  assert.deepEqual([root.window.isMaximized(), root.window.getNormalBounds()], [true, BOUNDS]);
  root.window.unmaximize();
  assert.equal(root.readStoredState().maximized, false);
});

for (const platform of ["linux", "win32", "darwin"] as const) {
  const interruptions: Record<string, (root: TestRootWindow) => void> = {
    minimised: (root) => root.window.minimize(),
    "showing a video in full screen": (root) => nativeWindow(root.window).setHtmlFullScreen(true),
  };
  for (const [name, interrupt] of Object.entries(interruptions)) {
    test(`${platform}: a maximised window is saved as maximised while it is ${name}`, async (t) => {
      const root = await createTestRootWindow(t, platform);
      await root.show();
      root.window.maximize();
      interrupt(root);
      await root.advanceTime(1);
      await root.advanceTime(1000);
      assert.equal(root.window.isMaximized(), false);
      const { maximized, visible } = root.readStoredState();
      assert.deepEqual({ maximized, visible }, { maximized: true, visible: true });
      root.hideRootWindowForTerminalDrain();
      assert.equal(root.readStoredState().maximized, true);
    });
  }
}

test("a reveal requested during a background launch shows the window once it is ready", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  app.commandLine.appendSwitch("start-hidden");
  storeMaximizedState(root);
  await root.revealRootWindowForUserActivation();
  assert.equal(root.window.isVisible(), false);
  await root.show();
  assert.deepEqual([root.window.isFocused(), root.window.isMaximized()], [true, true]);
});

for (const action of ["close", "minimize", "cover"] as const) {
  test(`start-up does not show the window again if the user chose to ${action} it during the splash`, async (t) => {
    const root = await createTestRootWindow(t, "darwin");
    root.presentRootWindowUnderLaunchSplash();
    if (action === "cover") controls.windows.setCovered(root.window.id, true);
    else root.window[action]();
    await root.show();
    assert.equal(root.window.isVisible(), false);
  });
}

test("without the splash, shows the window on document load and undoes a move by macOS", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  root.setRootWindowState({ ...root.readStoredState(), bounds: BOUNDS });
  root.window.once("show", () => root.window.setPosition(0, 40));
  const shown = root.showRootWindow();
  await root.finishDocument();
  assert.equal(root.window.isVisible(), true);
  await Promise.all([shown, root.finishLoad()]);
  await settle();
  assert.deepEqual(root.window.getBounds(), BOUNDS);
});

test("tries a page that never mounts three times for 20 s each, hiding the splash on the first failure", async (t) => {
  const root = await createTestRootWindow(t);
  root.presentRootWindowUnderLaunchSplash();
  const failed = assert.rejects(root.showRootWindow(), /the renderer never mounted the app shell/);
  for (const attempt of [1, 2, 3]) {
    await root.advanceTime(5000);
    await root.finishDocument();
    root.page.ipc.emit("root-window/renderer-ready", {}, "not what the channel takes");
    await root.advanceTime(19_999);
    assert.equal(root.countLogged("Failed to load app shell"), attempt - 1);
    await root.advanceTime(1);
    assert.equal(root.countLogged("shell-load-failed"), 1);
    await root.advanceTime(499);
    assert.equal(root.page.loads.length, attempt);
    await root.advanceTime(1);
  }
  await failed;
  assert.equal(root.page.loads.length, 3);
});

test("saves the bounds once a drag ends, and on quit saves the state from before the window was hidden", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const { bounds } = root.readStoredState();
  for (const x of [10, 20, 30]) {
    root.window.setBounds({ ...BOUNDS, x });
    await root.advanceTime(999);
  }
  assert.deepEqual(root.readStoredState().bounds, bounds);
  await root.advanceTime(1);
  assert.equal(root.readStoredState().bounds.x, 30);

  root.window.setBounds(BOUNDS);
  root.window.setFullScreen(true);
  await root.advanceTime(0);
  root.hideRootWindowForTerminalDrain();
  root.checkpointRootWindowState();
  await root.flushPendingWindowStateChanges();
  const { visible, fullscreen, bounds: last } = root.readStoredState();
  assert.deepEqual([root.window.isVisible(), visible, fullscreen, last], [false, true, false, BOUNDS]);
});

test("macOS: a quit from the full screen that the user chose keeps the window's size and place", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  await root.show();
  root.window.minimize();
  root.window.restore();
  root.window.setBounds(BOUNDS);
  await root.advanceTime(1000);
  controls.windows.setFullScreen(root.window.id, true);
  await root.advanceTime(1);
  assert.equal(root.readStoredState().fullscreen, true);
  root.hideRootWindowForTerminalDrain();
  assert.deepEqual(root.readStoredState().bounds, BOUNDS);
});

test("a quit before the saved state is applied does not overwrite it", async (t) => {
  const root = await createTestRootWindow(t);
  storeMaximizedState(root);
  const stored = root.readStoredState();
  root.checkpointRootWindowState();
  root.hideRootWindowForTerminalDrain();
  assert.equal(root.presentRootWindowUnderLaunchSplash(), false);
  await root.show();
  assert.deepEqual([root.window.isVisible(), root.readStoredState()], [false, stored]);
});

test("keeps the window's size when Windows rescales it for a display with another scale factor", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  const display = controls.displays.add({
    bounds: { x: 1920, y: 0, width: 1600, height: 900 },
    scaleFactor: 2,
  });
  t.after(() => controls.displays.remove(display.id));
  const bounds = { ...BOUNDS, x: 2000 };
  root.setRootWindowState({ ...root.readStoredState(), bounds });
  const rescaleOn = (event: string) =>
    root.window.once(event as "move", () => root.window.setSize(1800, 1400));
  rescaleOn("move");
  rescaleOn("show");
  root.presentRootWindowUnderLaunchSplash();
  assert.deepEqual(root.window.getBounds(), bounds);

  root.window.hide();
  rescaleOn("show");
  await root.revealRootWindowForUserActivation();
  assert.deepEqual(root.window.getBounds(), bounds);
});

test("the Linux menu bar follows its setting", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  assert.deepEqual([root.looks.menuBarVisible, root.looks.autoHideMenuBar], [true, false]);
  root.setIsMenuBarEnabled(false);
  assert.deepEqual([root.looks.menuBarVisible, root.looks.autoHideMenuBar], [false, true]);
});
