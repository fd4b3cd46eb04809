/*
 * Drives the window's root page (side bar, tab bar, toolbar, menus and error screens) in one
 * running application with three workspaces, the first of which has four unloaded tabs. Some steps
 * act like a user, with clicks and keys; others push a state into the page through `wcv/echo`, so
 * that it can be shown without the real event behind it. Results come from the page's DOM and from
 * the automation's lists of pages, windows and menus. The order of the tests matters: later ones
 * count on the tabs closed, the links opened and the selection made by earlier ones.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { JONAH, MARA } from "../service/users.ts";
import { HOME_TAB_ID, type Server } from "../src/servers/server.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { WORKSPACE_VIEW_USER_LOGGED_IN } from "../src/store/actions.shared.ts";
import { assertAccessible, readFocus, tabThrough } from "./support/accessibility.ts";
import type { Page } from "./support/page.ts";
import { TAKE_OVER_TIMEOUTS } from "./support/pageClock.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";
import { releaseBackgroundHomes } from "./support/workspaces/backgroundHomes.ts";
import { listWorkspaces, withUnloadedTabs } from "./support/workspaces/manyWorkspaces.ts";

/** Gives each load of the root page a clock, and makes it fail to start while `isBroken` is stored. */
const PAGE_SCRIPT = /* js */ `
  if (location.href.includes("zorbel-app")) {
    if (sessionStorage.isBroken) Object.defineProperty(navigator, "language", { get: () => null.language });
    ${TAKE_OVER_TIMEOUTS};
  }`;

const [larkspur, tidewater, ember] = listWorkspaces(3) as [Server, Server, Server];
/**
 * Shares its displayed name with `tidewater` but belongs to another account, which makes the side
 * bar tell the two apart. It keeps ember's URL, so its pages and its server id stay distinct.
 */
const namesake = {
  ...ember,
  workspaceName: tidewater.title,
  accountUserHash: JONAH.userHash,
  accountEmail: JONAH.email,
};
/**
 * This order is the side-bar order, so it also decides the numbers in the Ctrl+Shift shortcuts
 * that the tests read from the titles.
 */
const servers = [withUnloadedTabs(larkspur, ["One", "Two", "Three", "Four"]), tidewater, namesake];

// The tests share one application: each continues from the state that the previous one leaves.
const application = await startSignedIn(
  {
    platform: "win32",
    setsBadges: true,
    fixtures: ["echoToPage"],
    pageScript: PAGE_SCRIPT,
  },
  servers,
);
const { automation, waitFor } = application;
const { rootPage, shownPage, waitForTabs } = createUser(application);
const window = await rootPage();
await shownPage(larkspur.title!);

/**
 * Matches the start of the label, so a selector still fits when more text follows. `querySelector`
 * takes the first match, so a short label such as "Close" would find whichever close button comes
 * first.
 */
const button = (label: string) => `button[aria-label^="${label}"]`;
/**
 * Returns source text to run in the page, not an element. `JSON.stringify` escapes the double
 * quotes that selectors from `button` contain.
 */
const find = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;
/**
 * The value is pasted into the evaluated source as a JSON literal, so it must be something that
 * JSON can express.
 */
const send = (channel: string, value: unknown) =>
  window.evaluate(`desktopIpc.invoke("wcv/echo", "${channel}", ${JSON.stringify(value)})`);
const sendAction = (type: string, payload: unknown) =>
  send("action-bus/action-forwarded", { type, payload, ipcMeta: { scope: "local" } });
/**
 * `expression` is source that runs in the page with `item` bound to a side-bar entry; the results
 * come back in side-bar order.
 */
const readRail = (expression: string) =>
  window.evaluate(`[...document.querySelectorAll(".side-bar li")].map((item) => ${expression})`);
/**
 * Matches by URL prefix, so tabs count as well as the home page. An empty result means that the
 * workspace has no page loaded.
 */
const listPagesOf = async ({ url }: Server) =>
  (await automation.pages.list()).filter((page) => page.url.startsWith(url));

/**
 * Leaves the menu open, so the caller must pick an item or close it before opening another one.
 */
