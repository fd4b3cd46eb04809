import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { EventEmitter } from "node:events";
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import path from "node:path";
import { PassThrough } from "node:stream";
import { after, before, beforeEach, mock, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app } from "electron";
import { watchWindowsMicrophoneConsent } from "./microphoneConsentWatch.ts";

class Helper extends EventEmitter {
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly kill = mock.fn(() => this.emit("exit", null, "SIGKILL"));

  async print(text: string): Promise<void> {
    this.stdout.write(text);
    await settle();
  }
}

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "zorbel-watch-"));
const platform = process.platform;
const resourcesPath = process.resourcesPath;
const helpers: Helper[] = [];
const spawn = mock.method(childProcess, "spawn", () => {
  const helper = new Helper();
  helpers.push(helper);
  return helper as never;
});
syncBuiltinESMExports();

before(() => {
  fs.writeFileSync(path.join(folder, "zorbel-helper.exe"), "");
  Object.defineProperty(process, "platform", { value: "win32" });
  Object.defineProperty(process, "resourcesPath", { value: folder });
  mock.getter(app, "isPackaged", () => true);
});

beforeEach(() => {
  helpers.length = 0;
  mock.timers.reset();
  mock.timers.enable({ apis: ["setTimeout", "Date"] });
});

after(() => {
  Object.defineProperty(process, "platform", { value: platform });
  Object.defineProperty(process, "resourcesPath", { value: resourcesPath });
  spawn.mock.restore();
  syncBuiltinESMExports();
  fs.rmSync(folder, { recursive: true });
});

test("restarts an exiting helper up to five times with exponential backoff", () => {
  const watch = watchWindowsMicrophoneConsent(() => {});
  for (const [restarts, seconds] of [5, 10, 20, 40, 80].entries()) {
    helpers.at(-1)?.emit("exit", 1);
    mock.timers.tick(seconds * 1000 - 1);
    assert.equal(helpers.length, restarts + 1, `not before ${seconds} seconds`);
    mock.timers.tick(1);
    assert.equal(helpers.length, restarts + 2);
  }
  helpers.at(-1)?.emit("exit", 1);
  mock.timers.tick(3_600_000);
  assert.equal(helpers.length, 6);
  watch.stop();
});

test("resets the restart count after a long healthy run", () => {
  const watch = watchWindowsMicrophoneConsent(() => {});
  helpers[0]?.emit("exit", 1);
  mock.timers.tick(5000);
  mock.timers.tick(600_000);
  helpers[1]?.emit("exit", 1);
  mock.timers.tick(5000);
  assert.equal(helpers.length, 3);
  watch.stop();
  helpers[2]?.emit("exit", 0);
  mock.timers.tick(3_600_000);
  assert.equal(helpers.length, 3, "no restart after stop()");
});

test("catches a synchronous spawn error and retries", () => {
  spawn.mock.mockImplementationOnce(() => {
    throw new Error("spawn UNKNOWN");
  });
  const watch = watchWindowsMicrophoneConsent(() => {});
  assert.equal(watch.isReady(), false);
  mock.timers.tick(5000);
  assert.equal(helpers.length, 1);
  watch.stop();
});

test("calls onChange once per output chunk and kills the helper on an overlong line", async () => {
  const onChange = mock.fn();
  const watch = watchWindowsMicrophoneConsent(onChange);
  await helpers[0]?.print("ready\r\nchanged\nnonsense\n");
  assert.equal(onChange.mock.callCount(), 1);
  assert.equal(watch.isReady(), true);
  await helpers[0]?.print("changed\n".repeat(1000));
  assert.equal(onChange.mock.callCount(), 2);
  await helpers[0]?.print("x".repeat(4096));
  assert.equal(helpers[0]?.kill.mock.callCount(), 0);
  await helpers[0]?.print("x");
  assert.equal(helpers[0]?.kill.mock.callCount(), 1);
  assert.equal(watch.isReady(), false);

  mock.timers.tick(5000);
  watch.stop();
  assert.equal(helpers[1]?.stdin.writableEnded, true);
  await helpers[1]?.print("ready\n");
  assert.deepEqual(
    [watch.isReady(), onChange.mock.callCount()],
    [false, 2],
    "output after stop() is ignored",
  );
});
