/*
 * Exercises the sign-in routes of a packaged application on macOS: the system sheet, the browser
 * it falls back to, and the separate Apple window. A script takes the place of the native sheet
 * and posts each request to a local HTTP server, so a test reads the request to learn how the
 * sheet was opened and writes the response to close it. All tests share one application, and those
 * before the last leave it signed out with no attempt pending, so that the next can choose a
 * provider.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { after, test } from "node:test";
import { listen } from "../service/httpMessages.ts";
import { startService } from "../service/service.ts";
import { JONAH, MARA } from "../service/users.ts";
import { createCallbackLink, pickFromTopBarMenu, waitForAccounts } from "./support/accounts/accounts.ts";
import { chooseAccount, createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startApplication } from "./support/application.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";

const service = await startService();
const sheets = createServer();
const resourcesPath = mkdtempSync(join(tmpdir(), "zorbel-resources-"));
// The copy has to exist before the application starts with this folder as its resources path. The
// script keeps its plain JavaScript content under the addon's name, which works together with the
// loadAddonsAsScripts fixture.
copyFileSync(new URL("fixtures/webAuthSession.cjs", import.meta.url), join(resourcesPath, "aswebauth.node"));
/**
 * The sheet server is already listening when the application starts, because its port is part of
 * the environment passed in.
 */
const application = await startApplication({
  platform: "darwin",
  packaged: true,
  resourcesPath,
  network: service.network,
  environment: { SHEET_SERVER: `http://127.0.0.1:${await listen(sheets)}/` },
  fixtures: ["loadAddonsAsScripts"],
  // Shortens the wait for a sheet that never appears.
  delays: ["12000:2500:presentThroughSystemAuthSession"],
});
// The application stops first, since it may still use the service, the sheet server and the
// resources folder removed after it.
after(async () => {
  await application[Symbol.asyncDispose]();
  await service.stop();
  sheets.close();
  rmSync(resourcesPath, { recursive: true });
});
const { automation } = application;
await waitForLaunchSplashToLeave(automation, application.waitFor);
const rootPage = await application.page("index.html");
const browser = createSystemBrowser(application);

async function choose(provider: string): Promise<void> {
  // The selector matches only while no sign-in is pending, so a choice cannot land in the middle
  // of the previous attempt.
  await rootPage.click(`[data-has-pending=false] button[data-provider=${provider}]`);
}

/**
 * JSON.stringify turns the text into a quoted literal, so quotes in it cannot break the evaluated
 * script.
 */
const waitForText = (text: string) =>
  rootPage.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);

/**
 * Waits for the attempt to end before looking for an error, because a check made earlier would
 * pass while the sign-in was still running.
 */
async function waitForSilentEnd(): Promise<void> {
  await rootPage.waitFor(`document.querySelector("[data-has-pending=false]") !== null`);
  assert.equal(await rootPage.evaluate(`document.querySelector(".auth-notice[data-tone=danger]")`), null);
}

async function openSheet(provider: string) {
  // The listener is attached before the click. Attached afterwards, it could miss the request and
  // wait for good.
  const requested = once(sheets, "request");
  await choose(provider);
  const [request, response] = (await requested) as [IncomingMessage, ServerResponse];
  const session = (await json(request)) as { url: string; scheme: string; isEphemeral: boolean };
  return {
    ...session,
    closed: once(response, "close"),
    // The response stays open until a test supplies an outcome, and meanwhile the sheet counts as
    // shown. The closed promise also settles when the application gives up and drops the
    // connection.
    end: (outcome: object) => response.end(JSON.stringify(outcome)),
  };
}

async function openAppleWindow() {
  await choose("apple");
  const page = await application.shownPage("apple");
  await page.waitFor(`document.querySelector("button[name=account]") !== null`);
  // Windows and pages have separate ids, so the window is found through the page it contains.
  // Closing it needs the window's id.
  const window = (await automation.windows.list()).find(({ pages }) =>
    pages.some(({ id }) => id === page.id),
  );
  return { page, window: window! };
}

