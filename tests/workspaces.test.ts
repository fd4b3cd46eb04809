/*
 * Walks through everyday use of workspaces and their tabs in one application: opening and closing,
 * unsaved work, failed loads, reordering and a restart. Users' actions go through clicks and key
 * presses, and the results are read from the visible tabs, the page that is shown and, with
 * `readServers`, the state kept in the main process. Larkspur and Tidewater are used first, and
 * the third workspace stays unopened until the tests about loading errors. The last test leaves
 * the shared application alone and starts a second one on a hand-written profile.
 */
import assert from "node:assert/strict";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { app } from "electron";
import { startService } from "../service/service.ts";
import { MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS, WORKSPACES } from "../service/workspaces.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../src/servers/server.shared.ts";
import { launch, useNewProfile } from "../src/testing/testLaunch.ts";
import { assertAccessible } from "./support/accessibility.ts";
import { startApplication } from "./support/application.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const NAMES = WORKSPACES.map(({ name }) => name);
/**
 * The cast only tells the compiler that the first two names exist. The third is read as
 * `NAMES[2]!` where it is needed.
 */
const [LARKSPUR, TIDEWATER] = NAMES as [string, string];

/** Reads the servers from the main process's store. */
const readServers = (window: Page) =>
  window.evaluate<Server[]>(
    `desktopIpc.invoke("action-bus/get-initial-state").then(({ servers }) => servers)`,
  );

/**
 * Matches the start of the title, so any text after the name does not matter.
 */
const select = (window: Page, name: string) => window.click(`.workspace-button[title^="${name}"]`);

// The tests share one application: each continues from the state that the previous one leaves.
const service = await startService();
after(() => service.stop());
const application = await startSignedIn({ service, platform: "darwin" });
/**
 * Reassigned after the restart, when the old page is gone. That is why the helpers take the window
 * as a parameter.
 */
let window = await application.page("index.html");
const { shownPage, waitForTabs, answer } = createUser(application);

test("tabs open, track their page's title and URL, and close", async () => {
  const home = await shownPage(LARKSPUR);
  await home.click("a", { text: "Documents" });
  await home.click(".sheet", { text: /Notes on violet/, button: "middle" });
  // The expected text lists the tab titles in order, with an asterisk after the active one. None
  // has it here, because a middle click opens the tab in the background.
  await waitForTabs("Notes on violet");
  assert.equal((await shownPage(LARKSPUR)).id, home.id, "the new tab opens in the background");

  await window.click('button[aria-label="New tab"]');
  await waitForTabs("Notes on violet, Inbox *");
  const tab = await application.shownPage(({ id }) => id > home.id);
  await tab.click("a", { text: /^Chats/ });
  await waitForTabs("Notes on violet, Chats *");
  // A tab without a `currentUrl` falls back to the `url` it was opened with. The first tab never
  // moved, while the second went from the inbox to `/chats`.
  const saved = (await readServers(window))[0]?.tabs?.map(
    ({ url, currentUrl = url }) => new URL(currentUrl).pathname,
  );
  assert.deepEqual(saved, ["/documents/colour-notes", "/chats"]);

  await window.click(".tab", { text: "Notes on violet", button: "middle" });
  await waitForTabs("Chats *");
  await window.click(".tab-close");
  await waitForTabs("");
  // With the last tab closed, the workspace's home is shown again. It is still the same page, now
  // at Documents.
  assert.equal((await shownPage("Documents")).id, home.id);
});

