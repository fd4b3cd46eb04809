/*
 * Opens links and reloads pages of a workspace whose own address redirects to a regional host,
 * with the service reachable and without it. One service and one application serve all tests. The
 * build that is published before the start is the one that the application stores and later has to
 * open offline. The first test leaves a chat tab that the second reloads, and the third needs the
 * stored build to survive its restarts, so their order matters.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { JONAH } from "../service/users.ts";
import { REGIONAL_WORKSPACE, workspaceUrl } from "../service/workspaces.ts";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { startSignedIn } from "./support/signedIn.ts";

// The service redirects the pages of this workspace from its own host to the regional one.
const [OWN, REGIONAL] = [PRODUCTION_ROOT, REGIONAL_AUTHORITY].map((root) =>
  workspaceUrl(REGIONAL_WORKSPACE, root),
) as [string, string];

const service = await startService();
after(() => service.stop());
// Published before the application starts, so there is a build for it to store. The name comes
// back in the page's meta element, where the tests look for it.
await service.shell.publish("first");
const application = await startSignedIn(
  {
    service,
    users: [JONAH],
    root: PRODUCTION_ROOT,
    delays: ["8000:50:ShellStoreWarmer.schedule", "10000:50:waitUntilQuiet"],
  },
  [
    {
      url: OWN,
      subdomain: REGIONAL_WORKSPACE.label,
      serverUrl: REGIONAL_AUTHORITY,
      workspaceName: REGIONAL_WORKSPACE.name,
      workspaceId: REGIONAL_WORKSPACE.workspaceId,
      workspaceUserId: 52001,
      accountUserHash: JONAH.userHash,
      userLoggedIn: true,
    },
  ],
);

/**
 * Expects the regional address and the published build together, so a blank or failed page does
 * not pass. The optional chaining lets the check run before the element exists.
 */
async function waitForOfflineShell(): Promise<void> {
  const page = await application.shownPage(REGIONAL);
  await page.waitFor(`document.querySelector("meta[name=zorbel-build-id]")?.content === "first"`);
}
const countPages = async () => (await application.automation.pages.list()).length;

test("a second click on a link shows the open tab, and a link to another chat switches within the page", async () => {
  await application.startSecondInstance(`${OWN}inbox?state=unread`);
  await application.shownPage({ url: `${REGIONAL}inbox?state=unread` });
  await application.startSecondInstance(`${OWN}chats/studio`);
  const chat = await application.shownPage({ url: `${REGIONAL}chats/studio` });
  // A page that still loads would load the other chat too.
  await chat.waitFor("document.readyState === 'complete'");
  // A mark on the global object is lost when a new document loads. If it is still there after the
  // other chat has opened, the page switched without loading.
  await chat.evaluate("globalThis.isSameDocument = true");
  const pageCount = await countPages();

  // The inbox has been open since the beginning of the test. This link must show that tab, and the
  // next one must reuse the chat's page, so the count taken above may not change.
  await application.startSecondInstance(`${OWN}inbox?state=unread`);
  await application.shownPage({ url: `${REGIONAL}inbox?state=unread` });
  await application.startSecondInstance(`${OWN}chats/type-club`);
  await chat.waitFor(`location.pathname === "/chats/type-club"`);
  assert.equal(await chat.evaluate("globalThis.isSameDocument"), true);
  assert.equal(await countPages(), pageCount);
});

test("a page that is reloaded without the service opens from the offline shell", async () => {
  // The build must have been stored before the service goes away, or there would be nothing to
  // open.
  await application.waitForOutput(/warmed a shell build/);
  const page = await application.shownPage({ url: `${REGIONAL}chats/type-club` });
  service.injectFault({ path: "/version.json" }, { kind: "reset" });
  // Returns the function that brings the service back. It is called in a finally block because the
  // next test uses the same service, even if this one fails.
  const restoreService = await service.goOffline();
  try {
    await page.press("F5");
    await application.waitForOutput(/probe-failed/);
    await page.waitFor(`document.querySelector("meta[name=zorbel-build-id]")?.content === "first"`);
  } finally {
    await restoreService();
  }
});

test("the workspace opens from the offline shell at the start, on its regional host", async () => {
  await application.quit();
  const restoreService = await service.goOffline();
  try {
    await application.restart();
    await waitForOfflineShell();
    await application.quit();
    // The first start finds a network but no service. This second one begins with the network
    // itself reported as offline, and the log line confirms that the start took that path.
    await application.restart({ prepare: [["network", "setOnline", false]] });
    await application.waitForOutput(/os-offline/);
    await waitForOfflineShell();
  } finally {
    await restoreService();
  }
});
