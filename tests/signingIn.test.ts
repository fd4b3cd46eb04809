/*
 * Drives one running application against a local service through the account screens, from an
 * offline start to signing out of two accounts at once. The service, application and page are
 * created once at module level and shared, so the order of the tests matters: the keyboard test
 * leaves the environment on DEVELOPMENT_ROOT, which later addresses rely on, and the email test
 * adds the account that the tests after it extend. The browser helper reads the URLs the
 * application opens and answers them, and the outcome is checked through notices, the account list
 * and the sessions the service still holds.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { API_PATHS } from "../service/sites.ts";
import { JONAH, MARA } from "../service/users.ts";
import { DEVELOPMENT_ROOT, PRODUCTION_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { readFocus, tabThrough } from "./support/accessibility.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { pickFromTopBarMenu, readState, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startApplication } from "./support/application.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { createUser } from "./support/user.ts";

// These tests follow one newcomer, and each continues where the previous one ended.

const service = await startService();
after(() => service.stop());
const application = await startApplication({ network: service.network });
after(() => application[Symbol.asyncDispose]());
await application.waitForOutput(/initialization completed/);
const { automation } = application;
await waitForLaunchSplashToLeave(automation, application.waitFor);
const user = createUser(application);
const browser = createSystemBrowser(application);
const screen = await openAccountScreens(application);
const { page, waitForText, clickButton, chooseProvider, readNoticesWhenIdle } = screen;

/**
 * The label carries the current root domain, so one match shows both that the focus is on the
 * switcher and which environment is in force.
 */
const describeServer = (domain: string) => `Sign-in server: ${domain}. Change the server`;

test("offline, the screen says so and offers no provider", async () => {
  await automation.network.setOnline(false);
  await waitForText("You’re offline");
  // The selector matches only enabled provider buttons, so null covers both a disabled button and
  // a missing one.
  assert.equal(await page.evaluate(`document.querySelector("button[data-provider]:enabled")`), null);
  await automation.network.setOnline(true);
  assert.deepEqual(await readNoticesWhenIdle(), []);
});

test("the keyboard alone reaches every control and switches the environment", async () => {
  await screen.assertAccessibleInBothSchemes();
  // Five presses of Tab pass the four providers and stop on the switcher, which is why the Enter
  // that follows opens it.
  assert.deepEqual(await tabThrough(page, 5), [
    ...["email", "Apple", "Google", "Microsoft"].map((name) => `Continue with ${name}`),
    describeServer(PRODUCTION_ROOT),
  ]);
  await page.press("Enter");
  assert.deepEqual(await tabThrough(page, 1), ["Environment domain"]);
  // The newline submits the field. Its refusal leaves the focus in place, so the next two stops
  // are Apply and Reset.
  await page.type("elsewhere.example\n");
  await waitForText(`Enter a Zorbel environment domain, like ${PRODUCTION_ROOT} or ${DEVELOPMENT_ROOT}.`);
  await screen.assertAccessibleInBothSchemes();
  assert.deepEqual(await tabThrough(page, 2), ["Apply", "Reset"]);

  // The triple click selects the refused text, so typing replaces it instead of adding to it. The
  // upper-case entry has to end up as the constant's own spelling in the label checked below.
  await page.click("input", { clickCount: 3 });
  await page.type(`${DEVELOPMENT_ROOT.toUpperCase()}\n`);
  await application.waitFor(
    "the focus on the switcher",
    async () => (await readFocus(page)) === describeServer(DEVELOPMENT_ROOT),
  );
});

test("a pending sign-in can be copied, opened again, and cancelled with Escape", async () => {
  // The clock is taken over before the sign-in starts, so that the wait for an answer runs on it
  // and 45 seconds can pass at once further down.
  const advance = await takeOverClock(page);
  await chooseProvider("google");
  const first = await browser.nextUrl();
  assert.ok(first.startsWith(`https://${DEVELOPMENT_ROOT}/api/v1/oauth/google?`), first);
  // The s flag lets each gap span line breaks, so the pattern checks the order of the texts, not
  // that they are adjacent.
  const order = /Finish signing in.*or continue with.*Open browser again.*Cancel.*palvix/s;
  assert.match(await page.evaluate("document.querySelector('main').innerText"), order);
  await clickButton("Copy sign-in link");
  await waitForText("Sign-in link copied.");
  assert.equal(await automation.clipboard.readText(), first);
  await screen.assertAccessibleInBothSchemes();

  await clickButton("Open browser again");
  // Opening the browser again uses a new URL, so the link copied earlier is not the one now in the
  // browser.
  assert.notEqual(await browser.nextUrl(), first);
  await advance(45_000);
  await waitForText("Zorbel hasn’t heard back from your browser.");
  await clickButton("Try again");
  await browser.nextUrl();
  await waitForText("Finish signing in in your browser.");

  await page.press("Escape");
  assert.deepEqual(await readNoticesWhenIdle(), []);
  // After Escape the focus is back on the provider that began the attempt, so a keyboard user can
  // continue from there.
  assert.equal(await page.evaluate("document.activeElement.ariaLabel"), "Continue with Google");
});

