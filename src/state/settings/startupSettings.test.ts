/*
 * Checks what can be read from a profile before the store exists, using simulated launches that
 * share one profile on disk. Values are saved by one launch and read by a later one, since a
 * launch keeps its first reading.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { launch, useNewProfile } from "../../testing/testLaunch.ts";

/**
 * Ends its launch after writing, so the values reach later launches through the database alone.
 */
async function saveAndQuit(values: Record<string, unknown>): Promise<void> {
  const zorbel = await launch();
  zorbel.writeStateRow(zorbel.openDatabase(), values);
  zorbel.end();
}

test("reads settings, but not accounts, before the store exists", async (t) => {
  useNewProfile(t);
  assert.equal((await launch()).readStartupSetting("isReportEnabled"), null);
  await saveAndQuit({ isReportEnabled: true, palvix: { rootDomain: "palvix.example" } });

  const zorbel = await launch();
  assert.equal(zorbel.readStartupSetting("isReportEnabled"), true);
  // The slice was saved above, but the startup reader strips it, so it looks missing.
  assert.equal(zorbel.readStartupSetting("palvix"), null);
  await saveAndQuit({ isReportEnabled: false });
  assert.equal(zorbel.readStartupSetting("isReportEnabled"), true, "the first read is cached");
});

test("applies an administrator's boolean overrides before the store exists", async (t) => {
  const profile = useNewProfile(t);
  await saveAndQuit({ isReportEnabled: false, workspaceLifecycle: null, lastSelectedServerUrl: "mine" });
  const overrides = { isReportEnabled: true, workspaceLifecycle: "lazy", lastSelectedServerUrl: "theirs" };
  const file = join(profile, "overridden-settings.json");
  writeFileSync(file, JSON.stringify(overrides));

  const zorbel = await launch();
  const read = ["isReportEnabled", "workspaceLifecycle", "lastSelectedServerUrl"].map(
    zorbel.readEffectiveStartupSetting,
  );
  // Only the boolean override wins here. The two strings are passed over in favour of the saved
  // null and "mine".
  assert.deepEqual(read, [true, null, "mine"]);
  assert.deepEqual(await zorbel.loadUserDataOverriddenSettings(), {
    isReportEnabled: true,
    workspaceLifecycle: "lazy",
  });
  // An array holds no named settings and gives no overrides. The changed result also shows that
  // this call reads the file again.
  writeFileSync(file, "[]");
  assert.deepEqual(await zorbel.loadUserDataOverriddenSettings(), {});
});
