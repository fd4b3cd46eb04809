/*
 * Runs relaunchApp against a real shell script that stands for an AppImage, while Electron's exit
 * and relaunch are mocked so that the test process survives. The script writes its arguments to a
 * log, which shows what was started, and the mocks show what Electron was asked to do. Each test
 * sets APPIMAGE and APPDIR first, because these decide which way the successor is started.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, mock, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { app } from "electron";
import { relaunchApp } from "./relaunch.ts";
import { releaseTerminalAction } from "./terminalAction.ts";

const folder = mkdtempSync(path.join(tmpdir(), "zorbel-appimage-"));
const log = path.join(folder, "started");
const appImage = path.join(folder, "Zorbel.AppImage");
// Writing to a .part file and renaming it keeps a reader from seeing a half-written log.
writeFileSync(appImage, `#!/bin/sh\necho "$@" > "${log}.part" && mv "${log}.part" "${log}"\n`, {
  mode: 0o755,
});
process.once("exit", () => rmSync(folder, { recursive: true, force: true }));

const exit = mock.method(app, "exit", () => {});
const relaunch = mock.method(app, "relaunch", () => {});
mock.getter(app, "isPackaged", () => true);
process.argv = [process.execPath, "--start-hidden"];

// A successful relaunch keeps its claim on the terminal action, so without this release the next
// test would be refused.
afterEach(() => {
  releaseTerminalAction("relaunch");
  exit.mock.resetCalls();
  relaunch.mock.resetCalls();
});

async function readWhenWritten(file: string): Promise<string> {
  for (;;) {
    try {
      return readFileSync(file, "utf8");
    } catch {
      await sleep(10);
    }
  }
}

test("an AppImage is started as a whole, with the same arguments", async () => {
  Object.assign(process.env, { APPIMAGE: appImage, APPDIR: path.dirname(process.execPath) });
  assert.equal(await relaunchApp(), true);
  assert.equal(await readWhenWritten(log), "--start-hidden\n");
  assert.equal(relaunch.mock.callCount(), 0);
  assert.deepEqual(exit.mock.calls[0]?.arguments, [0]);
});

test("an installed Zorbel is not taken for the AppImage that started it", async () => {
  // The executable lies outside this APPDIR, so the relative path starts with ".." and Electron's
  // own relaunch is used.
  Object.assign(process.env, { APPIMAGE: appImage, APPDIR: folder });
  await relaunchApp();
  assert.deepEqual(relaunch.mock.calls[0]?.arguments, [{ args: ["--start-hidden"] }]);
});

test("the application goes on when an AppImage that was moved cannot be started", async () => {
  Object.assign(process.env, { APPIMAGE: `${appImage}.old`, APPDIR: path.dirname(process.execPath) });
  assert.equal(await relaunchApp(), false);
  assert.equal(exit.mock.callCount(), 0);
});

test("however many ask, one process follows", async () => {
  Object.assign(process.env, { APPIMAGE: appImage, APPDIR: folder });
  assert.deepEqual(await Promise.all([relaunchApp(), relaunchApp()]), [true, true]);
  assert.equal(relaunch.mock.callCount(), 1);
});
