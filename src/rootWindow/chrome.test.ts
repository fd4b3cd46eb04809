/*
 * Checks which colours and backdrop material the root window and its page end up with when the OS
 * theme, the workspace scheme or the launch splash changes. The tests change the simulated OS
 * through `controls`, set the workspace scheme on the root window, and compare one combined
 * snapshot from `describeChrome`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { controls, createTestRootWindow, settle, type TestRootWindow } from "../testing/testRootWindow.ts";

/**
 * The snapshot order is material, window background, caption button background, caption symbols,
 * page scheme. The last is undefined while the page follows the OS.
 */
function describeChrome({ looks, page }: TestRootWindow) {
  const { color, symbolColor } = looks.titleBarOverlay as Electron.TitleBarOverlay;
  return [looks.backgroundMaterial, looks.backgroundColor, color, symbolColor, page.dataset.colorScheme];
}

/**
 * Waits after the change so that the theme handlers and the asynchronous page script have finished
 * before a test reads the result.
 */
async function setSystemTheme(theme: Parameters<typeof controls.theme.set>[0]): Promise<void> {
  controls.theme.set(theme);
  await settle();
}

test("uses the Windows backdrop only if the workspace and OS schemes match and transparency is allowed", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  const materials = t.mock.method(root.window, "setBackgroundMaterial").mock;
  await setSystemTheme({ dark: true });
  root.setRootChromeScheme("dark");
  assert.deepEqual(describeChrome(root), ["tabbed", "#00000000", "#00000000", "#ffffff", undefined]);
  // The backdrop was already requested when the window was created, and light to dark keeps both
  // schemes equal, so no call is needed.
  assert.equal(materials.callCount(), 0);

  root.setRootChromeScheme("light");
  assert.deepEqual(describeChrome(root), ["none", "#ebebe8", "#ebebe8", "#1c1d22", "light"]);
  root.setRootChromeScheme(null);
  assert.deepEqual(describeChrome(root), ["tabbed", "#00000000", "#00000000", "#ffffff", undefined]);

  await setSystemTheme({ reducedTransparency: true });
  assert.deepEqual(describeChrome(root), ["none", "#0b0b0f", "#0b0b0f", "#ffffff", undefined]);
  controls.preferences.setColor("window", "#202040FF");
  controls.preferences.setColor("window-text", "#FFFF00FF");
  await setSystemTheme({ reducedTransparency: false, highContrast: true });
  // The system colours arrive as #RRGGBBAA and lose their last two digits: #202040FF becomes
  // #202040.
  assert.deepEqual(describeChrome(root), ["none", "#202040", "#202040", "#FFFF00", undefined]);
});

test("uses no backdrop on older Windows, and sets the page's scheme again on dom-ready", async (t) => {
  // Build 19045 is below the 22621 that the backdrop needs, so the material stays "auto"
  // throughout.
  const root = await createTestRootWindow(t, "win32", "10.0.19045");
  assert.deepEqual(describeChrome(root), ["auto", "#ebebe8", "#ebebe8", "#1c1d22", undefined]);
  // Fails only the first script, so the one sent on `dom-ready` reaches the page.
  t.mock.method(root.page.mainFrame, "executeJavaScript", () => assert.fail("The frame is gone"), {
    times: 1,
  });
  root.setRootChromeScheme("dark");
  await settle();
  assert.equal(root.countLogged("Could not apply the workspace theme"), 1);
  root.page.emit("dom-ready");
  assert.deepEqual(describeChrome(root), ["auto", "#0b0b0f", "#0b0b0f", "#ffffff", "dark"]);
});

test("keeps the splash colour on the window until the splash is hidden", async (t) => {
  const root = await createTestRootWindow(t, "win32", "10.0.19045");
  root.presentRootWindowUnderLaunchSplash();
  root.setRootChromeScheme("dark");
  // The page takes the dark scheme at once; only the native colours wait for the splash.
  assert.deepEqual(describeChrome(root), ["auto", "#FF006B", "#FF006B", "#ffffff", "dark"]);
  root.releaseLaunchSplashAfterShellFailure();
  await root.advanceTime(2250);
  assert.deepEqual(describeChrome(root), ["auto", "#0b0b0f", "#0b0b0f", "#ffffff", "dark"]);
});
