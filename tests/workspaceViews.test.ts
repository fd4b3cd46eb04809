/*
 * Checks which workspace view is attached to the window, where it lies, what has focus, and when a
 * view is loaded, discarded or kept. The tests compare three sources: the automation's list of
 * windows and pages, scripts evaluated inside the pages, and the messages that the application
 * writes to its output, which `lastSentOn` reads back. One application with two workspaces and a
 * second account for Larkspur serves them all. Several tests therefore end by restoring the window
 * size or the tab's URL.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import type { Rectangle } from "electron";
import { startService } from "../service/service.ts";
import type { Page } from "./support/page.ts";
import { ACCOUNTS } from "./support/signedIn.ts";
import { LARKSPUR, startWithTabs, TIDEWATER } from "./support/workspaces/tabbedWorkspaces.ts";

/**
 * The same workspace and host under another user. The tab gets its own id, so that the two entries
 * do not share one.
 */
const LARKSPUR_SECOND_ACCOUNT = {
  ...LARKSPUR,
  workspaceUserId: 61001,
  accountEmail: ACCOUNTS[1]!.email,
  accountUserHash: ACCOUNTS[1]!.userHash,
  tabs: [{ ...LARKSPUR.tabs![0]!, id: crypto.randomUUID(), url: `${LARKSPUR.url}inbox` }],
};

// The tests share one application: each continues from the state that the previous one leaves.
const service = await startService();
after(() => service.stop());
const { application, window, readWindow, show, shownPage, invokeForTab } = await startWithTabs(
  { service, fixtures: ["logPageMessages"] },
  [LARKSPUR_SECOND_ACCOUNT],
);
const { automation, waitFor } = application;

/**
 * Gives undefined once the page no longer exists, which is how the tests recognise a discarded
 * tab.
 */
const findPage = async ({ id }: Page) => (await automation.pages.list()).find((page) => page.id === id);
/**
 * Takes the last matching line and returns the text between its brackets. A boolean comes back as
 * `false`, but a string keeps its quotes, as in `"dark"`, so comparisons must include them.
 */
const lastSentOn = (channel: string) =>
  [...application.output.matchAll(new RegExp(`received ${channel}: \\[(.*)\\]`, "g"))].at(-1)?.[1];

/**
 * Several workspaces can be in the document at once. This finds the shown pane of the one that is
 * not hidden.
 */
const PANE = ".workspace:not([hidden]) .panes .workspace-pane[data-shown=true]";
const WHOLE_WINDOW = "body";

/** Waits until the view extends from the element's top left corner to the window's bottom right corner. */
const waitForBounds = (page: Page, selector = PANE) =>
  waitFor(`the view to cover ${selector}`, async () => {
    const { x, y } = await window.evaluate<Rectangle>(
      `document.querySelector("${selector}").getBoundingClientRect().toJSON()`,
    );
    const { content, pages } = await readWindow();
    // The view reaches the window's right and bottom edges, so its size follows from its corner:
    // with content of 1000 by 600 and a corner at (60, 40), it is 940 by 560. For `body`, at the
    // window's corner, it is the full content.
    const area = { x, y, width: content.width - x, height: content.height - y };
    // The first page is the root page. Comparing the whole rest also proves that no second view is
    // attached.
    assert.deepEqual(
      pages.slice(1).map(({ id, area }) => ({ id, area })),
      [{ id: page.id, area }],
    );
    // The bounds can be set before the page has laid itself out, so its own viewport must agree
    // too.
    return page.evaluate(`innerWidth === ${area.width} && innerHeight === ${area.height}`);
  });

/**
 * `state` is inserted as source text, hence the strings "true" and "false".
 */
const reportMedia = (page: Page, state: string) => page.evaluate(`Zorbel.setMeetingActive(${state})`);

test("the selected workspace's home loads once, before the root page, which then adopts it", async () => {
  const home = await shownPage(LARKSPUR.url);
  await waitForBounds(home);
  // Top-level navigations carry this header value. The count covers everything the service has
  // received, so this test has to come before any that opens another page.
  assert.equal(service.requests.filter(({ headers }) => headers["sec-fetch-dest"] === "document").length, 1);
  // The position in the output stands for time: the message about the rail comes before the root
  // page asks for its state.
  assert.ok(
    application.output.indexOf("workspace:rail-beside") < application.output.indexOf("get-initial-state"),
  );
  await window.waitFor(`!document.querySelector(".loading-bar")`);
});

