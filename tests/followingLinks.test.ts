/*
 * Checks where a link, form or scripted navigation ends up: in a tab of the right workspace, in
 * the system browser, behind a question, or nowhere. All tests share one signed-in application and
 * one playground page, and each begins on that page in the first workspace. URLs handed to the OS
 * are counted across tests, so whatever a test causes to be opened must also be taken by it, or
 * the next comparison goes wrong.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { FOREIGN_ORIGIN } from "../service/pages/playground/addresses.ts";
import { WORKSPACE_SERVERS, WORKSPACES } from "../service/workspaces.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [OWN, OTHER, THIRD] = WORKSPACE_SERVERS.map(({ url }) => url) as [string, string, string];
const HOME_BUTTON = '.workspace:not([hidden]) [aria-label="Home"]';
const ARTICLE = `${FOREIGN_ORIGIN}/article`;

const application = await startSignedIn();
const { automation, waitFor, service } = application;
const { rootPage, answer } = createUser(application);
const window = await rootPage();
const playground = await openPlayground(application);
const { page } = playground;

const select = (index: number) => window.click(`.workspace-button[title^="${WORKSPACES[index]!.name}"]`);
/**
 * The addresses of all workspaces come back in one flat list. A server without a `tabs` field
 * counts as having none.
 */
const readTabUrls = () =>
  window.evaluate<string[]>(`desktopIpc.invoke("action-bus/get-initial-state")
    .then(({ servers }) => servers.flatMap(({ tabs = [] }) => tabs.map(({ url }) => url)))`);

/**
 * The shell driver returns its list from the beginning on each call, so this counter marks how
 * much of it earlier calls have already taken. With 3 seen and 4 listed, only the fourth is new.
 */
let seenUrls = 0;

/** Waits until the OS is asked to open something, and returns all that it got since the last call. */
async function takeOpenedUrls(): Promise<string[]> {
  const opened = await waitFor("a URL to be opened by the OS", async () => {
    const urls = await automation.systemShell.readOpenedUrls();
    return urls.length > seenUrls && urls.slice(seenUrls);
  });
  seenUrls += opened.length;
  return opened;
}

/**
 * The workspace is selected first because `HOME_BUTTON` matches only inside the workspace that is
 * not hidden.
 */
async function returnToPlayground(): Promise<void> {
  await select(0);
  await window.click(HOME_BUTTON);
  await application.shownPage({ url: `${OWN}playground` });
}

beforeEach(returnToPlayground);

test("a workspace URL opens in a tab of its own workspace", async () => {
  for (const [control, url] of [
    ["link-tab", `${OWN}documents`],
    ["open-tab", `${OWN}meetings`],
    ["open-noopener", `${OWN}settings`],
    ["link-other", `${OTHER}meetings`],
    ["open-other", `${OTHER}documents`],
  ] as const) {
    await playground.click(control);
    await application.shownPage({ url });
    await returnToPlayground();
  }
  // Not one of the five controls may have opened a window of its own, whichever workspace its URL
  // belonged to.
  assert.equal((await automation.windows.list()).length, 1);
});

test("a middle click opens a tab in the background, and a click then shows that tab", async () => {
  await page.evaluate(`document.getElementById("link-tab").href = "/inbox?state=unread"`);
  await playground.click("link-tab", { button: "middle" });
  // The tab list is expected to hold the address without its query, while the page itself is
  // looked up with `?state=unread`.
  await waitFor("the tab", async () => (await readTabUrls()).includes(`${OWN}inbox`));
  const url = `${OWN}inbox?state=unread`;
  const tab = await application.page({ url });
  // No tab may be both active and visible at this point. The fallback covers the case where no tab
  // is marked active at all.
  assert.equal(
    await window.evaluate(`document.querySelector(".tab[data-active=true]")?.checkVisibility() ?? false`),
    false,
  );
  await playground.click("link-tab");
  // Equal ids prove that the click showed the tab from the middle click and did not open a second
  // one with the same address.
  assert.equal((await application.shownPage({ url })).id, tab.id);
});

test("a link reuses its tab until that tab has moved on to another page", async (t) => {
  const open = async (path: string, button?: "middle") => {
    await returnToPlayground();
    await page.evaluate(`document.getElementById("link-tab").href = "${path}"`);
    await playground.click("link-tab", { button });
  };
  // The link's address and the address where its tab ends up differ because of this redirect.
  // Reuse therefore cannot rest on comparing the link with the tab's current URL.
  t.after(
    service.injectFault(
      { host: new URL(OWN).host, path: "/moved" },
      { kind: "redirect", to: `${OWN}documents/colour-notes` },
    ),
  );
  await open("/moved");
  const tab = await application.shownPage({ url: `${OWN}documents/colour-notes` });
  // A new document starts without this global, so its disappearance shows that the tab has loaded
  // the link again.
  await tab.evaluate("globalThis.isOldDocument = true");
  await open("/moved");
  await application.shownPage({ id: tab.id });
  // The tab loads the link again. A click before that would be undone by it.
  await tab.waitFor("!globalThis.isOldDocument && document.readyState === 'complete'");

  await tab.click("a", { text: /^Meetings/ });
  await application.shownPage({ url: `${OWN}meetings` });
  // The tab now shows another page, so the same link has to open elsewhere. The tab's own path
  // must still be `/meetings` afterwards.
  await open("/moved", "middle");
  await application.page({ url: `${OWN}documents/colour-notes` });
  assert.equal(await tab.evaluate("location.pathname"), "/meetings");
});

