/*
 * Starts the application with the launch-gate switch, first without and then with the environment
 * variable, and checks the marker file and the exit.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import packageJson from "../package.json" with { type: "json" };
import { startApplication } from "./support/application.ts";

test("the launch gate writes its marker and quits only with both the switch and the variable", async () => {
  await using application = await startApplication({
    platform: "win32",
    packaged: true,
    arguments: ["--zorbel-launch-gate"],
  });
  const marker = join(application.appData, "Zorbel", "zorbel-launch-gate-ready.json");
  await application.waitForOutput(/initialization completed/);
  await application.quit();
  assert.ok(!existsSync(marker));

  await application.restart({ environment: { ZORBEL_LAUNCH_GATE: "1" } });
  // Nothing asks the application to quit this time, so it must end by itself, with code 0 and no
  // signal.
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
  assert.equal(readFileSync(marker, "utf8"), `{"version":"${packageJson.version}"}\n`);
});