async function openMenu(label: string): Promise<string[]> {
  await window.click(button(label));
  const { items } = await waitFor("the menu", () => automation.menus.readOpen());
  return items.filter(({ type }) => type !== "separator").map((item) => item.label);
}

test("the page cannot close its window or leave its document", async () => {
  await window.evaluate(`close(), location.hash = "elsewhere"`);
  // Being able to evaluate at all shows that the window survived `close()`, and the empty hash
  // shows that the navigation was refused.
  assert.equal(await window.evaluate("location.hash"), "");
});

test("workspaces show counts, unread marks and, if they share a name, their account", async () => {
  // One value for each kind of badge: 150 is above the limit and becomes "99+", "•" marks activity
  // without a number, and 0 means read. So two of the three entries end up unread.
  for (const [index, badge] of [150, "•", 0].entries()) {
    await sendAction("workspace-view/unread-changed", { url: getServerId(servers[index]!), badge });
  }
  await window.waitFor(`document.querySelectorAll("[data-unread=true]").length === 2`);
  assert.deepEqual(await readRail(`item.querySelector(".badge")?.textContent ?? ""`), ["99+", "", ""]);
  // Larkspur's name is unique, so it gets no account badge; the two entries that share a name do.
  assert.deepEqual(await readRail(`item.querySelector(".account-badge")?.textContent ?? ""`), [
    "",
    "MA",
    "JO",
  ]);
  // The account's address appears only beside the shared name. The second line describes the
  // unread state and is absent for the workspace whose badge is 0.
  assert.deepEqual(await readRail("item.firstChild.title"), [
    `${larkspur.title} (Ctrl+Shift+1)\n150 unread messages`,
    `${tidewater.title} (${MARA.email}) (Ctrl+Shift+2)\nNew activity`,
    `${tidewater.title} (${JONAH.email}) (Ctrl+Shift+3)`,
  ]);
  await assertAccessible(window);
});

test("a workspace that lost its session says that it is reconnecting", async () => {
  const setLoggedIn = (userLoggedIn: boolean) =>
    sendAction(WORKSPACE_VIEW_USER_LOGGED_IN, { url: getServerId(larkspur), userLoggedIn });
  await setLoggedIn(false);
  await window.waitFor(`${find(".reconnecting")}?.innerText.startsWith("Reconnecting…")`);
  await assertAccessible(window);
  // Logs in again, because the following tests use the same workspace and expect its normal page.
  await setLoggedIn(true);
  await window.waitFor(`!${find(".reconnecting")}`);
});

test("a loading bar and a crash screen stand in for the page", async () => {
  const home = await shownPage(larkspur.title!);
  const view = { key: "", serverId: getServerId(larkspur), tabId: HOME_TAB_ID };
  // Announces a navigation that never finishes, so the loading bar stays up while its
  // accessibility is checked.
  await send("wcv/event", { ...view, event: "did-start-navigation", data: { isMainFrame: true } });
  await window.waitFor(`${find(".loading-bar")} !== null`);
  await assertAccessible(window);

  // Without intervals, the crash screen does not count down to its automatic reload.
  await window.evaluate("globalThis.startInterval = setInterval, globalThis.setInterval = () => 0");
  await automation.pages.crash(home.id);
  await window.waitFor(`${find(".notice h1")}?.innerText === "This workspace stopped working"`);
  await assertAccessible(window);
  // The same document serves the next tests, so the real `setInterval` has to come back before
  // they run.
  await window.evaluate("void (globalThis.setInterval = startInterval)");
  await window.click(".notice button");
  await shownPage(larkspur.title!);
});

test("Alt+Arrow moves a workspace and keeps the focus on it", async () => {
  await window.evaluate(`${find(".workspace-button")}.focus()`);
  // Larkspur starts in first place. ArrowUp has nowhere to go and leaves it at 1, ArrowDown takes
  // it to 2, and the last ArrowUp restores the order that later tests rely on. Reading the title
  // of the active element checks the position and the focus together.
  for (const [key, number] of [
    ["ArrowUp", 1],
    ["ArrowDown", 2],
    ["ArrowUp", 1],
  ]) {
    await window.press(`Alt+${key}`);
    await window.waitFor(
      `document.activeElement.title.startsWith("${larkspur.title} (Ctrl+Shift+${number})")`,
    );
  }
});

