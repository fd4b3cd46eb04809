/*
 * Starts a packaged Windows application with a test helper in its resources folder and lets a
 * fixture call that helper. It then compares the results that the fixture prints, and looks for
 * the expected calls in the helper's own record.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { writeWindowsHelper } from "../src/testing/nativePrograms/testWindowsHelper.ts";
import { startApplication } from "./support/application.ts";

test("on Windows, runs the helper from the resources folder and kills it if it hangs", async (context) => {
  const resourcesPath = mkdtempSync(join(tmpdir(), "zorbel-resources-"));
  context.after(() => rmSync(resourcesPath, { recursive: true }));
  const { readCalls } = writeWindowsHelper(resourcesPath);
  await using application = await startApplication({
    platform: "win32",
    packaged: true,
    resourcesPath,
    fixtures: ["callWindowsHelper"],
  });

  const [, results] = await application.waitForOutput(/Helper results: (.*)/);
  assert.deepEqual(JSON.parse(results!), {
    state: { isQuietForCalls: true, areToastsBlocked: true },
    bad: [],
  });
  // As a set, the record shows only that each call was made at least once. Neither the order nor
  // repeated or additional calls matter.
  const calls = new Set(readCalls());
  for (const call of ["flood", "hang", "notification-state ai.palvix.desktop", "refuse"]) {
    assert.ok(calls.has(call), call);
  }
});
