/*
 * Checks the bars around the pages on win32: their buttons and menus, the keyboard focus after
 * using them, and the IPC channels behind them. All tests share one application, and `window` is
 * the root page that draws the bars, while `home` is the first workspace's page. The order
 * matters: the first workspace must stay selected, and the last test restarts the application,
 * after which it has to look up the root page again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS, WORKSPACES } from "../service/workspaces.ts";
import { HOME_TAB_ID, type Server } from "../src/servers/server.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [shown, other, third] = WORKSPACE_SERVERS as [Server, Server, Server];
const homeOf = (server: Server) => ({ serverId: getServerId(server), tabId: HOME_TAB_ID });

const application = await startSignedIn({ platform: "win32" });
const { automation } = application;
const { rootPage, shownPage } = createUser(application);
const window = await rootPage();
/**
 * Assumes that the first entries of WORKSPACES and WORKSPACE_SERVERS are the same workspace, since
 * `shown` stands for this page in the tests below.
 */
const home = await shownPage(WORKSPACES[0]!.name);

/**
 * The arguments travel as JSON inside the script, so only values that JSON can hold may be passed.
 * With none, the call ends in `...[]`, which adds no argument.
 */
const invoke = (channel: string, ...args: unknown[]) =>
  window.evaluate(`desktopIpc.invoke("${channel}", ...${JSON.stringify(args)})`);

test("Copy link copies the visible page's URL without its userhash parameter", async () => {
  // pushState changes the address without loading anything, so the `home` page stays usable for
  // the later tests.
  await home.evaluate(`history.pushState(null, "", "/documents/colour-notes?userhash=mara-lindqvist")`);
  await application.page("colour-notes");
  await window.click('button[aria-label="Copy link"]');
  const copied = await application.waitFor("the URL on the clipboard", () => automation.clipboard.readText());
  assert.equal(copied, `${shown.url}documents/colour-notes`);
  // Asking for a tab of a workspace that is not on show is answered with false instead of an
  // error.
  assert.equal(await invoke("wcv/copy-url", homeOf(other)), false);
});

test("after the mouse was used in a bar, the user can type in the page again", async () => {
  await window.click('button[aria-label="New tab"]');
  await window.click('button[aria-label="Home"]');
  await application.shownPage({ id: home.id });
  const waitForFocus = (name: string) =>
    application.waitFor(
      `the page to have the focus after: ${name}`,
      async () => (await automation.windows.list())[0]!.focusedPage === home.id,
    );
  await waitForFocus("switching to the home tab");
  for (const [selector, button] of [
    ['button[aria-label="Settings and more"]', "left"],
    [".tab", "right"],
    [".side-bar li button", "right"],
  ] as const) {
    // These clicks open a native menu, which has to be closed before the page can have the focus
    // again, so they are kept apart from the plain clicks below.
    await window.click(selector, { button });
    await application.waitFor("the menu", () => automation.menus.readOpen());
    await automation.menus.close();
    await waitForFocus(`the menu of ${selector}`);
  }
  // The order counts at the end: the sidebar is hidden, shown again, and only then clicked itself.
  for (const selector of [
    'button[aria-label="Home"]',
    ".side-bar li[data-selected=true] button",
    ".tab-close",
    'button[aria-label="Copy link"]',
    'button[aria-label="Reload"]',
    'button[aria-label="Hide sidebar"]',
    'button[aria-label="Show sidebar"]',
    ".side-bar",
  ]) {
    await window.click(selector);
    await waitForFocus(selector);
  }
  const [first, last] = [".side-bar li:first-child button", ".side-bar li:last-child button"] as const;
  // The selectors name positions, not workspaces, so the second drag takes whichever button is
  // last by then.
  for (const [from, to] of [
    [first, last],
    [last, first],
  ] as const) {
    await window.drag(from, to);
    await waitForFocus("dragging a workspace");
  }
});