test("a failure in the browser shows its reason, and a cancellation there shows nothing", async () => {
  // Notices are joined into one string before matching. No notices give an empty string, which
  // /^$/ accepts, so access_denied has to stay silent. The first pattern is anchored at both ends
  // and admits no second notice, while the last checks only how the text begins.
  for (const [error, expected] of [
    ["oauth_provider_error", /^Zorbel couldn’t complete sign-in with this provider\. Try again\.$/],
    ["access_denied", /^$/],
    ["oauth_link_requires_signin", /^This Microsoft account isn’t linked to a Zorbel account yet\./],
  ] as const) {
    await chooseProvider("microsoft");
    await browser.fail(error);
    assert.match((await readNoticesWhenIdle()).join(), expected);
  }
  await screen.assertAccessibleInBothSchemes();
});

test("a browser that does not open and a wrong signature each show their text", async (t) => {
  // The failure is set before the choice because choosing a provider is what opens the browser.
  await automation.systemShell.setFailure("No application is registered");
  await chooseProvider("apple");
  await waitForText("No application is registered");
  await automation.systemShell.setFailure(undefined);
  // Takes the URL of the failed attempt, so that the sign-in below answers its own.
  await browser.nextUrl();

  // signWrongly returns the function that undoes it. Handing that to t.after restores valid
  // signatures even if an assertion here fails, which the later sign-ins need.
  t.after(service.authority.signWrongly());
  await chooseProvider("apple");
  await browser.signIn(MARA);
  assert.deepEqual(await readNoticesWhenIdle(), [
    "Zorbel sign-in returned a session with an invalid signature.",
  ]);
  // With no users passed, this expects an empty account list: the badly signed session must not
  // have added MARA.
  await waitForAccounts(application);
});

test("a page that is reloaded during a sign-in can start another", async () => {
  await chooseProvider("google");
  await browser.nextUrl();
  // The mark lives on the old document's global object, so its absence proves that a new one has
  // loaded. The timeout lets evaluate return before the reload discards the page it runs in.
  await page.evaluate("globalThis.isOldPage = true; void setTimeout(() => location.reload())");
  await page.waitFor("!globalThis.isOldPage");
  assert.deepEqual(await readNoticesWhenIdle(), []);
});

// Each row holds the step's wording, the path to stall and the users who answer. The first user
// signs in and the rest are linked, so the first row links nobody and the second links JONAH.
for (const [step, path, ...users] of [
  ["its workspaces are listed", API_PATHS.bootstrap, MARA],
  ["its workspaces are signed in", API_PATHS.workspaceMint, MARA, JONAH],
] as const) {
  test(`cancelling after the browser has answered, while ${step}, signs nobody in`, async (t) => {
    const seenCount = service.requests.length;
    // Joins the counts into one string, so a single comparison covers all users of the row: two
    // users with one and no sessions give "1,0".
    const countSessions = () =>
      users.map(({ userHash }) => service.authority.listLiveSessions(userHash).length).join();
    const sessionsBefore = countSessions();
    // A stalled request stays unanswered, which holds the sign-in at this step until Cancel is
    // clicked.
    t.after(service.injectFault({ path }, { kind: "stall" }));
    await chooseProvider("google");
    await browser.signIn(MARA, { linked: users.slice(1) });
    // Skips requests made before this test. An earlier one to the same path would end the wait at
    // once, and Cancel could then come before the step under test.
    await application.waitFor("the request", () =>
      service.requests.slice(seenCount).some(({ url }) => url.includes(path)),
    );
    await clickButton("Cancel");
    assert.deepEqual(await readNoticesWhenIdle(), []);
    // The browser's answer has already created sessions at the service, so cancelling has to
    // revoke them too. The baseline is compared instead of zero because other sessions may be
    // live.
    await application.waitFor("the session to be revoked", () => countSessions() === sessionsBefore);
    await waitForAccounts(application);
    assert.deepEqual((await readState(application)).servers, []);
  });
}

test("cancelling a second attempt also drops the first, whose account could not be reached", async (t) => {
  const sessionsBefore = service.authority.listLiveSessions(MARA.userHash).length;
  // The sign-in itself succeeds and only the listing of workspaces fails, so a session exists
  // without an account to show for it.
  t.after(service.injectFault({ path: API_PATHS.bootstrap }, { kind: "respond", status: 503 }));
  await chooseProvider("google");
  await browser.signIn(MARA);
  assert.match((await readNoticesWhenIdle()).join(), /^Zorbel couldn’t reach your account\./);
  await chooseProvider("google");
  await browser.nextUrl();
  await clickButton("Cancel");
  // The second attempt never got an answer, so the session that has to disappear here is the first
  // one's.
  await application.waitFor(
    "the session to be revoked",
    () => service.authority.listLiveSessions(MARA.userHash).length === sessionsBefore,
  );
  await waitForAccounts(application);
});