test("a tab never shows its URL as the title, and its page can save when it is closed", async () => {
  const home = await shownPage(LARKSPUR);
  await window.click('button[aria-label="New tab"]');
  await waitForTabs("Inbox *");
  const tab = await application.shownPage(({ id, title }) => id !== home.id && title.includes("Inbox"));
  await tab.waitFor("document.readyState === 'complete'");
  await tab.evaluate(`document.title = ""`);
  // Waits until the application itself reports the changed title. The page's own `document.title`
  // would be empty at once and prove nothing.
  await application.page(({ id, title }) => id === tab.id && !title.includes("Inbox"));
  // The root page handles a view's events in order, so it has seen the title once it has saved this URL.
  await tab.evaluate(`history.replaceState(null, "", "/untitled")`);
  const readTab = async () => (await readServers(window))[0]?.tabs?.[0];
  await application.waitFor("the new URL", async () => (await readTab())?.currentUrl?.endsWith("/untitled"));
  // The empty title must not replace the last real one, nor may the address stand in for it.
  assert.equal((await readTab())?.title, `Inbox | ${LARKSPUR}`);

  // The tab cannot be asked after it has closed, so its handler leaves a note in `localStorage`,
  // which the home page of the same workspace can read.
  await tab.evaluate(`addEventListener("pagehide", () => localStorage.setItem("draft", "Dear all"))`);
  await window.click(".tab-close");
  await home.waitFor(`localStorage.getItem("draft") === "Dear all"`);
});

test("a link to another workspace opens a tab there, and a second click reuses that tab", async () => {
  // In the second round a new tab would make the list longer than `Inbox *`. Going back to
  // Larkspur brings the link into view for the next round.
  for (let time = 1; time <= 2; time += 1) {
    await (await shownPage(LARKSPUR)).click("a", { text: TIDEWATER });
    await shownPage(TIDEWATER);
    await waitForTabs("Inbox *");
    await select(window, LARKSPUR);
  }
});

test("a workspace selected while the window is unfocused gets focus only when the window does", async () => {
  const describe = async () => (await application.automation.windows.list())[0]!;
  const { id } = await describe();
  await application.automation.windows.blur(id);
  await window.evaluate(`void document.querySelector('.workspace-button[title^="${TIDEWATER}"]').click()`);
  const workspace = await shownPage(TIDEWATER);
  // Showing the workspace must not pull the window to the front.
  assert.equal((await describe()).focused, false);
  await application.automation.windows.focus(id);
  await application.waitFor(
    "the workspace to have focus",
    async () => (await describe()).focusedPage === workspace.id,
  );

  await application.automation.windows.blur(id);
  await application.automation.windows.focus(id);
  assert.equal((await describe()).focusedPage, workspace.id, "focus returns to the page that had it");
  await select(window, LARKSPUR);
});

test("a tab with unsaved work closes only after the user confirms", async () => {
  await window.click('button[aria-label="New tab"]');
  const page = await shownPage(`Inbox | ${LARKSPUR}`);
  await page.click("a", { text: "Your profile" });
  await page.click("input[name=role]");
  await page.type("!");

  // Order matters: "Cancel" keeps the tab open, so the same tab and its unsaved text are there for
  // the second round, which closes it.
  for (const [button, tabs] of [
    ["Cancel", "Your profile *"],
    ["Close and discard", ""],
  ] as const) {
    await window.click(".tab-close");
    assert.equal(await answer(button), "Leave and lose unsaved work?");
    await waitForTabs(tabs);
  }
});

test("each navigation blocked by beforeunload is confirmed, then goes to its own target", async () => {
  const page = await shownPage(LARKSPUR);
  // Kept to put the page back where the next tests expect it.
  const home = await page.evaluate<string>("location.href");
  for (const path of ["/documents", "/chats"]) {
    // Replaces the whole page with a form that navigates to the path. The handler belongs to this
    // document only, so each round has to add it again. `void` discards the result of the
    // expression.
    await page.evaluate(`void (addEventListener("beforeunload", (event) => event.preventDefault()),
      document.body.innerHTML = '<form action="${path}"><button>${path}</button></form>')`);
    // A real click counts as user interaction, without which Chromium does not ask about leaving a
    // page.
    await page.click("button", { text: path });
    await answer("Leave page and discard");
    // The form replaced all content, so `.side` exists only after the target has really loaded.
    await page.waitFor(`location.pathname === "${path}" && document.querySelector(".side")`);
  }
  // The document loaded last has no `beforeunload` handler, so this navigation needs no answer.
  await page.evaluate(`location.href = ${JSON.stringify(home)}`);
  await page.waitFor(`location.href === ${JSON.stringify(home)} && document.querySelector(".side")`);
});