test("only the active tab is visible and focused, and switching back to a tab keeps its state", async () => {
  for (const server of [TIDEWATER, LARKSPUR]) {
    const first = await show(server, 0);
    await first.evaluate("window.wasHere = true");
    // Ends on 0, so the last step returns to the tab that was marked. A reload would have lost the
    // mark, and the bare name `wasHere` would then throw.
    for (const tabIndex of [1, 2, 0]) {
      const page = await show(server, tabIndex);
      await waitForBounds(page);
      await waitFor("the page to have focus", async () => (await readWindow()).focusedPage === page.id);
    }
    assert.equal(await first.evaluate("wasHere && document.visibilityState"), "visible");
  }
});

test("the view resizes with the window, and covers the whole window in HTML full screen", async () => {
  const page = await show(LARKSPUR, 0);
  const { id } = await readWindow();
  await automation.windows.place(id, { width: 801, height: 555 });
  await waitForBounds(page);
  await automation.windows.setFullScreen(id, true);
  await waitFor("the window to enter full screen", async () => (await readWindow()).state === "fullscreen");
  await waitForBounds(page);

  // Browsers grant full screen only in response to a user gesture, so the request waits for the
  // click below. `once` keeps later clicks from repeating it.
  await page.evaluate(`addEventListener("click", () => document.body.requestFullscreen(), { once: true })`);
  await page.click("h1");
  await waitForBounds(page, WHOLE_WINDOW);
  await page.press("F6");
  assert.equal((await readWindow()).focusedPage, page.id, "the page covers the tab bar");
  await waitFor("workspace:rail-beside to be false", () => lastSentOn("workspace:rail-beside") === "false");
  await automation.windows.setFullScreen(id, false);
  // The earlier width of 801 shows that the window is back at its normal size, not merely that it
  // has begun to leave full screen.
  await waitFor("the window to leave full screen", async () => (await readWindow()).content.width === 801);
  await waitForBounds(page);
  await page.waitFor("document.fullscreenElement === null");
  await waitFor("workspace:rail-beside to be true", () => lastSentOn("workspace:rail-beside") === "true");
  await automation.windows.place(id, { width: 1000, height: 600 });
});

test("wcv/navigate switches chat rooms in-page, escaping the URL, and loads other URLs", async () => {
  const page = await show(LARKSPUR, 0);
  await page.evaluate(`window.fired = [];
    for (const type of ["popstate", "zorbel:location-change"]) addEventListener(type, () => fired.push(type))`);
  // The address holds a backslash, both kinds of quote and a call that would push 1 into `fired`.
  // If it were put into a script unescaped, it would break that script or show up in the list
  // checked below.
  const url = new URL("chats/type-club?q=\\');fired.push(1);//#\\\"'", LARKSPUR.url).href;
  await invokeForTab("wcv/navigate", LARKSPUR, 0, { url });
  await page.waitFor(`location.href === ${JSON.stringify(url)}`);
  assert.deepEqual(await page.evaluate("fired"), ["popstate", "zorbel:location-change"]);

  // Going back must lead to the previous room, so the switch in the page has to have added a
  // history entry.
  await automation.windows.sendAppCommand((await readWindow()).id, "browser-backward");
  await page.waitFor(`location.pathname === "/chats/studio"`);

  await invokeForTab("wcv/navigate", LARKSPUR, 0, { url: `${LARKSPUR.url}documents` });
  // `fired` belonged to the old document, so its absence proves a real load.
  await page.waitFor(`location.pathname === "/documents" && !window.fired`);
  await invokeForTab("wcv/navigate", LARKSPUR, 0, { url: LARKSPUR.tabs![0]!.url });
  await shownPage(LARKSPUR.tabs![0]!.url);
});

