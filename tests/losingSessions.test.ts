/*
 * Takes browser sessions away from signed-in workspaces, or signs in from a workspace's own login
 * page, and checks how the application finds its way back. Most tests begin with
 * `startInWorkspace`, which returns the running application together with helpers that lose the
 * session and wait for its repair. The service's `authority` tells which sessions are live, while
 * the application's state and the shown page tell whether it has caught up. Injected faults hold a
 * repair back until a test releases it.
 */
import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { API_PATHS } from "../service/sites.ts";
import { MARA, NOOR } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { MS_PER_MINUTE } from "../src/lang/time.shared.ts";
import type { Server } from "../src/servers/server.shared.ts";
import { getServerPartition } from "../src/servers/serverIdentity.shared.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { readState, waitForAccounts } from "./support/accounts/accounts.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import type { StartOptions } from "./support/application.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [LARKSPUR, TIDEWATER] = [WORKSPACE_SERVERS[0]!, WORKSPACE_SERVERS[1]!];

/**
 * Starts MARA signed in to Larkspur alone, with `tabs` moved from the options into the server
 * entry. It returns once her account is there, so a session lost afterwards is lost from a
 * finished sign-in.
 */
async function startInWorkspace({ tabs = [], ...options }: StartOptions & Pick<Server, "tabs"> = {}) {
  const application = await startSignedIn({ ...options, users: [MARA] }, [{ ...LARKSPUR, tabs }]);
  const user = createUser(application);
  const workspace = await user.shownPage("Larkspur");
  await waitForAccounts(application, MARA);
  const { authority, handle } = application.service;
  return {
    ...user,
    application,
    workspace,
    /**
     * A navigation to /login opens Zorbel's sign-in view, so the page shows the button in place, as a single-page
     * application does.
     */
    async clickProviderButton() {
      const loginPage = await (await handle(new Request(`${LARKSPUR.url}login`))).text();
      // `JSON.stringify` turns the HTML into a string literal. The outer braces keep `button`
      // local, so the script can run again in the same document, as the provider test needs.
      await workspace.evaluate(`{
        const button = new DOMParser().parseFromString(${JSON.stringify(loginPage)}, "text/html").querySelector("#google");
        button.onclick = () => window.open(button.dataset.url, "_blank");
        document.body.replaceChildren(button);
      }`);
      await workspace.click("#google");
    },
    // Ends the sessions on the service first, so that the reload meets the loss. The timer lets
    // `evaluate` return before the reload destroys the document it runs in.
    async loseSession() {
      authority.endBrowserSessions();
      await workspace.evaluate("void setTimeout(() => location.reload())");
    },
    // Follows a repair in order: a live session at the service, then the signed-in flag in the
    // application's state, then a page outside /login. The flag alone could be set while the login
    // page still shows.
    async waitForRepair() {
      await application.waitFor(
        "a new browser session",
        () => authority.listLiveBrowserSessions().length > 0,
      );
      await application.waitFor(
        "the workspace to be signed in",
        async () => (await readState(application)).servers[0]?.userLoggedIn,
      );
      await application.shownPage(({ url, title }) => title.includes("Larkspur") && !url.includes("/login"));
    },
  };
}

test("a workspace that lost its session is repaired without the browser", async () => {
  const { application, loseSession, waitForRepair } = await startInWorkspace();
  await loseSession();
  await waitForRepair();
  assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
});

test("a tab that went to the login page shows its own page again after the repair", async () => {
  const url = `${LARKSPUR.url}documents`;
  const { application, workspace } = await startInWorkspace({
    // Earlier versions saved the login page as the tab's URL.
    tabs: [{ id: "a", url, originalUrl: url, currentUrl: `${LARKSPUR.url}login`, active: true }],
  });
  assert.equal(await workspace.evaluate("location.href"), url);
  // `timeOrigin` belongs to one document, so a new value proves a real load. The `pushState` below
  // changes only the address, as a single-page application does on its way to the login page.
  const loadedAt = await workspace.evaluate("performance.timeOrigin");
  application.service.authority.endBrowserSessions();
  await workspace.evaluate(`history.pushState(null, "", "/login")`);
  await workspace.waitFor(`performance.timeOrigin !== ${loadedAt}`);
  assert.equal(await workspace.evaluate("location.href"), url);
  await application.shownPage(({ id }) => id === workspace.id);
});

