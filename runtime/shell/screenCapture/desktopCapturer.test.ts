/*
 * Checks `getSources` against simulated displays, windows and dialogs: first the direct listing
 * with its thumbnails, then the path through the Wayland portal. Expected sizes and colours follow
 * from the bounds set up here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BaseWindow } from "electron";
import { messageBoxControls } from "../dialogs/messageBoxRegistry.ts";
import { decodePng } from "../images/png.ts";
import { displayControls } from "../windows/displays.ts";
import { windowControls } from "../windows/windowControls.ts";
import { desktopCapturer } from "./desktopCapturer.ts";

test("lists the screens and the windows in the taskbar, with pictures in the asked size", async () => {
  displayControls.add({ bounds: { x: 1920, y: 0, width: 1000, height: 1000 } });
  // Covers the left half of the second screen. It is opened before the others, so it comes last in
  // the list, which starts with the frontmost window.
  const other = windowControls.openForeign({ title: "Notes", x: 1920, y: 0, width: 500, height: 1000 });
  const windows = [
    new BaseWindow({ title: "Zorbel" }),
    new BaseWindow({ title: "Hidden", show: false }),
    new BaseWindow({ title: "Pill", skipTaskbar: true }),
  ];
  const size = { width: 100, height: 100 };
  const sources = await desktopCapturer.getSources({ types: ["screen", "window"], thumbnailSize: size });
  // "Hidden" and "Pill" are missing. "Notes" measures 500 by 1000 and is scaled by 0.1 to fit the
  // height, hence the width of 50.
  assert.deepEqual(
    sources.map(({ id, name, thumbnail }) => [id, name, thumbnail.getSize().width]),
    [
      ["screen:0:0", "Screen 1", 100],
      ["screen:1:0", "Screen 2", 100],
      [`window:${windows[0]!.id}:0`, "Zorbel", 100],
      [`window:${other}:0`, "Notes", 50],
    ],
  );
  const { pixels } = decodePng(sources[1]!.thumbnail.toPNG());
  const colorAt = (x: number, y: number) => [...pixels.subarray((y * 100 + x) * 4, (y * 100 + x) * 4 + 3)];
  // The window ends at x 50 in the thumbnail: 20 hits its white ground, 80 the bare desktop.
  assert.deepEqual(
    [colorAt(20, 50), colorAt(80, 50)],
    [
      [255, 255, 255],
      [64, 72, 120],
    ],
  );
  for (const window of windows) window.destroy();
});

test("on Wayland the user picks in a dialog of the system", async (t) => {
  // Replaces the whole environment, for this test only.
  t.mock.property(process, "env", { XDG_SESSION_TYPE: "wayland", WAYLAND_DISPLAY: "wayland-0" });
  messageBoxControls.answerNext({ button: "Screen 1" }, {});
  const types = ["screen", "window"] as const;
  const getSources = () => desktopCapturer.getSources({ types: [...types] });
  // This id counts the picks made in the portal, starting at 1; it is not the "screen:1:0" of the
  // direct listing.
  assert.deepEqual(
    (await getSources()).map(({ id, name }) => [id, name]),
    [["screen:1:0", ""]],
  );
  // The one prepared answer is used up, so nothing is picked this time.
  assert.deepEqual(await getSources(), []);
});
