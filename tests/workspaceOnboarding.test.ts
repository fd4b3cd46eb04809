import assert from "node:assert/strict";
import { test } from "node:test";
import { NOOR } from "../service/users.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn({ users: [NOOR] }, []);
const { automation, service } = application;
const rootPage = await application.page("index.html");

const readWindow = async () => (await automation.windows.list())[0]!;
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

test("the view is signed in, follows the window, and sends other links to the browser", async () => {
  const page = await openView("Account settings", "/settings/account");
  assert.deepEqual(await page.evaluate("[document.cookie, typeof Zorbel, typeof desktopIpc]"), [
    "",
    "undefined",
    "undefined",
  ]);

  await automation.windows.place((await readWindow()).id, { x: 20, y: 20, width: 900, height: 640 });
  await page.waitFor("innerWidth === 900 && innerHeight === 640 - 38");

  const browser = createSystemBrowser(application);
  await page.evaluate(`void window.open("https://help.example/one")`);
  assert.equal(await browser.nextUrl(), "https://help.example/one");
  await page.evaluate(`void location.assign("https://help.example/two")`);
  assert.equal(await browser.nextUrl(), "https://help.example/two");
  assert.equal(await page.evaluate("location.pathname"), "/settings/account");

  const copy = `navigator.clipboard.writeText("a link").then(() => "copied", String)`;
  assert.equal(await page.evaluate(copy), "copied");

  await page.click("a", { text: "Sign in as someone else" });
  await waitForViewToClose(page);
  const isFocused = async () => (await readWindow()).focusedPage === rootPage.id;
  await application.waitFor("the set-up screen to have the focus", isFocused);
});

test("a dropped session is replaced, and a created workspace opens signed in", async () => {
  const sessionsBefore = countSessions();
  const page = await openView("Create workspace", "/workspace/create");
  assert.equal(countSessions(), sessionsBefore + 1);
  await page.click("input[name=name]");
  await page.type("Acme");
  await page.click("button", { text: "Create" });
  await waitForViewToClose(page);
  const workspace = await application.page(/^https:\/\/acme\.palvix\.test\/(?!login)/);
  await workspace.waitFor(`document.title.includes("Acme")`);
  await workspace.click("a", { text: "Your profile" });
  assert.deepEqual(service.authority.refusals, []);
});
