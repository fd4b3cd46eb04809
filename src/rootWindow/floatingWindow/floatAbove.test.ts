import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app, type BrowserWindow, dialog } from "electron";
import { BrowserWindow as TestWindow } from "../../testing/testElectron.ts";
import { controls, createTestRootWindow, settle } from "../../testing/testRootWindow.ts";

/** Shows the root window and a popup, then hides the app with Command+H. */
async function start(t: TestContext, prepare: (root: BrowserWindow) => void = () => {}) {
  const root = await createTestRootWindow(t, "darwin");
  const { createFloatingBrowserWindow } = await root.load<typeof import("./floatingAppearance.ts")>(
    "../rootWindow/floatingWindow/floatingAppearance.ts",
  );
  const { showFloating } = await root.load<typeof import("./floatAbove.ts")>(
    "../rootWindow/floatingWindow/floatAbove.ts",
  );
  await root.show();
  const popup = new TestWindow({ show: false }) as unknown as BrowserWindow;
  root.trackWindowPresence(popup);
  popup.show();
  const floating = createFloatingBrowserWindow({ opaqueColor: "#000000" });
  t.after(() => {
    for (const window of [popup, floating]) window.destroy();
    app.show();
  });
  prepare(root.window);
  await root.advanceTime(0);
  return { root, popup, floating, showFloating };
}

test("a floating window appears after Command+H, and the others return when the user does", async (t) => {
  const { root, popup, floating, showFloating } = await start(t);
  const readVisible = () => [floating, root.window, popup].map((window) => window.isVisible());
  app.hide();
  showFloating(floating);
  assert.deepEqual(readVisible(), [true, false, false]);
  assert.ok(root.isWindowHidden(root.window));

  app.focus({ steal: true });
  await settle();
  assert.deepEqual([...readVisible(), popup.isFocused()], [true, true, true, true]);

  // The floating window is on screen this time.
  app.hide();
  await settle();
  assert.deepEqual(readVisible(), [true, false, false]);
  await root.revealRootWindowForUserActivation();
  await settle();
  assert.deepEqual([...readVisible(), root.window.isFocused()], [true, true, true, true]);
});

test("leaves the app hidden while a dialog is open, which hiding its window would cancel", async (t) => {
  const { root, floating, showFloating } = await start(
    t,
    (window) => void dialog.showMessageBox(window, { message: "?" }),
  );
  const readVisible = () => [floating, root.window].map((window) => window.isVisible());
  app.hide();
  showFloating(floating);
  await settle();
  assert.deepEqual(readVisible(), [false, false]);
  app.focus({ steal: true });
  assert.deepEqual(readVisible(), [true, true]);
  assert.equal(controls.messageBoxes.list().length, 1);
});

test("leaves the app hidden while no floating window is shown, and a hidden root window closed", async (t) => {
  const { root, floating, showFloating } = await start(t);
  showFloating(floating);
  floating.hide();
  root.hideWindow(root.window);
  app.hide();
  assert.ok(app.isHidden());
  showFloating(floating);
  app.focus({ steal: true });
  await settle();
  assert.equal(root.window.isVisible(), false);
});

for (const [state, prepare, isKept] of [
  ["in full screen", (root) => root.setFullScreen(true), (root) => root.isFullScreen()],
  ["minimized", (root) => root.minimize(), (root) => root.isMinimized()],
] as [string, (root: BrowserWindow) => void, (root: BrowserWindow) => boolean][]) {
  test(`does not hide a root window that is ${state}`, async (t) => {
    const { root, floating, showFloating } = await start(t, prepare);
    app.hide();
    showFloating(floating);
    await settle();
    assert.ok(floating.isVisible());
    assert.ok(isKept(root.window));
    assert.equal(root.isWindowHidden(root.window), false);
  });
}
