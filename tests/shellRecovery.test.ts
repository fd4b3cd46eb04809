/*
 * Crashes and hangs the root page and checks that the application brings it back, or gives up
 * after repeated crashes and offers a relaunch. Progress is read from the application's log, with
 * the page's own content as proof that it works again. Each test starts a fresh application,
 * because the number of earlier recoveries decides what happens next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { type Application, startApplication } from "./support/application.ts";
import { type Page, waitForLaunchSplashToLeave } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/**
 * Splitting gives one piece more than there are matches: two matches leave three pieces, so the
 * result is 2. The output grows from the start of the application, so this is a running total.
 */
function count(text: string, { output }: Application): number {
  return output.split(text).length - 1;
}

async function findShell(application: Application): Promise<Page> {
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  return application.page("index.html");
}

/**
 * Waits for the log to count each recovery and for the page to have text before crashing it again,
 * so that two crashes cannot merge into one. The fourth crash gets no such wait, since it leads to
 * the message box that is returned.
 */
async function crashShellFourTimes(application: Application) {
  const { automation, waitFor } = application;
  const shell = await findShell(application);
  for (const times of [1, 2, 3]) {
    await automation.pages.crash(shell.id);
    await waitFor("the root page to recover", () => count("renderer recovered", application) === times);
    await shell.waitFor("document.body.innerText");
  }
  await automation.pages.crash(shell.id);
  return createUser(application).waitForMessageBox();
}

test("a crashed root page is reloaded three times, and the fourth crash offers a relaunch", async () => {
  await using application = await startApplication();
  const box = await crashShellFourTimes(application);
  assert.deepEqual([box.title, box.buttons], ["Zorbel Needs to Restart", ["Restart Zorbel", "Quit"]]);
  await application.automation.messageBoxes.answer(box.id, { button: "Restart Zorbel" });
  await application.waitForRelaunch();
  await (await application.page("index.html")).waitFor("document.body.innerText");
});

test("declining the relaunch quits the application", async () => {
  await using application = await startApplication({ platform: "win32" });
  const box = await crashShellFourTimes(application);
  // On Windows the second button reads "Exit", not "Quit" as in the test above.
  await application.automation.messageBoxes.answer(box.id, { button: "Exit" });
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});

test("a hung root page is killed and reloaded, also while a workspace forces its colour scheme", async () => {
  await using application = await startSignedIn({ delays: ["10000:2000"] }, WORKSPACE_SERVERS.slice(0, 1));
  const shell = await findShell(application);
  const workspace = await application.page("Larkspur");
  await workspace.waitFor("document.documentElement.dataset.zorbelAppRendered");
  await workspace.evaluate("Zorbel.setColorScheme('dark')");
  const IS_DARK = `document.body && getComputedStyle(document.body).colorScheme === "dark"`;
  // The root page takes over the workspace's scheme. It must be dark before the hang, or the last
  // check would not show that the scheme was restored.
  await shell.waitFor(IS_DARK);
  // Shortens the time until a page counts as hung to 2000 ms, so that the test need not sit out
  // the usual limit.
  await application.automation.pages.setHangTimeout(2000);
  await application.automation.pages.hang(shell.id);
  await application.waitForOutput(/recovering renderer/);
  // On a busy machine, the page could otherwise seem to hang again while it loads.
  await application.automation.pages.setHangTimeout(60_000);
  await application.waitForOutput(/renderer recovered/);
  // The reloaded page has to be dark and show the side bar at the same moment. `IS_DARK` checks
  // for a body first, because a loading document may not have one yet.
  await shell.waitFor(`${IS_DARK} && document.querySelector(".side-bar") !== null`);
});
