/*
 * Connects an integration from the playground page and follows the attempt through the system
 * browser, over the loopback and by link. Each test clicks a button in the application, acts in
 * the browser tab that this opens, and then checks the result on the side where it should appear.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertAccessible } from "./support/accessibility.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn();
const browser = createSystemBrowser(application);
const playground = await openPlayground(application);

test("over the loopback, one browser tab goes from the service to the provider's consent", async () => {
  await playground.click("connect-loopback");
  const tab = await browser.open();
  await tab.click("#allow");
  await playground.result("connect-loopback", /google-calendar: success/);
  // A single opened URL shows that the consent page was reached inside the first tab.
  assert.equal((await application.automation.systemShell.readOpenedUrls()).length, 1);
});

test("by link, the browser is opened a second time for the consent", async () => {
  await playground.click("connect-link");
  // The first page is opened and left alone; the consent is in the tab from the second call.
  await browser.open();
  const tab = await browser.open();
  await tab.click("#deny");
  await playground.result("connect-link", /google-calendar: cancelled/);
});

test("the browser shows a failure if the page reloads while it waits, and no code is logged", async () => {
  await playground.click("connect-loopback");
  // The URL is taken without visiting it, so that `fetch` can be replaced before the browser gets
  // there.
  const url = await browser.nextUrl();
  // The replacement reloads the page when called and returns a promise that never settles, so the
  // waiting browser gets no answer from it.
  await playground.page.evaluate("void (window.fetch = () => new Promise(() => location.reload()))");
  const tab = await browser.open(url);
  await tab.waitFor(
    `document.body.innerText.startsWith("This secure connection attempt could not continue")`,
  );
  await assertAccessible(tab);
  assert.ok(!application.output.includes(new URL(url).searchParams.get("code")!));
});
