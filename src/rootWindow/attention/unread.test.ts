import assert from "node:assert/strict";
import { test } from "node:test";
import { app, nativeImage } from "electron";
import type { Server } from "../../servers/server.shared.ts";
import { controls, createTestRootWindow, settle, type TestRootWindow } from "../../testing/testRootWindow.ts";
import { getTrayIconPath, getWindowsTaskbarBadgePath } from "./iconImages.ts";

function setBadge(root: TestRootWindow, badge: Server["badge"]): void {
  root.setServers({ url: "https://a.example/", badge });
}

const readImage = (file: string | undefined) => nativeImage.createFromPath(file!).toPNG();

test("shows a hidden window, without focusing it, only when the unread count increases", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  root.setIsShowWindowOnUnreadChangedEnabled(true);
  app.commandLine.appendSwitch("start-hidden");
  setBadge(root, 5);
  await root.show();
  const steps = [
    [5, false],
    [3, false],
    ["•", false],
    [1, true],
    [undefined, false],
    ["•", true],
  ] as const;
  for (const [badge, isShown] of steps) {
    setBadge(root, badge);
    assert.deepEqual([root.window.isVisible(), root.window.isFocused()], [isShown, false], `at ${badge}`);
    root.hideWindow(root.window);
  }
  root.window.show();
  root.window.minimize();
  setBadge(root, 7);
  assert.equal(root.window.isMinimized(), true);

  root.window.restore();
  controls.windows.setCovered(root.window.id, true);
  setBadge(root, 8);
  assert.equal(root.window.isVisible(), false, "a covered window stays behind the others");
});

test("what was unread before the start draws no attention when a workspace first reports it", async (t) => {
  const root = await createTestRootWindow(t, "darwin");
  root.setIsShowWindowOnUnreadChangedEnabled(true);
  app.commandLine.appendSwitch("start-hidden");
  const urls = ["https://a.example/", "https://b.example/"] as const;
  root.setServers(...urls.map((url) => ({ url })));
  await root.show();
  const report = (url: string, badge?: Server["badge"]) => {
    root.dispatch({ type: "workspace-view/unread-changed", payload: { url, badge } });
    return root.window.isVisible();
  };
  assert.deepEqual([report(urls[0], 5), report(urls[1]), report(urls[1], 1)], [false, false, true]);
});

test("flashes an unfocused window until it is focused or nothing is unread", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const flashesAt = (badge: Server["badge"]) => {
    setBadge(root, badge);
    return root.looks.flashing;
  };
  root.window.blur();
  assert.equal(flashesAt(1), false);
  root.setIsFlashFrameEnabled(true);
  assert.deepEqual([flashesAt(2), flashesAt(undefined), flashesAt("•")], [true, false, true]);
  root.window.focus();
  await settle();
  assert.equal(flashesAt(3), false);
});

test("flashes a minimised window on Windows instead of showing it", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  root.setIsShowWindowOnUnreadChangedEnabled(true);
  root.setIsFlashFrameEnabled(true);
  await root.show();
  root.window.minimize();
  setBadge(root, 1);
  assert.deepEqual([root.looks.flashing, root.window.isMinimized()], [true, true]);
});

test("shows the unread count as a Windows taskbar overlay and reapplies it when the window is shown", async (t) => {
  const root = await createTestRootWindow(t, "win32");
  await root.show();
  const descriptions = [
    [1, "1 unread notification"],
    ["•", "Unread messages"],
    [12, "12 unread notifications"],
  ] as const;
  for (const [badge, description] of descriptions) {
    setBadge(root, badge);
    assert.equal(root.looks.overlayIcon?.description, description);
    assert.deepEqual(root.looks.overlayIcon.image.toPNG(), readImage(getWindowsTaskbarBadgePath(badge)));
  }
  root.window.hide();
  root.looks.overlayIcon = undefined;
  root.window.show();
  assert.ok(root.looks.overlayIcon);

  t.mock.method(nativeImage, "createFromPath", nativeImage.createEmpty);
  setBadge(root, 2);
  assert.deepEqual(
    [root.looks.overlayIcon, root.countLogged("Could not load Windows taskbar")],
    [undefined, 1],
  );
});

test("shows the unread count in the Linux window icon and retries an image that failed to load", async (t) => {
  const root = await createTestRootWindow(t);
  await root.show();
  const shows = (badge: Server["badge"]) =>
    (root.looks.icon as Electron.NativeImage)
      .toPNG()
      .equals(readImage(getTrayIconPath({ platform: "linux", badge })));
  t.mock.method(nativeImage, "createFromPath", nativeImage.createEmpty, { times: 1 });
  setBadge(root, 3);
  assert.ok(shows(undefined));
  setBadge(root, 4);
  setBadge(root, 3);
  assert.ok(shows(3));
});
