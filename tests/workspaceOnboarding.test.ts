/*
 * Checks the account and workspace-creation views that the root page's buttons open, in one
 * signed-in application that the tests share. `openView` clicks a button and returns the page once
 * it shows Noor's email, and `waitForViewToClose` waits until that page's id leaves the
 * automation's page list. State carries over between tests, so each one closes its view, and the
 * first also restores the zoom that the size check in the second depends on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NOOR } from "../service/users.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn({ users: [NOOR] }, []);
const { automation, service } = application;
const rootPage = await application.page("index.html");

const readWindow = async () => (await automation.windows.list())[0]!;
const placeWindow = async (width: number, height: number) =>
  automation.windows.place((await readWindow()).id, { x: 20, y: 60, width, height });
const countSessions = () => service.authority.listLiveBrowserSessions().length;

async function openView(button: string, path: string) {
  await rootPage.click("button", { text: button });
  const page = await application.page(path);
  await page.waitFor(`document.body.innerText.includes("${NOOR.email}")`);
  return page;
}

function waitForViewToClose({ id }: { id: number }) {
  const isGone = async () => (await automation.pages.list()).every((page) => page.id !== id);
  return application.waitFor("the onboarding view to close", isGone);
}

test("the view leaves room for the enlarged bar of the root page, and has its own zoom", async () => {
  // `Page.click` does not find its target in a zoomed page.
  const press = async (name: string) => {
    const button = `[...document.querySelectorAll("button")].find(({ innerText, ariaLabel }) => [innerText.trim(), ariaLabel].includes("${name}"))`;
    await rootPage.waitFor(`${button} !== undefined`);
    await rootPage.evaluate(`${button}.click()`);
  };
  await placeWindow(1000, 700);
  await application.press("Control+=");
  await rootPage.waitFor("devicePixelRatio > 1");
  await press("Account settings");
  const page = await application.page("/settings/account");
  // The root page's 38 px bar grows with its zoom: 38 * 1.2 = 45.6, rounded to 46, so the view,
  // itself still unzoomed, must be 700 - 46 = 654 px high.
  await page.waitFor(`innerWidth === 1000 && innerHeight === 700 - ${Math.round(38 * 1.2)}`);
  await application.press("Control+-");
  await page.waitFor("devicePixelRatio < 1");
  assert.equal(await rootPage.evaluate("devicePixelRatio > 1"), true);

  await press("Back");
  await waitForViewToClose(page);
  // The next test expects the bar to take exactly 38 px, so the root page's zoom has to be back at
  // 1.
  await application.press("Control+0");
  await rootPage.waitFor("devicePixelRatio === 1");
});

test("the view is signed in, follows the window, and sends other links to the browser", async () => {
  const page = await openView("Account settings", "/settings/account");
  // `typeof` gives "undefined" for a missing global where a plain reference would throw. The empty
  // cookie string shows that scripts in the view can read no session cookie.
  assert.deepEqual(await page.evaluate("[document.cookie, typeof Zorbel, typeof desktopIpc]"), [
    "",
    "undefined",
    "undefined",
  ]);

  await placeWindow(900, 640);
  await page.waitFor("innerWidth === 900 && innerHeight === 640 - 38");

  const browser = createSystemBrowser(application);
  await page.evaluate(`void window.open("https://help.example/one")`);
  assert.equal(await browser.nextUrl(), "https://help.example/one");
  await page.evaluate(`void location.assign("https://help.example/two")`);
  assert.equal(await browser.nextUrl(), "https://help.example/two");
  assert.equal(await page.evaluate("location.pathname"), "/settings/account");

  // The second handler turns a rejection into text, so a denied write shows its reason in the
  // failed assertion.
  const copy = `navigator.clipboard.writeText("a link").then(() => "copied", String)`;
  assert.equal(await page.evaluate(copy), "copied");

  await page.click("a", { text: "Sign in as someone else" });
  await waitForViewToClose(page);
  const isFocused = async () => (await readWindow()).focusedPage === rootPage.id;
  await application.waitFor("the set-up screen to have the focus", isFocused);
});

test("a dropped session is replaced, and a created workspace opens signed in", async () => {
  // Counted relative to this point, because the earlier tests' sessions may still be live.
  const sessionsBefore = countSessions();
  const page = await openView("Create workspace", "/workspace/create");
  assert.equal(countSessions(), sessionsBefore + 1);
  await page.click("input[name=name]");
  await page.type("Acme");
  await page.click("button", { text: "Create" });
  await waitForViewToClose(page);
  // The lookahead rejects a path starting with `login`, so a new workspace that asks the user to
  // sign in does not match.
  const workspace = await application.page(/^https:\/\/acme\.palvix\.test\/(?!login)/);
  await workspace.waitFor(`document.title.includes("Acme")`);
  await workspace.click("a", { text: "Your profile" });
  assert.deepEqual(service.authority.refusals, []);
});