test("a tab is discarded only when nothing would be lost, and is restored at its last URL", async () => {
  const page = await show(LARKSPUR, 2);
  const discard = () => invokeForTab<boolean>("wcv/discard-if-safe", LARKSPUR, 2);
  assert.equal(await discard(), false, "the tab is visible");
  await page.click("h1");
  // Changes the address without a load, so restoring the tab must use this URL and not the one it
  // was saved with.
  await page.evaluate(`history.replaceState(null, "", "/settings?left=here")`);
  await reportMedia(page, "true");
  await show(LARKSPUR, 0);
  // The tab is hidden now, so the meeting alone must prevent both the discard and the throttling.
  assert.deepEqual(
    [await discard(), (await findPage(page))?.throttled],
    [false, false],
    "the tab is in a meeting",
  );
  await reportMedia(page, "false");
  await waitFor("the page to be throttled", async () => (await findPage(page))?.throttled);

  // Three ways in which a page can object: cancelling the custom event, withdrawing its
  // acknowledgement, or blocking `beforeunload`.
  for (const [type, vetoCode] of [
    ["zorbel:desktop-before-discard", "event.preventDefault()"],
    ["zorbel:desktop-before-discard", "event.detail.acknowledged = false"],
    ["beforeunload", "event.preventDefault()"],
  ]) {
    await page.evaluate(`addEventListener("${type}", window.veto = (event) => { ${vetoCode} })`);
    assert.equal(await discard(), false, `${type}: ${vetoCode}`);
    // Each handler is removed before the next case, or an earlier objection would explain the next
    // refusal. Storing it in `window.veto` keeps the reference that the removal needs.
    await page.evaluate(`removeEventListener("${type}", veto)`);
  }
  // The refusal through `beforeunload` must be silent, with no question to the user.
  assert.deepEqual(await automation.messageBoxes.list(), []);
  assert.equal(
    await invokeForTab("wcv/discard-if-safe", LARKSPUR, 0, { tabId: "__home__" }),
    false,
    "the tab is the home tab",
  );

  // The array is evaluated from left to right, so the page is looked up after the discard has
  // finished.
  assert.deepEqual([await discard(), await findPage(page)], [true, undefined]);
  assert.equal(await (await show(LARKSPUR, 2)).evaluate("location.search"), "?left=here");
});

test("two accounts of one workspace never see each other's cookies or data", async () => {
  const accounts = [LARKSPUR, LARKSPUR_SECOND_ACCOUNT];
  for (const server of accounts) {
    const name = server.accountUserHash;
    const page = await show(server, 0);
    const found = await page.evaluate(`[document.cookie.includes("=in"), localStorage.getItem("who")]`);
    assert.deepEqual(found, [false, null]);
    // Both accounts write the same storage key, so shared storage would show up when the second
    // one reads it.
    await page.evaluate(`document.cookie = "${name}=in; path=/"; localStorage.setItem("who", "${name}")`);
  }
  // A second pass, because by now both accounts have written. Both request the same address, so
  // `findLast` picks the one that was just sent.
  for (const server of accounts) {
    await (await show(server, 0)).evaluate(`fetch("/inbox?whose").then(() => {})`);
    const { headers } = service.requests.findLast(({ url }) => url.endsWith("?whose"))!;
    const named = ACCOUNTS.map(({ userHash }) => userHash).filter((hash) => headers.cookie!.includes(hash));
    assert.deepEqual(named, [server.accountUserHash]);
    assert.ok(headers.cookie!.includes(`${server.accountUserHash}=in`));
  }
});

test("the window follows the workspace's colour scheme, and so does a tab before it loads", async () => {
  const waitForScheme = async (scheme: string) => {
    const hasLightText = `getComputedStyle(document.body).color === "rgb(242, 242, 244)"`;
    await window.waitFor(`(${hasLightText}) === ${scheme === "dark"}`);
    await waitFor(
      `workspace:chrome-scheme to be ${scheme}`,
      () => lastSentOn("workspace:chrome-scheme") === `"${scheme}"`,
    );
  };
  const waitForBackground = (color: string) =>
    waitFor(
      `a view with background ${color}`,
      async () => (await readWindow()).pages[1]?.backgroundColor === color,
    );

  // Sets the scheme in Larkspur's home page as well as in its first tab, since the two are
  // separate documents.
  for (const page of [await application.page(LARKSPUR.url), await show(LARKSPUR, 0)]) {
    await page.evaluate(`Zorbel.setColorScheme("dark"); document.cookie = "theme=dark; path=/"`);
  }
  await waitForScheme("dark");
  await show(TIDEWATER, 0);
  await waitForScheme("light");
  await waitForBackground("#f3f3f1");
  await show(LARKSPUR, 0);
  await waitForScheme("dark");

  // No answer ever arrives for the new tab, so its dark background must have been chosen before
  // any content loaded.
  service.injectFault({ host: new URL(LARKSPUR.url).host }, { kind: "hang" });
  await window.click('button[aria-label="New tab"]');
  await waitForBackground("#131318");
  await waitForScheme("dark");

  await show(TIDEWATER, 0);
  // Tidewater was light until now and has set no scheme of its own here, so it is the system theme
  // that turns it dark.
  await automation.theme.set({ dark: true });
  await waitForScheme("dark");
  await waitForBackground("#131318");
});
