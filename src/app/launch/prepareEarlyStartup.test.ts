/*
 * Runs the exit for a launch without the instance lock twice on one fresh profile, first without
 * and then with a socket file in it. The mocks collect the calls of both runs.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { app, dialog } from "electron";
import { useNewProfile } from "../../testing/testLaunch.ts";
import { exitWithoutInstanceLock } from "./prepareEarlyStartup.ts";

test("without the instance lock, exits silently if a running instance has it, or else explains why", async (t) => {
  const profile = useNewProfile(t);
  const exit = t.mock.method(app, "exit", () => {});
  const showErrorBox = t.mock.method(dialog, "showErrorBox", () => {});
  exitWithoutInstanceLock();
  // On Linux the error box and the exit wait until Electron is ready, so the test must wait too.
  await app.whenReady();
  assert.match(String(showErrorBox.mock.calls[0]?.arguments[1]), /could not open its local profile/);

  writeFileSync(path.join(profile, "SingletonSocket"), "");
  exitWithoutInstanceLock();
  assert.deepEqual(
    exit.mock.calls.map(({ arguments: [code] }) => code),
    [1, 0],
  );
  assert.equal(showErrorBox.mock.callCount(), 1);
});
