/*
 * Starts small applications in processes of their own and compares the lines they print with what
 * an Electron main process should see. Each test supplies a main script, starts it with settings,
 * and reads its output. Together they pin down the launch order: controls first, then the main
 * module, then 'ready'.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { suite, test } from "node:test";
import { DEFAULT_SETTINGS, SETTINGS_VARIABLE } from "./settings.ts";
import { createTestApplication, readLines } from "./shell/testApplication.ts";

/**
 * Runs inside the started application. The slice drops the executable and, when unpackaged, the
 * application path, so only the application's own arguments are printed.
 */
const describeProcess = `
  const { sep } = require("node:path");
  print(process.platform, process.arch, process.getSystemVersion(), process.type, process.mas === true, process.windowsStore === true, sep);
  print(process.argv.length, process.argv.slice(app.isPackaged ? 1 : 2), ${JSON.stringify(SETTINGS_VARIABLE)} in process.env);
  app.exit();
`;

suite("Launching an application", { concurrency: true }, () => {
  test("exposes the configured platform and hides the stand-in's arguments and settings", async (context) => {
    const application = createTestApplication(context, describeProcess);
    const { platform } = DEFAULT_SETTINGS;
    const runs = [
      application.start({ arguments: ["--hidden"] }),
      application.start({
        packaged: true,
        platform: { ...platform, name: "darwin", version: "15.0", arch: "arm64", macAppStore: true },
      }),
      application.start({
        platform: { ...platform, name: "win32", version: "10.0.22631", windowsStore: true },
      }),
    ];
    // Unpackaged, argv holds the executable, the application path and "--hidden", hence 3.
    // Packaged, it holds the executable alone, hence 1. An empty argument list prints as nothing,
    // which leaves two spaces in a row.
    assert.deepEqual(await Promise.all(runs.map(readLines)), [
      ["linux x64 6.1.0 browser false false /", "3 --hidden false"],
      ["darwin arm64 15.0 browser true false /", "1  false"],
      ["win32 x64 10.0.22631 browser false true /", "2  false"],
    ]);
  });

  test("applies the `prepare` controls before the main module loads", async (context) => {
    const application = createTestApplication(
      context,
      `app.on("open-url", (event, url) => print("link", url));
      print(app.isDefaultProtocolClient("small"), app.setAsDefaultProtocolClient("small"));
      app.whenReady().then(() => { print(electron.safeStorage.isEncryptionAvailable()); app.exit(); });`,
    );
    // Each entry names a module, a control and its parameters. The link is opened before the
    // script has added its "open-url" listener, yet the listener must still receive it.
    const run = application.start({
      prepare: [
        ["system", "confirmProtocolClients", true],
        ["credentialStore", "setLocked", true],
        ["application", "openUrl", "small://go"],
      ],
    });
    assert.deepEqual(await readLines(run), ["false true", "link small://go", "false"]);
  });

  test("delays 'ready' for a top-level await, but not for unawaited work", async (context) => {
    const application = createTestApplication(context, "");
    // Written before the start, because the launcher reads `type` and `main` from here to choose
    // between importing and requiring the script.
    writeFileSync(
      join(application.appPath, "package.json"),
      JSON.stringify({ name: "modern", type: "module", main: "main.js" }),
    );
    writeFileSync(
      join(application.appPath, "main.js"),
      `import { app } from "electron";
      import { setTimeout as sleep } from "node:timers/promises";
      app.on("ready", () => { console.log("ready"); app.exit(); });
      await sleep(50);
      console.log("loaded", app.isReady());
      Promise.resolve().then(() => console.log("early work"));
      sleep(600_000).then(() => console.log("late work"));`,
    );
    // "early work" comes before "ready" because the launcher lets one turn of the event loop pass
    // after the import. The ten-minute sleep is not awaited by the module, so "late work" must not
    // appear.
    assert.deepEqual(await readLines(application.start()), ["loaded false", "early work", "ready"]);
  });

  test("prints the error and exits with code 1 if the main module throws", async (context) => {
    const run = createTestApplication(context, `throw new Error("Broken on purpose");`).start();
    assert.match((await readLines(run)).join("\n"), /Broken on purpose/);
    assert.equal((await run.exit).code, 1);
  });
});
