/*
 * Checks that a page can be garbage collected once it is closed, both with and without asking its
 * beforeunload handlers. The pages load a document with a child frame and are then observed only
 * through a `WeakRef`.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { setImmediate as nextTask } from "node:timers/promises";
import { stopBrowsers } from "../browser/browser.ts";
import { collectGarbage, openPage, serve, waitFor } from "../fixture.ts";

const server = await serve({ "/": `<iframe src="/frame"></iframe>`, "/frame": "<p>Frame</p>" });
after(async () => {
  server.close();
  await stopBrowsers();
});

async function openAndClose(waitForBeforeUnload: boolean): Promise<WeakRef<object>> {
  const page = openPage();
  await page.loadURL(server.origin);
  const destroyed = waitFor(page, "destroyed");
  page.close({ waitForBeforeUnload });
  await destroyed;
  return new WeakRef(page);
}

test("nothing keeps a closed page in memory", async () => {
  const closed = [await openAndClose(false), await openAndClose(true)];
  const findKept = () => closed.map((page) => page.deref() !== undefined);
  // Chromium reports the end of a target some time after 'destroyed'.
  const deadline = Date.now() + 15_000;
  // A `WeakRef` that was just read keeps its object alive until the current job ends, so each
  // round yields before collecting.
  while (findKept().includes(true) && Date.now() < deadline) {
    await nextTask();
    collectGarbage();
  }
  assert.deepEqual(findKept(), [false, false]);
});
