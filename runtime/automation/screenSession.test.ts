/*
 * End-to-end tests in which one application shows the fixture and a second one opens the first
 * one's screen page, using the address found in the first one's output. Clicks and keys mostly go
 * to that page, and their effect is checked in the first application. The steps build on each
 * other, since focus and typed text carry over from one to the next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { startApplication } from "../../tests/support/application.ts";
import { findAddress } from "./runningApplications.ts";

const appPath = fileURLToPath(new URL("fixture", import.meta.url));

test("the screen page shows the windows and forwards mouse and keyboard input", async () => {
  await using application = await startApplication({ appPath });
  const view = await application.page("view.html");
  await application.waitFor(
    "the window",
    async () => (await application.automation.windows.list())[0]?.focused,
  );

  await using browser = await startApplication({ appPath, arguments: [findAddress(application.output)!] });
  const screen = await browser.page("Fixture");
  await screen.click("[aria-label=View]");
  await view.waitFor("document.title.startsWith('Touched')");
  await screen.type("ab");
  await view.waitFor("document.title === 'Touched:ab'");

  const page = await application.page("window.html");
  // These coordinates are relative to the page, because `screen.mouse` is called directly here
  // instead of through the screen page. The press opens a drop-down list, which the screen page
  // presents as a menu.
  const press = { x: 40, y: 70, button: "left", clickCount: 1 } as const;
  await application.automation.screen.mouse(page.id, { type: "mouseDown", ...press });
  await application.automation.screen.mouse(page.id, { type: "mouseUp", ...press });
  await screen.click("[role=menuitemradio]", { text: "Four & five" });
  await page.waitFor("document.title === 'Four & five'");

  // A shortcut is tried before the key goes to a page, so the view's title must still be
  // `Touched:ab` afterwards.
  await screen.press("Control+Shift+A");
  await application.waitForOutput(/Pressed the shortcut/);
  assert.equal(await view.evaluate("document.title"), "Touched:ab");

  const website = await application.automation.systemBrowser.open(
    new URL("fixture/view.html", import.meta.url).href,
  );
  // The website now has the focus, so its title grows from `View` to `Viewcd` while the
  // application's own view gets nothing.
  await screen.type("cd");
  const readTitle = async () =>
    (await application.automation.pages.list()).find(({ id }) => id === website)?.title;
  await application.waitFor("the browser to get the keys", async () => (await readTitle()) === "Viewcd");
  await application.automation.systemBrowser.close();

  // The press on the menu's button must leave the focus to the menu.
  await screen.click("button", { text: "File" });
  await screen.press("ArrowDown");
  await screen.press("ArrowDown");
  await screen.press("Enter");
  // `Stay` keeps the application running for the steps below.
  await screen.click("[role=alertdialog] button", { text: "Stay" });
  await application.waitForOutput(/Answered 1/);

  await screen.click("[aria-label=Close]");
  await screen.click("[role=alertdialog] button", { text: "Quit" });
  assert.equal((await application.waitForExit()).code, 3);
  // `screen` belongs to the second application, so it is still there to report that the first has
  // exited.
  await screen.waitFor("document.body.innerText.includes('The application has exited')");
});

// The screen page is neither reopened nor reloaded by the test: the same `screen` has to find the
// relaunched application by itself.
test("the screen page shows the application again after a restart", async () => {
  await using application = await startApplication({ appPath });
  await using browser = await startApplication({ appPath, arguments: [findAddress(application.output)!] });
  const screen = await browser.page("Fixture");
  await screen.click("button", { text: "File" });
  await screen.click("[role=menuitem]", { text: "Restart" });
  await application.waitForRelaunch();
  await screen.click("[aria-label=View]");
  // The view is looked up only now, so that it is the page of the relaunched application.
  await (await application.page("view.html")).waitFor("document.title.startsWith('Touched')");
});
