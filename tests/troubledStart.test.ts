/*
 * Starts an application under three kinds of trouble and reads the outcome from its exit code, its
 * output and its window, while await using disposes of each application when its test ends, even
 * after a failure.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { sleep } from "../src/lang/time.shared.ts";
import { startApplication } from "./support/application.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";

test("a start ends wherever a quit meets it, however often that is asked for, and the next one is sound", async () => {
  await using application = await startApplication();
  // The quits come 0, 300 and 600 ms after a start has been handed to the test. Each pass ends
  // with a restart, so the loop leaves an application running, which must then initialize
  // completely.
  for (const moment of [0, 300, 600]) {
    await sleep(moment);
    const { quit } = application.automation.application;
    // The first may leave nobody to answer the others.
    await Promise.allSettled([quit(), quit(), quit()]);
    assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
    assert.doesNotMatch(application.output, /Failed to start/);
    await application.restart();
  }
  await application.waitForOutput(/initialization completed/);
  assert.ok((await application.automation.windows.list())[0]?.visible);
});

test("a shell that can't be loaded is reported in a box, and by the exit code", async (t) => {
  await using application = await startApplication({
    appPath: installBrokenApplication(t, { "index.html": null }),
  });
  assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });
  assert.match(application.output, /Zorbel Couldn’t Start\nZorbel could not finish starting\./);
});

test("a hidden start that has no tray icon in the end shows its window after all", async () => {
  await using application = await startApplication({ platform: "win32", arguments: ["--start-hidden"] });
  // The window is looked at after the initialization, since it may rightly be hidden until then.
  await application.waitForOutput(/initialization completed/);
  assert.ok((await application.automation.windows.list())[0]?.visible);
});
