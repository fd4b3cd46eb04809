/*
 * Tests the buffered log sink and the rotating file beneath it against a real temporary directory
 * that is recreated for each test. The sink tests go through `createFileSink` and cover timing,
 * truncation and the full queue. The others drive `RotatingFile` directly, two of them with an
 * injected clock so that a waiting period can pass without a delay. Files are read back from
 * `logPath`, with ".1" and ".2" as the rotated copies.
 */
import assert from "node:assert/strict";
import * as fs from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, mock, test } from "node:test";
import { createFileSink } from "./fileSink.ts";
import { MAX_LOG_BYTES, RotatingFile } from "./rotatingFile.ts";

let userData: string;
let logPath: string;

beforeEach(() => {
  // The path is resolved because the system's temporary directory can itself lie behind a symlink,
  // as it does on macOS.
  userData = fs.realpathSync(fs.mkdtempSync(path.join(tmpdir(), "zorbel-log-")));
  logPath = path.join(userData, "logs", "zorbel-main.log");
});

afterEach(() => {
  mock.timers.reset();
  fs.rmSync(userData, { recursive: true, force: true });
});

const read = (suffix = "") => fs.readFileSync(logPath + suffix, "utf8");
const readEntries = () =>
  read()
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));

test("writes lines in one batch 250 ms after the first", () => {
  mock.timers.enable({ apis: ["setTimeout", "Date"], now: Date.UTC(2025, 0, 31, 9, 15, 2, 123) });
  const sink = createFileSink(userData);
  sink.onLog("info", "main", ["one", 12345678901234567890n]);
  mock.timers.tick(249);
  // The second line arrives at 249 ms and does not restart the timer, so one more millisecond
  // writes both. Its own time is 02.123 plus 0.249, which is 02.372: entries are stamped when
  // logged, not when written.
  sink.onLog("warn", "main", ["two"]);
  assert.equal(fs.existsSync(logPath), false);
  mock.timers.tick(1);
  assert.deepEqual(readEntries(), [
    { time: "2025-01-31T09:15:02.123Z", level: "info", scope: "main", args: ["one", "12345678901234567890"] },
    { time: "2025-01-31T09:15:02.372Z", level: "warn", scope: "main", args: ["two"] },
  ]);
  // The mask drops the file type bits and leaves the permissions: owner only, for the file and its
  // directory.
  assert.equal(fs.statSync(logPath).mode & 0o777, 0o600);
  assert.equal(fs.statSync(path.dirname(logPath)).mode & 0o777, 0o700);
});

test("truncates a long entry and flushes immediately when the queue is full", () => {
  const sink = createFileSink(userData);
  const text = "a".repeat(8192);
  sink.onLog("info", "main", [text]);
  // Two texts of 8192 bytes reach 16384 before the JSON around them is counted, so this line
  // exceeds the limit, while the single text above fits.
  sink.onLog("info", "main", [text, text]);
  // 32 texts of 8192 bytes make 262144, the whole queue limit, so a flush happens inside the loop
  // without waiting for the timer.
  for (let count = 0; count < 32; count += 1) sink.onLog("info", "main", [text]);
  const [whole, shrunk] = readEntries();
  assert.deepEqual(whole.args, [text]);
  assert.equal(shrunk.truncated, true);
  assert.equal(shrunk.args[0].length, 3000);
  assert.match(shrunk.args[0], /^\{"time":.*"args":\["aaa/);
  // Writes what was queued after that flush and clears its timer, which could otherwise fire once
  // the directory is gone.
  sink.flush();
});

test("rotates when a batch does not fit, even if another process filled the file", () => {
  const file = new RotatingFile(userData, "logs", "zorbel-main.log");
  file.append("first\n");
  fs.writeFileSync(`${logPath}.1`, "older\n");
  // Leaves 152 bytes free, too few for the 200 that follow. The instance itself wrote only 6
  // bytes, so the size has to come from the file.
  fs.appendFileSync(logPath, "x".repeat(MAX_LOG_BYTES - 152 - "first\n".length));
  file.append("y".repeat(200));
  assert.equal(read(), "y".repeat(200));
  assert.equal(read(".1").length, MAX_LOG_BYTES - 152);
  assert.equal(read(".2"), "older\n");
});

test("drops batches that need a rotation for a minute after one fails", () => {
  let now = 0;
  fs.mkdirSync(path.dirname(logPath));
  fs.writeFileSync(logPath, "x".repeat(MAX_LOG_BYTES));
  // A directory that is not empty cannot be replaced by a file.
  fs.mkdirSync(`${logPath}.1`);
  // Both rotated names are occupied by directories with content, so no rename can make room.
  fs.mkdirSync(`${logPath}.2/x`, { recursive: true });
  fs.writeFileSync(`${logPath}.1/x`, "");
  const file = new RotatingFile(userData, "logs", "zorbel-main.log", () => now);
  file.append("lost");
  fs.rmSync(`${logPath}.1`, { recursive: true });
  // The obstacle at ".1" is gone, but the failure was less than 60000 ms ago, so the batch is
  // dropped without another attempt.
  now = 59_999;
  file.append("lost too");
  assert.equal(fs.statSync(logPath).size, MAX_LOG_BYTES);
  now = 60_000;
  file.append("written");
  assert.equal(read(), "written");
});

test("never writes through a hard link or a symlink", () => {
  let now = 0;
  const elsewhere = path.join(userData, "elsewhere");
  fs.mkdirSync(elsewhere);
  const file = new RotatingFile(userData, "logs", "zorbel-main.log", () => now);
  file.append("1");

  // A second hard link to the file
  fs.linkSync(logPath, path.join(elsewhere, "copy"));
  file.append("2");
  // With the extra link removed, writing resumes. The "2" is lost rather than kept for later,
  // hence "13".
  fs.rmSync(path.join(elsewhere, "copy"));
  file.append("3");
  assert.equal(read(), "13");

  // A symbolic link in place of the file
  fs.renameSync(logPath, path.join(elsewhere, "target"));
  fs.symlinkSync(path.join(elsewhere, "target"), logPath);
  file.append("4");
  assert.throws(() => new RotatingFile(userData, "logs", "zorbel-main.log"));
  fs.rmSync(logPath);

  // A symbolic link in place of the directory
  fs.rmdirSync(path.dirname(logPath));
  fs.symlinkSync(elsewhere, path.dirname(logPath));
  now = 10_000;
  file.append("5");
  assert.throws(() => new RotatingFile(userData, "logs", "zorbel-main.log"));
  // No log file was created through the directory link, and the unchanged "13" below shows that
  // "4" and "5" were dropped.
  assert.deepEqual(fs.readdirSync(elsewhere), ["target"]);
  assert.equal(fs.readFileSync(path.join(elsewhere, "target"), "utf8"), "13");
});
