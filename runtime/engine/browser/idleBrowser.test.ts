/*
 * Runs a persistent partition through two rounds of opening a page, setting a cookie and letting
 * the browser end. Both cookies must be there afterwards, so the first has outlived two browser
 * processes. Clearing the storage must then leave none.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { watchProcesses } from "../../../tests/support/processes.ts";
import { openPage, waitFor } from "../fixture.ts";
import { idleBrowser, session } from "../session/session.ts";

test("closes a partition's Chromium after its last page, and keeps its cookies until they are cleared", async () => {
  const partition = "persist:idle";
  const { cookies, storagePath } = session.fromPartition(partition);
  const url = "https://team.palvix.test/";
  for (const name of ["first", "second"]) {
    idleBrowser.timeout = 60_000;
    const page = openPage({ partition });
    await page.loadURL("data:text/html,");
    await cookies.set({ url, name, value: "yes", expirationDate: 4_000_000_000 });
    const waitForBrowserToEnd = watchProcesses(`--user-data-dir=${storagePath}`);
    // The limit stays long while the page loads and the cookie is set, and drops just before the
    // page closes.
    idleBrowser.timeout = 1;
    page.close();
    await waitFor(page, "destroyed");
    await waitForBrowserToEnd();
  }
  assert.deepEqual((await cookies.get({ url })).map(({ name }) => name).sort(), ["first", "second"]);

  // Chromium takes longer to start than it may be idle.
  await session.fromPartition(partition).clearStorageData();
  assert.deepEqual(await cookies.get({ url }), []);
});
