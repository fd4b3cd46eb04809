import assert from "node:assert/strict";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { PALVIX_ADD_WORKSPACE, SIDE_BAR_REMOVE_SERVER_CLICKED } from "../src/store/actions.shared.ts";
import { startSignedIn } from "./support/signedIn.ts";

const linkTo = (workspace: string, path: string) => `https://${workspace}.${DEVELOPMENT_ROOT}${path}`;
const wrapped = (link: string) => `ai.palvix.desktop://open?${new URLSearchParams({ url: link })}`;
const BROWSING = "NSUserActivityTypeBrowsingWeb";

const FIRST_LINK = linkTo("tidewater", "/documents");
const EARLY_LINK = linkTo("larkspur", "/documents/colour-notes");

// One session: each test goes on where the one before it ended.
const application = await startSignedIn({
  platform: "darwin",
  arguments: [FIRST_LINK],
  prepare: [["application", "openUrl", wrapped(EARLY_LINK)]],
  environment: {
    NODE_OPTIONS: `--import=${fileURLToPath(new URL("fixtures/pauseWhileQuitting.ts", import.meta.url))}`,
  },
});
const intentFile = join(application.appData, "profile", "pending-update-launch-intents.json");

const waitUntilShown = (link: string) =>
  application.page(({ url, window }) => url === link && window !== undefined);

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
  application.waitFor("the window in front", async () => {
    const { visible, state, focused } = await readWindow();
    return visible && state !== "minimized" && focused;
  });

/** Quits, has something arrive in the middle of that, and waits for the process that follows. */
async function interruptQuit(arrive: () => unknown): Promise<void> {
  const readSoFar = application.output.length;
  const waitForNew = (text: string) =>
    application.waitFor(text, () => application.output.includes(text, readSoFar));
  // A process that stands still answers nobody.
  application.automation.application.quit().catch(() => {});
  await waitForNew("pauses in its quit");
  await arrive();
  writeFileSync(join(application.appData, "go-on"), "");
  await application.waitForReplacement();
  await waitForNew("initialization completed");
}

test("a link that comes before the application is there, and one that it is started with, open", async () => {
  await waitUntilShown(FIRST_LINK);
  assert.deepEqual(await readTabs(), [EARLY_LINK, FIRST_LINK]);
});

test("a second start brings the window forward, hands over its links and ends", async () => {
  await application.automation.windows.minimize((await readWindow()).id);
  assert.deepEqual(await application.startBeside(), { code: 0, signal: null });
  await waitUntilInFront();

  await application.automation.windows.hide((await readWindow()).id);
  const link = linkTo("larkspur", "/documents");
  const unwanted = ["https://elsewhere.example/", "ai.palvix.desktop://auth-callback#code=never-logged"];
  const exit = await application.startBeside(FIRST_LINK, ...unwanted, wrapped(link));
  assert.deepEqual(exit, { code: 0, signal: null });
  await waitUntilShown(link);
  await waitUntilInFront();
  assert.deepEqual(await readTabs(), [EARLY_LINK, link, FIRST_LINK]);
  assert.deepEqual(await application.automation.systemShell.readOpenedUrls(), []);
  assert.match(application.output, /Ignored a sign-in callback/);
  assert.doesNotMatch(application.output, /never-logged/);
});

test("a page of the service that is no workspace goes to the browser, and is not sent to and fro", async () => {
  const link = `https://${DEVELOPMENT_ROOT}/pricing`;
  const { automation } = application;
  await automation.application.continueActivity(BROWSING, {}, link);
  await application.waitFor(
    "the browser",
    async () => (await automation.systemShell.readOpenedUrls()).length > 0,
  );
  await automation.application.continueActivity(BROWSING, {}, link);
  await application.waitForOutput(/Ignoring an echo/);
  assert.deepEqual(await automation.systemShell.readOpenedUrls(), [link]);
});

test("a link to a workspace that is not here opens as soon as it is", async () => {
  const server = WORKSPACE_SERVERS.at(-1)!;
  const link = `${server.url}documents`;
  const window = await application.page("index.html");
  const dispatch = (type: string, payload: unknown) =>
    window.evaluate(`desktopIpc.send("action-bus/action-forwarded", ${JSON.stringify({ type, payload })})`);
  await dispatch(SIDE_BAR_REMOVE_SERVER_CLICKED, getServerId(server));
  await application.startBeside(link);
  await application.waitForOutput(/Refreshing workspaces before offering sign-in/);
  await dispatch(PALVIX_ADD_WORKSPACE, { server });
  await waitUntilShown(link);
});

test("a link sent while it quits opens after a restart, and an integration's secrets never reach the disk", async () => {
  const link = linkTo("tidewater", "/settings");
  const integrationLink = "ai.palvix.desktop://integration-bootstrap#code=secret&handoff=secret";
  await interruptQuit(() => application.startBeside(integrationLink, link));
  await waitUntilShown(link);
  const [, left] = await application.waitForOutput(/Left for this process: (.*)/);
  assert.deepEqual(JSON.parse(left!).args, [link]);
  assert.equal(existsSync(intentFile), false);
});

test("so does one that macOS delivers, and a sign-in that was lost on the way is reported", async () => {
  const link = linkTo("larkspur", "/settings");
  await interruptQuit(() => {
    for (const url of [wrapped(link), "zorbel://auth-callback#code=old"])
      void application.automation.application.openUrl(url);
  });
  await waitUntilShown(link);
  const box = await application.waitFor(
    "a box",
    async () => (await application.automation.messageBoxes.list())[0],
  );
  assert.equal(box.message, "Sign-in was interrupted because Zorbel was closing. Please try again.");
  await application.automation.messageBoxes.answer(box.id, {});
});

test("a click on the dock icon brings the window back, even out of a quit", async () => {
  await application.automation.windows.close((await readWindow()).id);
  await application.waitFor("no window", async () => !(await readWindow()).visible);
  await application.automation.application.activate();
  await waitUntilInFront();

  await interruptQuit(() => void application.automation.application.activate());
  await waitUntilInFront();
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});