test("Tab reaches every button, and the side-bar toggle keeps the focus when it moves", async () => {
  // Of the 19 stops, the first two are dropped, which leaves the 17 labels listed here. Home has
  // no close button, unlike the four tabs.
  assert.deepEqual((await tabThrough(window, 19)).slice(2), [
    ...["Add another account", "Home", "One", "Close One", "Two", "Close Two", "Three", "Close Three"],
    ...["Four", "Close Four"],
    ...["New tab", "Show tabs", "Transcribe this meeting", "Microphone settings", "Copy link", "Reload"],
    "Settings and more",
  ]);
  await window.evaluate(`${find(`.side-bar ${button("Hide sidebar")}`)}.focus()`);
  // `x` is the left edge of the workspace's page: 0 once the side bar is hidden, 48 once it is
  // back. Enter goes to whichever button has the focus, so the second round works only if the
  // first one kept it.
  for (const [label, x] of [
    ["Show sidebar", 0],
    ["Hide sidebar", 48],
  ] as const) {
    await window.press("Enter");
    await waitFor("the view to move", async () => {
      // The window's first page is the root page, and the second is the workspace's page, whose
      // area is compared.
      const { area } = (await automation.windows.list())[0]!.pages[1]!;
      return area.x === x && area.y === 40;
    });
    assert.equal(await readFocus(window), label);
  }
});

test("F6 moves between the page, the selected tab and the find bar", async () => {
  const home = await shownPage(larkspur.title!);
  // Asks the window which of its pages has the focus. Which element is focused inside the root
  // page is a separate question, answered by `readFocus`.
  const waitForFocus = (page: Page) =>
    waitFor(`page ${page.id} to have focus`, async () => {
      return (await automation.windows.list())[0]!.focusedPage === page.id;
    });
  // The mouse was last used in the root page, which would hide the focus ring.
  await window.click('.tab-bar [aria-label="Home"]');
  await waitForFocus(home);
  await home.press("F6");
  await waitForFocus(window);
  await waitFor("the focus ring", async () => (await readFocus(window)) === "Home");
  await window.press("F6");
  await waitForFocus(home);
  // The page cancels the first F6, and `once` then removes the listener. The second F6 goes
  // through uncancelled, and the focus must be in the root page after it.
  await home.evaluate(`addEventListener("keydown", (event) => event.preventDefault(), { once: true })`);
  await home.press("F6");
  await home.press("F6");
  await waitForFocus(window);
  await window.press("F6");
  await waitForFocus(home);

  await home.press("Control+F");
  const findBar = await application.page("find-bar.html");
  await findBar.waitFor(`document.activeElement?.matches("input")`);
  // With the find bar open, F6 has three stops instead of two. The round ends in the find bar,
  // where the Escape below has to be typed.
  for (const [from, to] of [
    [findBar, home],
    [home, window],
    [window, findBar],
  ] as const) {
    await from.press("F6");
    await waitForFocus(to);
  }
  // Not `press`: the page is gone before the key is released.
  await automation.pages.input(findBar.id, { type: "keyDown", key: "Escape" });
  await waitForFocus(home);
});

test("the settings menu follows the update status, and its button the computer-control status", async () => {
  // "Restart to Update…" in the list below depends on these two values, which are sent before the
  // menu opens because its items are read once.
  await send("atom-state/isUpdateCheckAvailable", true);
  await send("atom-state/updateOperationStatus", "ready");
  assert.deepEqual(await openMenu("Settings and more"), [
    ...["About", "Restart to Update…", "Check for Updates Automatically", "All App Menus…"],
    ...["Report Inappropriate AI Content…", "Add Another Account", "Transcribe Settings…"],
    ...["Accounts", `Disconnect ${MARA.email}`, `Disconnect ${JONAH.email}`, "Sign Out of All Accounts"],
  ]);
  await automation.menus.pick("open", "Report Inappropriate AI Content…");
  // The opened URLs add up over the whole run: this is the first, and the next test waits for a
  // second.
  await waitFor("the mail program", async () => (await automation.systemShell.readOpenedUrls()).length === 1);
  await send("computer-control/status-changed", { platformSupported: true, enabled: true, active: true });
  await window.waitFor(`${find(button("Settings and more"))}.dataset.tone === "danger"`);
});

