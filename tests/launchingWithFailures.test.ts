/*
 * Launches the application under conditions that make start-up fail or degrade, and judges the
 * result from outside: by exit code, by collected output and by the windows that the automation
 * interface lists. Each test has an application of its own, which `await using` disposes of when
 * the test ends, even after a failed assertion. Special conditions go in as start options, except
 * in the cookie test, which constructs Application first and prepares its folder before calling
 * start.
 */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { sleep } from "../src/lang/time.shared.ts";
import { Application, startApplication } from "./support/application.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";

test("repeated quit requests during start-up exit cleanly, and the next launch succeeds", async () => {
  await using application = await startApplication();
  // Each delay lets start-up get to a later step.
  for (const delay of [0, 300, 600]) {
    // The delay counts from the end of the last start or restart, so the third round quits 600 ms
    // into its own launch, not 900 ms into the first.
    await sleep(delay);
    const { quit } = application.automation.application;
    // The process may exit after the first request and never reply to the others.
    await Promise.allSettled([quit(), quit(), quit()]);
    assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
    assert.doesNotMatch(application.output, /Failed to start/);
    // The restart of the last round supplies the launch that is checked after the loop, so three
    // rounds of quitting make four launches.
    await application.restart();
  }
  await application.waitForOutput(/initialization completed/);
  assert.ok((await application.automation.windows.list())[0]?.visible);
});

test("a root page that fails to load shows an error dialog and exits with code 1", async (t) => {
  await using application = await startApplication({
    appPath: installBrokenApplication(t, { "index.html": null }),
  });
  assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });
  assert.match(application.output, /Zorbel Couldn’t Start\nZorbel could not finish starting\./);
});

test("an error while the application module loads shows an error dialog and exits with code 1", async (t) => {
  await using application = await startApplication({
    appPath: installBrokenApplication(t, { "../overridden-settings.json": "[]" }),
  });
  assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });
  assert.match(application.output, /Zorbel Couldn’t Start\nZorbel could not finish starting\./);
});

test("a refused packaged launch never opens the debugging port that it was asked for", async () => {
  await using application = await startApplication({
    packaged: true,
    arguments: ["--remote-debugging-port=9222"],
  });
  assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });
  // Checked after the exit, when the output is complete; an earlier check could pass merely
  // because Chromium had not printed the line yet.
  assert.doesNotMatch(application.output, /DevTools listening/);
});

test("without its Wayland socket, Zorbel relaunches once on X11 and keeps the log of the first process", async () => {
  const environment = { XDG_SESSION_TYPE: "wayland", WAYLAND_DISPLAY: "/nowhere/wayland-0" };
  await using application = await startApplication({ packaged: true, environment });
  await application.waitForOutput(/initialization completed/);
  // The output covers both processes, so a second relaunch would raise the count. Without a match,
  // `?.length` gives undefined and the assertion fails too.
  assert.equal(application.output.match(/Forcing X11/g)?.length, 1);
  // Read once the second process is running, so a start that emptied the log would show up as a
  // missing line.
  const log = readFileSync(join(application.appData, "Zorbel", "logs", "zorbel-main.log"), "utf8");
  assert.match(log, /Forcing X11 platform.*socket-not-found/);
});

test("--start-hidden shows the window anyway if there is no tray icon", async () => {
  await using application = await startApplication({
    platform: "win32",
    arguments: ["--start-hidden"],
    prepare: [["tray", "setCreationFails", true]],
  });
  await application.waitForOutput(/initialization completed/);
  assert.ok((await application.automation.windows.list())[0]?.visible);
});

test("without a tray icon, a window that is already visible stays behind the active application", async () => {
  await using application = await startApplication({
    platform: "win32",
    prepare: [
      ["tray", "setCreationFails", true],
      ["windows", "openForeign", { title: "Notes" }],
      ["windows", "focus", 1],
    ],
  });
  await application.waitForOutput(/initialization completed/);
  const windows = await application.automation.windows.list();
  // The last window in the list counts as the front one. It has to be the foreign window, id 1,
  // while the length of 2 shows that Zorbel's own window did open.
  assert.deepEqual([windows.length, windows.at(-1)?.id], [2, 1]);
});

test("a cookie migration that cannot be recorded names the sign-in storage and exits with code 1", async () => {
  await using application = new Application({});
  const profile = join(application.appData, "Zorbel (development)");
  mkdirSync(profile);
  // A dangling link does not count as the marker, but keeps it from being created.
  symlinkSync("missing", join(profile, "zorbel-local-cookies-v2"));
  await application.start();
  assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });
  assert.match(application.output, /Couldn’t Start\nZorbel could not finish preparing its sign-in storage\./);
});
