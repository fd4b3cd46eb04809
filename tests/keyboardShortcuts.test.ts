/*
 * Presses keyboard shortcuts in a running application and checks what they do to tabs, pages, zoom
 * and the window. `waitForTabs` takes the tab titles as one text, in which a star marks the
 * selected tab and no star means that the home view is shown. The zoom test restarts the
 * application as macOS, and the last test depends on that and on the first workspace being shown
 * again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACES } from "../service/workspaces.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [LARKSPUR, TIDEWATER] = WORKSPACES.map(({ name }) => name) as [string, string];

// The tests share one application: each continues from the state that the previous one leaves.
const application = await startSignedIn();
const { rootPage, shownPage, waitForTabs, answer } = createUser(application);
const window = await rootPage();

/**
 * Polls until a window has the title and returns that window, so a caller can read its state.
 */
const waitForWindow = (title: string) =>
  application.waitFor(`a window titled ${title}`, async () =>
    (await application.automation.windows.list()).find(({ looks }) => looks.title === title),
  );

test("shortcuts open, switch and close tabs, and a held key acts only once", async () => {
  await waitForWindow(`Inbox | ${LARKSPUR}`);
  // The third entry is the number of key repeats. If repeats counted, the first row would open
  // four tabs and the first Ctrl+W would close both. The home view takes part in the cycle as
  // number 1, so Ctrl+2 is the first tab, Ctrl+Tab from the last tab leads home, and Ctrl+W at
  // home closes no tab.
  for (const [keys, tabs, repeats = 0] of [
    ["Control+t", "Inbox *", 3],
    ["Control+t", "Inbox, Inbox *"],
    ["Control+Tab", "Inbox, Inbox"],
    ["Control+Tab", "Inbox *, Inbox"],
    ["Control+9", "Inbox, Inbox *"],
    ["Control+2", "Inbox *, Inbox"],
    ["Control+w", "Inbox *", 3],
    ["Control+1", "Inbox"],
    ["Control+w", "Inbox"],
    ["Control+Shift+Tab", "Inbox *"],
  ] as const) {
    await application.press(keys, { repeats });
    await waitForTabs(tabs);
  }
});

test("in the find bar, Ctrl+W leaves the window open, and Ctrl+Tab switches tabs", async () => {
  await waitForTabs("Inbox *");
  await application.press("Control+Tab");
  await waitForTabs("Inbox");
  await shownPage("Inbox");
  await application.press("Control+f");
  const bar = await application.shownPage("find-bar");
  // The key press below has to land in the input, so the bar must have the focus first.
  await bar.waitFor(`document.activeElement?.matches("input")`);
  await bar.press("Control+w");
  await application.press("Control+Tab");
  await waitForTabs("Inbox *");
  assert.equal((await waitForWindow(`Inbox | ${LARKSPUR}`))?.visible, true);
});

test("the reload and close shortcuts ask for confirmation when the page has unsaved work", async () => {
  const page = await shownPage("Inbox");
  await page.click("a", { text: "Your profile" });
  await page.click("input[name=role]");
  await page.type("!");
  // This value changes with a new load, so an equal value proves that the page was not reloaded.
  const loadedAt = await page.evaluate("performance.timeOrigin");

  await application.press("F5");
  await answer("Cancel");
  assert.equal(await page.evaluate("performance.timeOrigin"), loadedAt);
  await application.press("Control+r");
  await answer("Reload and discard");
  await page.waitFor(`performance.timeOrigin !== ${loadedAt}`);

  // The reload threw the first edit away, so closing needs a new one to ask about.
  await page.click("input[name=role]");
  await page.type("!");
  await application.press("Control+w");
  await answer("Close and discard");
  await waitForTabs("");
});

test("with focus in the root page, shortcuts act on the visible workspace", async () => {
  const waitForFocus = ({ id }: Page) =>
    application.waitFor(
      `page ${id} to have the focus`,
      async () => (await application.automation.windows.list())[0]!.focusedPage === id,
    );
  // Waits for the shown page to have the focus before F6, so that the key moves it from there to
  // the root page.
  const focusRootPage = async (shown: Page) => {
    await waitForFocus(shown);
    await application.press("F6");
    await waitForFocus(window);
  };
  await focusRootPage(await shownPage(LARKSPUR));
  await application.press("Control+Shift+2");
  await waitForWindow(`Inbox | ${TIDEWATER}`);
  const page = await shownPage(TIDEWATER);
  const loadedAt = await page.evaluate("performance.timeOrigin");
  await focusRootPage(page);
  await application.press("F5");
  await page.waitFor(`performance.timeOrigin !== ${loadedAt}`);
});

test("zoom is per workspace, applies to new tabs and survives a restart", async () => {
  const waitForZoom = async () => (await shownPage(TIDEWATER)).waitFor("devicePixelRatio > 1.4");
  await (await shownPage(TIDEWATER)).click("h2", { text: "Inbox" });
  await application.press("Control+=", { repeats: 1 });
  await waitForZoom();
  await application.press("Control+t");
  await waitForTabs("Inbox *");
  await waitForZoom();
  await application.quit();
  await application.restart({ platform: "darwin" });
  await application.waitForOutput(/initialization completed/);
  await waitForZoom();
  await (await shownPage(TIDEWATER)).click("h2", { text: "Inbox" });
  await application.press("Meta+Alt+1");
  // The first workspace was not zoomed, so its ratio is still 1.
  assert.equal(await (await shownPage(LARKSPUR)).evaluate("devicePixelRatio"), 1);
});

test("macOS uses its own shortcuts, and Cmd+W closes the window when no tab is open", async () => {
  for (const [keys, tabs] of [
    ["Meta+t", "Inbox *"],
    ["Meta+Shift+]", "Inbox"],
    ["Meta+Alt+ArrowLeft", "Inbox *"],
    ["Meta+1", "Inbox"],
    ["Meta+9", "Inbox *"],
    ["Meta+w", ""],
  ] as const) {
    await application.press(keys);
    await waitForTabs(tabs);
  }
  // The last tab is gone, so the same key now acts on the window.
  await application.press("Meta+w");
  await application.waitFor("the window to hide", async () =>
    (await application.automation.windows.list()).every(({ visible }) => !visible),
  );
});