test("a menu that was opened with the keyboard leaves the focus on its button", async () => {
  const home = await shownPage(larkspur.title!);
  const readFocusedPage = async () => (await automation.windows.list())[0]!.focusedPage;
  await waitFor("the page to have focus", async () => (await readFocusedPage()) === home.id);
  // Gets to the button with F6, `focus()` and Enter instead of a click, so that the menu counts as
  // opened with the keyboard.
  await home.press("F6");
  await waitFor("the bar to have focus", async () => (await readFocusedPage()) === window.id);
  await window.evaluate(`${find(button("Settings and more"))}.focus()`);
  await window.press("Enter");
  await waitFor("the menu", () => automation.menus.readOpen());
  await automation.menus.pick("open", "Report Inappropriate AI Content…");
  await waitFor("the mail program", async () => (await automation.systemShell.readOpenedUrls()).length === 2);
  // Both halves are needed: the root page could have the window's focus while a different element
  // in it is active, or the reverse.
  assert.deepEqual([await readFocusedPage(), await readFocus(window)], [window.id, "Settings and more"]);
});

test("the transcription button offers the microphone settings, and shows a paused take's time", async () => {
  await automation.preferences.setMediaAccess("microphone", "denied");
  const labels = await openMenu("Microphone settings");
  assert.deepEqual(labels.slice(0, 3), ["Microphone", "System Default", "Open Microphone Privacy Settings…"]);
  await automation.menus.close();
  // The time runs from `startedAt` to `pausedAt`: 4,504,000 − 1,000 = 4,503,000 ms, or 4,503 s,
  // which is 75 min 3 s. Hence "75:03", with minutes that do not roll over into hours. A
  // `pausedAt` makes the take paused although its status is still "streaming".
  const take = { status: "streaming", platform: null, startedAt: 1000, pausedAt: 4_504_000, audioLevel: 0 };
  await send("atom-state/externalMeeting", take);
  assert.equal(
    await window.waitFor(`${find(button("Stop transcribing"))}?.title`),
    "Paused — Transcribing this meeting · 75:03 — Stop transcribing",
  );
  await assertAccessible(window);
});

test("the tabs menu shows a tab, Copy link confirms, and Reload reloads the tab", async () => {
  assert.deepEqual(await openMenu("Show tabs"), ["Home", "One", "Two", "Three", "Four", "Close All Tabs"]);
  await automation.menus.pick("open", "One");
  // Picking the unloaded tab loads it, and its page is titled "Chats". That is why later tests no
  // longer find a tab called "One".
  const page = await shownPage("Chats");
  // A global variable does not survive a reload, so its absence proves that the document was
  // replaced.
  await page.evaluate("globalThis.isOld = true");
  await window.click(button("Copy link"));
  await window.waitFor(`${find(".toolbar [role=status]")}.textContent === "Link copied"`);
  await window.click(button("Reload"));
  await page.waitFor("!globalThis.isOld");
});

test("tab widths stay frozen after a close until the pointer leaves the strip", async () => {
  // Narrows the window so that the tabs have to shrink; otherwise a close might free no width for
  // the others to take.
  await automation.windows.place((await automation.windows.list())[0]!.id, { width: 860 });
  await window.waitFor("innerWidth === 860");
  const width = `${find(".tab")}.offsetWidth`;
  const before = await window.evaluate(width);
  // A middle click closes the tab and leaves the pointer over the strip, which is the condition
  // for the widths to stay frozen.
  await window.click(".tab", { text: "Two", button: "middle" });
  await waitForTabs("Chats *, Three, Four");
  assert.equal(await window.evaluate(width), before);
  await window.hover(button("Reload"));
  await window.waitFor(`${width} > ${before}`);
});