test("wcv/set-active is refused for a workspace that is not selected", async () => {
  assert.equal(await invoke("wcv/set-active", homeOf(other)), false);
  // Both calls name a home tab, so the different answers come from the workspace alone.
  assert.equal(await invoke("wcv/set-active", homeOf(shown)), true);
});

test("chrome-bar/show-popup-menu shows a native menu and returns the chosen id, or null", async () => {
  const items = [
    { type: "header", label: "Ember & Oak" },
    { type: "item", id: "one", label: "One", checked: true, radio: true },
    { type: "separator" },
    { type: "item", id: "two", label: "Two", checked: false },
    { type: "item", id: "three", label: "Three", enabled: false, danger: true },
    { type: "item", id: "four", label: "Four", checked: false, radio: true },
  ];
  for (const [closeMenu, chosen] of [
    [() => automation.menus.pick("open", "Two"), "two"],
    [() => automation.menus.close(), null],
  ] as const) {
    // Not awaited yet: the answer comes only once the menu has closed, so waiting here would block
    // the steps that close it. The anchor has fractions, as page coordinates may.
    const choice = invoke("chrome-bar/show-popup-menu", { items, anchor: { x: 10.4, y: 20.6 } });
    const menu = await application.waitFor("the menu", () => automation.menus.readOpen());
    // A header becomes a disabled item, and its ampersand is doubled because a single one would
    // mark an access key. An item without `checked` is normal, one with it is a checkbox, and a
    // checked radio item is a radio. "Four", a radio item that is not checked, comes out as
    // normal.
    assert.deepEqual(
      menu.items.map(({ type, label, enabled, checked }) => [type, label, enabled, checked]),
      [
        ["normal", "Ember && Oak", false, false],
        ["radio", "One", true, true],
        ["separator", "", true, false],
        ["checkbox", "Two", true, false],
        ["normal", "Three", false, false],
        ["normal", "Four", true, false],
      ],
    );
    await closeMenu();
    assert.equal(await choice, chosen);
  }
});

test("the AI content report email and the microphone settings are opened by the OS", async () => {
  await automation.preferences.setMediaAccess("microphone", "denied");
  assert.equal(await invoke("external-meeting/microphone-access-status"), "denied");
  await invoke("external-meeting/open-microphone-settings");
  await invoke("chrome-bar/report-ai-content");
  // The list is compared whole and in order, so no earlier test may have opened a URL.
  assert.deepEqual(await automation.systemShell.readOpenedUrls(), [
    "ms-settings:privacy-microphone",
    "mailto:support@palvix.example?subject=Report%20inappropriate%20AI%20content&body=" +
      "Content%20being%20reported%3A%0A%0A%0AWhere%20it%20appeared%20in%20Zorbel%3A%0A%0A%0AReason%20for%20reporting%3A%0A",
  ]);
  // The failure must reach the caller, so that the root page can tell that nothing was opened.
  await automation.systemShell.setFailure("No mail program");
  await assert.rejects(invoke("chrome-bar/report-ai-content"), /No mail program/);
});

test("preconnects to the selected workspace at start-up and to the others on hover", async () => {
  // Restart first: at the first launch, the workspaces' partitions have not been saved yet.
  await application.quit();
  await application.restart();
  await application.waitForOutput(/initialization completed/);
  const window = await rootPage();
  // The recorded origins have no final slash but the servers' URLs do, so one is added before
  // comparing.
  const readOrigins = async () =>
    (await application.automation.network.readPreconnects()).map(({ url }) => `${url}/`);
  assert.deepEqual(await readOrigins(), [shown.url]);
  for (const { title, url } of [other, third]) {
    await window.hover(`.workspace-button[title^="${title}"]`);
    await application.waitFor(`a connection to ${url}`, async () => (await readOrigins()).includes(url));
  }
  // This workspace was already connected to by the hover. The list below still holds it once, so a
  // repeated request adds nothing.
  await window.evaluate(`desktopIpc.invoke("wcv/preconnect", { serverId: "${getServerId(other)}" })`);
  assert.deepEqual(await readOrigins(), [shown.url, other.url, third.url]);
});
