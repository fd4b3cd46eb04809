/*
 * Follows two accounts with one workspace each through reconnecting, disconnecting one, signing
 * out of all and quitting. The tests share one application and run in order: the disconnect leaves
 * only the second account for the full sign-out, and the last test counts what both left in the
 * output. Faults at the service hold back or refuse single requests, so that the states in between
 * can be seen, and its authority shows which sessions are really gone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { API_PATHS } from "../service/sites.ts";
import { JONAH, MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { pickFromTopBarMenu, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [LARKSPUR, TIDEWATER] = WORKSPACE_SERVERS;
/**
 * Tidewater is reassigned to JONAH, so that disconnecting MARA leaves a workspace to show.
 */
const application = await startSignedIn({}, [
  LARKSPUR!,
  { ...TIDEWATER!, accountUserHash: JONAH.userHash, accountEmail: JONAH.email },
]);
const { automation, service } = application;
const { authority } = service;
const user = createUser(application);
const browser = createSystemBrowser(application);
const screen = await openAccountScreens(application);

test("a signed-out workspace warns about the wrong account, and reopens for the right one", async () => {
  await screen.page.click(`.workspace-button[aria-label^="Larkspur"]`);
  const workspace = await user.shownPage("Larkspur");
  await waitForAccounts(application, MARA, JONAH);
  const host = new URL(LARKSPUR!.url).hostname;
  // Refusing the mint keeps the application from quietly replacing the session that is ended next.
  // Without it, the visit to /login might never lead to the prompt to reconnect.
  const stopRefusing = service.injectFault(
    { host, path: API_PATHS.workspaceMint },
    { kind: "refuse", status: 403 },
  );
  authority.endBrowserSessions({ userHash: MARA.userHash });
  await workspace.evaluate(`void setTimeout(() => location.assign("/login"))`);
  await screen.waitForText("Sign in to reconnect Larkspur Studio.");

  await screen.chooseProvider("google");
  await browser.signIn(JONAH);
  // The prompt to reconnect stays above the new notice, because signing in with the wrong account
  // has not reconnected the workspace.
  assert.deepEqual(await screen.readNoticesWhenIdle(), [
    "Sign in to reconnect Larkspur Studio.",
    `You signed in as ${JONAH.email}, but Larkspur Studio belongs to ${MARA.email}. ` +
      `Sign in as ${MARA.email} to reconnect it.`,
  ]);

  await screen.chooseProvider("google");
  const url = await browser.nextUrl();
  // Starting another attempt must not drop either account. The refusal is lifted only after this
  // check and before MARA answers, since her sign-in needs the mint to succeed.
  await waitForAccounts(application, MARA, JONAH);
  stopRefusing();
  await browser.signIn(MARA, { url });
  await user.shownPage("Larkspur");
  await workspace.waitFor(`document.body.innerText.includes("${MARA.name}")`);
});

test("the menu lists each account, and cancelling a question changes nothing", async () => {
  await screen.clickButton("Settings and more");
  const { items } = await application.waitFor("the menu", () => automation.menus.readOpen());
  assert.deepEqual(items.map(({ label }) => label).slice(-5), [
    "Accounts",
    `Disconnect ${MARA.email}`,
    `Disconnect ${JONAH.email}`,
    "",
    "Sign Out of All Accounts",
  ]);
  // Only the difference matters, so revocations made earlier in the run do not disturb the
  // comparison at the end.
  const revocations = authority.revocations.length;
  await automation.menus.pick("open", "Sign Out of All Accounts");
  assert.equal(await user.answer("Cancel"), "Sign out of every Zorbel account on this computer?");
  await pickFromTopBarMenu(application, `Disconnect ${MARA.email}`);
  // No button is named here, yet the question still has to leave both accounts in place.
  assert.equal(await user.answer(), `Disconnect ${MARA.email}?`);
  await waitForAccounts(application, MARA, JONAH);
  assert.equal(authority.revocations.length, revocations);
});

test("disconnecting the shown workspace's account closes its page, ends its session and shows the other account", async () => {
  const workspace = await user.shownPage("Larkspur");
  // The stalled logout keeps "Signing out…" on screen long enough to be seen. It is released only
  // after the page has closed, which proves that closing does not wait for the service.
  const answerLogouts = service.injectFault({ path: API_PATHS.logout }, { kind: "stall" });
  await pickFromTopBarMenu(application, `Disconnect ${MARA.email}`);
  await user.answer("Disconnect");
  await screen.waitForText("Signing out…");
  await application.waitFor("the page to close", async () =>
    (await automation.pages.list()).every(({ id }) => id !== workspace.id),
  );
  answerLogouts();
  await user.shownPage("Tidewater");
  await screen.waitForWorkspaceCount(1);
  await waitForAccounts(application, JONAH);
  assert.deepEqual(authority.listLiveBrowserSessions(MARA.userHash), []);
  assert.deepEqual(await automation.messageBoxes.list(), []);
});

test("signing out of all shows the sign-in screen, and says if the service is not done", async () => {
  // Leaves the logouts unfinished at the service, which is what brings up the message about
  // further attempts. The screen must still end up without workspaces or accounts.
  authority.deferLogouts();
  await pickFromTopBarMenu(application, "Sign Out of All Accounts");
  await user.answer("Sign out");
  assert.match(await user.answer("OK"), /Zorbel will keep trying to end the server session/);
  assert.deepEqual(await screen.readNoticesWhenIdle(), []);
  await screen.waitForWorkspaceCount(0);
  await waitForAccounts(application);
});

test("quitting right after a sign-out waits until the closed pages' partitions are clear", async () => {
  await application.quit();
  // One match belongs to the disconnect and one to the sign-out of all, both earlier in this file.
  // Since quit has been awaited, a clearing cut short would leave fewer.
  assert.equal(application.output.match(/Cleared the partitions of the closed workspaces/g)?.length, 2);
});
