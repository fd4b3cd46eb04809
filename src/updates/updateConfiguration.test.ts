/*
 * Checks how the stored settings, an application's update.json and a user's update.json are
 * combined. The table cases call `mergeConfigurations` with plain objects, the next test sends its
 * result through `applyConfiguration` and reads the shared store back, and the last one lets
 * `loadConfiguration` read real files from a temporary folder. The store keeps the values that the
 * second test writes.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { app } from "electron";
import {
  doCheckForUpdatesOnStartupAtom,
  setDoCheckForUpdatesOnStartup,
} from "../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import {
  applyConfiguration,
  loadConfiguration,
  mergeConfigurations,
  type UpdateConfiguration,
} from "./updateConfiguration.ts";

const DEFAULTS: UpdateConfiguration = {
  isUpdatingAllowed: true,
  isEachUpdatesSettingConfigurable: true,
  isUpdatingEnabled: true,
  doCheckForUpdatesOnStartup: true,
  skippedUpdateVersion: "3.0.0",
  updateChannel: "latest",
};
/**
 * What every case with `forced: true` changes, whatever else its files contain.
 */
const FIXED = { isEachUpdatesSettingConfigurable: false };

type File = Record<string, unknown>;

/**
 * The last element lists only the differences from `DEFAULTS`, so `{}` means the merge ends at the
 * defaults. In the first case the user's `true` beats the application's `false` and equals the
 * default.
 */
const merges: [string, application: File, user: File, Partial<UpdateConfiguration>][] = [
  ["the user's value wins by default", { autoUpdate: false }, { autoUpdate: true }, {}],
  [
    "a forced value wins",
    { forced: true, autoUpdate: false },
    { autoUpdate: true },
    { ...FIXED, doCheckForUpdatesOnStartup: false },
  ],
  [
    "the user may set what is not forced",
    { forced: true },
    { skip: null },
    { ...FIXED, skippedUpdateVersion: null },
  ],
  ["an invalid forced value still blocks the user's", { forced: true, skip: 5 }, { skip: "4.0.0" }, FIXED],
  [
    "only the application's file sets the policy",
    { canUpdate: false },
    { canUpdate: true, forced: true },
    { isUpdatingEnabled: false },
  ],
  ["invalid values are ignored", { channel: "beta", forced: 1 }, { channel: "beta", autoUpdate: "no" }, {}],
];

for (const [title, application, user, changes] of merges) {
  test(title, () =>
    assert.deepEqual(mergeConfigurations(DEFAULTS, application, user), { ...DEFAULTS, ...changes }),
  );
}

test("an update.json sets automatic checks again at each start", () => {
  const start = (file: File) => {
    // The stored value goes in as the default, as `loadConfiguration` does it, so the second start
    // sees what the user changed in between.
    const own = desktopStore.get(doCheckForUpdatesOnStartupAtom);
    applyConfiguration(mergeConfigurations({ ...DEFAULTS, doCheckForUpdatesOnStartup: own }, file, {}));
    return desktopStore.get(doCheckForUpdatesOnStartupAtom);
  };
  assert.equal(start({ autoUpdate: false }), false);
  setDoCheckForUpdatesOnStartup(true);
  assert.equal(start({ autoUpdate: false }), false);
});

test("reads the file beside the archive even if the user's file is broken", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-update-json-"));
  t.after(() => rmSync(folder, { recursive: true }));
  // The name must end in ".asar" for the folder around it to be searched.
  t.mock.method(app, "getAppPath", () => join(folder, "app.asar"));
  t.mock.method(app, "getPath", () => join(folder, "profile"));
  const warn = t.mock.method(console, "warn", () => {});
  mkdirSync(join(folder, "profile"));
  writeFileSync(join(folder, "update.json"), '{ "skip": "4.0.0" }');
  writeFileSync(join(folder, "profile/update.json"), "[]");
  assert.equal((await loadConfiguration()).skippedUpdateVersion, "4.0.0");
  // "[]" is valid JSON but not an object, so reading it fails with something other than a missing
  // file and logs one warning.
  assert.equal(warn.mock.callCount(), 1);
});