test("signing in with email opens the account's workspaces, signed in", async () => {
  await chooseProvider("zorbel");
  await browser.signIn(MARA);
  const workspace = await user.shownPage("Larkspur");
  await workspace.waitFor(`document.body.innerText.includes("${MARA.name}")`);
  await screen.waitForWorkspaceCount(3);
  await waitForAccounts(application, MARA);
});

test("going back from Add Another Account cancels its sign-in", async () => {
  await pickFromTopBarMenu(application, "Add Another Account");
  await chooseProvider("google");
  // The URL is kept so that it can be answered after the sign-in was cancelled. The answer
  // "unreachable" shows that nothing accepts it any more.
  const url = await browser.nextUrl();
  await screen.assertAccessibleInBothSchemes();
  await clickButton("Back to workspace");
  await user.shownPage("Larkspur");
  assert.equal(await browser.signIn(JONAH, { url }), "unreachable");
});

test("cancelling when an account signs in again keeps its workspaces signed in", async () => {
  const workspace = await user.shownPage("Larkspur");
  const seenCount = service.requests.length;
  const hasRequested = (path: string, label: string) =>
    service.requests.slice(seenCount).some(({ url }) => url.includes(path) && url.includes(label));
  // Stalls a single request for Tidewater while Larkspur goes through. Cancel therefore arrives
  // when one workspace has exchanged its new session and another is still waiting. As times is 1,
  // later requests are answered without lifting the fault.
  const tidewater = { host: `tidewater.${DEVELOPMENT_ROOT}`, path: API_PATHS.workspaceMint, times: 1 };
  service.injectFault(tidewater, { kind: "stall" });
  await pickFromTopBarMenu(application, "Add Another Account");
  await chooseProvider("google");
  await browser.signIn(MARA);
  await application.waitFor(
    "a session to be replaced",
    () => hasRequested(API_PATHS.handoffExchange, "larkspur") && hasRequested(tidewater.path, "tidewater"),
  );

  // Marks the current end of the output, so that the search below ignores the same message from
  // earlier in the run.
  const outputLength = application.output.length;
  await clickButton("Cancel");
  await application.waitFor("the workspaces to be online again", () =>
    application.output.includes("network state changed { suspended: false", outputLength),
  );
  await clickButton("Back to workspace");
  // Text already on the page would prove nothing about the session, so the page is loaded anew
  // before the name is looked for.
  await workspace.evaluate("globalThis.isOldPage = true; void setTimeout(() => location.reload())");
  await workspace.waitFor(`!globalThis.isOldPage && document.body.innerText.includes("${MARA.name}")`);
});

test("a second account whose workspaces cannot be listed at first is added once they can", async () => {
  const stopRefusing = service.injectFault({ path: API_PATHS.bootstrap }, { kind: "respond", status: 503 });
  await pickFromTopBarMenu(application, "Add Another Account");
  await chooseProvider("google");
  await browser.signIn(JONAH);
  assert.match((await readNoticesWhenIdle()).join(), /^Zorbel couldn’t reach your account\./);
  stopRefusing();
  // Stands in for the connection coming back, which makes the application list the workspaces
  // again without another sign-in.
  await page.evaluate(`dispatchEvent(new Event("online"))`);

  await waitForAccounts(application, MARA, JONAH);
  // MARA's three workspaces stay and JONAH's two are added, which makes five.
  await screen.waitForWorkspaceCount(5);
  const workspace = await user.shownPage("Fjordline");
  await workspace.waitFor(`document.body.innerText.includes("${JONAH.name}")`);
});

test("with accounts, switching the environment asks first and then signs all of them out", async () => {
  await page.click(".add-workspace");
  await page.click(".auth-environment-trigger");
  await clickButton("Reset");
  // The answer helper returns the question it answered, so the wording and the effect of Cancel
  // are checked together.
  assert.equal(await user.answer("Cancel"), "Sign out of every Zorbel account on this computer?");
  await waitForAccounts(application, MARA, JONAH);

  await clickButton("Reset");
  await user.answer("Sign out");
  await application.waitFor(
    "the production root",
    async () => (await readState(application)).palvix.rootDomain === PRODUCTION_ROOT,
  );
  await screen.waitForWorkspaceCount(0);
  // Looks at the service as well as the screen: an empty account list alone would not show that
  // the sessions were ended.
  assert.deepEqual(
    [service.authority.listLiveSessions(JONAH.userHash), service.authority.listReplays()],
    [[], []],
  );
});
