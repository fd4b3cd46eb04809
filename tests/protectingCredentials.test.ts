/*
 * Runs the signed-in application against failures of its credential store, and searches what it
 * leaves behind for refresh tokens. Two tests stop the application, change the store while it is
 * down and restart it, because the state that counts is the one found at startup. The saved
 * accounts are opened after a quit, and in the first test they are released again before the next
 * start. The last test signs a second account in and out within a single run, and then compares
 * the service's own list of tokens with the output and the files of that run.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { JONAH, MARA } from "../service/users.ts";
import { openSavedAccounts, pickFromTopBarMenu, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { SERVERS_OF_BOTH } from "./support/accounts/twoAccounts.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";
import { LARKSPUR, TIDEWATER } from "./support/workspaces/tabbedWorkspaces.ts";

test("with a locked credential store a disconnect fails and brings the pages back, and signing out of all works", async () => {
  const application = await startSignedIn({}, SERVERS_OF_BOTH);
  const user = createUser(application);
  // Reads the open dialog again until its message matches, and presses the button after that. An
  // earlier dialog that is still closing therefore cannot take an answer meant for the next one.
  const answerNext = async (text: RegExp, button: string) => {
    await application.waitFor(`a dialog with ${text}`, async () =>
      text.test((await user.waitForMessageBox()).message),
    );
    await user.answer(button);
  };
  await application.quit();
  // The lock is passed as a preparation of the start, so that this run already begins with a store
  // that it cannot use.
  await application.restart({ prepare: [["credentialStore", "setLocked", true]] });
  await user.shownPage("Larkspur");
  await pickFromTopBarMenu(application, `Disconnect ${MARA.email}`);
  await answerNext(/^Disconnect/, "Disconnect");
  await answerNext(/Couldn’t sign out/, "OK");
  // The failed sign-out has to give the workspace back: Larkspur must be shown again although the
  // disconnect had been confirmed.
  await user.shownPage("Larkspur");
  await application.quit();
  {
    using saved = await openSavedAccounts(application);
    // Both accounts must still have a refresh token, including the one whose disconnect was
    // confirmed. The block around this closes the saved accounts before the application starts
    // again.
    assert.equal(saved.accounts.filter(({ refreshToken }) => refreshToken).length, 2);
  }

  await application.restart({ prepare: [["credentialStore", "setLocked", true]] });
  await user.shownPage("Larkspur");
  // Unlocking comes too late for this run.
  await application.automation.credentialStore.setLocked(false);
  await pickFromTopBarMenu(application, "Sign Out of All Accounts");
  // Two dialogs follow each other here: the confirmation, and then the notice that the session on
  // the server is still active. Signing out of all accounts thus succeeds locally where the single
  // disconnect was refused.
  await answerNext(/every Zorbel account/, "Sign out");
  await answerNext(/server session is still active/, "OK");
  await application.quit();
  using saved = await openSavedAccounts(application);
  // No account may remain, not even an entry without a token, which is why the whole list is
  // compared and not the tokens as above.
  assert.deepEqual(saved.accounts, []);
});

test("after the encryption key is lost, signing in to one account keeps the other one's tabs", async () => {
  const application = await startSignedIn({}, [
    LARKSPUR,
    { ...TIDEWATER, accountUserHash: JONAH.userHash, accountEmail: JONAH.email },
  ]);
  const user = createUser(application);
  const browser = createSystemBrowser(application);
  await user.shownPage("Larkspur");
  // The tabs are read before the key is lost, as the state that must be back at the end of the
  // test.
  const tabs = await user.readTabs();
  await application.quit();
  // Without the force option rmSync throws when the file does not exist, so the test cannot go on
  // with a key that was never there. The application has quit by then and does not hold the key in
  // memory.
  rmSync(join(application.appData, "stand-in-credential-store.key"));
  // Electron encrypts the cookies with the same key.
  application.service.authority.endBrowserSessions();

  await application.restart();
  const page = await user.rootPage();
  await page.click("button[data-provider=google]");
  await browser.signIn(JONAH);
  await waitForAccounts(application, JONAH);
  // Jonah is signed in at this point and Larkspur belongs to the other account. Its entry must
  // therefore have stayed in the side bar, and leads to a sign-in of its own.
  await page.click(`.side-bar [aria-label^="Larkspur"]`);
  // The selector matches the button only while it is enabled, so the click cannot go to one that
  // is still disabled after the first sign-in.
  await page.click("button[data-provider=google]:enabled");
  await browser.signIn(MARA);
  await user.shownPage("Larkspur");
  await user.waitForTabs(tabs);
});

test("no refresh token reaches a page, the log or a file in the clear", async () => {
  const application = await startSignedIn(
    { fixtures: ["logPageMessages"], environment: { ZORBEL_DEBUG_MAIN: "1" }, users: [MARA] },
    SERVERS_OF_BOTH.slice(0, 1),
  );
  const { service } = application;
  const user = createUser(application);
  await pickFromTopBarMenu(application, "Add Another Account");
  await (await user.rootPage()).click("button[data-provider=google]");
  // Jonah signs in while messages are being logged, so a new token is issued during the very run
  // that is searched later. The disconnect below adds the messages of a sign-out.
  await createSystemBrowser(application).signIn(JONAH);
  await waitForAccounts(application, MARA, JONAH);
  await pickFromTopBarMenu(application, `Disconnect ${JONAH.email}`);
  await user.answer("Disconnect");
  await waitForAccounts(application, MARA);
  await application.quit();

  // These two matches prove that the messages around a sign-in were logged at all. Without them,
  // the search below would also pass on an output that had recorded nothing.
  assert.match(application.output, /A page received .*pending-login-started/);
  assert.match(application.output, /A page received .*refreshTokenStatus/);
  // The star after state.db takes in files that SQLite may keep beside the database, such as a
  // write-ahead log, where recent writes can still be.
  const files = globSync("profile/{state.db*,**/*.log}", { cwd: application.appData });
  assert.ok(files.some((file) => file.endsWith(".log")));
  const texts = [
    application.output,
    ...files.map((file) => readFileSync(join(application.appData, file), "latin1")),
  ];
  // Looks for the third part of a token between its dots, "c" in "a.b.c", so a token that was
  // written without its other parts is found too. Reading the files as latin1 turns each byte into
  // one character, which keeps plain text searchable inside a binary database.
  for (const token of service.authority.listRefreshTokens()) {
    assert.ok(!texts.some((text) => text.includes(token.split(".")[2]!)));
  }
});
