/*
 * Checks which `TMPDIR` Electron sees during the lock request, and that the previous value is back
 * afterwards.
 */
import assert from "node:assert/strict";
import { tmpdir } from "node:os";
import { test } from "node:test";
import { app } from "electron";
import { requestInstanceLock } from "./instanceLock.ts";

test("on Linux, the lock's files lie in the user's runtime folder if that can be written", (t) => {
  t.mock.property(process, "platform", "linux");
  const folders: (string | undefined)[] = [];
  // `push` returns the new length, at least 1, so the fake records the folder and also reports
  // success.
  t.mock.method(app, "requestSingleInstanceLock", () => Boolean(folders.push(process.env.TMPDIR)));
  // Must be read before `env` is replaced, because `tmpdir` consults `TMPDIR`.
  const runtimeFolder = tmpdir();
  t.mock.property(process, "env", { TMPDIR: "/var/tmp" });
  for (const folder of [runtimeFolder, "/missing", ""]) {
    process.env.XDG_RUNTIME_DIR = folder;
    assert.ok(requestInstanceLock());
    assert.equal(process.env.TMPDIR, "/var/tmp");
  }
  assert.deepEqual(folders, [runtimeFolder, "/var/tmp", "/var/tmp"]);
});
