import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app, ipcMain } from "electron";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import { installMainRuntime } from "../platform/mainRuntime.ts";
import { TestPage } from "../testing/testPages.ts";
import { followOsToastPermission } from "./osToastPermission.ts";

test("reads the permission again when a window gains focus, sooner while it is denied", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: 1 });
  installMainRuntime({ channels: ipcMain, listPages: () => [] });
  const page = new TestPage(t);
  const pushed: string[] = [];
  Object.assign(page, { send: (_channel: string, permission: string) => pushed.push(permission) });

  let isBlocked = false;
  let willBeBlocked = false;
  let reads = 0;
  t.after(
    followOsToastPermission({
      areBlocked: () => isBlocked,
      async refresh() {
        reads += 1;
        isBlocked = willBeBlocked;
      },
    }),
  );
  const focusAfter = async (minutes: number) => {
    t.mock.timers.tick(minutes * MS_PER_MINUTE);
    app.emit("browser-window-focus");
    await settle();
    return reads;
  };
  await settle();
  willBeBlocked = true;
  assert.deepEqual([await focusAfter(9), await focusAfter(1)], [1, 2]);
  willBeBlocked = false;
  assert.deepEqual([await focusAfter(0.5), await focusAfter(0.5)], [2, 3]);
  assert.deepEqual(pushed, ["denied", "granted"]);
});
