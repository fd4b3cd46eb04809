/*
 * Checks what the capture log writes and when, using a real temporary folder. The tests call the
 * module's functions directly: one compares the text made from single values, the other reads back
 * the file. They share the folder and the module's state, and the second test relies on debugging
 * being off when it starts.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { after, mock, test } from "node:test";
import { app } from "electron";
import { captureLog, serializeLogArg } from "./captureLog.ts";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "zorbel-capture-log-"));
after(() => fs.rmSync(folder, { recursive: true }));
mock.method(app, "getPath", () => folder);
mock.method(console, "log", () => {});

/**
 * Three parts of twelve characters each, enough for the pattern's minimum of ten.
 */
const JWT = "eyJhbGciOiJI.eyJzdWIiOiIx.c2lnbmF0dXJl";

test("keeps credentials, names of devices and home folders out of the log", () => {
  const cases: [value: unknown, text: string][] = [
    [`Bearer abc, ${JWT}`, "Bearer [REDACTED], [REDACTED_JWT]"],
    ["to wss://a.test/ws?token=1 failed", "to wss://[REDACTED] failed"],
    ["https://a.test/?user_hash=ada&page=2", "https://a.test/?user_hash=[REDACTED]&page=2"],
    [
      `{"meetingHash":"m33t","ok":1} deviceId = d1`,
      `{"meetingHash":"[REDACTED]","ok":1} deviceId = [REDACTED]`,
    ],
    ["/Users/ada/x and C:\\Users\\Ada\\x", "~/x and ~\\x"],
    [
      { accessToken: "a", url: "u", image_url: "i", label: "wss://a.test", size: 2 },
      '{"accessToken":"[REDACTED]","url":"[REDACTED]","image_url":"[REDACTED]","label":"wss://[REDACTED]","size":2}',
    ],
    [Object.assign(new Error("No"), { stack: "at a" }), "Error: No\nat a"],
    [undefined, "undefined"],
  ];
  for (const [value, text] of cases) assert.equal(serializeLogArg(value), text);
  assert.match(serializeLogArg("x".repeat(5000)), /^x+…\[truncated\]$/);
});

test("writes a file only while debugging, and starts it again when it is full", (t) => {
  const file = path.join(folder, "logs", "audio-capture.log");
  captureLog("quiet");
  assert.equal(fs.existsSync(file), false);

  process.env.ZORBEL_EXTERNAL_MEETING_DEBUG = "1";
  t.after(() => delete process.env.ZORBEL_EXTERNAL_MEETING_DEBUG);
  captureLog("Status", { source: "mic" });
  const text = fs.readFileSync(file, "utf8");
  assert.match(text, /^=== Audio Capture Log \S+ ===\n\[\S+\] Status {"source":"mic"}\n$/);
  assert.equal(fs.statSync(file).mode & 0o777, 0o600);
  // One entry takes 4028 bytes: a timestamp in brackets and a space (27), the text (4000) and a
  // line break. 130 of them fit after the first lines, so the 131st starts the file again.
  for (let count = 0; count < 140; count += 1) captureLog("x".repeat(4000));
  assert.ok(fs.statSync(file).size <= 524_288);
  assert.match(fs.readFileSync(file, "utf8"), /^=== Audio Capture Log rotated /);
});