test("a clicked link to the outside goes to the OS without a question, and the page stays", async () => {
  for (const [control, url] of [
    ["link-outside", ARTICLE],
    ["link-outside-tab", ARTICLE],
    ["open-outside", ARTICLE],
    ["link-redirect", `${FOREIGN_ORIGIN}/redirected`],
    ["link-mail", "mailto:hello@elsewhere.example"],
  ] as const) {
    await playground.click(control);
    // Comparing the whole list also catches a URL that was opened twice. The control's name is the
    // failure message, as three of the cases share one URL.
    assert.deepEqual(await takeOpenedUrls(), [url], control);
  }
  assert.equal(await page.evaluate("location.href"), `${OWN}playground`);
});

test("a form with a new-window target is routed like a link", async () => {
  // The form submits with GET, so the pressed button's name and value become the query `?q=tides`.
  await page.evaluate(`document.querySelector(".playground").insertAdjacentHTML("afterbegin",
    '<form action="${ARTICLE}" target="_blank"><button name="q" value="tides">Search</button></form>')`);
  await page.click(".playground form button");
  assert.deepEqual(await takeOpenedUrls(), [`${ARTICLE}?q=tides`]);
});

test("an outside navigation without a click asks first", async () => {
  await page.evaluate(`location.href = "${ARTICLE}"`);
  await answer("Open in Browser");
  assert.deepEqual(await takeOpenedUrls(), [ARTICLE]);

  // A script's click counts as no click, so the question appears again. If the URL were opened in
  // spite of "Cancel", it would surface in the next test's `takeOpenedUrls` and fail that
  // comparison.
  await playground.clickByScript("link-outside");
  assert.equal(await answer("Cancel"), "Open elsewhere.example in your browser?");
});

test("an embedded foreign frame cannot make itself the top document through a blob: URL", async () => {
  await playground.frame.click("take-over");
  await playground.frame.result("take-over", /Tried/);
  // The same frame then opens an outside link, which must be the only URL to reach the OS, while
  // the page keeps its address.
  await playground.frame.click("open-outside");
  assert.deepEqual(await takeOpenedUrls(), [ARTICLE]);
  assert.equal(await page.evaluate("location.href"), `${OWN}playground`);
});

test("the web application's own sign-in window becomes a sign-in in the system browser", async () => {
  const callback = new URLSearchParams({
    app: "true",
    app_handler: "ai.palvix.desktop://",
    guest: "false",
    redirectURL: "/app-auth-callback",
  });
  // One query is nested in another: the callback's parameters become part of `redirect_url`, and
  // `URLSearchParams` encodes that whole value again, so the two levels stay apart.
  const query = new URLSearchParams({
    isGuest: "false",
    redirect_url: `${OWN}app-auth-callback?${callback}`,
  });
  await page.press("Shift");
  // The page gets null, so it holds no handle to a window. The sign-in shows up among the URLs
  // opened by the OS instead, under a different origin.
  assert.equal(await page.evaluate(`window.open("${OWN}api/v1/oauth/google?${query}")`), null);
  const [opened] = await takeOpenedUrls();
  assert.notEqual(new URL(opened!).origin, new URL(OWN).origin);
  assert.match(opened!, /api.v1.oauth.google/);
});

test("a first load that is redirected to the outside shows the load error, and opens nothing", async (t) => {
  t.after(
    service.injectFault({ host: new URL(OWN).host, path: "/chats" }, { kind: "redirect", to: ARTICLE }),
  );
  await application.startSecondInstance(`${OWN}chats`);
  await window.waitFor(`document.querySelector(".workspace:not([hidden]) .notice")?.checkVisibility()`);
  // Nothing new was opened if the full list is exactly as long as what earlier tests took.
  assert.equal((await automation.systemShell.readOpenedUrls()).length, seenUrls);
});

test("a first load that is redirected to sign-in shows no load error, and runs again afterwards", async () => {
  const link = `${THIRD}documents`;
  const stopRedirecting = service.injectFault(
    { host: new URL(THIRD).host, path: "/documents" },
    { kind: "redirect", to: `${THIRD}login` },
  );
  // The listener is registered before the link is opened, so that it cannot miss a failure of the
  // first load.
  await window.evaluate(`window.failures = [];
    void desktopIpc.on("wcv/event", ({ event, data }) => event === "load-retry-exhausted" && failures.push(data))`);
  // Both waits start together, and the redirect is lifted as soon as the sign-in is reported. If
  // it stayed, the repeated load would be sent to the login page again.
  await Promise.all([
    application.startSecondInstance(link),
    application.waitForOutput(/Showing desktop login for logged-out workspace/).then(stopRedirecting),
  ]);
  // The account is still signed in, so the application repairs the workspace's session and returns to it.
  await application.shownPage({ url: link });
  assert.deepEqual(await window.evaluate("failures"), []);
});
