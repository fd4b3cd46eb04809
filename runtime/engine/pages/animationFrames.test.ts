/*
 * Checks that animation callbacks requested while a page is hidden wait until it is shown, run
 * once, and can still be cancelled meanwhile.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { stopBrowsers } from "../browser/browser.ts";
import { createHost, openPage } from "../fixture.ts";
import { pageControl } from "./webContents.ts";

after(stopBrowsers);

test("a hidden page gets no animation frames, and each callback runs once when it is shown", async () => {
  const host = createHost();
  const page = openPage({}, host);
  await page.loadURL("data:text/html,<script>ran = []</script>");
  const setShown = (isShown: boolean) => {
    host.shown = isShown;
    // The page asks its host for visibility only on a refresh, so setting the field alone changes
    // nothing.
    pageControl(page).refresh();
  };
  const request = (name: string) => `requestAnimationFrame(() => ran.push("${name}"))`;
  const afterNextFrame = "new Promise((resolve) => requestAnimationFrame(() => resolve(ran)))";

  setShown(false);
  await page.executeJavaScript(`${request("held")}; cancelled = ${request("cancelled")}`);
  // A capture forces Chromium to run a frame.
  await pageControl(page).picture();
  assert.deepEqual(await page.executeJavaScript("cancelAnimationFrame(cancelled), ran"), []);

  // Repeated switching must not queue "held" again; it ends shown, since the next line waits for a
  // frame.
  for (const isShown of [true, false, true, false, true]) setShown(isShown);
  assert.deepEqual(await page.executeJavaScript(afterNextFrame), ["held"]);
  page.close();
});
