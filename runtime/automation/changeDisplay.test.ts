/*
 * Takes real windows through three display sizes, each a factor of the size read at the start. The
 * steps build on each other, since `changeDisplay` remembers where it last put each window.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BaseWindow, screen } from "electron";
import { changeDisplay } from "./changeDisplay.ts";

test("fits windows into a smaller display and restores their bounds when it grows again", () => {
  const { width, height } = screen.getPrimaryDisplay().size;
  const [centred, cornered, resized] = [0, 1, 2].map(() => new BaseWindow({ width: 1400, height: 700 }));
  const original = centred!.getBounds();
  cornered!.setPosition(0, 70);
  const use = (factor: number) =>
    changeDisplay({ width: width * factor, height: height * factor, scaleFactor: 1 });

  use(0.5);
  const { workArea } = screen.getPrimaryDisplay();
  const small = centred!.getBounds();
  assert.deepEqual([small.x, small.width], [workArea.x, workArea.width]);
  assert.ok(small.y + small.height <= workArea.y + workArea.height);
  // The new bounds no longer match the recorded ones, so the next change keeps 300 by 200.
  resized!.setSize(300, 200);

  use(1);
  assert.deepEqual(centred!.getBounds(), original);
  assert.deepEqual(resized!.getSize(), [300, 200]);
  use(0.9);
  assert.deepEqual(cornered!.getSize(), [1400, 700]);
});
