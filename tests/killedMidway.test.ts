/*
 * Kills the application after chosen steps of starting and quitting, then checks that the window
 * and workspaces are still as before. The restarts share one profile folder and run in order, so
 * what one kill leaves behind is what the next start has to cope with.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn();
const profile = { ZORBEL_DEV_USER_DATA: join(application.appData, "profile") };
const place = { x: 60, y: 70, width: 900, height: 600 };

/** Each start has to get past where the one before it died. */
async function startToDieAfter(step: string): Promise<void> {
  // `NODE_OPTIONS` loads the fixture ahead of the application's own code; the fixture learns the
  // step from `DIE_AFTER_STEP`.
  const environment = {
    ...profile,
    ZORBEL_DEBUG_MAIN: "1",
    NODE_OPTIONS: `--import ${new URL("fixtures/dieAfterStep.ts", import.meta.url)}`,
    DIE_AFTER_STEP: step,
  };
  // It may be dead before anybody has reached it.
  await application.restart({ environment }).catch(() => {});
}

async function assertKilledAndSound(): Promise<void> {
  // The signal tells the intended kill from an ordinary exit or a failed start.
  assert.equal((await application.waitForExit()).signal, "SIGKILL");
  assert.doesNotMatch(application.output, /Failed to start|could not be loaded|could not be understood/);
}

test("a first run leaves its window somewhere", async () => {
  await application.automation.windows.place((await application.automation.windows.list())[0]!.id, place);
  await application.automation.power.shutDown();
});

for (const step of ["root window", "saved state", "saving", "shell"]) {
  test(`the process is killed after the start-up step "${step}"`, async () => {
    await startToDieAfter(step);
    await assertKilledAndSound();
  });
}

for (const step of ["terminal window hide", "Final cookie flush"]) {
  test(`the process is killed after the quit step "${step}"`, async () => {
    await startToDieAfter(step);
    await application.waitForOutput(/initialization completed/);
    // The process dies while it is shutting down, so this call may fail without meaning anything.
    await application.automation.power.shutDown().catch(() => {});
    await assertKilledAndSound();
  });
}

test("after all that, the window and the workspaces are as they were left", async () => {
  // This environment lacks the fixture, so the process lives on.
  await application.restart({ environment: profile });
  await application.waitForOutput(/initialization completed/);
  await application.page("Larkspur");
  assert.deepEqual((await application.automation.windows.list())[0]?.content, place);
});
