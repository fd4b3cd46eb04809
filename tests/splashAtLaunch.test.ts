/*
 * Checks when the launch splash leaves and the reason logged for it: a painted workspace, no
 * workspace at all, or one that cannot be reached. Each test starts its own application from a
 * signed-in profile, while the service is shared, so faults are undone after the test that set
 * them. Waiting for the reason also waits until the splash has gone, so window state read
 * afterwards is the uncovered one.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import description from "../package.json" with { type: "json" };
import { startService } from "../service/service.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { LAUNCH_SPLASH_MAX_MS } from "../src/rootWindow/launchSplash/launchSplashTimes.shared.ts";
import { assertAccessible } from "./support/accessibility.ts";
import { type Application, startApplication } from "./support/application.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

const service = await startService();
after(() => service.stop());
/**
 * Limits the fault to the first workspace's host, so that the other workspaces load as usual.
 */
const firstWorkspace = { host: new URL(WORKSPACE_SERVERS[0]!.url).hostname };

/** Extends the splash's timeout to ten minutes, so that the timeout is never the reason it closes. */
async function startWith(servers: typeof WORKSPACE_SERVERS): Promise<Application> {
  const profile = await createSignedInProfile(service, servers);
  // The entry names the delay to replace and then its replacement. Taking the first from the
  // constant keeps the two matching when the constant changes.
  const delays = [`${LAUNCH_SPLASH_MAX_MS}:600000`];
  return startApplication({ ...profile, delays, animatesSplash: true });
}

async function waitForSplashCloseReason(application: Application): Promise<string | undefined> {
  // The s flag allows the reason to stand on a later line than the message. The hyphen in the
  // group matters: without it, "workspace-painted" would be cut to "workspace".
  const [, reason] = await application.waitForOutput(/splash leaving.*?reason\W+([\w-]+)/s);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  return reason;
}

test("the splash covers the window until the workspace paints, and leaves it focused", async (t) => {
  // This page never reports itself as rendered, so the splash stays until the test sets the mark
  // itself.
  const body = "<title>Slow</title><main style='height: 100vh'>Inbox</main>";
  t.after(service.injectFault(firstWorkspace, { kind: "respond", status: 200, body }));
  // The application is disposed when the function ends, before the t.after hook lifts the fault.
  await using application = await startWith(WORKSPACE_SERVERS);
  // Reads the list anew on each call, because focus and background change during the test.
  const readWindow = async () => (await application.automation.windows.list())[0]!;
  const splash = await application.page("launch-splash.html");
  await splash.waitFor("globalThis.zorbelLaunchSplash");
  assert.equal(
    await splash.evaluate("document.querySelector('canvas').ariaLabel"),
    `Zorbel is loading. Version ${description.version}`,
  );
  await assertAccessible(splash);

  const workspace = await application.page({ title: "Slow" });
  await application.waitFor(
    "the workspace to have focus",
    async () => (await readWindow()).focusedPage === workspace.id,
  );
  const { looks, pages } = await readWindow();
  // The splash is still the last page in the window although the workspace already has the focus.
  assert.deepEqual([looks.backgroundColor, pages.at(-1)?.id], ["#FF006B", splash.id]);
  // Clicks on the splash itself. The final check then shows that this did not leave the focus away
  // from the workspace.
  for (const type of ["mouseDown", "mouseUp"] as const) {
    await application.automation.pages.input(splash.id, {
      type,
      x: 200,
      y: 200,
      button: "left",
      clickCount: 1,
    });
  }

  await workspace.evaluate("document.documentElement.dataset.zorbelAppRendered = true");
  assert.equal(await waitForSplashCloseReason(application), "workspace-painted");
  const uncovered = await readWindow();
  assert.deepEqual([uncovered.looks.backgroundColor, uncovered.focusedPage], ["#ebebe8", workspace.id]);
});

test("without a workspace, the splash closes as soon as the root page is ready", async () => {
  await using application = await startWith([]);
  assert.equal(await waitForSplashCloseReason(application), "no-workspace-view");
});

test("the splash closes when the first workspace is unreachable", async (t) => {
  // The service goes offline before the application starts, so the first load is certain to fail.
  // The function it returns brings the service back.
  t.after(await service.goOffline());
  await using application = await startWith(WORKSPACE_SERVERS);
  // The reason depends on whether the load fails before the root page has requested the view.
  assert.match((await waitForSplashCloseReason(application))!, /^(workspace-load-failed|no-workspace-view)$/);
});