test("a crashed page reloads automatically", async () => {
  const page = await shownPage(LARKSPUR);
  await application.automation.pages.crash(page.id);
  await window.waitFor(`document.body.innerText.includes("This workspace stopped working")`);
  await (await shownPage(LARKSPUR)).waitFor("document.querySelector('.side')");
});

test("an unreachable workspace shows an error notice and can be reloaded from it", async () => {
  // Returns the function that brings the service back. It has to run before the notice's button is
  // clicked, or the reload would fail as well.
  const restoreService = await service.goOffline();
  await select(window, NAMES[2]!);
  await window.waitFor(`document.body.innerText.includes("Can’t reach the workspace")`);
  // There is no workspace page to take the focus, so the root page must have it for the notice to
  // be usable from the keyboard.
  await application.waitFor(
    "the root page to have focus",
    async () => (await application.automation.windows.list())[0]?.focusedPage === window.id,
  );
  await assertAccessible(window);
  await restoreService();
  await window.click(".notice button");
  await shownPage(NAMES[2]!);
});

test("a page that failed while offline reloads once the network is back", async () => {
  const page = await shownPage(NAMES[2]!);
  // Here the network is cut off and the service keeps running. Nothing is clicked afterwards:
  // going online must be enough to reload the page.
  await application.automation.network.setOnline(false);
  await page.evaluate("location.reload()");
  await window.waitFor(`document.body.innerText.includes("Can’t reach the workspace")`);
  await application.automation.network.setOnline(true);
  await (await shownPage(NAMES[2]!)).waitFor("document.querySelector('.side') !== null");
});

test("a used tab that shows a gateway's error page reloads without asking about unsaved work", async () => {
  const home = await shownPage(NAMES[2]!);
  await window.click('button[aria-label="New tab"]');
  const tab = await application.shownPage(({ id }) => id > home.id);
  // The click counts as interaction with the page, which is what makes it a used tab.
  await tab.click("a", { text: /^Chats/ });
  // Applies once, so the reload with F5 gets the normal page.
  service.injectFault({ path: "/chats", times: 1 }, { kind: "respond", status: 502, body: "Bad Gateway" });
  // The timer lets `evaluate` return before the reload destroys the document it runs in.
  await tab.evaluate("void setTimeout(() => location.reload())");
  await tab.waitFor(`document.body?.innerText === "Bad Gateway"`);
  await application.press("F5");
  await tab.waitFor("document.querySelector('.side') !== null");
  await window.click(".tab-close");
  // Home can be shown only if the tab has closed, and no dialog is answered here, so none may have
  // held it up.
  await application.shownPage({ id: home.id });
});

test("a form is not sent again if its answer breaks off", async (t) => {
  const page = await shownPage(NAMES[2]!);
  // `injectFault` returns the function that removes the fault, and it is registered here as the
  // clean-up.
  t.after(service.injectFault({ path: "/orders", times: 1 }, { kind: "truncate" }));
  // The braces make this a block, which keeps `form` out of the page's global scope. The
  // submission is delayed so that `evaluate` can finish first.
  await page.evaluate(`{
    const form = Object.assign(document.createElement("form"), { method: "post", action: "/orders" });
    document.body.append(form);
    setTimeout(() => form.submit());
  }`);
  await window.waitFor(`document.querySelector(".notice button")?.innerText === "Reload"`);
  await window.click(".notice button");
  await window.waitFor(`!document.querySelector(".notice")`);
  const orders = service.requests.filter(({ url }) => url.endsWith("/orders"));
  // The reload must fetch the address with GET. A second POST would place the order twice.
  assert.deepEqual(
    orders.map(({ method }) => method),
    ["POST", "GET"],
  );
});

