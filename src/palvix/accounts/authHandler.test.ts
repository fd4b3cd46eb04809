import assert from "node:assert/strict";
import { test } from "node:test";
import { app, ipcMain } from "electron";
import { MARA } from "../../../service/users.ts";
import { MS_PER_HOUR, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { PAGE, service, startWithAccounts } from "../../testing/accounts/testAccounts.ts";

test("focusing a window retries the queued revocations at most once a minute", async (t) => {
  const zorbel = await startWithAccounts(t, [await service.signIn(MARA.userHash)]);
  zorbel.network.isOffline = true;
  await zorbel.logoutAllAccounts(PAGE);
  const runtime = await zorbel.load<typeof import("../../platform/mainRuntime.ts")>(
    "../platform/mainRuntime.ts",
  );
  runtime.installMainRuntime({ channels: ipcMain, listPages: () => [] });
  const handler = await zorbel.load<typeof import("./authHandler.ts")>("../palvix/accounts/authHandler.ts");
  t.after(handler.startPalvixAuthHandler());
  const clock = t.mock.method(performance, "now").mock;
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });

  const attemptCounts = [];
  for (const elapsedMs of [0, MS_PER_MINUTE - 1, MS_PER_MINUTE, MS_PER_MINUTE + 1]) {
    // Ends the job's own backoff, which follows the wall clock.
    t.mock.timers.tick(MS_PER_HOUR);
    clock.mockImplementation(() => elapsedMs);
    app.emit("browser-window-focus");
    await new Promise(setImmediate);
    attemptCounts.push(zorbel.readPersistedPalvixRevocationJobs()[0]?.attemptCount);
  }
  assert.deepEqual(attemptCounts, [2, 2, 3, 3]);
});
