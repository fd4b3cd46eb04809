import assert from "node:assert/strict";
import { test } from "node:test";
import { app, BrowserWindow, nativeImage, Tray } from "electron";
import { enterLinuxSession } from "../testing/nativePrograms/testLinuxSession.ts";
import { controls, createTestRootWindow, settle, type TestRootWindow } from "../testing/testRootWindow.ts";

type Outcome = "stays" | "hides" | "is minimized" | "quits";

async function close({ window, quit }: TestRootWindow): Promise<Outcome> {
  window.close();
  await settle();
  if (quit.callCount() > 0) return "quits";
  if (window.isMinimized()) return "is minimized";
  return window.isVisible() ? "stays" : "hides";
}

type Condition = "tray setting" | "tray icon" | "destroyed tray icon" | "minimize on close";

const closes: [NodeJS.Platform, Condition[], Outcome][] = [
  ["darwin", ["minimize on close"], "hides"],
  ["win32", ["minimize on close", "tray setting", "tray icon"], "is minimized"],
  ["win32", ["tray setting", "tray icon"], "hides"],
  ["win32", ["tray setting"], "quits"],
  ["win32", ["tray setting", "destroyed tray icon"], "quits"],
  ["linux", ["tray setting", "tray icon"], "hides"],
  ["linux", ["tray icon", "minimize on close"], "quits"],
];
for (const [platform, given, outcome] of closes) {
  test(`${platform} with ${given.join(", ")}: the closed window ${outcome}`, async (t) => {
    const root = await createTestRootWindow(t, platform);
    await root.show();
    root.setIsTrayIconEnabled(given.includes("tray setting"));
    root.setIsMinimizeOnCloseEnabled(given.includes("minimize on close"));
    const tray = new Tray(nativeImage.createEmpty());
    if (given.some((condition) => condition.endsWith("tray icon"))) root.setActiveTrayIcon(tray);
    if (given.includes("destroyed tray icon")) tray.destroy();
    assert.equal(await close(root), outcome);
  });
}

for (const [desktop, variables] of Object.entries({
  Wayland: { XDG_SESSION_TYPE: "wayland" },
  "GNOME on X11": { XDG_SESSION_TYPE: "x11", XDG_CURRENT_DESKTOP: "GNOME-Classic:GNOME" },
})) {
  test(`${desktop}: the closed window hides only if the desktop has a tray`, async (t) => {
    const session = enterLinuxSession(t, variables);
    const root = await createTestRootWindow(t);
    await root.show();
    root.setIsTrayIconEnabled(true);
    root.setActiveTrayIcon(new Tray(nativeImage.createEmpty()));
    root.window.close();
    while (root.quit.callCount() === 0) await settle();
    assert.equal(root.window.isVisible(), true);

    session.addTray();
    root.window.close();
    while (root.window.isVisible()) await settle();
    assert.equal(root.quit.callCount(), 1);
  });
}

for (const desktop of ["GNOME-Flashback:GNOME", "Budgie:GNOME"]) {
  test(`${desktop} on X11: the closed window hides, although D-Bus may not know the tray`, async (t) => {
    enterLinuxSession(t, { XDG_SESSION_TYPE: "x11", XDG_CURRENT_DESKTOP: desktop });
    const root = await createTestRootWindow(t);
    await root.show();
    root.setIsTrayIconEnabled(true);
    root.setActiveTrayIcon(new Tray(nativeImage.createEmpty()));
    assert.equal(await close(root), "hides");
  });
}

for (const platform of ["darwin", "linux"] as const) {
  test(`${platform}: child windows are hidden and shown with the window`, async (t) => {
    const root = await createTestRootWindow(t, platform);
    await root.show();
    const children = [1, 2, 3].map(() => new BrowserWindow({ parent: root.window, show: false }));
    for (const child of children) root.trackWindowPresence(child);
    children[0]!.show();
    const readVisible = () => [root.window, ...children].map((window) => window.isVisible());
    await root.hideRootWindowForUserActivation();
    root.showWithParent(children[1]!);
    assert.deepEqual(readVisible(), [false, false, false, false]);
    assert.deepEqual(root.listWindowsThatUnhide(), []);
    await root.revealRootWindowForUserActivation();
    assert.deepEqual(readVisible(), [true, true, true, false]);
  });
}

test("if the close handler throws, keeps the window open during a screen share and otherwise quits", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  await root.show();
  t.mock.method(root.window, "blur", () => assert.fail("blur failed"));
  root.publishNativeScreenSharingState({ ...root.NO_SCREEN_SHARING, isSharing: true });
  assert.equal(await close(root), "stays");
  root.publishNativeScreenSharingState(root.NO_SCREEN_SHARING);
  assert.equal(await close(root), "quits");
});

