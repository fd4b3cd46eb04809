/*
 * Feeds links to one running application through the command line, second instances, 'open-url'
 * events and continued activities, and checks whether they become tabs, go to the browser or are
 * ignored. Expected tab lists and the record of opened URLs build on earlier tests, so the order
 * of the tests matters. `readTabs` reads the application's state through the root page, while
 * `interruptQuit` holds a quit open so that input can arrive in the middle of it and be followed
 * into the relaunched process.
 */
import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { DEVELOPMENT_ROOT, PRODUCTION_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { SIDE_BAR_REMOVE_SERVER_CLICKED } from "../src/store/actions.shared.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const linkTo = (workspace: string, path: string) => `https://${workspace}.${DEVELOPMENT_ROOT}${path}`;
/**
 * Percent-encoding keeps a `?`, `&` or `#` of the inner link out of the outer query; the path
 * `/documents`, for example, arrives as `%2Fdocuments`.
 */
const wrapped = (link: string) => `ai.palvix.desktop://open?${new URLSearchParams({ url: link })}`;
const BROWSING = "NSUserActivityTypeBrowsingWeb";

const FIRST_LINK = linkTo("tidewater", "/documents");
const EARLY_LINK = linkTo("larkspur", "/documents/colour-notes");

// The tests share one application: each continues from the state that the previous one leaves.
const application = await startSignedIn({
  platform: "darwin",
  arguments: [FIRST_LINK],
  prepare: [["application", "openUrl", wrapped(EARLY_LINK)]],
  fixtures: ["pauseWhileQuitting"],
});
const intentFile = join(application.appData, "profile", "pending-update-launch-intents.json");

/**
 * Lists tab URLs server by server, in the order of each server's tabs, so expected arrays are
 * grouped by workspace and not by the order in which links arrived. A server without a tab list
 * adds nothing.
 */
async function readTabs(): Promise<string[]> {
  const window = await application.page("index.html");
  return window.evaluate(`desktopIpc.invoke("action-bus/get-initial-state")
    .then(({ servers }) => servers.flatMap(({ tabs = [] }) => tabs.map(({ url }) => url)))`);
}

async function readWindow() {
  const [window] = await application.automation.windows.list();
  return window!;
}

const waitUntilInFront = () =>
  application.waitFor("the window to be visible and focused", async () => {
    const { visible, state, focused } = await readWindow();
    return visible && state !== "minimized" && focused;
  });

/** Starts a quit, calls `duringQuit` while it is paused, and waits for the relaunched process. */
async function interruptQuit(duringQuit: () => unknown): Promise<void> {
  // Output accumulates across processes. Without this offset, the last wait below would be met at
  // once by the `initialization completed` of an earlier start.
  const readSoFar = application.output.length;
  const waitForNew = (text: string) =>
    application.waitFor(text, () => application.output.includes(text, readSoFar));
  // Not awaited: the paused process cannot reply.
  application.automation.application.quit().catch(() => {});
  await waitForNew("paused during quit");
  await duringQuit();
  // Releases the paused quit. It has to come after `duringQuit`, or the input could reach the
  // application outside the pause.
  writeFileSync(join(application.appData, "resume"), "");
  await application.waitForRelaunch();
  await waitForNew("initialization completed");
}

test("opens a link from an early 'open-url' event and a link from the command line", async () => {
  await application.shownPage({ url: FIRST_LINK });
  assert.deepEqual(await readTabs(), [EARLY_LINK, FIRST_LINK]);
});

test("a second instance brings the window to the front, passes on its links and exits", async () => {
  await application.automation.windows.minimize((await readWindow()).id);
  assert.deepEqual(await application.startSecondInstance(), { code: 0, signal: null });
  await waitUntilInFront();

  await application.automation.windows.hide((await readWindow()).id);
  const link = linkTo("larkspur", "/documents");
  const unwanted = ["https://elsewhere.example/", "ai.palvix.desktop://auth-callback#code=never-logged"];
  const exit = await application.startSecondInstance(FIRST_LINK, ...unwanted, wrapped(link));
  assert.deepEqual(exit, { code: 0, signal: null });
  await application.shownPage({ url: link });
  await waitUntilInFront();
  // FIRST_LINK was sent again but already had a tab, so only `link` is added, in second place
  // because it belongs to the same workspace as EARLY_LINK.
  assert.deepEqual(await readTabs(), [EARLY_LINK, link, FIRST_LINK]);
  assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
  assert.match(application.output, /Ignored a sign-in callback/);
  assert.doesNotMatch(application.output, /never-logged/);
});

test("a non-workspace service URL opens in the browser, and is ignored if it bounces back", async () => {
  const link = `https://help.${PRODUCTION_ROOT}/shortcuts`;
  const { automation } = application;
  await automation.application.continueActivity(BROWSING, {}, link);
  // The browser must have received the link before it is sent again; otherwise the second delivery
  // would not be the echo that this test is about.
  await application.waitFor(
    "the link to open in the browser",
    async () => (await automation.systemShell.readOpenedUrls()).length > 0,
  );
  await automation.application.continueActivity(BROWSING, {}, link);
  await application.waitForOutput(/Ignoring an echo/);
  assert.deepEqual(await automation.systemShell.readOpenedUrls(), [link]);
});

test("a link to a workspace that the user has just been invited to opens once it is added", async () => {
  application.service.directory.addMembership({ userHash: MARA.userHash, label: "fjordline" });
  const link = linkTo("fjordline", "/documents");
  await application.startSecondInstance(link);
  await application.shownPage({ url: link });
});

test("a link to a hidden workspace shows it again", async () => {
  const link = linkTo("emberoak", "/documents");
  // The hidden server is the last in WORKSPACE_SERVERS and has to be the workspace that `link`
  // names; otherwise the test would hide one and open another.
  const hide = { type: SIDE_BAR_REMOVE_SERVER_CLICKED, payload: getServerId(WORKSPACE_SERVERS.at(-1)!) };
  const window = await application.page("index.html");
  await window.evaluate(`desktopIpc.send("action-bus/action-forwarded", ${JSON.stringify(hide)})`);
  await application.startSecondInstance(link);
  await application.shownPage({ url: link });
});

test("a link that arrives while a crashed root page reloads opens once the page is back", async () => {
  const link = linkTo("tidewater", "/documents/tide-gauge");
  await application.automation.pages.crash((await application.page("index.html")).id);
  // Places the link between the crash and the return of the page; sent sooner, it could arrive
  // before recovery had begun.
  await application.waitForOutput(/recovering renderer/);
  await application.automation.application.openUrl(wrapped(link));
  await application.shownPage({ url: link });
  assert.equal((await readTabs()).filter((url) => url === link).length, 1);
});

test("a link received during quit opens after a relaunch; integration links are never saved", async () => {
  const link = linkTo("tidewater", "/settings");
  const integrationLink = "ai.palvix.desktop://integration-bootstrap#code=secret&handoff=secret";
  await interruptQuit(() => application.startSecondInstance(integrationLink, link));
  await application.shownPage({ url: link });
  const [, saved] = await application.waitForOutput(/Saved launch intents: (.*)/);
  // Group 1 holds the saved JSON. With `link` alone in `args`, the integration link from the same
  // second instance was left out before writing.
  assert.deepEqual(JSON.parse(saved!).args, [link]);
  assert.equal(existsSync(intentFile), false);
});

test("an 'open-url' link during quit opens after a relaunch; a lost sign-in shows a dialog", async () => {
  const link = linkTo("larkspur", "/settings");
  await interruptQuit(() => {
    for (const url of [wrapped(link), "zorbel://auth-callback#code=old"])
      void application.automation.application.openUrl(url);
  });
  await application.shownPage({ url: link });
  const message = await createUser(application).answer();
  assert.equal(message, "Sign-in was interrupted because Zorbel was closing. Please try again.");
});

test("clicking the dock icon shows the window again, and relaunches if a quit is in progress", async () => {
  await application.automation.windows.close((await readWindow()).id);
  // Closing only hides the window: `readWindow` still has to find it in the list for this
  // condition to be met.
  await application.waitFor("the window to hide", async () => !(await readWindow()).visible);
  await application.automation.application.activate();
  await waitUntilInFront();

  // `void` makes the callback return undefined, so `interruptQuit` does not wait for a reply that
  // the paused process cannot give.
  await interruptQuit(() => void application.automation.application.activate());
  await waitUntilInFront();
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});