test("workspaces can be reordered by dragging, and the order survives a restart", async () => {
  const [first, , third] = await readServers(window);
  await window.drag(".side-bar li:first-child button", ".side-bar li:last-child button");
  await window.waitFor(
    `document.querySelector(".side-bar li:last-child button").title.startsWith("${LARKSPUR}")`,
  );
  await application.quit();
  await application.restart();
  window = await application.page("index.html");
  const servers = await readServers(window);
  // Dragging the first entry to the end turns A, B, C into B, C, A, so index 2 must hold the old
  // first and index 1 the old third.
  assert.deepEqual([servers[2]?.id, servers[1]?.id], [first?.id, third?.id]);
});

test("workspaces saved under a legacy URL move to the current one and keep their cookies", async (t) => {
  const appData = useNewProfile(t);
  const profile = join(appData, "profile");
  const legacyUrl = `https://larkspur-studio.${DEVELOPMENT_ROOT}/`;
  mkdirSync(profile);
  // `launch` runs in the test's own process, so Electron's paths are pointed at the new profile
  // before it opens the database there.
  app.setPath("appData", appData);
  app.setPath("userData", profile);
  const account = await service.signIn(MARA.userHash);
  const zorbel = await launch();
  // Larkspur is written second, under its old address, and is the current view with the "plan" tab
  // active. That is why `describe` waits for the project plan and reads index 1.
  zorbel.writeStateRow(zorbel.openDatabase(), {
    servers: [
      WORKSPACE_SERVERS[1],
      {
        ...WORKSPACE_SERVERS[0],
        id: "palvix:workspace-user:51001",
        partition: `persist:${legacyUrl}`,
        url: legacyUrl,
        displayUrl: legacyUrl,
        lastPath: `${legacyUrl}inbox/paper-samples`,
        tabs: [
          { id: "notes", url: `${legacyUrl}documents/colour-notes`, title: "Notes on violet", active: false },
          { id: "plan", url: `${legacyUrl}documents/harbour-plan`, active: true },
        ],
      },
    ],
    palvix: { rootDomain: DEVELOPMENT_ROOT, accounts: [account], ...account },
    currentView: { url: "palvix:workspace-user:51001" },
  });
  // Ends the use of the profile in this process before the application starts on it.
  zorbel.end();

  await using moved = await startApplication({
    appData,
    network: service.network,
    environment: { ZORBEL_DEV_USER_DATA: profile },
  });
  const describe = async () => {
    const page = await createUser(moved).shownPage("Harbour Museum: project plan");
    const root = await moved.page("index.html");
    const { partition, lastPath, tabs } = (await readServers(root))[1]!;
    // The page is returned beside the saved values, because it is a new object after each start
    // and has to be left out of the comparison.
    return { page, partition, urls: [lastPath, ...tabs!.map(({ url }) => url)] };
  };
  const { page, ...initial } = await describe();
  const origin = `https://larkspur.${DEVELOPMENT_ROOT}`;
  // Only the host changes: `larkspur-studio` becomes `larkspur`, while the paths of the last visit
  // and of both tabs stay the same.
  assert.deepEqual(
    initial.urls,
    ["/inbox/paper-samples", "/documents/colour-notes", "/documents/harbour-plan"].map(
      (path) => origin + path,
    ),
  );
  // Without `max-age` this would be a session cookie and would not survive the quit.
  await page.evaluate(`document.cookie = "visited=yes; max-age=3600"`);

  // Two restarts show that the move happens once: neither the partition nor the addresses may
  // change again, and the cookie must still be found.
  for (let start = 1; start <= 2; start += 1) {
    await moved.quit();
    await moved.restart();
    const { page, ...now } = await describe();
    assert.deepEqual(now, initial);
    assert.match(await page.evaluate("document.cookie"), /visited=yes/);
  }
});