test("a workspace that cannot be repaired falls back to the sign-in view, and is repaired at the next start", async () => {
  const { application, rootPage, loseSession, waitForRepair } = await startInWorkspace();
  await (await rootPage()).click(`[aria-label*="Larkspur"]`);
  // Refusing this request keeps the repair from succeeding until `stopRefusing` is called. That
  // happens while the application is closed, so the next start is the first that can get through.
  const stopRefusing = application.service.injectFault(
    { path: API_PATHS.workspaceMint },
    { kind: "refuse", status: 403 },
  );
  await loseSession();
  const { waitForText, chooseProvider, clickButton } = await openAccountScreens(application);
  await waitForText("Sign in to reconnect Larkspur Studio");
  await chooseProvider("google");
  await createSystemBrowser(application).signIn(NOOR);
  await waitForText(`Sign in as ${MARA.email} to reconnect it.`);
  await clickButton("Back");
  await waitForText("No workspaces yet");
  await application.quit();
  stopRefusing();
  await application.restart();
  await application.waitForOutput(/repair-forced/);
  await (await rootPage()).click(`[aria-label*="Larkspur"]`);
  await waitForRepair();
});

test("a workspace that is opened before its session is restored leaves its login page afterwards", async () => {
  const application = await startSignedIn({ users: [MARA] }, [LARKSPUR, TIDEWATER]);
  const { service } = application;
  const { rootPage, selectWorkspace, shownPage } = createUser(application);
  await application.waitFor("both sessions", () => service.authority.listLiveBrowserSessions().length === 2);
  await application.quit();
  const partition = getServerPartition(TIDEWATER).replace("persist:", "");
  // Deletes the stored browser data of Tidewater alone. It has to follow the quit, since a running
  // application could write the files again; without `force`, a wrong path throws instead of
  // passing unnoticed.
  rmSync(join(application.appData, "profile", "Partitions", partition), { recursive: true });

  const finishHandoff = service.injectFault({ path: API_PATHS.workspaceMint }, { kind: "stall" });
  // The web application's cached shell loads without a session, and then goes to its login page.
  const stopServingShell = service.injectFault(
    { host: new URL(TIDEWATER.url).host, path: "/dashboard" },
    { kind: "respond", status: 200, body: "<title>Tidewater</title>" },
  );
  await application.restart();
  await application.waitForOutput(/initialization completed/);
  const workspace = await selectWorkspace("Tidewater");
  await workspace.evaluate(`history.pushState(null, "", "/login")`);
  await (await rootPage()).waitFor(`document.body.innerText.includes("Sign in to reconnect Tidewater")`);
  // The stub page is also titled Tidewater, so it has to go before the handoff finishes; otherwise
  // it could meet the last check without the real page having loaded.
  stopServingShell();
  finishHandoff();
  await shownPage(({ url, title }) => title.includes("Tidewater") && !url.includes("/login"));
});

test("a provider button on a workspace's own login page signs in through the browser", async () => {
  const { application, clickProviderButton, answer } = await startInWorkspace();
  const browser = createSystemBrowser(application);
  await clickProviderButton();
  await browser.fail("oauth_provider_error");
  assert.match(await answer("OK"), /could not finish signing in with that provider/);

  await clickProviderButton();
  // Takes the first attempt's URL and leaves it unanswered, so the sign-in below completes the
  // attempt that replaced it.
  const replaced = await browser.nextUrl();
  await clickProviderButton();
  await browser.signIn(MARA);
  assert.match(replaced, /^https:\/\/palvix\.test\/api\/v1\/oauth\/google/);
  await application.waitForOutput(/Pending login committed/);
  // One session comes from the start and one from the completed sign-in; the failed and the
  // replaced attempt must add none.
  assert.equal(application.service.authority.sessions.length, 2);
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});

test("a sign-in from a workspace's login page that times out says so, but leaves the window behind others", async () => {
  // At 60,000 ms a minute the entry is `1440000-1500000:500`; it brings on the timeout without a
  // wait of that length.
  const delays = [`${24 * MS_PER_MINUTE}-${25 * MS_PER_MINUTE}:500`];
  const { application, clickProviderButton, answer } = await startInWorkspace({ delays });
  await clickProviderButton();
  const { windows } = application.automation;
  const browser = await windows.openForeign({ title: "Browser" });
  await windows.focus(browser);
  assert.match(await answer("OK"), /could not finish signing in with that provider/);
  assert.equal((await windows.list()).find(({ focused }) => focused)?.id, browser);
});
