/*
 * Starts the fixture application, photographs its window and compares single pixels before and
 * while a dialog is open. Each reading overwrites the same PNG. The application is disposed when
 * the test function ends, before the hook deletes the folder.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { startApplication } from "../../tests/support/application.ts";
import { decodePng } from "../shell/images/png.ts";

const appPath = fileURLToPath(new URL("fixture", import.meta.url));

test("a screenshot draws views above the page and dialogs above both", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "zorbel-picture-"));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, "window.png");
  await using application = await startApplication({ appPath });
  const { messageBoxes, windows } = application.automation;
  const window = await application.waitFor("the window", async () =>
    (await windows.list()).find(({ visible }) => visible),
  );

  /** Takes a screenshot and returns the colours at these points of the window's content area. */
  async function readColors(...points: [x: number, y: number][]): Promise<string[]> {
    await application.picture(file, window.id);
    const { width, height, pixels } = decodePng(await readFile(file));
    assert.equal(width, window.content.width);
    // The picture also contains what lies above the content area, so points must be shifted down
    // by that height.
    const top = height - window.content.height;
    // Pixels take four bytes each, row by row. With width 600 and top 30, point [10, 360] starts
    // at byte (390 * 600 + 10) * 4 = 936040. The fourth byte is dropped.
    return points.map(([x, y]) =>
      pixels
        .subarray(((top + y) * width + x) * 4)
        .subarray(0, 3)
        .join(),
    );
  }

  assert.deepEqual(await readColors([100, 300], [450, 100]), ["0,0,255", "255,0,0"]);

  await windows.close(window.id);
  await application.waitFor("the dialog", async () => (await messageBoxes.list()).length > 0);
  // The dialog dims what lies beneath it: the page's blue and the view's red must fall from 255 to
  // between 100 and 199.
  const [page, view, dialog] = await readColors([10, 360], [590, 10], [300, 138]);
  assert.match(page!, /^\d{1,2},\d{1,2},1\d\d$/);
  assert.match(view!, /^1\d\d,\d{1,2},\d{1,2}$/);
  assert.equal(dialog, "255,255,255");

  await assert.rejects(
    application.picture(file, "Nothing"),
    /There is no window "Nothing"\. These are open: 1 "Window"/,
  );
});
