/*
 * Checks that tabs left idle are unloaded, come back at their last URL and are spared while they
 * hold unsaved work. Six tabs are stored before the start; `visit` loads one by clicking it,
 * `advanceTimers` moves the root page's clock, and `waitForPages` compares the loaded pages with
 * the expected ones. A tab's idle time starts when another tab is visited, so the order of the
 * visits decides which tab goes first.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { MS_PER_MINUTE } from "../src/lang/time.shared.ts";
import type { Server } from "../src/servers/server.shared.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [larkspur, ...others] = WORKSPACE_SERVERS as [Server, ...Server[]];
const tabs = ["a", "b", "c", "d", "e", "f"].map((id) => {
  const url = `${larkspur.url}documents?${id}`;
  // A tab that was opened with a credential in its URL is saved without `originalUrl`.
  return id === "a"
    ? { id, url: `${larkspur.url}documents`, currentUrl: url }
    : { id, url, originalUrl: url };
});

// The tests share one application: the second continues from the state that the first leaves.
const application = await startSignedIn({}, [{ ...larkspur, tabs }, ...others]);
const window = await application.page("index.html");
const advanceTimers = await takeOverClock(window);

async function visit(tab: number, suffix: string) {
  await window.click(`.tab:nth-child(${tab}) .tab-title`);
  const page = await application.shownPage(({ url }) => url.endsWith(suffix));
  await page.waitFor(`document.readyState === "complete" && document.querySelector(".side") !== null`);
  return page;
}

/**
 * Waits until the URLs of the loaded tabs, in creation order and without the home view, end in `suffixes`.
 */
async function waitForPages(...suffixes: string[]): Promise<void> {
  // Kept outside the check so that the message can name the pages seen last.
  let found: string[] = [];
  await application.waitFor(
    () => `pages at ${suffixes} (found ${found})`,
    async () => {
      const pages = (await application.automation.pages.list()).toSorted((left, right) => left.id - right.id);
      const urls = pages
        .map(({ url }) => url)
        .filter((url) => !url.startsWith("zorbel") && !url.includes("/dashboard"));
      // Cuts up to the last slash or question mark: `documents?c` becomes "c" and
      // `documents/colour-notes?state=open` becomes "state=open".
      found = urls.map((url) => url.replace(/.*[/?]/, ""));
      return String(found) === String(suffixes);
    },
  );
}

test("an idle tab is discarded, and reloads at its last URL; a tab with unsaved work is kept", async () => {
  await waitForPages();
  const reading = await visit(1, "?a");
  await reading.click(".sheet", { text: /Notes on violet/ });
  await reading.waitFor(`location.pathname === "/documents/colour-notes"`);
  // Tabs are stored without this parameter.
  await reading.evaluate(`history.replaceState(history.state, "", "?state=open")`);
  const writing = await visit(2, "?b");
  await writing.click("a", { text: "Your profile" });
  await writing.click("input[name=role]");
  await writing.type("!");
  await advanceTimers(4 * MS_PER_MINUTE);
  await visit(3, "?c");
  const linking = await visit(4, "?d");
  await waitForPages("state=open", "settings", "c", "d");

  // Tab 1 was left at minute 0 and is now five minutes idle. Tab 3 was left at minute 4, so it
  // goes at minute 9. Tab 2, also left at minute 4, stays because of its typed text.
  await advanceTimers(MS_PER_MINUTE);
  await waitForPages("settings", "c", "d");
  await advanceTimers(4 * MS_PER_MINUTE);
  await waitForPages("settings", "d");
  assert.equal(await window.evaluate(`document.querySelector(".tab").innerText.trim()`), "Notes on violet");

  const url = `${larkspur.url}documents/colour-notes?state=open`;
  await linking.evaluate(`void (document.querySelector(".side").innerHTML =
    '<a id="notes" target="_blank" href="${url}">Notes</a>')`);
  await linking.click("#notes");
  const back = await application.shownPage({ url });
  // A new page id shows that the tab was loaded afresh; the unchanged number of tabs shows that
  // the link went to the existing tab.
  assert.notEqual(back.id, reading.id);
  assert.equal(
    await window.evaluate(`document.querySelectorAll(".workspace:not([hidden]) .tab").length`),
    tabs.length,
  );
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});

test("with more than four idle tabs, the oldest discardable one is discarded immediately", async () => {
  await visit(5, "?e");
  await visit(6, "?f");
  await waitForPages("settings", "d", "state=open", "e", "f");
  // Tabs 2, 4, 1 and 5 were idle, which is still allowed. Leaving tab 6 makes five; tab 2 is the
  // oldest but has unsaved work, so tab 4 goes.
  await visit(3, "?c");
  await waitForPages("settings", "state=open", "e", "f", "c");
});

test("after a restart, a tab reopens where the user left it", async () => {
  await visit(1, "/documents/colour-notes?state=open");
  await application.automation.application.quit();
  // Tab 2 still holds its unsaved text, so quitting asks first.
  await createUser(application).answer("Quit and discard");
  await application.waitForExit();
  await application.restart();
  await waitForPages("colour-notes");
});
