/*
 * Kills the process at chosen points of start-up and quitting, and checks that the profile it
 * leaves behind still loads. The tests form a chain on one profile and have to run in order: the
 * first sets the window bounds, each kill starts from what the previous one left, and the last
 * compares the bounds.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { startSignedIn } from "./support/signedIn.ts";

const application = await startSignedIn();
const profile = { ZORBEL_DEV_USER_DATA: join(application.appData, "profile") };
const bounds = { x: 60, y: 70, width: 900, height: 600 };

/** Restarts on the profile that the previous kill left behind, and kills the process again after `step`. */
async function restartAndKillAfter(step: string): Promise<void> {
  const environment = { ...profile, ZORBEL_DEBUG_MAIN: "1", KILL_AFTER_STEP: step };
  // The process may be killed before the automation API connects.
  await application.restart({ environment, fixtures: ["killAfterStep"] }).catch(() => {});
}

async function assertKilledWithoutStartupErrors(): Promise<void> {
  // The signal proves that the process was killed at the step and did not exit in its own way.
  assert.equal((await application.waitForExit()).signal, "SIGKILL");
  assert.doesNotMatch(application.output, /Failed to start|could not be loaded|could not be understood/);
}

test("a first run moves the window and shuts down normally", async () => {
  await application.automation.windows.place((await application.automation.windows.list())[0]!.id, bounds);
  await application.automation.power.shutDown();
});

for (const step of ["root window", "saved state", "saving", "shell"]) {
  test(`the process is killed after the start-up step "${step}"`, async () => {
    await restartAndKillAfter(step);
    await assertKilledWithoutStartupErrors();
  });
}

for (const step of ["terminal window hide", "Final cookie flush"]) {
  test(`the process is killed after the quit step "${step}"`, async () => {
    await restartAndKillAfter(step);
    await application.waitForOutput(/initialization completed/);
    // The kill is expected during this shutdown, so the call may fail along with the process.
    await application.automation.power.shutDown().catch(() => {});
    await assertKilledWithoutStartupErrors();
  });
}

test("the window bounds and the workspaces survive all of the kills", async () => {
  // The empty fixture list leaves out `killAfterStep`, so this launch can run to completion.
  await application.restart({ environment: profile, fixtures: [] });
  await application.waitForOutput(/initialization completed/);
  await application.page("Larkspur");
  assert.deepEqual((await application.automation.windows.list())[0]?.content, bounds);
});
