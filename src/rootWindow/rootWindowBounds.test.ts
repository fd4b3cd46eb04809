/*
 * Checks where the root window opens for given displays and saved bounds. The table runs against
 * one mocked display with the platform name replaced, and covers first-run sizes, shrinking to the
 * display and how much of a window must be visible. The Wayland test uses a real window and a
 * second display instead.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BrowserWindow, type Display, type Rectangle, screen } from "electron";
import { runSettings } from "../../runtime/settings.ts";
import { displayControls } from "../../runtime/shell/windows/displays.ts";
import { bringOnScreen, resolveRootWindowBounds } from "./rootWindowBounds.ts";

type Bounds = readonly [x: number, y: number, width: number, height: number];

const toRectangle = ([x, y, width, height]: Bounds): Rectangle => ({ x, y, width, height });

const DESKTOP: Bounds = [0, 0, 1920, 1040];
/**
 * 80% of the desktop, centred: 1920 × 0.8 = 1536 and 1040 × 0.8 = 832, which leaves margins of 192
 * and 104.
 */
const FIRST_RUN: Bounds = [192, 104, 1536, 832];

/**
 * First-run sizes are a share of the work area, held between limits and then capped to the area.
 * On 1366 × 728, the width is 1092.8, rounded to 1093, while 582.4 is raised to the minimum height
 * of 680. On 1024 × 600, both minimums exceed the area, so the window fills it. Saved bounds stay
 * as they are with 80 px visible, as with x = 1840 on a 1920 px desktop, or with the top 8 px
 * above the area. One pixel beyond either limit gives the first-run bounds.
 */
const cases: [string, NodeJS.Platform, workArea: Bounds, stored: Bounds | undefined, expected: Bounds][] = [
  ["a first run", "win32", DESKTOP, undefined, FIRST_RUN],
  ["a first run on a small display", "win32", [0, 0, 1366, 728], undefined, [137, 24, 1093, 680]],
  ["a first run on a tiny display", "win32", [0, 0, 1024, 600], undefined, [0, 0, 1024, 600]],
  ["a first run below a menu bar", "darwin", [0, 25, 1440, 875], undefined, [72, 69, 1296, 788]],
  ["a first run on a large display", "darwin", [0, 0, 2560, 1400], undefined, [580, 250, 1400, 900]],
  ["a window larger than its display", "win32", DESKTOP, [10, 20, 3000, 2000], DESKTOP],
  ["a window from a larger display", "win32", [0, 0, 1280, 752], [480, 200, 1600, 1000], [0, 0, 1280, 752]],
  ["a window partly off screen", "win32", DESKTOP, [1500, 800, 800, 660], [1500, 800, 800, 660]],
  ["a title bar slightly above the work area", "win32", DESKTOP, [10, -8, 800, 600], [10, -8, 800, 600]],
  ["a title bar too far above the work area", "win32", DESKTOP, [10, -9, 800, 600], FIRST_RUN],
  ["a window with 80 px on screen", "win32", DESKTOP, [1840, 0, 800, 600], [1840, 0, 800, 600]],
  ["a window with 79 px on screen", "win32", DESKTOP, [1841, 0, 800, 600], FIRST_RUN],
  ["a window nearly below the display", "win32", DESKTOP, [0, 961, 800, 600], FIRST_RUN],
];

for (const [name, platform, workArea, stored, expected] of cases) {
  test(`${platform}: resolves the bounds for ${name}`, (t) => {
    const before = process.platform;
    // The first-run sizes depend on the platform, which is read at each call, so replacing it here
    // is enough. It is put back afterwards for the tests that follow.
    Object.defineProperty(process, "platform", { value: platform });
    t.after(() => Object.defineProperty(process, "platform", { value: before }));
    const display = { workArea: toRectangle(workArea) } as Display;
    t.mock.method(screen, "getAllDisplays", () => [display]);
    t.mock.method(screen, "getPrimaryDisplay", () => display);
    t.mock.method(screen, "getDisplayMatching", () => display);

    // Without a saved position the size is ignored, so 1000 × 600 must not appear in the result.
    const bounds = stored ? toRectangle(stored) : { width: 1000, height: 600 };
    assert.deepEqual(resolveRootWindowBounds({ bounds }), toRectangle(expected));
  });
}

test("on Wayland, the window keeps a size that fits only the display beside the primary one", (t) => {
  t.mock.property(runSettings().platform, "wayland", true);
  t.mock.property(process, "env", { ...process.env, XDG_SESSION_TYPE: "wayland" });
  // Wide enough for the 3000 × 1800 window. On Wayland the size is compared with the largest width
  // and height among all displays, so it must not be cut to the primary one.
  const { id } = displayControls.add({ bounds: { x: 1920, y: 0, width: 3840, height: 2160 } });
  const size = { width: 3000, height: 1800 };
  const window = new BrowserWindow({ show: false, ...size });
  t.after(() => {
    window.destroy();
    displayControls.remove(id);
  });
  bringOnScreen(window);
  const bounds = window.getNormalBounds();
  assert.deepEqual(bounds, { x: 0, y: 0, ...size });
  // Resolving the bounds again must change nothing either, so the size also survives being saved
  // and restored.
  assert.deepEqual(resolveRootWindowBounds({ bounds }), bounds);
});
