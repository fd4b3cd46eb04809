/*
 * Checks the test driver itself against a fixture application: input, error reports, kills, second
 * instances and relaunches. Each test starts its own application, so they share nothing but the
 * fixture's path.
 */
import assert from "node:assert/strict";
import { existsSync, rmSync } from "node:fs";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { startRun } from "../../runtime/automation/run.ts";
import { startApplication } from "./application.ts";

const appPath = fileURLToPath(new URL("../../runtime/automation/fixture", import.meta.url));

test("the driver clicks and types in a page, but never through a view that covers it", async () => {
  await using application = await startApplication({ appPath });
  const page = await application.page("window.html");
  await page.click("button", { text: "Click me" });
  await page.waitFor("document.title === 'Clicked'");

  await page.click("input");
  await page.type("Grüße, 世界!");
  assert.equal(await page.evaluate("document.querySelector('input').value"), "Grüße, 世界!");

  // The 300 ms limit keeps the expected failure quick, and shows up in the message as 0.3 s.
  await assert.rejects(page.click("button", { text: "Below the view", within: 300 }), (error: Error) => {
    assert.match(
      error.message,
      /Timed out after 0\.3 s waiting for: button "Below the view" \(covered by another page\)/,
    );
    assert.match(error.message, /Pages:\n.*Clicked.*window\.html/);
    const picture = /Screenshot: (.+)/.exec(error.message)![1]!;
    assert.ok(existsSync(picture));
    // The failed wait leaves its screenshot on disk, so the test removes it.
    rmSync(picture);
    return true;
  });
});

test("after a kill, waits fail with the signal and disposing removes the application's data", async () => {
  // Declared without `await using`, because the test disposes it by hand to look at the folder
  // afterwards.
  const application = await startApplication({ appPath });
  const { appData } = application;
  await application.page("view.html");
  assert.deepEqual(await application.kill(), { code: null, signal: "SIGKILL" });
  await assert.rejects(
    application.page("view.html"),
    /exited with SIGKILL while waiting for: a page matching view\.html/,
  );
  // No `appData` was given, so the data lies in the temporary home folder that disposing deletes.
  await application[Symbol.asyncDispose]();
  assert.ok(!existsSync(appData));
});

test("a second instance passes its arguments to the first and exits", async () => {
  await using application = await startApplication({ appPath });
  await application.page("window.html");
  assert.equal((await application.startSecondInstance("fixture://open/1")).code, 4);
  await application.waitForOutput(/Started again with fixture:\/\/open\/1/);
});

test("ending a run leaves the Chromium of another run with the same profile alone", async () => {
  await using application = await startApplication({ appPath });
  const page = await application.page("window.html");
  // Starts a run directly on the same `appData`, then ends it before the first one is asked to
  // evaluate anything.
  const other = startRun({ appPath, appData: application.appData }, { PATH: process.env.PATH! });
  other.end();
  await other.exit;
  assert.equal(await page.evaluate("6 * 7"), 42);
});

test("the driver reconnects to the new process after app.relaunch()", async () => {
  await using application = await startApplication({ appPath });
  await application.page("window.html");
  await application.automation.menus.pick("application", "&Restart");
  // Until this resolves, `automation` still belongs to the old process, so the page is looked up
  // anew afterwards.
  await application.waitForRelaunch();
  await (await application.page("window.html")).click("button", { text: "Click me" });
});
