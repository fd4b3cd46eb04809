/*
 * Checks that an app data reset survives failures and interruptions, using a fresh profile
 * directory with real files for each test. A reset deletes what it can and leaves a marker, and
 * the next start sees the marker, finishes the deletion and removes it. Relaunch and exit are
 * stubbed, so both halves run in one process.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import path from "node:path";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { app } from "electron";
import { registerLoggerSink } from "../../logging/logger.shared.ts";
import { readStartupSetting } from "../../state/settings/startupSettings.ts";
import { launch, useNewProfile } from "../../testing/testLaunch.ts";
import { finishInterruptedAppDataReset, resetAppDataAndRelaunch } from "./appDataReset.ts";

const MARKER = "reset-app-data-pending";
const KEPT = ["lockfile", "overridden-settings.json"];

const relaunch = mock.method(app, "relaunch", () => {});
mock.method(app, "exit", () => {});
const errors: unknown[] = [];
// Keeps only the second logged value, which holds the details that follow the message.
registerLoggerSink({ onError: (_scope, values) => errors.push(values[1]) });

let profile: string;
const create = (entry: string) => fs.writeFileSync(path.join(profile, entry), "");
const listProfile = () => fs.readdirSync(profile).sort();

beforeEach((hook) => {
  profile = useNewProfile(hook as TestContext);
  for (const entry of [...KEPT, "locked", "state.db"]) create(entry);
  // The real function is taken before it is mocked; otherwise the mock would call itself.
  const remove = fs.rmSync;
  (hook as TestContext).mock.method(fs, "rmSync", (entry: string, options: fs.RmOptions) => {
    if (path.basename(entry) === "locked") throw new Error("Another program holds it");
    remove(entry, options);
  });
});

test("removes the marker if the relaunch fails, so that the next start does not wipe new data", async () => {
  // By now the data is already deleted, so only the marker has to be undone.
  relaunch.mock.mockImplementationOnce(() => assert.fail("The executable is gone"));
  assert.equal(await resetAppDataAndRelaunch(), false);
  assert.deepEqual(listProfile(), ["locked", ...KEPT]);
});

test("retries an entry that cannot be removed once at the next start, then logs it", async () => {
  assert.equal(await resetAppDataAndRelaunch(), true);
  assert.deepEqual(listProfile(), ["locked", ...KEPT, MARKER]);

  // The marker is still there, so the second pass deletes this new file as well.
  create("written meanwhile");
  finishInterruptedAppDataReset();
  assert.deepEqual(listProfile(), ["locked", ...KEPT]);
  assert.deepEqual(errors.at(-1), { entries: ["locked"] });

  // With the marker gone, another start deletes nothing, although "locked" was never removed.
  create("state.db");
  finishInterruptedAppDataReset();
  assert.deepEqual(listProfile(), ["locked", ...KEPT, "state.db"]);
});

test("forgets the settings that were read before an interrupted reset was finished", async () => {
  const earlier = await launch();
  earlier.writeStateRow(earlier.openDatabase(), { currentView: { url: "https://old.palvix.example/" } });
  earlier.end();
  create(MARKER);
  // Reads the old value before the reset is finished, so the last assertion shows that an earlier
  // read does not linger.
  assert.notEqual(readStartupSetting("currentView"), null);
  finishInterruptedAppDataReset();
  assert.equal(readStartupSetting("currentView"), null);
});
