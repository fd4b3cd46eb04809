import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { after, before, beforeEach, mock, test } from "node:test";
import { app } from "electron";
import { writeWindowsHelper } from "../../testing/nativePrograms/testWindowsHelper.ts";
import { watchWindowsMicrophoneConsent } from "./microphoneConsentWatch.ts";
import { backOffWindowsHelperCommand, runWindowsHelper } from "./windowsHelper.ts";
import {
  areOsToastsBlocked,
  isOsQuietForCalls,
  readWindowsNotificationState,
  refreshOsToastPermission,
} from "./windowsNotificationState.ts";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "zorbel-helper-"));
const { readCalls, clearCalls } = writeWindowsHelper(folder);

const original = { platform: process.platform, resourcesPath: process.resourcesPath };

before(() => {
  Object.defineProperty(process, "platform", { value: "win32" });
  Object.defineProperty(process, "resourcesPath", { value: folder });
  mock.getter(app, "isPackaged", () => true);
});

beforeEach(clearCalls);

after(() => {
  Object.defineProperty(process, "platform", { value: original.platform });
  Object.defineProperty(process, "resourcesPath", { value: original.resourcesPath });
  fs.rmSync(folder, { recursive: true });
});

test("reads the quiet-for-calls and toast state from the helper", async () => {
  const [state] = await Promise.all([readWindowsNotificationState(), readWindowsNotificationState()]);
  assert.deepEqual(state, { isQuietForCalls: true, areToastsBlocked: true });
  assert.equal(await isOsQuietForCalls(), true);
  assert.deepEqual(
    readCalls(),
    ["notification-state ai.palvix.desktop"],
    "concurrent reads share one helper run",
  );
  await refreshOsToastPermission();
  assert.equal(areOsToastsBlocked(), true);
});

test("returns undefined and backs off when the helper reports an error, floods stdout or hangs", async () => {
  const answers = await Promise.all(
    ["refuse", "flood", "hang"].map((command) => runWindowsHelper([command])),
  );
  assert.deepEqual(answers, [undefined, undefined, undefined]);
  await runWindowsHelper(["refuse"]);
  assert.deepEqual(readCalls().sort(), ["flood", "hang", "refuse"]);
});

test("backOffWindowsHelperCommand suspends a command", async () => {
  backOffWindowsHelperCommand("mic-consent");
  assert.equal(await runWindowsHelper(["mic-consent"]), undefined);
  assert.deepEqual(readCalls(), []);
});

test("the microphone watch reports changes and is ready until it is stopped", async () => {
  const changed = Promise.withResolvers<void>();
  const watch = watchWindowsMicrophoneConsent(changed.resolve);
  await changed.promise;
  assert.equal(watch.isReady(), true);
  watch.stop();
  assert.equal(watch.isReady(), false);
});
