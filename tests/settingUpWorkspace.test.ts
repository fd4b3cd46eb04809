/*
 * Follows an account that belongs to no workspace through its set-up screen: keyboard use, being
 * offline, a refused page, account settings, signing out and finally being added to a workspace.
 * The tests share one application and run in order. The first adds Noor beside Mara, the sign-out
 * test removes her, and the last adds her again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { API_PATHS } from "../service/sites.ts";
import { MARA, NOOR } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { readFocus, tabThrough } from "./support/accessibility.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { pickFromTopBarMenu, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const application = await startSignedIn({ users: [MARA] }, WORKSPACE_SERVERS.slice(0, 1));
const { automation, service } = application;
const user = createUser(application);
const browser = createSystemBrowser(application);
const screen = await openAccountScreens(application);
const { page, clickButton, waitForText } = screen;

async function addNoor(): Promise<void> {
  await pickFromTopBarMenu(application, "Add Another Account");
  await screen.chooseProvider("google");
  await browser.signIn(NOOR);
  // Waits for the screen and for the list of accounts, because either can be ready before the
  // other.
  await waitForText("No workspaces yet");
  await waitForAccounts(application, MARA, NOOR);
}

test("an account without workspaces gets the set-up screen, which works by keyboard", async () => {
  await addNoor();
  await waitForText(NOOR.email);
  assert.match(await readFocus(page), /^No workspaces yet/);
  await screen.assertAccessibleInBothSchemes();
  // Starts from the side bar's own button, so that the five stops that follow are those of the
  // set-up screen.
  await page.evaluate(`document.querySelector(".add-workspace").focus()`);
  assert.deepEqual(await tabThrough(page, 5), [
    "Back to workspace",
    "Create workspace",
    "Refresh",
    "Account settings",
    "Sign out of this account",
  ]);
});

test("offline, only leaving and signing out remain", async () => {
  await automation.network.setOnline(false);
  await waitForText("You’re offline");
  // Buttons without an `aria-label` yield null here. The first check filters those out, and the
  // count of 2 then proves that no unlabelled button is still enabled.
  const enabled = `[...document.querySelectorAll("main button:enabled")].map(({ ariaLabel }) => ariaLabel)`;
  assert.deepEqual(await page.evaluate(`${enabled}.filter(Boolean)`), [
    "Back to workspace",
    "Sign out of this account",
  ]);
  assert.equal(await page.evaluate(`${enabled}.length`), 2);
  await automation.network.setOnline(true);
});

test("a page that cannot be opened in the window is offered in the browser", async () => {
  // Refuses the request with 403 until `stopRefusing` is called, so the page cannot open in the
  // window and the browser is offered instead.
  const stopRefusing = service.injectFault({ path: API_PATHS.rootMint }, { kind: "refuse", status: 403 });
  await clickButton("Create workspace");
  await waitForText("Couldn’t open. Try again.");
  await screen.assertAccessibleInBothSchemes();
  await clickButton("Continue in browser");
  assert.equal(await browser.nextUrl(), `https://${DEVELOPMENT_ROOT}/workspace/create`);
  await waitForText("Finish in your browser, then come back. Reopen browser");
  stopRefusing();
});

test("the account settings open in the window, and F6 reaches Back, which closes them", async () => {
  await clickButton("Account settings");
  const settings = await application.page("/settings/account");
  await settings.waitFor(`document.body.innerText.includes("${NOOR.email}")`);
  await page.waitFor(`document.querySelector('[aria-label="Back"]') !== null`);
  // The key is pressed in the settings page, but "Back" belongs to the root page, so the focus has
  // to cross from one to the other.
  await settings.press("F6");
  await application.waitFor("the focus on Back", async () => (await readFocus(page)) === "Back");
  await page.press("Enter");
  await waitForText("No workspaces yet");
  // Looks for the page's id, since the text alone would not show whether the settings page was
  // closed or just hidden.
  await application.waitFor("the settings to close", async () =>
    (await automation.pages.list()).every(({ id }) => id !== settings.id),
  );
});

test("Add Another Account leads past the set-up screen, and the side bar back to it", async () => {
  await clickButton("Back to workspace");
  await pickFromTopBarMenu(application, "Add Another Account");
  await waitForText("Welcome to Zorbel");
  await clickButton("Back to workspace");
  // The side-bar button returns to the set-up screen because Noor's account is still waiting for a
  // workspace.
  await page.click(".add-workspace");
  await waitForText("No workspaces yet");
});

test("Sign out disconnects only this account", async () => {
  await clickButton("Sign out");
  // `answer` returns the question that was shown, which proves that the dialog was about Noor and
  // not Mara.
  assert.equal(await user.answer("Disconnect"), `Disconnect ${NOOR.email}?`);
  await waitForAccounts(application, MARA);
  await waitForText("Welcome to Zorbel");
  await clickButton("Back to workspace");
  await user.shownPage("Larkspur");
});

test("Refresh reports a failure, and a workspace that the account was added to opens by itself", async () => {
  await addNoor();
  const stopRefusing = service.injectFault({ path: API_PATHS.bootstrap }, { kind: "respond", status: 503 });
  await clickButton("Refresh");
  await waitForText("Couldn’t check. Try again.");

  // The membership is added while the endpoint still fails, so the first answer that succeeds
  // already contains it.
  service.directory.addMembership({ userHash: NOOR.userHash, label: "tidewater" });
  stopRefusing();
  // Imitates the user coming back to the window. Refresh is not clicked again, so the workspace
  // has to be found and opened by this event or by the application itself.
  await page.evaluate(`dispatchEvent(new Event("focus"))`);
  const workspace = await user.shownPage("Tidewater");
  await workspace.waitFor(`document.body.innerText.includes("${NOOR.name}")`);
});
