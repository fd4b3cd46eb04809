/*
 * Starts one signed-in application when the module loads and checks what its root page, `window`,
 * shares with the overlay page, `dialog`, and with the hosted workspaces. The tests act through
 * the visible switches and menus as well as through raw `desktopIpc` messages, so both ends of a
 * channel can be compared. Order matters: the first test opens the overlay and installs the
 * `isLinkOnly` listener that the second one reads, the fourth closes the dialog, and a later one
 * expects the first workspace to be selected still.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACES } from "../service/workspaces.ts";
import { waitForDialog } from "./support/dialog.ts";
import type { Page } from "./support/page.ts";
import { ACCOUNTS, startSignedIn } from "./support/signedIn.ts";

// The tests share one application and run in order. The last one checks every message that the pages
// received.
const application = await startSignedIn({
  platform: "darwin",
  setsBadges: true,
  fixtures: ["logPageMessages"],
});
const window = await application.page("index.html");

/** Returns the name and badge text of each workspace in the side bar. */
const readSideBar = () =>
  window.evaluate<string[][]>(`[...document.querySelectorAll(".workspace-button")].map((button) =>
    [button.title.split(" (")[0], button.parentElement.querySelector(".badge")?.textContent ?? ""])`);

/**
 * The side bar is expected to list the workspaces in this order, so the tests below compare by
 * index.
 */
const names = WORKSPACES.map(({ name }) => name);
const LINK_ONLY = "Only for events with a meeting link";
/**
 * Page code rather than a result: it searches the document again at every evaluation. `.control`
 * then leads from the label to its checkbox.
 */
const LINK_ONLY_LABEL = `[...document.querySelectorAll("label")].find((label) => label.innerText === "${LINK_ONLY}")`;
const isOn = `${LINK_ONLY_LABEL}.control.checked`;
/**
 * The double quotes belong to the result, so that it can be pasted into page code as a string
 * literal.
 */
const setting = (use: string) => `"atom-state/isCalendarReminderLinkOnly${use}"`;

test("a setting changed in one page is updated in the other", async () => {
  // Listens before the dialog touches the setting, or the broadcast could be missed. The final `0`
  // is what the evaluation returns, in place of the result of `on`.
  await window.evaluate(
    `desktopIpc.on(${setting("/value")}, (value) => { globalThis.isLinkOnly = value; }); 0`,
  );
  await window.click('button[aria-label="Settings and more"]');
  await application.waitFor("the menu", () => application.automation.menus.readOpen());
  await application.automation.menus.pick("open", "Transcribe Settings…");

  const dialog = await waitForDialog(application);
  await dialog.click("label", { text: LINK_ONLY });
  // The comparison is strict because `isLinkOnly` is undefined until a message arrives, which must
  // not count as switched off.
  await window.waitFor("globalThis.isLinkOnly === false");

  assert.equal(await dialog.evaluate(isOn), false);
  await window.evaluate(`desktopIpc.send(${setting("/set")}, true)`);
  await dialog.waitFor(isOn);
});

test("two pages that change a setting concurrently converge on the same value", async () => {
  const dialog = await application.page("overlay.html");
  const readFromMain = (page: Page) => page.evaluate(`desktopIpc.invoke(${setting("/initial")})`);
  for (let time = 0; time < 10; time += 1) {
    // The two writes always oppose each other: if the switch is on, the click turns it off while
    // the root page sends `true`. Either may win.
    const before = await dialog.evaluate(isOn);
    await Promise.all([
      dialog.evaluate(`${LINK_ONLY_LABEL}.click()`),
      window.evaluate(`desktopIpc.send(${setting("/set")}, ${before})`),
    ]);
    // IPC is ordered, so after these round trips both writes and the resulting broadcasts have arrived.
    const [, , kept] = [await readFromMain(window), await readFromMain(dialog), await readFromMain(window)];
    // `kept` is the main process's value from the third round trip. The switch and the root page's
    // copy must both match it, whichever write came last.
    assert.deepEqual([await dialog.evaluate(isOn), await window.evaluate("isLinkOnly")], [kept, kept]);
  }
});

test("the switches stay in place when the notice about blocked detection appears or disappears", async () => {
  const dialog = await application.page("overlay.html");
  const hasNotice = `document.body.innerText.includes("detection is unavailable")`;
  const readTop = () => dialog.evaluate(`${LINK_ONLY_LABEL}.getBoundingClientRect().top`);
  // This computer has no helper that detects meetings.
  await dialog.waitFor(hasNotice);
  // Measured while the notice is still shown; the same reading after it has gone must be exactly
  // equal.
  const top = await readTop();
  await dialog.click("label", { text: "Notify me when a meeting starts" });
  await dialog.waitFor(`!${hasNotice}`);
  assert.equal(await readTop(), top);
});

test("the overlay page cannot set currentView and sees no accounts or workspaces", async () => {
  const dialog = await application.page("overlay.html");
  await assert.rejects(
    dialog.evaluate(`desktopIpc.send("atom-state/currentView/set", "add-new-server")`),
    /IPC channel is not exposed to the overlay: atom-state\/currentView\/set/,
  );
  const { palvix, servers } = await dialog.evaluate<{ palvix: object; servers: unknown[] }>(
    `desktopIpc.invoke("action-bus/get-initial-state")`,
  );
  assert.partialDeepStrictEqual(palvix, { isAuthenticated: false, accounts: [], workspaces: [] });
  assert.deepEqual(servers, []);
  await dialog.press("Escape");
  await dialog.waitFor(`document.querySelector("[role=dialog]") === null`);
});

test("a hosted page can change only its own workspace's badge", async () => {
  const workspace = await application.page(names[0]!);
  // Wait for the page to set its own badge, which would otherwise overwrite the test's.
  await workspace.waitFor(`document.readyState === "complete"`);
  await workspace.evaluate("Zorbel.setBadge(42)");
  await application.waitFor("the badge", async () => (await readSideBar())[0]?.[1] === "42");
  // Comparing the whole side bar also catches a badge that lands on another workspace.
  assert.deepEqual(await readSideBar(), [
    [names[0], "42"],
    [names[1], ""],
    [names[2], ""],
  ]);
  // A hosted page gets the `Zorbel` object but not the IPC bridge that the application's own pages
  // use.
  assert.equal(await workspace.evaluate("typeof desktopIpc"), "undefined");
});

test("removing the selected workspace selects the next one", async () => {
  await window.click(".workspace-button[aria-current]", { button: "right" });
  await application.waitFor("the menu", () => application.automation.menus.readOpen());
  await application.automation.menus.pick("open", "Hide from Sidebar");
  // While nothing is selected, `?.` yields undefined and the wait goes on. Only the start of the
  // title is compared, since more text can follow the name.
  await window.waitFor(
    `document.querySelector("[aria-current]")?.title.startsWith(${JSON.stringify(names[1])})`,
  );
  assert.deepEqual(
    (await readSideBar()).map(([name]) => name),
    names.slice(1),
  );
  await application.page(names[1]!);
});

test("no page ever received a refresh token", async () => {
  // Without this check, the search for tokens below would also pass if no messages had been
  // recorded.
  for (const { email } of ACCOUNTS) {
    assert.ok(application.output.includes(email), "the recorded messages include the account");
  }
  for (const refreshToken of application.service.authority.listRefreshTokens()) {
    assert.ok(!application.output.includes(refreshToken));
  }
});
