/*
 * Opens popups from a playground page in one signed-in application and checks their size, their
 * powers, and when they close. The tests run in order on the same main window and page, and some
 * take over a popup that the one before left open. Every window other than the main one counts as
 * a popup, and the helpers wait until the expected number or a shown title appears.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { OAUTH_POPUP_PATH, POPUP_PATH } from "../service/pages/playground/addresses.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { readState } from "./support/accounts/accounts.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const application = await startSignedIn();
const { automation, waitFor } = application;
const playground = await openPlayground(application);
const { page } = playground;
/**
 * Taken before any popup opens, so the only window in the list is the main one.
 */
const rootWindow = (await automation.windows.list())[0]!;

const readPopups = async () => (await automation.windows.list()).filter(({ id }) => id !== rootWindow.id);
const waitForPopups = (count: number) =>
  waitFor(`${count} popups`, async () => (await readPopups()).length === count);
/**
 * Blank windows can stay hidden, so a popup must be visible as well as have the title.
 */
const waitForShownPopup = (title: string) =>
  waitFor(title, async () =>
    (await readPopups()).find(({ visible, looks }) => visible && looks.title === title),
  );

/**
 * A popup from an earlier step may have the focus, so the main window gets it back first.
 */
async function click(control: string): Promise<void> {
  await automation.windows.focus(rootWindow.id);
  await playground.click(control);
}

test("a named popup gets the size it asks for and the workspace's cookies, but no bridge", async () => {
  await page.evaluate(`document.cookie = "flavour=plum; path=/"`);
  await click("open-popup");
  const { bounds } = await waitForShownPopup("A popup of the workspace");
  assert.deepEqual([bounds.width, bounds.height], [480, 360]);
  const popup = await application.page(POPUP_PATH);
  // In order: the popup shares the workspace's cookies, has no `Zorbel` object, can reach its
  // opener, and cannot open a window of its own.
  const facts = `[document.cookie.includes("plum"), typeof Zorbel, opener.location.pathname, window.open("/")]`;
  assert.deepEqual(await popup.evaluate(facts), [true, "undefined", "/playground", null]);
});

test("the user can cover a popup with the main window, and minimise it", async () => {
  // Takes over the popup that the test before left open.
  const [popup] = await readPopups();
  const { windows } = automation;
  await windows.focus(rootWindow.id);
  // The window brought to the front is expected last in the list.
  assert.equal((await windows.list()).at(-1)!.id, rootWindow.id);
  await windows.minimize(popup!.id);
  assert.deepEqual([(await readPopups())[0]!.state, popup!.looks.minimizable], ["minimized", true]);
  // Minimising the popup must not take the main window with it.
  const [{ state }] = (await windows.list()).filter(({ id }) => id === rootWindow.id) as [typeof rootWindow];
  assert.equal(state, "normal");
  await windows.focus(popup!.id);
});

test("a sign-in popup replaces the page's other popup, passes as a browser and may leave the site", async () => {
  await click("open-oauth");
  const { bounds } = await waitForShownPopup("Sign in to a provider");
  // The count of 1 shows that the earlier popup has gone, and not just been covered.
  assert.deepEqual([bounds.width, bounds.height, (await readPopups()).length], [600, 700, 1]);
  const popup = await application.page(OAUTH_POPUP_PATH);
  await popup.evaluate(`location.href = "https://elsewhere.example/consent"`);
  await waitForShownPopup("Somewhere else");
  assert.doesNotMatch(await popup.evaluate("navigator.userAgent"), /Zorbel|Electron/i);
});

test("a popup closes when its opener loads another document", async () => {
  await page.evaluate("location.reload()");
  await waitForPopups(0);
  // The next test clicks in this page, so it has to be ready again.
  await page.waitFor(`document.querySelector(".playground") !== null`);
});

test("a page can neither disguise its popup nor keep the user from closing it", async () => {
  // Only the width is granted. Had `minWidth` been obeyed, the window would be far wider than 400.
  const features = "width=400,frame=no,transparent=yes,alwaysOnTop=yes,closable=no,minWidth=9000";
  // Runs in the capture phase and stops the event, so the button's own popup does not open. The
  // real click still lets the page call `open`, and `once` leaves later clicks alone.
  await page.evaluate(`addEventListener("click", (event) => {
    event.stopPropagation();
    open("${POPUP_PATH}", "disguised", "${features}");
  }, { capture: true, once: true })`);
  await click("open-popup");
  const { id, bounds, looks } = await waitForShownPopup("A popup of the workspace");
  const { frame, transparent, alwaysOnTop, closable } = looks;
  assert.deepEqual(
    [bounds.width, frame, transparent, alwaysOnTop, closable],
    [400, true, false, false, true],
  );

  const popup = await application.page(POPUP_PATH);
  await popup.evaluate(`addEventListener("beforeunload", (event) => event.preventDefault())`);
  // Chromium ignores `beforeunload` in a page that the user has never touched.
  await popup.click("body");
  await automation.windows.close(id);
  // The page may make the application ask, but the user's answer still closes the popup.
  await createUser(application).answer("Close and discard");
  await waitForPopups(0);
});

test("an idle tab is not discarded while its popup is open", async () => {
  const window = await application.page("index.html");
  await window.click('button[aria-label="New tab"]');
  // Leaves out the first playground page and pages without an https address, such as the
  // application's own.
  const isTab = ({ id, url }: { id: number; url: string }) => id !== page.id && url.startsWith("https:");
  const tab = await openPlayground(application, await application.shownPage(isTab));
  await tab.click("open-popup");
  const popup = await waitForShownPopup("A popup of the workspace");
  await automation.windows.focus(rootWindow.id);
  // Leaves the new tab, so that the open popup is what stands against discarding it.
  await window.click('button[aria-label="Home"]');
  await application.shownPage(({ id }) => id === page.id);

  const { id: serverId, tabs } = (await readState(application)).servers[0]!;
  const request = JSON.stringify({ serverId, tabId: tabs![0]!.id });
  // The same request is sent twice, and only the popup differs: refused while it is open, granted
  // once it has closed.
  const discard = () => window.evaluate(`desktopIpc.invoke("wcv/discard-if-safe", ${request})`);
  assert.equal(await discard(), false);
  await automation.windows.close(popup.id);
  await waitForPopups(0);
  assert.equal(await discard(), true);
});

test("a page can retire the blank windows and the sign-in popup that it left behind", async () => {
  await click("open-blank-idle");
  await waitForPopups(1);
  // A blank window stays hidden, so it can only be found by counting windows and not by its title.
  assert.equal((await readPopups())[0]!.visible, false);
  await click("open-oauth");
  await waitForShownPopup("Sign in to a provider");
  await click("retire-popups");
  await waitForPopups(0);
});

test("a blank window that is given a URL becomes a tab", async () => {
  await click("open-blank");
  const url = `${WORKSPACE_SERVERS[0]!.url}documents`;
  // Looking for the URL inside the main window shows that it arrived as a tab, and the count of 0
  // that the blank window did not stay behind.
  await application.page({ url, window: rootWindow.id });
  await waitForPopups(0);
});
