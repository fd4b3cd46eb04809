/*
 * Uses the context menu of the workspace buttons in the side bar and checks what its items do to
 * the workspace's page and stored data. All tests share one application. The second workspace must
 * still be unloaded when Copy Link and the first Force Reload run, and the last test hides the
 * first workspace before it restores it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS, WORKSPACES } from "../service/workspaces.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { waitForDialog } from "./support/dialog.ts";
import { createMenuDriver } from "./support/menus.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/**
 * `map` returns a plain array, so the cast promises two names. They belong to the entries 0 and 1
 * of WORKSPACE_SERVERS, with which the tests compare URLs.
 */
const [LARKSPUR, TIDEWATER] = WORKSPACES.map(({ name }) => name) as [string, string];

// On a busy machine, a page can take longer to save than the application waits.
const application = await startSignedIn({ delays: ["1000:30000:closePage"] });
const { automation, waitFor } = application;
const { shownPage, pickFromMenuOf } = createUser(application);

/**
 * Matches the start of the title, since the button's title can go on after the name.
 */
const pick = (name: string, item: string) => pickFromMenuOf(`.workspace-button[title^="${name}"]`, item);

async function forceReload(name: string, button: string): Promise<void> {
  await pick(name, "Force Reload…");
  await (await waitForDialog(application)).click("button", { text: button });
  // The dialog is a page of the window too. Two remaining pages are the root page and the
  // workspace that is shown.
  await waitFor("the dialog to close", async () => (await automation.windows.list())[0]!.pages.length === 2);
}

test("Copy Link copies a workspace's URL without loading it", async () => {
  await pick(TIDEWATER, "Copy Link");
  const link = await waitFor("the link", () => automation.clipboard.readText());
  assert.ok(link.startsWith(WORKSPACE_SERVERS[1]!.url) && !link.includes("userhash"), link);
});

test("Force Reload loads the workspace if needed, asks, and keeps or deletes the page's data", async () => {
  // Cancelling still leaves the workspace loaded, which gives the loop below a page to work on.
  await forceReload(TIDEWATER, "Cancel");
  const page = await shownPage(TIDEWATER);
  for (const [button, kept] of [
    ["Stay signed in", "plum"],
    ["Sign out and reload", null],
  ] as const) {
    await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
    // One assignment sets two marks. `window.mark` vanishes with any reload, which tells when it
    // has happened, while `flavour` vanishes only if the stored data is deleted too; `getItem`
    // then returns null.
    await page.evaluate(`localStorage.flavour = window.mark = "plum"`);
    await forceReload(TIDEWATER, button);
    await page.waitFor("window.mark === undefined");
    assert.equal(await page.evaluate(`localStorage.getItem("flavour")`), kept, button);
  }
});

test("Open DevTools appears in developer mode, and opens them for the workspace's page", async () => {
  const { id } = (await automation.windows.list())[0]!;
  await createMenuDriver(application, { window: id }).pick("developerMode");
  await pick(LARKSPUR, "Open DevTools");
  // Looks for the flag among all pages, so the URL check below proves that the tools were opened
  // for the workspace and not for the root page.
  const inspected = await waitFor("DevTools", async () =>
    (await automation.pages.list()).find(({ hasDevTools }) => hasDevTools),
  );
  assert.ok(inspected.url.startsWith(WORKSPACE_SERVERS[0]!.url), inspected.url);
});

test("Reload reloads a workspace that is not shown", async () => {
  const page = await application.page(LARKSPUR);
  await page.evaluate("window.mark = 1");
  await pick(LARKSPUR, "Reload");
  await page.waitFor("window.mark === undefined");
});

test("a page can save when its workspace is hidden", async () => {
  const page = await application.page(LARKSPUR);
  // Chromium may close a page that is still loading without 'pagehide'.
  await page.waitFor("document.readyState === 'complete'");
  // The draft is written only when the page is being closed, so it exists afterwards only if the
  // page was given the time to run this handler.
  await page.evaluate(`addEventListener("pagehide", () => localStorage.setItem("draft", "Dear all"))`);
  await pick(LARKSPUR, "Hide from Sidebar");
  await waitFor("the page to close", async () =>
    (await automation.pages.list()).every(({ id }) => id !== page.id),
  );
  const { id } = (await automation.windows.list())[0]!;
  const menu = createMenuDriver(application, { window: id });
  // The restored workspace gets a new page, which can find the draft only in the storage that the
  // closed page left behind.
  await menu.pick(`restore:${getServerId(WORKSPACE_SERVERS[0]!)}`);
  await (await shownPage(LARKSPUR)).waitFor(`localStorage.getItem("draft") === "Dear all"`);
});