/**
 * The root window stays open throughout, so a count of one means that the Apple window is gone.
 */
const waitForAppleWindowToClose = () =>
  application.waitFor(
    "the Apple window to close",
    async () => (await automation.windows.list()).length === 1,
  );

test("cancelling the system sheet ends the sign-in silently, without the browser", async () => {
  const sheet = await openSheet("zorbel");
  assert.deepEqual([sheet.scheme, sheet.isEphemeral], ["ai.palvix.desktop", true]);
  sheet.end({ code: "cancelled" });
  await waitForSilentEnd();
  assert.deepEqual(await automation.systemShell.readOpenedUrls(), []);
});

test("a callback of another sign-in is refused", async () => {
  const sheet = await openSheet("google");
  const link = await createCallbackLink(service, sheet.url, [MARA]);
  // The link matches this sign-in until the extra character is appended, so that change alone
  // causes the refusal.
  sheet.end({ callbackUrl: `${link}0` });
  await waitForText("did not return a valid response");
});

test("a sheet that fails or never appears hands the sign-in to the browser", async () => {
  // In the first round the sheet reports a failure. In the second it gets no answer, so closed
  // settles only once the application stops waiting, after the shortened delay. Both rounds must
  // pass the sheet's own URL on to the browser.
  for (const doesFail of [true, false]) {
    const sheet = await openSheet("microsoft");
    if (doesFail) sheet.end({ code: "failed" });
    await sheet.closed;
    assert.equal(await browser.nextUrl(), sheet.url);
    await waitForText("Finish signing in in your browser");
    await browser.fail("access_denied", { url: sheet.url });
    await waitForSilentEnd();
  }
});

test("the Apple window sends popups to the browser, and closing it cancels the sign-in", async () => {
  const { page, window } = await openAppleWindow();
  assert.doesNotMatch(await page.evaluate("navigator.userAgent"), /Electron|Zorbel/i);
  // With a max-age of 600 seconds the cookie could outlive this window. The next test relies on
  // that when it expects to find none.
  await page.evaluate(
    `document.cookie = "session=1; max-age=600"; void window.open("https://example.com/help")`,
  );
  assert.equal(await browser.nextUrl(), "https://example.com/help");
  await automation.windows.close(window.id);
  await waitForSilentEnd();
});

test("the Apple window starts without cookies, and closes rather than show another site", async () => {
  const { page } = await openAppleWindow();
  assert.equal(await page.evaluate("document.cookie"), "");
  // The host ends in "apple.com" without being a subdomain of it, so a bare comparison of endings
  // would wrongly accept it.
  await page.evaluate(`void setTimeout(() => location.assign("https://notapple.com/"))`);
  await waitForText("Apple sign-in opened an unsupported page");
  await waitForAppleWindowToClose();
});

test("the Apple window reports a page that cannot load or crashes", async () => {
  const goOnline = await service.goOffline();
  await choose("apple");
  await waitForText("Apple sign-in could not load");
  await goOnline();
  // The service has to be online again by now, because the window must show its account buttons
  // before its page can be crashed.
  await automation.pages.crash((await openAppleWindow()).page.id);
  await waitForText("Apple sign-in closed unexpectedly");
  await waitForAppleWindowToClose();
});

test("signs in through the system sheet, and adds an account through the Apple window", async () => {
  const sheet = await openSheet("google");
  // Google's sheet is not ephemeral, unlike the one for the zorbel provider in the first test.
  assert.equal(sheet.isEphemeral, false);
  sheet.end({ callbackUrl: await createCallbackLink(service, sheet.url, [MARA]) });
  await waitForAccounts(application, MARA);
  await application.shownPage("Larkspur");

  await pickFromTopBarMenu(application, "Add Another Account");
  await chooseAccount((await openAppleWindow()).page, JONAH);
  await waitForAccounts(application, MARA, JONAH);
  await waitForAppleWindowToClose();
});
