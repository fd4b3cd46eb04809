import assert from "node:assert/strict";
import { existsSync, rmSync } from "node:fs";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { startApplication } from "./application.ts";

const appPath = fileURLToPath(new URL("../../runtime/automation/fixture", import.meta.url));

test("a page is found, clicked and typed into as a person would, and never through what covers it", async () => {
  await using application = await startApplication({ appPath });
  const page = await application.page("window.html");
  await page.click("button", { text: "Click me" });
  await page.waitFor("document.title === 'Clicked'");

  await page.click("input");
  await page.type("Grüße, 世界!");
  assert.equal(await page.evaluate("document.querySelector('input').value"), "Grüße, 世界!");

  await assert.rejects(page.click("button", { text: "Below the view", within: 300 }), (error: Error) => {
    assert.match(
      error.message,
      /0\.3 s were not enough for: button "Below the view" \(another page lies above it\)/,
    );
    assert.match(error.message, /Its pages:\n.*Clicked.*window\.html/);
    const picture = /Its screen: (.+)/.exec(error.message)![1]!;
    assert.ok(existsSync(picture));
    rmSync(picture);
    return true;
  });
});

test("nothing is left of an application that is gone, however it went", async () => {
  const application = await startApplication({ appPath });
  const { appData } = application;
  await application.page("view.html");
  assert.deepEqual(await application.kill(), { code: null, signal: "SIGKILL" });
  await assert.rejects(application.page("view.html"), /It ended with SIGKILL before: a page for view\.html/);
  await application[Symbol.asyncDispose]();
  assert.ok(!existsSync(appData));
});

test("a second start beside the first hands over its arguments and ends", async () => {
  await using application = await startApplication({ appPath });
  await application.page("window.html");
  assert.equal((await application.startBeside("fixture://open/1")).code, 4);
  await application.waitForOutput(/Started again with fixture:\/\/open\/1/);
});

test("an application that starts itself anew is followed", async () => {
  await using application = await startApplication({ appPath });
  await application.page("window.html");
  await application.automation.menus.pick("application", "&Restart");
  await application.waitForReplacement();
  await (await application.page("window.html")).click("button", { text: "Click me" });
});