test("closing a tab with the keyboard moves the focus to the same button of the next one", async () => {
  await window.evaluate(`${find('.tab-title[title^="Three"]')}.focus()`);
  await window.press("ContextMenu");
  await waitFor("the menu", () => automation.menus.readOpen());
  await automation.menus.pick("open", "Close Tab");
  await waitForTabs("Chats *, Four");
  // The focus was on the title of "Three", so it lands on the title of "Four". Tab then moves on
  // to the close button beside it.
  assert.equal(await readFocus(window), "Four");
  await window.press("Tab");
  await window.press("Enter");
  await waitForTabs("Chats *");
  // "Four" was the last tab, so no next one exists and the focus falls back to the close button of
  // the one before.
  assert.equal(await readFocus(window), "Close Chats");
});

test("after the start window, only workspaces without a notifier load in the background", async () => {
  assert.deepEqual(await listPagesOf(tidewater), []);
  // Has to arrive before the background homes are released, because it decides which of them load.
  await send("atom-state/notifierServedWorkspaces", [getServerId(namesake)]);
  await releaseBackgroundHomes(window);
  // A page without a window is loaded but not shown. Waiting for it first gives the check on
  // `namesake` meaning, since loading has demonstrably begun by then.
  await application.page(({ url, window }) => url.startsWith(tidewater.url) && window === undefined);
  assert.deepEqual(await listPagesOf(namesake), []);
});

test("background pages survive a crash of the root page, and are still discarded when idle", async () => {
  const tab = await shownPage("Chats");
  const [backgroundHome] = await listPagesOf(tidewater);
  const background = [tab.id, backgroundHome!.id];
  const listBackground = async () =>
    (await automation.pages.list()).map(({ id }) => id).filter((id) => background.includes(id));
  // Switching to Home sends the "Chats" tab to the background, where it joins Tidewater's home
  // page.
  await window.click(button("Home"));
  await shownPage("Inbox");
  await window.evaluate("globalThis.isOld = true");
  await automation.pages.crash(window.id);
  await window.waitFor(`!globalThis.isOld && document.querySelectorAll(".workspace-pane").length === 3`);
  // The same ids mean that the pages lived through the crash, rather than being closed and loaded
  // again.
  assert.deepEqual(await listBackground(), background.toSorted());
  await waitFor("the background pages to be discarded", async () => {
    // Each poll moves the root page's clock on by five minutes, so the idle limit is reached
    // without really waiting. The page that replaced the crashed one has this clock too, because
    // the page script runs on each load.
    await window.evaluate("advanceTimers(5 * 60_000)");
    return (await listBackground()).length === 0;
  });
});

test("a render error shows an alert in place of the workspace", async () => {
  // Breaks a function used while rendering. Nothing happens until the next line changes the unread
  // count and so causes a render.
  await window.evaluate(`void (Map.groupBy = () => { throw new Error("Broken on purpose"); })`);
  await sendAction("workspace-view/unread-changed", { url: getServerId(larkspur), badge: 7 });
  await window.waitFor(`${find("h1")}?.innerText === "Something went wrong"`);
  // Workspace views are separate pages in the window, so they must go for the alert to be seen.
  // The one page left is the root page.
  await waitFor("the views to hide", async () => (await automation.windows.list())[0]!.pages.length === 1);
  await assertAccessible(window);
});

test("a failed start shows a static page, whose button starts again", async () => {
  // `sessionStorage` outlives the reload, so the page script finds the flag on the next start and
  // makes reading `navigator.language` throw. The button clicked below belongs to the alert that
  // the previous test left on the screen.
  await window.evaluate("sessionStorage.isBroken = true");
  await window.click("button", { text: "Reload Zorbel" });
  await window.waitFor(`${find("h1")}?.innerText === "Zorbel could not finish starting"`);
  await assertAccessible(window);
  // Must come before the second click, or the next start would fail in the same way.
  await window.evaluate("sessionStorage.clear()");
  await window.click("button", { text: "Reload Zorbel" });
  await shownPage("Inbox");
});
