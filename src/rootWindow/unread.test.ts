import assert from "node:assert/strict";
import { test } from "node:test";
import { app, nativeImage } from "electron";
import type { Server } from "../servers/server.shared.ts";
import { createTestRootWindow, type TestRootWindow } from "../testing/testRootWindow.ts";
import { getTrayIconPath, getWindowsTaskbarBadgePath } from "./iconImages.ts";

function setBadge(root: TestRootWindow, badge: Server["badge"]): void {
  root.setServers({ url: "https://a.example/", badge });
}

const readImage = (file: string | undefined) => nativeImage.createFromPath(file!).toPNG();

test("only more than was unread before shows a hidden window, and never takes the keyboard", async (t) => {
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
    root.window.hide();
  }
  root.window.show();
  root.window.minimize();
  setBadge(root, 7);
  assert.equal(root.window.isMinimized(), true);
});

test("the frame flashes behind other windows until the person comes or has read everything", async (t) => {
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
  assert.equal(flashesAt(3), false);
});

test("the taskbar of Windows tells the count, again whenever the window returns to it", async (t) => {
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

test("the icon on Linux tells the count, and an image that was missing is tried again", async (t) => {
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