test("waits at most 3 s to leave full screen before hiding, and a later reveal cancels the hide", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  await root.show();
  root.window.setFullScreen(true);
  await root.advanceTime(0);
  controls.windows.setFullScreenDelay(60_000);

  for (const hide of [() => root.window.close(), root.hideRootWindowForUserActivation]) {
    void hide();
    await root.advanceTime(1500);
    await root.revealRootWindowForUserActivation();
    await root.advanceTime(1500);
    assert.equal(root.window.isVisible(), true);

    void hide();
    await root.advanceTime(2999);
    assert.equal(root.window.isVisible(), true);
    await root.advanceTime(1);
    assert.equal(root.window.isVisible(), false);
    await root.revealRootWindowForUserActivation();
  }
});

test("macOS: a quit hides a full-screen window only once it has left full screen, without waiting", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  await root.show();
  root.window.setFullScreen(true);
  await root.advanceTime(0);
  controls.windows.setFullScreenDelay(700);
  // As while a modal dialog is open.
  root.window.setFullScreenable(false);
  root.hideRootWindowForTerminalDrain();
  assert.equal(root.isRootWindowInTerminalDrain(), true);
  await root.advanceTime(699);
  assert.deepEqual([root.window.isVisible(), root.window.isFullScreen()], [true, true]);
  await root.advanceTime(1);
  assert.deepEqual([root.window.isVisible(), root.window.isFullScreen()], [false, false]);
});

test("a window that was hidden before macOS reports that it was shown counts as hidden", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  await root.show();
  await close(root);
  root.window.emit("show");
  assert.equal(root.isWindowHidden(root.window), true);
});

test("a focus request moves the window on screen and focuses it, except during shutdown", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const initialBounds = root.window.getBounds();
  const askForFocus = async () => {
    root.window.hide();
    root.dispatch({
      type: "workspace-view/focus-requested",
      payload: { url: "https://a.example/", view: "server" },
    });
    await settle();
    return root.window.isFocused();
  };
  root.window.setPosition(5000, 100);
  assert.equal(await askForFocus(), true);
  assert.deepEqual(root.window.getBounds(), initialBounds);
  root.claimTerminalAction("relaunch");
  assert.equal(await askForFocus(), false);
});

test("a dialog or a reveal moves the window back from a display that is gone", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const initialBounds = root.window.getBounds();
  const { showMessageBoxInFront } = await root.load<typeof import("../platform/messageBoxInFront.ts")>(
    "../platform/messageBoxInFront.ts",
  );
  const reveals: [leave: () => void, reveal: () => Promise<unknown>][] = [
    [() => root.window.hide(), async () => void showMessageBoxInFront({ message: "" }, root.window)],
    [() => root.window.minimize(), root.revealRootWindowForUserActivation],
  ];
  for (const [leave, reveal] of reveals) {
    root.window.setPosition(5000, 100);
    leave();
    await reveal();
    assert.deepEqual([root.window.isVisible(), root.window.getBounds()], [true, initialBounds]);
  }
});

test("a reveal leaves a window that is partly off screen where it is", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const { width, height } = root.window.getBounds();
  root.window.setPosition(1500, 100);
  await root.hideRootWindowForUserActivation();
  await root.revealRootWindowForUserActivation();
  assert.deepEqual(root.window.getBounds(), { x: 1500, y: 100, width, height });
});

test("on macOS, a reveal brings the window in front of the active application", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  await root.show();
  controls.windows.blur(root.window.id);
  root.window.focus();
  assert.equal(root.window.isFocused(), false);
  await root.revealRootWindowForUserActivation();
  assert.ok(root.window.isFocused());
});

test("on Windows, a reveal puts the window in front of the browser, which keeps the focus", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  await root.show();
  const browser = controls.windows.openForeign({ title: "Browser" });
  t.after(() => controls.windows.close(browser));
  const readFrontWindow = () => controls.windows.list().at(-1)!.id;
  for (const leave of [() => {}, () => root.window.minimize(), () => root.window.hide()]) {
    leave();
    controls.windows.focus(browser);
    root.window.show();
    root.window.focus();
    assert.equal(readFrontWindow(), browser);
    await root.revealRootWindowForUserActivation();
    assert.deepEqual([readFrontWindow(), root.window.isAlwaysOnTop()], [root.window.id, false]);
    assert.equal(root.window.isFocused(), false);
  }
});

test("closes the window and removes its listeners only after the quit flush", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  await root.show();
  assert.throws(root.allowRootWindowCloseForUpdateInstall, /before quit preparation/);
  app.emit("before-quit");
  assert.deepEqual([await close(root), root.isRootWindowInTerminalDrain()], ["hides", false]);

  root.allowRootWindowTeardownAfterQuitFlush();
  app.emit("before-quit");
  assert.deepEqual([root.window.listenerCount("move"), root.isRootWindowInTerminalDrain()], [0, true]);
  root.allowRootWindowCloseForUpdateInstall();
  root.window.close();
  await settle();
  assert.equal(root.window.isDestroyed(), true);
});
